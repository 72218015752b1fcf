#include "rezaz/drivers/sensors/multisensor/test_support/multisensor_rig.h"

#include <utility>

#include "platform/imaging_driver/device_node.h"
#include "platform/imaging_driver/models/csi.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"
#include "rezaz/drivers/sensors/common/sensor_generic_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"

namespace rezaz {
namespace {

using imaging_driver::CsiModel;

constexpr int kSecondLink = 4;
constexpr EventId kSecondEvents[] = {HwEvent(CsiModel::FrameStartCode(kSecondLink)),
                                     HwEvent(CsiModel::FrameEndCode(kSecondLink))};
constexpr uint32_t kFrameCountRegister = 0x0005;

SensorRegisterSettings SetHeight(uint64_t lines) { return {{0x034E, lines >> 8}, {0x034F, lines & 0xFF}}; }

void KeepOneSwitchingMode(SensorInstance instance, SensorTables& tables) {
  std::erase_if(tables.modes,
                [](const auto& mode) { return mode.output.image.size.height != MultiSensorRig::kPhysicalHeight; });
  rezaz_api::SensorMode& mode = tables.modes.at(0);
  rezaz_api::SensorOutput half = mode.output;
  half.image.size.height = MultiSensorRig::kVirtualHeight;
  if (instance == SensorInstance::kVirtual) {
    mode.output = half;
    return;
  }
  mode.alternative_output = half;
  mode.transition_kind = 1;
  mode.transit_during_streaming = true;
  mode.virtual_state = false;
  mode.virtual_transition_setting = {.to_physical = SetHeight(MultiSensorRig::kPhysicalHeight),
                                     .to_virtual = SetHeight(MultiSensorRig::kVirtualHeight)};
}

}  // namespace

MultiSensorRig::MultiSensorRig() {
  CHECK(second_link_->RegisterWrite(CsiModel::kSystemBlock, CsiModel::kLinkEnable, 1 | 1 << kSecondLink).ok());
  CHECK(second_link_->UpdateEventControls(CsiModel::kDeviceId, kSecondEvents, kEventIrqEnable).ok());
  dpm = std::make_shared<DpmBandwidthControllerV1>(OpenClient("dpm"));
  MakeController({});
}

void MultiSensorRig::MakeController(const Setup& setup) {
  controller = nullptr;
  absl::flat_hash_map<CameraId, std::unique_ptr<SensorDriver>> drivers;
  const auto add = [&](const CameraId& camera, std::string_view device, SensorDriverOptions options) {
    SensorModuleInfo module = {.module_spec = camera.GetModuleSpec()};
    SensorTables tables = MakeGorlanTables(module);
    if (setup.with_virtual_camera && camera != second_camera) KeepOneSwitchingMode(module.module_spec.instance, tables);
    if (setup.adjust) setup.adjust(module, tables);
    options.sensor_ispfe_sync_in_kernel_without_barrier = !setup.options.use_start_barrier;
    drivers[camera] = std::make_unique<SensorGenericDriver>(std::make_unique<SensorBus>(OpenClient(device)),
                                                            std::make_unique<SensorProduct>(tables), module, options);
  };
  add(main_camera, kSensor, Options());
  add(second_camera, kSecondSensor, {{kSecondEvents[0], kSecondEvents[1]}});
  if (setup.with_virtual_camera) add(virtual_camera, kSensor, {});
  controller = std::make_shared<MultiSensorControllerImpl>(std::move(drivers), dpm, setup.options);
}

SensorOpenRequirements MultiSensorRig::Requirements(const CameraId& camera) {
  return {.camera_id = camera, .size = {640, 360}, .frame_rate_range = {7.5, 30}, .request_binning_mode = true};
}

imaging_driver::SensorModel& MultiSensorRig::model(std::string_view sensor) const {
  return machine().model<imaging_driver::SensorModel>(sensor);
}

bool MultiSensorRig::IsIdle(std::string_view sensor) const {
  const MutexLock lock(model(sensor).mutex());
  return model(sensor).ReadRegister(0, kFrameCountRegister) == kIdleFrameCount;
}

}  // namespace rezaz
