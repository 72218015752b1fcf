#include "rezaz/controllers/make_3a_controllers.h"

#include <utility>

#include "platform/algorithms/z3a/communication_manager.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/exposure_decision/generic_exposure_decision_controller.h"
#include "rezaz/controllers/external_3a/external_auto_exposure_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_focus_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_scene_detection_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_white_balance_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_flicker_processing_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_saliency_controller_proxy.h"
#include "rezaz/controllers/generic_device_context_options.h"
#include "rezaz/controllers/multicam_3a/multicam_3a_controller_impl.h"
#include "rezaz/controllers/simple_3a/simple_auto_exposure_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_focus_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_scene_detection_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_white_balance_controller.h"
#include "rezaz/controllers/software_focus_value/prebuilt_software_focus_value_controller.h"
#include "rezaz_iq/z3agui/debug_intercept_controller_impl.h"

namespace rezaz {
namespace {

constexpr Property<bool> kForceSimpleAe{
    "vendor.camera.debug.force_simple_ae", false,
    "a simple exposure controller takes the place of the 3A library's; unset: as the product has it"};
constexpr Property<bool> kForceSimpleAf{
    "vendor.camera.debug.force_simple_af", false,
    "a simple focus controller takes the place of the 3A library's; unset: as the product has it"};
constexpr Property<bool> kForceSimpleAwb{
    "vendor.camera.debug.force_simple_awb", false,
    "a simple white-balance controller takes the place of the 3A library's; unset: as the product has it"};
constexpr Property<bool> kForceSimpleAsd{"vendor.camera.debug.force_simple_asd", false,
                                         "no scenes are detected; unset: as the product has it"};
// Graphs go by whether the controllers of the next two are there.
constexpr Property<bool> kEnableMulticam3aController{
    "vendor.camera.debug.enable_multicam_3a_controller", false,
    "3A's wishes for a camera come from the multi-camera 3A controller"};
constexpr Property<bool> kEnableAeDeciderNode{"vendor.camera.debug.enable_ae_decider_node", false,
                                              "a late exposure node does not hold up the sensor"};
constexpr Property<bool> kMulticam3aInAf{"vendor.camera.debug.enable_multicam_3a_controller_in_af", false,
                                         "focus takes part in enable_multicam_3a_controller"};
constexpr Property<bool> kSaliency{"vendor.camera.debug.enable_saliency", false,
                                   "saliency, where the 3A library has it; unset: as the product has it"};

constexpr uint32_t kLibraryProductCode = 1;  // the same on every device

struct Algorithms : z3a_coordinator::External3aAlgorithms {
  const GenericDeviceContextOptions& options;
  std::shared_ptr<Z3aParserController> parser;
};

template <typename T>
std::shared_ptr<T> Announced(std::string_view words, std::shared_ptr<T> controller) {
  LOG(INFO) << words << controller->GetName();
  return controller;
}

std::shared_ptr<AutoExposureController> MakeExposureController(const Algorithms& algorithms) {
  if (kForceSimpleAe.Find().value_or(algorithms.options.force_simple_ae_default)) {
    return Announced("Using internal AE controller: ", std::make_shared<SimpleAutoExposureController>());
  }
  return Announced("Using external AE controller: ",
                   std::make_shared<ExternalAutoExposureControllerProxy>(algorithms.coordinator, algorithms.parser,
                                                                         algorithms.options.camera_ids));
}

// `multicam` may be null.
std::shared_ptr<AutoFocusController> MakeFocusController(const Algorithms& algorithms,
                                                         std::shared_ptr<Multicam3aController> multicam) {
  if (kForceSimpleAf.Find().value_or(algorithms.options.force_simple_af_default)) {
    return Announced("Using internal AF controller: ",
                     std::make_shared<SimpleAutoFocusController>(std::make_unique<AfStateMachine>(),
                                                                 std::make_unique<SimpleCdafAlgorithm>()));
  }
  if (!kMulticam3aInAf.Get()) multicam = nullptr;
  return Announced("Using external AF controller: ",
                   std::make_shared<ExternalAutoFocusControllerProxy>(
                       algorithms.coordinator, algorithms.parser, std::move(multicam), algorithms.options.camera_ids));
}

std::shared_ptr<AutoWhiteBalanceController> MakeWhiteBalanceController(const Algorithms& algorithms) {
  if (kForceSimpleAwb.Find().value_or(algorithms.options.force_simple_awb_default) ||
      algorithms.coordinator == nullptr) {
    return Announced("Using internal AWB controller: ", std::make_shared<SimpleAutoWhiteBalanceController>());
  }
  return Announced("Using external AWB controller: ",
                   std::make_shared<ExternalAutoWhiteBalanceControllerProxy>(algorithms.coordinator, algorithms.parser,
                                                                             algorithms.options.camera_ids));
}

std::shared_ptr<AutoSceneDetectionController> MakeSceneDetectionController(const Algorithms& algorithms) {
  const GenericDeviceContextOptions& options = algorithms.options;
  if (kForceSimpleAsd.Find().value_or(options.force_simple_asd_default) || algorithms.coordinator == nullptr) {
    return Announced("Using internal ASD controller: ", std::make_shared<SimpleAutoSceneDetectionController>());
  }
  return Announced("Using external ASD controller: ",
                   std::make_shared<ExternalAutoSceneDetectionControllerProxy>(
                       algorithms.coordinator, algorithms.parser, options.camera_ids, options.asd_option));
}

void AddOptionalControllers(const Algorithms& algorithms, DeviceContext& context) {
  const GenericDeviceContextOptions& options = algorithms.options;
  if (kSaliency.Find().value_or(options.saliency_enabled.value_or(false)) && algorithms.saliency != nullptr) {
    const bool enable_dsp = kEnableVqp.Find().value_or(options.vqp_enabled_default);
    context.AddController<SaliencyController>(
        Announced("Using external Saliency controller: ",
                  std::make_shared<ExternalSaliencyControllerProxy>(algorithms.saliency, enable_dsp)));
  }
  if (kEnableFlickerProcessing.Find().value_or(options.flicker_processing_default) && algorithms.flicker != nullptr) {
    context.AddController<FlickerProcessingController>(
        Announced("Using external flicker processing controller: ",
                  std::make_shared<ExternalFlickerProcessingControllerProxy>(algorithms.flicker)));
  }
  if (options.prebuilt_swfv_enabled) {
    context.AddController<SoftwareFocusValueController>(
        Announced("Using prebuilt SoftwareFocusValue controller: ",
                  std::make_shared<PrebuiltSoftwareFocusValueController>(
                      context.GetController<DebugInterceptController>().value_or(nullptr))));
  }
  if (kEnableAeDeciderNode.Get()) {
    context.AddController<ExposureDecisionController>(std::make_shared<GenericExposureDecisionController>());
  }
}

}  // namespace

StatusOr<std::shared_ptr<ExternalActuatorInterface>> Make3aControllers(const GenericDeviceContextOptions& options,
                                                                       std::shared_ptr<Z3aParserController> parser,
                                                                       DeviceContext& context) {
  ASSIGN_OR_RETURN(const auto external_tasks, context.GetController<ExternalTaskController>());
  const z3a_coordinator::External3aDeviceInfo device = {
      .task_submitter = std::dynamic_pointer_cast<TaskSubmitter>(external_tasks),
      .product_code = kLibraryProductCode,
      .revision = SystemProperties::GetInstance().Get("ro.revision", "")};
  const Algorithms algorithms{z3a_coordinator::CreateExternal3aAlgorithms(device, {}), options, std::move(parser)};

  if (auto* const debug_tool = z3a_coordinator::CommunicationManager::GetSharedInstance()) {
    context.AddController<DebugInterceptController>(std::make_shared<DebugInterceptControllerImpl>(debug_tool));
  }
  std::shared_ptr<Multicam3aController> multicam;
  if (kEnableMulticam3aController.Get()) {
    multicam = Announced("Using Multicam3A controller: ",
                         std::make_shared<Multicam3aControllerImpl>(z3a_coordinator::GetOrCreateMulticamSyncManager()));
    context.AddController<Multicam3aController>(multicam);
  }
  context.AddController<AutoExposureController>(MakeExposureController(algorithms));
  context.AddController<AutoFocusController>(MakeFocusController(algorithms, std::move(multicam)));
  context.AddController<AutoWhiteBalanceController>(MakeWhiteBalanceController(algorithms));
  context.AddController<AutoSceneDetectionController>(MakeSceneDetectionController(algorithms));
  AddOptionalControllers(algorithms, context);
  return algorithms.actuator;
}

}  // namespace rezaz
