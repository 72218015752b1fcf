// The step of the generic device context that chooses and makes the 3A controllers.

#include "platform/algorithms/z3a/communication_manager.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/controllers/exposure_decision/generic_exposure_decision_controller.h"
#include "rezaz/controllers/external_3a/external_auto_exposure_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_focus_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_scene_detection_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_auto_white_balance_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_flicker_processing_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_saliency_controller_proxy.h"
#include "rezaz/controllers/generic_device_context.h"
#include "rezaz/controllers/multicam_3a/multicam_3a_controller_impl.h"
#include "rezaz/controllers/simple_3a/simple_auto_exposure_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_focus_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_scene_detection_controller.h"
#include "rezaz/controllers/simple_3a/simple_auto_white_balance_controller.h"
#include "rezaz/controllers/software_focus_value/prebuilt_software_focus_value_controller.h"
#include "rezaz_iq/z3agui/debug_intercept_controller_impl.h"

namespace rezaz {
namespace {

constexpr uint32_t kLibraryProductCode = 1;  // the same on every device

// The controller is made and registered while the arguments are evaluated, so the log line comes
// after the registration. The pointer must not be null; those from Make never are. As this returns
// nothing, callers can write `return Announce(...)` to leave a branch early.
void Announce(std::string_view words, const std::shared_ptr<Controller>& controller) {
  LOG(INFO) << words << controller->GetName();
}

}  // namespace

// Adds to the library's algorithms what the steps below also need, so that each takes a single
// argument. The options are held by reference, so an object of this type must not outlive the call
// of Create3aControllers that made it.
struct GenericDeviceContext::Algorithms : z3a_coordinator::External3aAlgorithms {
  const GenericDeviceContextOptions& options;
  std::shared_ptr<Z3aParserController> parser;
};

// Without an external task controller it returns before anything is made. The debug and
// multicamera controllers come first because later steps look them up: focus the latter, the
// software focus value the former. Made too late, they would be found as null and no error would
// tell.
Status GenericDeviceContext::Create3aControllers(const GenericDeviceContextOptions& options,
                                                 std::shared_ptr<Z3aParserController> parser) {
  ASSIGN_OR_RETURN(const auto external_tasks, GetController<ExternalTaskController>());
  const z3a_coordinator::External3aDeviceInfo device = {
      .task_submitter = std::dynamic_pointer_cast<TaskSubmitter>(external_tasks),
      .product_code = kLibraryProductCode,
      .revision = SystemProperties::GetInstance().Get("ro.revision", "")};
  // The result of the library fills the base class, which comes first in the braces, followed by
  // the two fields of Algorithms.
  const Algorithms algorithms{z3a_coordinator::CreateExternal3aAlgorithms(device, {}), options, std::move(parser)};
  // Kept in the context because `algorithms` ends with this call, while the actuator controllers
  // are made in a later step.
  external_3a_state_ = algorithms.actuator;

  // A null instance means that no debug controller is registered; Find then gives null to the
  // software focus value controller.
  if (auto* const debug_tool = z3a_coordinator::CommunicationManager::GetSharedInstance()) {
    Make<DebugInterceptController, DebugInterceptControllerImpl>(debug_tool);
  }
  if (GetBoolProperty("vendor.camera.debug.enable_multicam_3a_controller", false)) {
    Announce("Using Multicam3A controller: ",
             Make<Multicam3aController, Multicam3aControllerImpl>(z3a_coordinator::GetOrCreateMulticamSyncManager()));
  }
  CreateExposureController(algorithms);
  CreateFocusController(algorithms);
  CreateWhiteBalanceController(algorithms);
  CreateSceneDetectionController(algorithms);
  CreateOptional3aControllers(algorithms);
  return OkStatus();
}

void GenericDeviceContext::CreateExposureController(const Algorithms& algorithms) {
  // The option is only the default for the property. With the option true and the property set to
  // false, the external controller is made; with the property not set, the simple one.
  if (GetBoolProperty("vendor.camera.debug.force_simple_ae", algorithms.options.force_simple_ae_default)) {
    return Announce("Using internal AE controller: ", Make<AutoExposureController, SimpleAutoExposureController>());
  }
  Announce("Using external AE controller: ",
           Make<AutoExposureController, ExternalAutoExposureControllerProxy>(algorithms.coordinator, algorithms.parser,
                                                                             algorithms.options.camera_ids));
}

void GenericDeviceContext::CreateFocusController(const Algorithms& algorithms) {
  if (GetBoolProperty("vendor.camera.debug.force_simple_af", algorithms.options.force_simple_af_default)) {
    return Announce("Using internal AF controller: ",
                    Make<AutoFocusController, SimpleAutoFocusController>(std::make_unique<AfStateMachine>(),
                                                                         std::make_unique<SimpleCdafAlgorithm>()));
  }
  // Takes effect only together with enable_multicam_3a_controller. If this is true and the other
  // false, no multicamera controller was registered, Find gives null, and the proxy is made just
  // as if this were false.
  const bool in_step = GetBoolProperty("vendor.camera.debug.enable_multicam_3a_controller_in_af", false);
  Announce("Using external AF controller: ",
           Make<AutoFocusController, ExternalAutoFocusControllerProxy>(algorithms.coordinator, algorithms.parser,
                                                                       in_step ? Find<Multicam3aController>() : nullptr,
                                                                       algorithms.options.camera_ids));
}

void GenericDeviceContext::CreateWhiteBalanceController(const Algorithms& algorithms) {
  // The simple controller is also the fallback when the library gave no coordinator. Setting the
  // property to false therefore cannot force the external one.
  if (GetBoolProperty("vendor.camera.debug.force_simple_awb", algorithms.options.force_simple_awb_default) ||
      algorithms.coordinator == nullptr) {
    return Announce("Using internal AWB controller: ",
                    Make<AutoWhiteBalanceController, SimpleAutoWhiteBalanceController>());
  }
  Announce("Using external AWB controller: ",
           Make<AutoWhiteBalanceController, ExternalAutoWhiteBalanceControllerProxy>(
               algorithms.coordinator, algorithms.parser, algorithms.options.camera_ids));
}

void GenericDeviceContext::CreateSceneDetectionController(const Algorithms& algorithms) {
  const GenericDeviceContextOptions& options = algorithms.options;
  // Chosen by the same rule as white balance. asd_option reaches only the external controller and
  // has no effect on the simple one.
  if (GetBoolProperty("vendor.camera.debug.force_simple_asd", options.force_simple_asd_default) ||
      algorithms.coordinator == nullptr) {
    return Announce("Using internal ASD controller: ",
                    Make<AutoSceneDetectionController, SimpleAutoSceneDetectionController>());
  }
  Announce("Using external ASD controller: ",
           Make<AutoSceneDetectionController, ExternalAutoSceneDetectionControllerProxy>(
               algorithms.coordinator, algorithms.parser, options.camera_ids, options.asd_option));
}

// Unlike the four algorithms above, these have no built-in replacement: where a condition fails
// nothing is registered, and a lookup finds none.
void GenericDeviceContext::CreateOptional3aControllers(const Algorithms& algorithms) {
  const GenericDeviceContextOptions& options = algorithms.options;
  // An option that is not set counts as false, so the property has to turn this on. Even then the
  // library must have supplied the algorithm: property true and a null algorithm give no
  // controller.
  if (GetBoolProperty("vendor.camera.debug.enable_saliency", options.saliency_enabled.value_or(false)) &&
      algorithms.saliency != nullptr) {
    const bool enable_dsp = GetBoolProperty("persist.vendor.camera.vqp.enable", options.vqp_enabled_default);
    Announce("Using external Saliency controller: ",
             Make<SaliencyController, ExternalSaliencyControllerProxy>(algorithms.saliency, enable_dsp));
  }
  // Registered under FlickerProcessingController, an interface separate from the FlickerController
  // of the spectral sensor, so a device can have both.
  if (GetBoolProperty("vendor.camera.debug.enable_flicker_processing", options.flicker_processing_default) &&
      algorithms.flicker != nullptr) {
    Announce("Using external flicker processing controller: ",
             Make<FlickerProcessingController, ExternalFlickerProcessingControllerProxy>(algorithms.flicker));
  }
  // Decided by the option alone, with no property to override it. The debug controller passed in
  // may be null.
  if (options.prebuilt_swfv_enabled) {
    Announce(
        "Using prebuilt SoftwareFocusValue controller: ",
        Make<SoftwareFocusValueController, PrebuiltSoftwareFocusValueController>(Find<DebugInterceptController>()));
  }
  if (GetBoolProperty("vendor.camera.debug.enable_ae_decider_node", false)) {
    Make<ExposureDecisionController, GenericExposureDecisionController>();
  }
}

}  // namespace rezaz
