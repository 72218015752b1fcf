/*
 * Builds and registers the controllers that devices have in common, one group for each step. Make
 * puts each new controller under the interface by which others look it up, so a step finds what
 * earlier ones left either there or in the members of the context. The calibration read with the
 * peripheral devices later feeds the lens, tuning, calibration and white balance controllers, and
 * the sensor properties give the number of face detectors. A part the device needs ends its step
 * with an error status, while a missing spectral sensor or display reader is logged and its
 * controllers are left out.
 */
#include "rezaz/controllers/generic_device_context.h"

#include <fcntl.h>

#include <map>
#include <sstream>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/adaptive_stream/murlane_adaptive_stream_controller.h"
#include "rezaz/controllers/adaptive_stream/murlane_multicam_adaptive_stream_controller.h"
#include "rezaz/controllers/aizoom/aizoom_controller_impl.h"
#include "rezaz/controllers/autocal/prebuilt_autocal_controller.h"
#include "rezaz/controllers/blur_refinement/murlane_blur_refinement_controller.h"
#include "rezaz/controllers/bokeh/murlane_portrait_blur_controller.h"
#include "rezaz/controllers/bokeh/murlane_video_bokeh_controller.h"
#include "rezaz/controllers/buffer/qmis_buffer_controller.h"
#include "rezaz/controllers/display/real_display_brightness_controller.h"
#include "rezaz/controllers/display_state_transition/display_state_transition_controller_impl.h"
#include "rezaz/controllers/eaf/murlane_eaf_controller.h"
#include "rezaz/controllers/eco/murlane_eco_controller.h"
#include "rezaz/controllers/eis/murlane_eis_controller.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/controllers/face_authentication/face_authentication_controller.h"
#include "rezaz/controllers/face_detection/ensemble_face_detection_controller.h"
#include "rezaz/controllers/flash_and_ranging.h"
#include "rezaz/controllers/graph_cached_data/graph_cached_data_controller.h"
#include "rezaz/controllers/hlg_to_sdr/sw_hlg_to_sdr_controller.h"
#include "rezaz/controllers/ilk/ilk_controller.h"
#include "rezaz/controllers/make_3a_controllers.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller_proxy.h"
#include "rezaz/controllers/page_release/page_release_controller.h"
#include "rezaz/controllers/powerhal/generic_powerhal_controller.h"
#include "rezaz/controllers/proxy_camera/make_proxy_camera_controller.h"
#include "rezaz/controllers/proxy_camera/proxy_model_data_controller.h"
#include "rezaz/controllers/rectiface/identity_rectiface_controller.h"
#include "rezaz/controllers/rectiface/murlane_rectiface_controller.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/controllers/roi_tracking/roi_tracking_controller_implementation.h"
#include "rezaz/controllers/scheduling/scheduling_controller.h"
#include "rezaz/controllers/smart_read_ahead/smart_read_ahead_controller.h"
#include "rezaz/controllers/spectral/spectral_controller.h"
#include "rezaz/controllers/system_imu_aux_channel/shared_aux_channel_controller.h"
#include "rezaz/controllers/thread_pool/thread_pool_controller.h"
#include "rezaz/drivers/sensors/sensor_driver.h"
#include "rezaz/drivers/spectral/spectral_driver.h"
#include "rezaz/qmis/device/poll_interrupt.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz_iq/controller/ruz_tuning_factory.h"

