/*
 * Keeps the map of streaming cameras and builds, starts, restarts and destroys their graphs under
 * one mutex. AddCamera decides with MayAdd, and RemoveCamera makes room again. A front camera that
 * joins an active tele camera goes through a handshake of two fences: AwaitPause lets go of the
 * mutex until WaitForCameraAddition signals the start fence, then the active graphs are restarted,
 * and AddCamera signals the done fence. adding_camera_device_ is raised only when both fences
 * exist, so whoever sees it under the mutex can use them.
 */
#include "rezaz_hwl/session/active_camera_device_tracker.h"

#include <cerrno>
#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/thread/common_lock_scope.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/utils/active_camera_count.h"

namespace rezaz {
namespace {

constexpr Property<std::string> kRequestSpecificGraph{
    "persist.vendor.camera.request_specific_graph", "",
    "the class of every session's graph, such as TestPatternGraph; unset: as the session needs"};

constexpr size_t kMaxActiveCameras = 2;
constexpr Duration kHandshakeTimeout = Milliseconds(500);

bool HasUngroupedStreams(const ActiveCameraDevice& camera) {
  return camera.is_logical_camera && !camera.physical_streams_grouped;
}

bool BuildAndStartGraph(CameraDeviceSessionManager& session_manager) {
  const std::string graph = kRequestSpecificGraph.Get();
  if (graph.empty()) {
    LOG(INFO) << "No specific graph requested, allowing rezaz to select based on stream configuration.";
  } else {
    LOG(INFO) << "Requesting specific graph: " << graph;
  }
  // An empty name leaves the choice to the manager. When either step fails, AddCamera releases
  // what was built.
  if (const Status status = session_manager.BuildGraph(graph); !status.ok()) {
    LOG(ERROR) << "Failed to session_manager->BuildGraph(), " << status;
    return false;
  }
  if (const Status status = session_manager.StartProcessingGraph(); !status.ok()) {
    LOG(ERROR) << "Failed to session_manager->StartProcessingGraph(), " << status;
    return false;
  }
  return true;
}

}  // namespace

ActiveCameraDeviceTracker& ActiveCameraDeviceTracker::GetInstance() {
  static ActiveCameraDeviceTracker tracker;
  return tracker;
}

status_t ActiveCameraDeviceTracker::AddCamera(uint32_t camera_id, const ActiveCameraDevice& camera) {
  MutexLock lock(mutex_);
  const CommonLockScope common_lock;
  const bool tele_is_active = IsTeleCameraActive();
  LOG(INFO) << "Adding camera: " << camera_id << ", is_logical_camera: " << camera.is_logical_camera
            << ", is_front_camera: " << camera.is_front_camera << ", is_1p_camera_app: " << camera.is_1p_camera_app
            << ", active devices: " << active_camera_devices_.size()
            << ", is_tele_camera_participant: " << tele_is_active;
  if (camera.session_manager == nullptr) {
    LOG(ERROR) << "current_session_manager nullptr!";
    return -EINVAL;
  }

  bool accepted = MayAdd(camera_id, camera);
  std::shared_ptr<SoftwareFence> done;
  if (accepted && camera.is_front_camera && tele_is_active) {
    // Made before AwaitPause raises the flag, because WaitForCameraAddition takes this fence when
    // it sees the flag.
    done = add_camera_device_done_fence_ = std::make_shared<SoftwareFence>();
    AwaitPause(camera_id);
    accepted = MayAdd(camera_id, camera) && RestartActiveCameras();  // another camera may have come meanwhile
  }
  // The graph is planned for the hardware that the others leave free.
  if (accepted) {
    for (const auto& [id, active] : active_camera_devices_) active.session_manager->AwaitNodeStarts();
    accepted = BuildAndStartGraph(*camera.session_manager);
  }
  if (accepted) {
    // The map holds accepted cameras only, so a refused one needs no RemoveCamera.
    active_camera_devices_[camera_id] = camera;
    active_camera_count = active_camera_devices_.size();
  } else {
    camera.session_manager->ReleaseGraphResources();
  }
  if (done != nullptr) {
    // Lowered before the signal, so that a session that wakes and asks again returns at once.
    adding_camera_device_ = false;
    done->Signal(OkStatus());
  }
  return accepted ? OK : -EINVAL;
}

status_t ActiveCameraDeviceTracker::RemoveCamera(uint32_t camera_id) {
  MutexLock lock(mutex_);
  const CommonLockScope common_lock;
  const auto camera = active_camera_devices_.find(camera_id);
  if (camera == active_camera_devices_.end()) return -EINVAL;
  if (const Status status = camera->second.session_manager->DestroyGraph(); !status.ok()) LOG(ERROR) << status;
  active_camera_devices_.erase(camera);
  active_camera_count = active_camera_devices_.size();
  // The camera that leaves will not pause any more, so the addition need not sit out its time.
  if (adding_camera_device_) add_camera_device_start_fence_->Signal(OkStatus());
  return OK;
}

status_t ActiveCameraDeviceTracker::WaitForCameraAddition() {
  // A first look without the mutex keeps this cheap, as it is called for every request. The second
  // look under the mutex decides, since the addition may have ended in between.
  if (!adding_camera_device_) return OK;
  std::shared_ptr<SoftwareFence> done;
  {
    MutexLock lock(mutex_);
    if (!adding_camera_device_) return OK;
    // A caller gets here only while AwaitPause has let go of the mutex, as the rest of an addition
    // holds it.
    add_camera_device_start_fence_->Signal(OkStatus());
    done = add_camera_device_done_fence_;
  }
  // Graphs start more slowly on a simulated device.
  if (done->WaitForDone(Stretched(kHandshakeTimeout))) return OK;
  LOG(ERROR) << "Wait for add_camera_device_done_fence_ timedout!";
  return -ETIMEDOUT;
}

bool ActiveCameraDeviceTracker::IsTeleCameraActive() const {
  for (const auto& [camera_id, camera] : active_camera_devices_) {
    for (const uint32_t id : camera.session_manager->GetPhysicalCameraIds()) {
      const StatusOr<CameraPosition> position = camera.session_manager->GetCameraPosition(id);
      const StatusOr<LensType> lens_type = camera.session_manager->GetCameraLensType(id);
      if (!position.ok() || !lens_type.ok()) return false;
      if (*position == CameraPosition::kRear && *lens_type == LensType::kTele) return true;
    }
  }
  return false;
}

bool ActiveCameraDeviceTracker::MayAdd(uint32_t camera_id, const ActiveCameraDevice& camera) const {
  if (active_camera_devices_.size() >= kMaxActiveCameras) {
    LOG(ERROR) << "Maximum active camera devices reached!";
    return false;
  }
  if (active_camera_devices_.contains(camera_id)) {
    LOG(ERROR) << "camera " << camera_id << " already in the tracker!";
    return false;
  }
  if (active_camera_devices_.empty()) return true;

  // Two is the limit and the map is neither full nor empty, so this is the only active camera.
  const ActiveCameraDevice& active = active_camera_devices_.begin()->second;
  if (camera.is_1p_camera_app != active.is_1p_camera_app)
    LOG(WARNING) << "1p + 3p camera app are concurrent streaming!";
  // A joining front camera is judged by the streams of the camera that runs, another joining
  // camera by its own. A logical rear camera with ungrouped physical streams therefore keeps a
  // front camera out, unless is_1p_camera_app is set for the one that joins.
  const ActiveCameraDevice& rear = camera.is_front_camera ? active : camera;
  if (camera.is_1p_camera_app || !HasUngroupedStreams(rear)) return true;
  LOG(ERROR) << "Concurrent streaming 3p logical rear camera app with physical stream is unsupported!";
  return false;
}

void ActiveCameraDeviceTracker::AwaitPause(uint32_t camera_id) {
  // The fence exists before the flag is raised, and the flag is raised before the mutex is free. A
  // session that sees the flag can thus signal at once.
  const auto start = add_camera_device_start_fence_ = std::make_shared<SoftwareFence>();
  adding_camera_device_ = true;
  mutex_.unlock();
  const bool paused = start->WaitForDone(kHandshakeTimeout).has_value();
  mutex_.lock();
  // Normal for cameras that have no requests just now.
  if (!paused) LOG(INFO) << "Wait to add camera " << camera_id << " to tracker timedout!";
}

bool ActiveCameraDeviceTracker::RestartActiveCameras() {
  bool restarted = true;
  // For each camera both calls are made, stop before start, when the inner list is built and
  // before a status is looked at. So a failed stop still leads to a start, but the addition is
  // refused.
  for (const auto& [camera_id, camera] : active_camera_devices_) {
    // A stop that fails leaves a graph at rest all the same, and its session goes on.
    for (const Status& status : {camera.session_manager->StopProcessingGraph(/*flush=*/false),
                                 camera.session_manager->StartProcessingGraph()}) {
      if (status.ok() || status.code() == StatusCode::kCancelled) continue;  // its session may close meanwhile
      LOG(ERROR) << "Cannot restart camera " << camera_id << ": " << status;
      restarted = false;
    }
  }
  return restarted;
}

}  // namespace rezaz
