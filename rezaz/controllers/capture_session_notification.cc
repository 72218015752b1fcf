/*
 * Tells controllers that a capture session opens or closes. Both entry points find the physical
 * cameras behind the session's camera and build a Notification, whose device state is set only for
 * an opening and so selects the call that observers get. An opening runs in sequence on the
 * calling thread: physical cameras, interception of external tasks, then the device's listeners. A
 * close may hand the physical cameras to a thread pool while the first listeners are told, and
 * waits for them before the last listeners hear.
 */
#include "rezaz/controllers/capture_session_notification.h"

#include <future>
#include <vector>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/controllers/auto_scene_detection_controller.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/controllers/saliency_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/spectral/ambient_light_controller.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;

// What it means when a controller is not registered.
enum class Absence { kFails, kLogged, kIgnored };

// A controller that is a CaptureSessionObserver.
struct Listener {
  // Must belong to a CaptureSessionObserver, or Deliver stops the program.
  ControllerId id;
  Absence absence;
  std::string_view name = "";  // for a logged absence
};

// Of each physical camera. A fixed lens has no actuator, and an actuator hears only of the close.
constexpr Listener kActuator = {ControllerId::kActuator, Absence::kLogged, "ActuatorController"};
constexpr Listener kOis = {ControllerId::kOis, Absence::kLogged, "OisController"};
// The one part of a physical camera that has to be registered: without it, the opening or closing
// fails.
constexpr Listener kSensor = {ControllerId::kSensor, Absence::kFails};

// Of the device. At a close, these hear of it while the physical cameras power down...
constexpr Listener kFirstListeners[] = {
    {AutoExposureController::kControllerId, Absence::kFails},
    {AutoFocusController::kControllerId, Absence::kFails},
    {AutoSceneDetectionController::kControllerId, Absence::kFails},
    {AutoWhiteBalanceController::kControllerId, Absence::kFails},
    {SaliencyController::kControllerId, Absence::kLogged, "SaliencyController"},
    {ControllerId::kMotionSensor, Absence::kFails},
    {TuningController::kControllerId, Absence::kIgnored},
    {ControllerId::kTof, Absence::kIgnored},
    {ControllerId::kMulticam, Absence::kIgnored},
};

// ...and these when they are off.
constexpr Listener kLastListeners[] = {
    {AmbientLightController::kControllerId, Absence::kIgnored},
    {ControllerId::kIntelligentCamera, Absence::kIgnored},
};

// One opening or closing of a session.
struct Notification {
  // Goes through the list in order. A missing controller marked kFails ends the call, and the
  // listeners after it hear nothing. The observers return no status, so only a lookup can fail
  // here.
  Status SendToDevice(Span<const Listener> listeners) const {
    for (const Listener& listener : listeners) {
      const StatusOr<std::shared_ptr<Controller>> controller = context.GetController(listener.id);
      if (controller.ok()) {
        Deliver(**controller, camera);
      } else if (listener.absence == Absence::kFails) {
        return StatusBuilder(controller.status())
               << "Controller with ID: " << listener.id << " not present in device_context";
      } else if (listener.absence == Absence::kLogged) {
        LOG(INFO) << "Unable to get " << listener.name << ". Status: " << controller.status();
      }
    }
    return OkStatus();
  }

  // At a close the actuator comes first, then the stabiliser, and the sensor last. An opening
  // skips the actuator.
  Status SendToPhysicalCamera(const CameraId& physical) const {
    if (!opens()) {
      ASSIGN_OR_RETURN(const CameraCharacteristics* characteristics, model_data.GetCameraCharacteristics(physical));
      // A camera without lens information is treated as one that can move its lens. The test for
      // emptiness also guards front().
      if (characteristics->lens_infos.empty() || !characteristics->lens_infos.front().fixed_focus) {
        RETURN_IF_ERROR(SendToPart(kActuator, physical, camera));
      }
    }
    RETURN_IF_ERROR(SendToPart(kOis, physical, camera));
    // The sensor is told its own id, whereas the actuator and the stabiliser are told the
    // session's camera. If camera 0 consists of 2 and 3, the sensors hear 2 and 3, and both
    // stabilisers hear 0.
    return SendToPart(kSensor, physical, physical);
  }