namespace rezaz {
namespace {

constexpr char kTopNode[] = "/dev/qmis-top";

// Read only when the options report a system IMU. Without one no auxiliary channel controller is
// registered, whichever way this is set.
constexpr Property<bool> kSharedAuxChannel{
    "vendor.camera.debug.system_imu_aux_channel_controller.shared_aux_channel_enabled", true,
    "false: each stabiliser has a channel of its own to the motion sensor"};
// Read through Find, so when the property is not set options.display_brightness_default decides,
// and not the false given here.
constexpr Property<bool> kEnableDisplayBrightness{"vendor.camera.debug.enable_display_brightness", false,
                                                  "when set: whether exposure and white balance know of the displays"};
constexpr Property<bool> kFaceDetectionThreadPool{"vendor.camera.debug.enable_face_detection_thread_pool", true,
                                                  "false: each session detects faces on a thread of its own"};
// Only 0 is told apart: 1 and any other value give the Murlane controller, and the mode counts
// only where options.has_rectiface is set.
constexpr Property<int32_t> kRectifaceMode{"vendor.camera.debug.rectiface_controller.mode", 1,
                                           "0: faces are left as they are, and nothing is steadied"};
constexpr Property<bool> kEnableSpectral{"vendor.camera.debug.enable_spectral", true, "false: no spectral sensor"};
constexpr Property<bool> kRequestTranslator{
    "vendor.camera.debug.enable_request_translator", false,
    "the graph's work queue knows to which request a frame belongs; a ranked one sorts by it"};

}  // namespace

GenericDeviceContext::GenericDeviceContext() = default;
GenericDeviceContext::~GenericDeviceContext() = default;

// The pools take their sizes from the configuration that the registered controller holds, so the
// threads and what users of SchedulingController read agree. The external task pool has to exist
// before the 3A, per-camera and software steps, which fail without it.
Status GenericDeviceContext::CreateSchedulingControllers(const SchedulingCustomizer& adjust) {
  const auto scheduling = Make<SchedulingController>(MakeSchedulingConfiguration(adjust));
  const SchedulingThreadsConfig& threads = scheduling->configuration().thread_configs;
  LOG(INFO) << "Creating thread pool controller with persist threads: " << (threads.persist_threads ? "true" : "false");
  Make<ThreadPoolController>(threads.initial_thread_count, threads.persist_threads);
  Make<ExternalTaskController, ExternalTaskControllerImpl>(threads.external_task_pool_size);
  return OkStatus();
}

// Passes the context itself, so that the controllers are registered here. What comes back is kept
// for CreateActuatorControllers in the per-camera step; on failure the member keeps its old value.
Status GenericDeviceContext::Create3aControllers(const GenericDeviceContextOptions& options,
                                                 std::shared_ptr<Z3aParserController> parser) {
  ASSIGN_OR_RETURN(external_3a_state_, Make3aControllers(options, std::move(parser), *this));
  return OkStatus();
}

// Only the reading of the calibration decides the status; the two calls before it report nothing
// to this step. The lens devices opened here are what CreatePerCameraControllers later builds its
// stabiliser and actuator controllers on.
Status GenericDeviceContext::CreatePeripheralDevices(const GenericDeviceContextOptions& options) {
  RegisterFlashAndRanging(options, *this);
  lens_devices_.Open(options);
  return calibration_.Read(options);
}

// Drivers and descriptions are paired by index, which is why differing lengths are fatal. This has
// to run before CreateCommonSoftwareControllers, which counts the entries to size face detection.
void GenericDeviceContext::RegisterSensorStaticInfo(Span<const SensorModuleDescription> identifiers,
                                                    Span<const std::unique_ptr<SensorDriver>> sensor_drivers) {
  CHECK_EQ(sensor_drivers.size(), identifiers.size())
      << "The number of sensor drivers doesn't match the number of sensor devices.";
  for (size_t i = 0; i < identifiers.size(); ++i) {
    // A missing sensor still gets an entry, with default properties. Three different modules of
    // which one has a null driver give three entries. try_emplace keeps the first entry if a
    // module spec comes twice, so a repeated one does not add to the count.
    sensor_static_info_.try_emplace(identifiers[i].description.module_spec, sensor_drivers[i] != nullptr
                                                                                ? sensor_drivers[i]->GetProperties()
                                                                                : rezaz_api::SensorStaticProperties());
  }
}

// Needs the results of the 3A and peripheral steps: external_3a_state_ goes to the actuators and
// calibration_ to several controllers below. The buffer controller has to be registered before the
// display observers, which look it up.
Status GenericDeviceContext::CreatePerCameraControllers(
    const GenericDeviceContextOptions& options, std::shared_ptr<MultiSensorController> multi_sensor_controller) {
  // Checked up front because Find further down would turn a missing controller into a null pointer
  // without any error.
  RETURN_IF_ERROR(GetController<ExternalTaskController>().status());
  // Null without an error means that there are no proxy cameras. With them, users who look up the
  // model data get a wrapper around the original, while RegisterCalibration below still asks the
  // original directly.
  ASSIGN_OR_RETURN(const auto proxy_cameras, MakeProxyCameraController(*options.model_data_controller));
  if (proxy_cameras != nullptr) {
    AddController<ProxyCameraController>(proxy_cameras);
    Make<ModelSpecificDataController, ProxyModelDataController>(options.model_data_controller, proxy_cameras);
  } else {
    AddController<ModelSpecificDataController>(options.model_data_controller);
  }

  if (options.system_imu_present && kSharedAuxChannel.Get()) {
    Make<AuxChannelController, SharedAuxChannelController>();
  } else if (options.system_imu_present) {
    Make<AuxChannelController, DedicatedAuxChannelController>();
  }
  // Null settings stand for the defaults. The external task controller is registered under an
  // interface other than TaskSubmitter, hence the cast at run time; it gives null if the
  // implementation is not a TaskSubmitter too.
  AddController<MotionSensorController>(MotionSensorControllerProxy::Make(
      options.motion_sensor_settings != nullptr ? *options.motion_sensor_settings : MotionSensorControllerOptions(),
      std::dynamic_pointer_cast<TaskSubmitter>(Find<ExternalTaskController>())));
  RETURN_IF_ERROR(lens_devices_.CreateOisControllers(options, multi_sensor_controller.get(), *this));
  RETURN_IF_ERROR(
      lens_devices_.CreateActuatorControllers(options, external_3a_state_, multi_sensor_controller.get(), *this));
  RETURN_IF_ERROR(lens_devices_.CreateAmberlynControllers(options, calibration_, *this));
  if (kEnableDisplayBrightness.Find().value_or(options.display_brightness_default)) {
    Make<DisplayBrightnessController, RealDisplayBrightnessController>(options.display_brightness_option);
  }
  if (options.spectral_present && kEnableSpectral.Get()) {
    CreateSpectralController(options.spectral_settings != nullptr ? *options.spectral_settings
                                                                  : SpectralDriverConfig());
  }

  // The opened device is moved into the client and the client into the buffer controller, so the
  // node stays with that controller. Failing to open it ends the step, unlike a failing spectral
  // sensor above.
  ASSIGN_OR_RETURN(auto top_device, options.device_opener->Open(kTopNode, O_RDWR, BlockDevice::kTop));
  ASSIGN_OR_RETURN(auto top_client, QmisClient::Create(std::move(top_device)), kTopNode);
  Make<BufferManagementController, QmisBufferController>(std::move(top_client));

  RETURN_IF_ERROR(RegisterCalibration(*options.model_data_controller));
  CreateTuningController(options.tuning_device_code);
  if (options.ai_zoom_enabled) Make<AiZoomController, AiZoomControllerImpl>();
  if (options.display_reader_config != 0) RETURN_IF_ERROR(CreateDisplayObservers(options.display_reader_config));
  Make<GraphCachedDataController>();
  return OkStatus();
}

// A failure to make the interrupt is returned and ends the per-camera step, but a failing reader
// costs only the two controllers below and the step goes on. Users of either therefore have to
// cope with its absence.
Status GenericDeviceContext::CreateDisplayObservers(uint32_t displays_mask) {
  ASSIGN_OR_RETURN(auto interrupt, PollInterrupt::Create(MakeSyscallInterface()));
  auto reader = DisplayStateReader::Create(displays_mask, std::move(interrupt), MakeSyscallInterface());
  if (!reader.ok()) {
    LOG(ERROR) << "DisplayStateTransition controller was not created: " << reader.status();
    return OkStatus();
  }
  const auto transitions =
      Make<DisplayStateTransitionController, DisplayStateTransitionControllerImpl>(*std::move(reader));
  // Made only after the reader has succeeded, because it works from the display transitions. Find
  // would hand it a null buffer controller if that were not yet registered.
  Make<FaceAuthenticationController>(transitions, Find<BufferManagementController>());
  return OkStatus();
}

// Returns nothing, so a driver that cannot be made leaves the device without these controllers but
// does not stop the step.
void GenericDeviceContext::CreateSpectralController(const SpectralDriverConfig& config) {
  StatusOr<std::shared_ptr<SpectralDriver>> driver = SpectralDriver::Create(config);
  if (!driver.ok()) {
    LOG(ERROR) << "Failed to create spectral driver with error: " << driver.status();
    return;
  }
  const auto controller = Make<FlickerController, SpectralController>(*std::move(driver));
  // The same object is registered a second time, under another interface. Flicker and ambient
  // light users thus share one controller and one driver.
  if (config.enable_ambient_and_torch) AddController<AmbientLightController>(controller);
}

// Needs the calibration to have been read and sets tuning_controller_, which GetTuningController
// and the Ilk controller rely on afterwards.
void GenericDeviceContext::CreateTuningController(uint32_t device_code) {
  const auto& controllers = calibration_.controllers();
  std::vector<ModuleLscCalibration> lens_shading;
  // The copy into a std::map puts the modules in the order of their keys, so the list handed to
  // the tuning does not depend on the order of the source container.
  for (const auto& [module, calibration] : std::map(controllers.begin(), controllers.end())) {
    // A module without lens shading calibration is left out and nothing is logged. If none has
    // any, the tuning controller is still made, with an empty list.
    if (auto shading = calibration->GetLensShadingCalibration(); shading.ok()) {
      lens_shading.push_back({(std::ostringstream() << module).str(), module, *std::move(shading)});
    }
  }
  tuning_controller_ = MakeRuzTuningController(ProductId{device_code}, lens_shading);
  AddController<TuningController>(tuning_controller_);
  // Exposure is made in the 3A step, before there is a tuning controller, so it is given one
  // afterwards. A device without an exposure controller skips this.
  if (const auto exposure = Find<AutoExposureController>()) exposure->SetTuningController(tuning_controller_);
}

// Needs both the calibration and the white balance controller, so it has to come after the
// peripheral and 3A steps. Modules that cannot be read are logged and left out: with two modules
// of which one fails, the controller still gets a map with one entry.
Status GenericDeviceContext::ShareWhiteBalanceCalibration() {
  std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>> white_balance;
  for (const auto& [module, calibration] : calibration_.controllers()) {
    if (auto entries = calibration->GetWhiteBalanceCalibration(); entries.ok()) {
      white_balance.emplace(module, *std::move(entries));
    } else {
      LOG(ERROR) << "Failure retrieving white balance cal data for " << module << ": " << entries.status();
    }
  }
  // With no data at all the controller is not even looked up, so its absence is an error only when
  // there is something to give it.
  if (white_balance.empty()) return OkStatus();

  ASSIGN_OR_RETURN(const auto awb, GetController<AutoWhiteBalanceController>(),
                   "Failed to get AWB controller at this stage. Creation ordering issue?");
  // A refusal is logged and the step still succeeds; white balance then goes on without this data.
  if (const Status status = awb->AwbAuxiliaryOperation(white_balance); !status.ok()) {
    LOG(ERROR) << "Failure to set calibration data for AWB controller: " << status;
  }
  return OkStatus();
}

// Registers one calibration controller for each module, told apart by camera id. The first module
// without an id ends the loop with an error, and those registered before it stay registered.
Status GenericDeviceContext::RegisterCalibration(const ModelSpecificDataController& model_data) {
  for (const auto& [module, calibration] : calibration_.controllers()) {
    ASSIGN_OR_RETURN(const CameraId camera, model_data.GetCameraIdFromModuleSpec(module));
    AddController<CalibrationDataController>(calibration, camera);
  }
  return OkStatus();
}

// Uses the tuning controller, sensor properties and external task controller left by earlier
// steps. Only a missing external task controller makes it fail; the other features are simply made
// or left out as options and properties say.
Status GenericDeviceContext::CreateCommonSoftwareControllers(
    const GenericDeviceContextOptions& options, std::shared_ptr<TuningController>,
    std::shared_ptr<MultiSensorController>, std::shared_ptr<Controller> optional_controller,
    std::function<void(std::shared_ptr<PowerHalController>)> power_hal_receiver) {
  LOG(INFO) << "Start to create common software controllers";
  Make<EcoController, MurlaneEcoController>();
  if (options.has_eis) {
    // The names are bound by position, not by the names of the fields. A change in the order of
    // the fields in the options has to be followed here, and in the rectiface settings below as
    // well, or values of like type are swapped without an error.
    const auto [reduced_lookahead, crop_window_sample_interval, camera_data_enabled] = options.eis_settings;
    Make<EisController, MurlaneEisController>(
        MurlaneEisController::Settings{reduced_lookahead, crop_window_sample_interval, camera_data_enabled});
  }
  if (options.has_rectiface && kRectifaceMode.Get() == 0) {
    Make<RectifaceController, IdentityRectifaceController>();
  } else if (options.has_rectiface) {
    const auto [query_interval_option, camera_data_enabled] = options.rectiface_settings;
    Make<RectifaceController, MurlaneRectifaceController>(
        MurlaneRectifaceController::Settings{query_interval_option, camera_data_enabled});
  }
  if (options.has_autocal) {
    Make<AutocalController, PrebuiltAutocalController>(options.autocal_calibration_source);
  }
  const AdaptiveStreamOptions adaptive_stream = {options.fusion_zoom_range, options.tele_always_on};
  Make<AdaptiveStreamController, MurlaneAdaptiveStreamController>(adaptive_stream);
  if (kEnableMulticamRouting.Get()) {
    Make<MulticamAdaptiveStreamController, MurlaneMulticamAdaptiveStreamController>(adaptive_stream);
  }
  // The property alone decides whether the controller exists. The option is only passed on to it,
  // as false when it is not set.
  if (kForceBlurRefinementOn.Get()) {
    Make<BlurRefinementController, MurlaneBlurRefinementController>(options.blur_refinement_setting.value_or(false));
  }
  if (kForceEafOn.Get()) Make<EafController, MurlaneEafController>();
  Make<HlgToSdrController, SwHlgToSdrController>();
  // Takes the pointer as it stands now, so the tuning controller has to have been made in the
  // per-camera step.
  if (options.ilk_enabled) Make<IlkController>(tuning_controller_);
  ASSIGN_OR_RETURN(const auto external_tasks, GetController<ExternalTaskController>());
  if (kEnableFaceDetection.Get()) {
    // The count is that of the registered module specs, including sensors whose driver is missing;
    // it is 0 if RegisterSensorStaticInfo has not run.
    Make<FaceDetectionController, EnsembleFaceDetectionController>(EnsembleFaceDetectionController::Options{
        .detector_count = static_cast<int32_t>(sensor_static_info_.size()),
        .external_tasks = external_tasks,
        .use_thread_pool = kFaceDetectionThreadPool.Get(),
    });
  }
  if (options.has_roi_tracking) Make<RoiTrackingController, RoiTrackingControllerImplementation>();
  if (options.video_bokeh) Make<VideoBokehController, MurlaneVideoBokehController>(*options.video_bokeh);
  if (options.portrait_blur) Make<PortraitBlurController, MurlanePortraitBlurController>(*options.portrait_blur);
  // This one is known only as a Controller, so its id has to be spelled out; Make takes it from
  // the interface type.
  if (optional_controller != nullptr) {
    AddController({ControllerId::kToneMappingCollaborator, std::nullopt}, std::move(optional_controller));
  }
  Make<SmartReadAheadController>(options.model_data_controller->GetReadAheadFiles());
  Make<PageReleaseController>(Find<ExternalTaskController>());
  if (kRequestTranslator.Get()) Make<RequestTranslator>();
  // The lambda holds its own shared pointer to the model data, so it stays valid after the options
  // are gone, and it asks for the level when called instead of fixing it now.
  const auto power_hal = Make<PowerHalController, GenericPowerHalController>(
      std::make_shared<CameraPowerHalImpl>(),
      [model_data = options.model_data_controller] { return model_data->GetPaKillDuringLaunchLevel(); },
      options.power_hal_option);
  // Empty by default, and an empty std::function must not be called.
  if (power_hal_receiver) power_hal_receiver(power_hal);
  LOG(INFO) << "Finish to create common software controllers";
  return OkStatus();
}

std::shared_ptr<TuningController> GenericDeviceContext::GetTuningController() const {
  CHECK(tuning_controller_ != nullptr) << "tuning controller is null";
  return tuning_controller_;
}

}  // namespace rezaz
