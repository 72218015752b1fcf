#include "rezaz/controllers/lens_devices.h"

#include <fcntl.h>

#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/controllers/actuator/generic_actuator_controller.h"
#include "rezaz/controllers/amberlyn/generic_amberlyn_controller.h"
#include "rezaz/controllers/calibration_data/generic_calibration_data_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/eeprom_calibration.h"
#include "rezaz/controllers/generic_device_context_options.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/drivers/amberlyn/discrete_value_mapper.h"
#include "rezaz/drivers/ois/ois_driver_proxy.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/utils/telemetry/qmis_quor_client.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDisableActuatorTuning{"vendor.camera.debug.disable_actuator_tuning", false,
                                                "the lens drivers convert positions, not the focus library; "
                                                "nodes that need it log that it is missing"};

template <typename Entry>
std::vector<std::unique_ptr<Device>> OpenAll(const RealDeviceFactory& opener, const std::vector<Entry>& entries,
                                             ModuleDeviceRole role, std::string_view failure_words) {
  std::vector<std::unique_ptr<Device>> devices(entries.size());
  for (size_t i = 0; i < entries.size(); ++i) {
    const ModuleSpec& module = entries[i].module_spec;
    if (module.instance == SensorInstance::kVirtual) continue;  // it shares the lens of its real one
    auto device = opener.Open(entries[i].device_node, O_RDWR, MakeDeviceKey(module, role));
    if (device.ok()) {
      devices[i] = *std::move(device);
    } else {
      LOG(ERROR) << failure_words << device.status();
    }
  }
  return devices;
}

// Makes a controller for each entry with a device, unless `make` gives null, and calls `attach` with it for each entry
// of that module.
template <typename Entry, typename MakeFunction, typename AttachFunction>
Status ShareAmongCameras(const std::vector<Entry>& entries, std::vector<std::unique_ptr<Device>>& devices,
                         const ModelSpecificDataController& model_data, MakeFunction make, AttachFunction attach) {
  for (size_t i = 0; i < devices.size(); ++i) {
    if (devices[i] == nullptr) continue;
    ASSIGN_OR_RETURN(const auto controller, make(entries[i], std::move(devices[i])), entries[i].device_node);
    if (controller == nullptr) continue;
    for (const Entry& entry : entries) {
      if (&entry != &entries[i] && entry.module_spec.RealCounterpart() != entries[i].module_spec) continue;
      ASSIGN_OR_RETURN(const CameraId camera, model_data.GetCameraIdFromModuleSpec(entry.module_spec));
      attach(entry, camera, controller);
    }
  }
  return OkStatus();
}

StatusOr<TransitionSettlingModel> MakeSettlingModel(const AmberlynEntry& entry) {
  TransitionSettlingModel model;
  for (const auto& [from, to, settling_time] : entry.transitions) {
    RETURN_IF_ERROR(model.AddTransition(from, to, settling_time));
  }
  return model;
}

}  // namespace

void LensDevices::Open(const GenericDeviceContextOptions& options) {
  const RealDeviceFactory& opener = *options.device_opener;
  ois_devices_ = OpenAll(opener, options.ois_entries, ModuleDeviceRole::kOis, "Failed to create OIS device, ");
  actuator_devices_ =
      OpenAll(opener, options.actuator_entries, ModuleDeviceRole::kActuator, "Failed to create actuator device, ");
  amberlyn_devices_ =
      OpenAll(opener, options.amberlyn_entries, ModuleDeviceRole::kAperture, "Failed to create amberlyn device, ");
}

Status LensDevices::CreateOisControllers(const GenericDeviceContextOptions& options,
                                         MultiSensorController* sensor_controller, DeviceContext& context) {
  const auto make = [&](const OisEntry& entry, auto device) -> StatusOr<std::shared_ptr<OisDriverProxy>> {
    ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(std::move(device)));
    std::unique_ptr<OisDriver> ois_driver = entry.constructor(std::move(client), entry.module_spec);
    CHECK(ois_driver.get() != nullptr);
    return std::make_shared<OisDriverProxy>(
        std::move(ois_driver),
        OisProxyOptions{.task_submitter = std::dynamic_pointer_cast<TaskSubmitter>(
                            context.GetController<ExternalTaskController>().value_or(nullptr)),
                        .aux_channel = context.GetController<AuxChannelController>().value_or(nullptr),
                        .alignment_interval = entry.alignment_interval,
                        .allow_deferred_power_down = entry.power_flag && !kEnableForcePowerdown.Get(),
                        .stream_on_delay = entry.stream_on_delay,
                        .allow_async_stream_on = entry.async_stream_on});
  };
  const auto attach = [&](const OisEntry& entry, const CameraId& camera, const auto& proxy) {
    CHECK(sensor_controller != nullptr) << "sensor controller shouldn't be nullptr";
    proxy->RegisterSensorObservers(*sensor_controller, camera);
    proxy->SetBinningFactor(camera, entry.binning_factor);
    context.AddController<OisController>(proxy, camera);
  };
  return ShareAmongCameras(options.ois_entries, ois_devices_, *options.model_data_controller, make, attach);
}

