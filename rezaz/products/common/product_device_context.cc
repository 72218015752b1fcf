#include "rezaz/products/common/product_device_context.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/fd_event_relay/fd_event_relay_controller.h"
#include "rezaz/controllers/telemetry/session_telemetry_controller.h"
#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"
#include "rezaz/drivers/spectral/spectral_driver_config.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/utils/display_state_reader/display_state_reader.h"

namespace rezaz {
namespace {

SpectralDriverConfig RearSpectralSensor() {
  constexpr char kName[] = "spectral-rear";
  constexpr uint32_t kClear = 0b1;
  constexpr uint32_t kColours = 0b1110;
  constexpr uint32_t kFlickerChannel = 0b1'0000;
  return {
      .flicker_sampling_window_ms = 1000,
      .enable_ambient_and_torch = true,
      .ambient_settings = {{CameraPosition::kRear, {.sensor_name = kName, .channel_mask = kClear | kColours}}},
      .flicker_settings = {{CameraPosition::kRear,
                            {.sensor_name = kName, .channel_mask = kFlickerChannel, .fallback_channel_mask = kClear}}}};
}

}  // namespace

Status ProductDeviceContextBase::Build(ProductSetup setup, const RealDeviceFactory& device_opener) {
  setup.device_opener = setup.dpm.device_opener = &device_opener;
  RETURN_IF_ERROR(CreateDpmController(setup.dpm));
  RETURN_IF_ERROR(CreateSchedulingControllers([](SchedulingConfiguration* configuration) {
    configuration->scheduling_flags.require_push_to_queue_mode_wake_thread_tnr_align_node = true;
  }));
  RETURN_IF_ERROR(CreateZ3aControllers(setup));
  RETURN_IF_ERROR(CreateBlockDrivers({setup, setup.secure_operation, setup.sensor_modules}));

  RETURN_IF_ERROR(ShareWhiteBalanceCalibration());
  const auto exposure = Find<AutoExposureController>();
  const auto focus = Find<AutoFocusController>();
  const auto white_balance = Find<AutoWhiteBalanceController>();
  CHECK(exposure != nullptr && focus != nullptr && white_balance != nullptr);
  setup.model_data_controller = setup.make_model_data(
      {sensor_static_info_, exposure.get(), focus.get(), white_balance.get(), calibration_.controllers()});
  return CreateControllers(setup);
}

ProductSetup CommonProductSetup() {
  ProductSetup options;
  options.vqp_enabled_default = true;
  options.flicker_processing_default = true;
  options.has_eis = true;
  options.has_rectiface = true;
  options.ilk_enabled = true;
  options.fusion_zoom_range = {2.5f, 4.7f};
  options.blur_refinement_setting = false;
  options.display_brightness_default = true;
  options.display_reader_config = kDisplayTypePrimary;
  options.spectral_present = true;
  options.spectral_settings = std::make_shared<SpectralDriverConfig>(RearSpectralSensor());
  return options;
}

StatusOr<std::unique_ptr<DeviceContext>> MakeDeviceContext(
    const std::function<StatusOr<std::unique_ptr<DeviceContext>>(const RealDeviceFactory&)>& create) {
  // Every kernel device needs these from the moment it is opened.
  const auto telemetry = std::make_shared<TelemetryControllerImpl>();
  const auto session_telemetry = std::make_shared<SessionTelemetryController>(telemetry);
  const auto relay = std::make_shared<FdEventRelay>(MakeSyscallInterface());

  ASSIGN_OR_RETURN(std::unique_ptr<DeviceContext> context, create(RealDeviceFactory(session_telemetry, relay)));
  context->AddController<SessionTelemetryController>(session_telemetry);
  context->AddController<TelemetryController>(telemetry);
  context->AddController<FdEventRelayController>(std::make_shared<FdEventRelayController>(relay));

  // The camera works without the service, and each report tries again.
  if (const Status status = telemetry->ConnectStatsService(); !status.ok()) LOG(VERBOSE) << status;
  return context;
}

}  // namespace rezaz