  Status SendToPhysicalCameras(Span<const CameraId> physical_cameras) const {
    for (const CameraId& physical : physical_cameras) RETURN_IF_ERROR(SendToPhysicalCamera(physical));
    return OkStatus();
  }

  // The physical camera selects the controller; the argument is the id that the controller is
  // told.
  Status SendToPart(const Listener& listener, const CameraId& physical, const CameraId& argument) const {
    const StatusOr<std::shared_ptr<Controller>> controller = context.GetController(listener.id, physical);
    if (controller.ok()) {
      Deliver(**controller, argument);
    } else if (listener.absence == Absence::kLogged) {
      // No warning: many modules are built without the part.
      LOG(INFO) << (opens() ? "NotifyCaptureSessionOpen: No " : "NotifyCaptureSessionClose: No ") << listener.name
                << " found for physical camera " << CameraIdToString(physical) << ". Status: " << controller.status();
    }
    // Right for a controller that was found too, since its status is then OK.
    return listener.absence == Absence::kFails ? controller.status() : OkStatus();
  }

  // Ends the program if a registered controller lacks the observer interface, as that is a mistake
  // in the code and not a state of the device.
  void Deliver(Controller& controller, const CameraId& argument) const {
    auto* const observer = dynamic_cast<CaptureSessionObserver*>(&controller);
    CHECK(observer != nullptr) << controller.GetName() << " must be a CaptureSessionObserver";
    // Only the chosen branch is evaluated, so the device state is not read when it is empty.
    opens() ? observer->NotifyCaptureSessionOpen(argument, *device_state)
            : observer->NotifyCaptureSessionClose(argument);
  }

  bool opens() const { return device_state.has_value(); }

  // The references below are not owned. Whatever they refer to has to outlive the notification and
  // each task that uses it.
  const DeviceContext& context;
  const ModelSpecificDataController& model_data;
  const CameraId& camera;
  std::optional<uint64_t> device_state;  // none: the session closes
};

// A single camera is its own physical camera.
StatusOr<std::vector<CameraId>> GetCamerasToPower(const ModelSpecificDataController& model_data,
                                                  const CameraId& camera) {
  ASSIGN_OR_RETURN(const Span<const CameraId> physical, model_data.GetPhysicalCameraIds(camera));
  // Copies the ids into a vector of the caller's own, so that both cases look alike and closing
  // tasks can refer to its elements.
  return physical.empty() ? std::vector{camera} : std::vector(physical.begin(), physical.end());
}

// Keeps the order of the list and stops at the first camera that fails.
Status CloseOneByOne(const Notification& close, Span<const CameraId> physical_cameras) {
  PerfTrace trace(kTraceLevel, "NotifyCaptureSessionClosePhysicalCameraId");
  LOG(INFO) << "Closing cameras synchronously";
  return close.SendToPhysicalCameras(physical_cameras);
}

// Runs as a task of its own for each camera, so a failure here does not stop the others.
Status CloseBesideOthers(const Notification& close, const CameraId& physical) {
  PerfTrace trace(kTraceLevel, "NotifyCaptureSessionClosePhysicalCameraIdAsync");
  LOG(INFO) << "Closing camera " << CameraIdToString(physical) << " asynchronously";
  return close.SendToPhysicalCamera(physical);
}