Status LensDevices::CreateActuatorControllers(const GenericDeviceContextOptions& options,
                                              const std::shared_ptr<ExternalActuatorInterface>& converter,
                                              MultiSensorController* sensor_controller, DeviceContext& context) {
  const auto make = [&](const ActuatorEntry& entry,
                        auto device) -> StatusOr<std::shared_ptr<GenericActuatorController>> {
    ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(std::move(device)));
    ASSIGN_OR_RETURN(auto actuator_driver, entry.constructor(std::move(client), entry.module_spec));
    CHECK(actuator_driver.get() != nullptr);
    const bool has_model = entry.ltc_mode == LtcMode::kSoftware && entry.ltc_configuration != nullptr;
    return std::make_shared<GenericActuatorController>(
        std::move(actuator_driver),
        ActuatorControllerOptions{
            .converter = kDisableActuatorTuning.Get() ? nullptr : converter,
            .motion_sensor_controller = context.GetController<MotionSensorController>().value_or(nullptr),
            .ltc_controller = has_model ? MakeLtcController(*entry.ltc_configuration) : nullptr,
            .ltc_mode = entry.ltc_mode,
            .alignment_interval = entry.alignment_interval,
            .allow_deferred_power_down = entry.power_flag && !kEnableForcePowerdown.Get(),
            .allow_stream_on_delay = options.actuator_option});
  };
  const auto attach = [&](const ActuatorEntry&, const CameraId& camera, const auto& controller) {
    CHECK(sensor_controller != nullptr);
    controller->RegisterSensorObservers(*sensor_controller, camera);
    context.AddController<ActuatorController>(controller, camera);
  };
  return ShareAmongCameras(options.actuator_entries, actuator_devices_, *options.model_data_controller, make, attach);
}

Status LensDevices::CreateAmberlynControllers(const GenericDeviceContextOptions& options,
                                              const EepromCalibration& calibration, DeviceContext& context) {
  const auto make = [&](const AmberlynEntry& entry, auto device) -> StatusOr<std::shared_ptr<AmberlynController>> {
    const auto found = calibration.controllers().find(entry.module_spec);
    if (found == calibration.controllers().end()) {
      LOG(WARNING) << "No associated calibration data for this amberlyn peripheral: " << entry.name;
      return nullptr;
    }
    AmberlynCalibration codes;  // a simulated calibration has none
    if (const auto* eeprom = dynamic_cast<const GenericCalibrationDataController*>(found->second.get())) {
      codes = eeprom->GetAmberlynCalibration().value_or(codes);
    }
    ASSIGN_OR_RETURN(auto client, QmisClientWithEventThread::Create(std::move(device), "aperture", ""));
    ASSIGN_OR_RETURN(auto mapper, MakeDiscreteValueMapper(entry.mapper_type, entry.fixed_values, codes));
    ASSIGN_OR_RETURN(auto driver, entry.constructor(std::move(client), std::move(mapper)));
    ASSIGN_OR_RETURN(auto settling_model, MakeSettlingModel(entry), "Failed to create transition settling model.");
    return std::make_shared<GenericAmberlynController>(
        std::move(driver),
        AmberlynControllerOptions{entry.default_value, std::move(settling_model),
                                  context.GetController<MotionSensorController>().value_or(nullptr)});
  };
  const auto attach = [&](const AmberlynEntry&, const CameraId& camera, const auto& controller) {
    context.AddController<AmberlynController>(controller, camera);
  };
  return ShareAmongCameras(options.amberlyn_entries, amberlyn_devices_, *options.model_data_controller, make, attach);
}

}  // namespace rezaz
