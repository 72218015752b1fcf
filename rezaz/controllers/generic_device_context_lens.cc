// The steps of the generic device context that make the controllers of ranging sensor, stabilisers, lens actuators and
// apertures.
#include <fcntl.h>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/actuator/generic_actuator_controller.h"
#include "rezaz/controllers/amberlyn/generic_amberlyn_controller.h"
#include "rezaz/controllers/calibration_data/generic_calibration_data_controller.h"
#include "rezaz/controllers/generic_device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/drivers/amberlyn/discrete_value_mapper.h"
#include "rezaz/drivers/ois/ois_driver_proxy.h"
#include "rezaz/drivers/tof/tof_driver_proxy.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/utils/telemetry/qmis_quor_client.h"

namespace rezaz {
namespace {

constexpr Property<bool> kForcePowerDown{"vendor.camera.debug.enable_force_powerdown", false,
                                         "stabilisers and lenses go off between two configurations of a session"};
constexpr Property<bool> kDisableActuatorTuning{"vendor.camera.debug.disable_actuator_tuning", false,
                                                "the lens drivers convert positions, not the focus library"};

// Makes a controller for each entry with a device, and calls `attach` with it for each entry of that module.
template <typename Entry, typename MakeFunction, typename AttachFunction>
Status ShareAmongCameras(const std::vector<Entry>& entries, std::vector<std::unique_ptr<Device>>& devices,
                         const ModelSpecificDataController& model_data, MakeFunction make, AttachFunction attach) {
  for (size_t i = 0; i < devices.size(); ++i) {
    if (devices[i] == nullptr) continue;
    ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(std::move(devices[i])), entries[i].device_node);
    ASSIGN_OR_RETURN(const auto controller, make(entries[i], std::move(client)), entries[i].device_node);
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

Status GenericDeviceContext::CreateTof(const RealDeviceFactory& opener, const TofEntry& entry) {
  std::unique_ptr<QmisClient> client;
  if (entry.device_name.starts_with("/dev/qmis")) {
    ASSIGN_OR_RETURN(auto device, opener.Open(entry.device_name, O_RDWR, BlockDevice::kTimeOfFlight));
    ASSIGN_OR_RETURN(client, QmisQuorClient::Create(std::move(device)));
  }
  ASSIGN_OR_RETURN(auto tof_driver, entry.constructor(std::move(client)));
  CHECK(tof_driver.get() != nullptr);
  auto tof = std::make_shared<TofDriverProxy>(std::move(tof_driver));
  if (const Status status = tof->PowerUp(); !status.ok()) {
    LOG(ERROR) << "Tof device " << tof->GetName() << " (" << entry.device_name
               << ") failed to power up, disabling it: " << status;
    return OkStatus();
  }
  RETURN_IF_ERROR(tof->PowerDown());
  AddController<TofController>(std::move(tof));
  return OkStatus();
}

Status GenericDeviceContext::CreateOisControllers(const GenericDeviceContextOptions& options,
                                                  MultiSensorController* sensor_controller) {
  const auto make = [&](const OisEntry& entry, auto client) -> StatusOr<std::shared_ptr<OisDriverProxy>> {
    std::unique_ptr<OisDriver> ois_driver = entry.constructor(std::move(client), entry.module_spec);
    CHECK(ois_driver.get() != nullptr);
    return std::make_shared<OisDriverProxy>(
        std::move(ois_driver),
        OisProxyOptions{.task_submitter = std::dynamic_pointer_cast<TaskSubmitter>(Find<ExternalTaskController>()),
                        .aux_channel = Find<AuxChannelController>(),
                        .alignment_interval = entry.sampling_interval,
                        .allow_deferred_power_down = entry.power_flag && !kForcePowerDown.Get(),
                        .stream_on_delay = entry.stream_on_delay,
                        .allow_async_stream_on = entry.async_stream_on});
  };
  const auto attach = [&](const OisEntry& entry, const CameraId& camera, const auto& proxy) {
    CHECK(sensor_controller != nullptr) << "sensor controller shouldn't be nullptr";
    proxy->RegisterSensorObservers(*sensor_controller, camera);
    proxy->SetBinningFactor(camera, entry.binning_factor);
    AddController<OisController>(proxy, camera);
  };
  return ShareAmongCameras(options.ois_entries, ois_devices_, *options.model_data_controller, make, attach);
}

Status GenericDeviceContext::CreateActuatorControllers(const GenericDeviceContextOptions& options,
                                                       MultiSensorController* sensor_controller) {
  const auto make = [&](const ActuatorEntry& entry,
                        auto client) -> StatusOr<std::shared_ptr<GenericActuatorController>> {
    ASSIGN_OR_RETURN(auto actuator_driver, entry.constructor(std::move(client), entry.module_spec));
    CHECK(actuator_driver.get() != nullptr);
    const bool has_model = entry.ltc_mode == LtcMode::kSoftware && entry.ltc_configuration != nullptr;
    return std::make_shared<GenericActuatorController>(
        std::move(actuator_driver),
        ActuatorControllerOptions{.converter = kDisableActuatorTuning.Get() ? nullptr : external_3a_state_,
                                  .motion_sensor_controller = Find<MotionSensorController>(),
                                  .ltc_controller = has_model ? MakeLtcController(*entry.ltc_configuration) : nullptr,
                                  .ltc_mode = entry.ltc_mode,
                                  .alignment_interval = entry.sampling_interval,
                                  .allow_deferred_power_down = entry.power_flag && !kForcePowerDown.Get(),
                                  .allow_stream_on_delay = options.actuator_option});
  };
  const auto attach = [&](const ActuatorEntry&, const CameraId& camera, const auto& controller) {
    CHECK(sensor_controller != nullptr);
    controller->RegisterSensorObservers(*sensor_controller, camera);
    AddController<ActuatorController>(controller, camera);
  };
  return ShareAmongCameras(options.actuator_entries, actuator_devices_, *options.model_data_controller, make, attach);
}

Status GenericDeviceContext::CreateAmberlynControllers(const GenericDeviceContextOptions& options) {
  for (size_t i = 0; i < amberlyn_devices_.size(); ++i) {
    if (amberlyn_devices_[i] == nullptr) continue;
    const AmberlynEntry& entry = options.amberlyn_entries[i];
    const auto found = calibration_controllers_.find(entry.module_spec);
    if (found == calibration_controllers_.end()) {
      LOG(WARNING) << "No associated calibration data for this amberlyn peripheral: " << entry.name;
      continue;
    }
    AmberlynCalibration calibration;  // a simulated one has no codes
    if (const auto* eeprom = dynamic_cast<const GenericCalibrationDataController*>(found->second.get())) {
      calibration = eeprom->GetAmberlynCalibration().value_or(calibration);
    }
    ASSIGN_OR_RETURN(auto client, QmisClientWithEventThread::Create(std::move(amberlyn_devices_[i]), "aperture", ""));
    ASSIGN_OR_RETURN(auto mapper, MakeDiscreteValueMapper(entry.mapper_type, entry.fixed_values, calibration));
    ASSIGN_OR_RETURN(auto driver, entry.constructor(std::move(client), std::move(mapper)));
    ASSIGN_OR_RETURN(auto settling_model, MakeSettlingModel(entry), "Failed to create transition settling model.");
    ASSIGN_OR_RETURN(const CameraId camera,
                     options.model_data_controller->GetCameraIdFromModuleSpec(entry.module_spec));
    const AmberlynControllerOptions controller_options = {entry.default_value, std::move(settling_model),
                                                          Find<MotionSensorController>()};
    AddController<AmberlynController>(
        std::make_shared<GenericAmberlynController>(std::move(driver), controller_options), camera);
  }
  return OkStatus();
}

}  // namespace rezaz