// The tasks use the arguments: wait for all of them.
std::vector<std::future<Status>> StartClosing(const Notification& close, Span<const CameraId> physical_cameras,
                                              ThreadPool& pool) {
  constexpr ChipRevision kLastChipWithHighPriority{12};
  // A chip revision of 12 still gets kSchedHighPriority; only later ones get the other schedule.
  const ThreadSchedule& schedule =
      kChipRevision > kLastChipWithHighPriority ? kSchedMaxNonRealtimePriority : kSchedHighPriority;
  std::vector<std::future<Status>> tasks;
  // Without parallel closing, a single task takes all cameras in turn, still beside the calling
  // thread.
  if (!close.model_data.ClosePhysicalCamerasInParallel()) {
    tasks.push_back(pool.ScheduleWithThreadSchedule(
        [&close, physical_cameras] { return CloseOneByOne(close, physical_cameras); }, schedule));
    return tasks;
  }
  for (const CameraId& physical : physical_cameras) {
    // The reference is to the element in the caller's vector and not to a loop copy, so it stays
    // valid after the loop has moved on.
    tasks.push_back(
        pool.ScheduleWithThreadSchedule([&close, &physical] { return CloseBesideOthers(close, physical); }, schedule));
  }
  return tasks;
}

}  // namespace

// The first error returns at once. Controllers that have been told of the opening by then are not
// told otherwise here.
Status NotifyOfOpenedSession(const DeviceContext& context, const CameraId& camera, uint64_t device_state) {
  PerfTrace trace(kTraceLevel, "DeviceContext::NotifyCaptureSessionOpen");
  ASSIGN_OR_RETURN(const auto model_data, context.GetController<ModelSpecificDataController>());
  ASSIGN_OR_RETURN(const std::vector<CameraId> physical_cameras, GetCamerasToPower(*model_data, camera));
  const Notification open{context, *model_data, camera, device_state};

  // Comes before interception and the device's listeners, so neither happens if a physical camera
  // fails.
  RETURN_IF_ERROR(open.SendToPhysicalCameras(physical_cameras));
  // The controller is optional; without it, the opening goes on in silence.
  if (const auto external_tasks = context.GetController<ExternalTaskController>(); external_tasks.ok()) {
    (*external_tasks)->EnableInterception();
  }
  RETURN_IF_ERROR(open.SendToDevice(kFirstListeners));
  return open.SendToDevice(kLastListeners);
}

Status NotifyOfClosedSession(const DeviceContext& context, const CameraId& camera) {
  PerfTrace trace(kTraceLevel, "DeviceContext::NotifyCaptureSessionClose");
  ASSIGN_OR_RETURN(const auto model_data, context.GetController<ModelSpecificDataController>());
  ASSIGN_OR_RETURN(const std::vector<CameraId> physical_cameras, GetCamerasToPower(*model_data, camera));
  // Lives on this stack frame together with the ids, and the tasks refer to both. No return may
  // come between starting the tasks and waiting for them.
  const Notification close{context, *model_data, camera, std::nullopt};

  // Stays empty if the cameras are closed on this thread, which makes the loops below do nothing.
  std::vector<std::future<Status>> tasks;
  if (const auto external_tasks = context.GetController<ExternalTaskController>(); external_tasks.ok()) {
    tasks = StartClosing(close, physical_cameras, *(*external_tasks)->GetThreadPool());
    (*external_tasks)->DisableInterception();
  } else {
    // May return early, because no task has been started on this path.
    RETURN_IF_ERROR(CloseOneByOne(close, physical_cameras));
  }
  // Kept instead of returned, so that the wait below also happens when a listener is missing.
  const Status notified = close.SendToDevice(kFirstListeners);

  // Also after a failure: a task that was left behind could outlive the controllers that it calls.
  for (const std::future<Status>& task : tasks) task.wait();
  // A failure among the listeners takes precedence over one from the cameras.
  RETURN_IF_ERROR(notified);
  // Reports the first failure in the order of the cameras, not of time. Taking the result uses up
  // the future, hence the non-const reference.
  for (std::future<Status>& task : tasks) RETURN_IF_ERROR(task.get());
  // Reached only if the first listeners and all cameras succeeded.
  return close.SendToDevice(kLastListeners);
}

}  // namespace rezaz
