/*
 * Keeps a second camera streaming beside the one that this node serves, by voting for it as a
 * follower at the full or at a lower frame rate. StartImpl settles which camera, zoom range and
 * lower rate apply; after that each frame adds its frame time, and Process votes when
 * NeedsFullRate changes its answer. The last rate voted for and the recent frame times are the
 * state between frames. Standby and stopping withdraw the vote and clear both, so the next vote
 * starts afresh.
 */
#include "rezaz/core/adaptive_stream/always_on_streaming_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/multicam/selection/selection_records.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDebug{"vendor.camera.debug.enable_always_on_streaming_node_debug", false,
                                "logs how the camera that always streams is voted for"};

// Three frame times give two successive changes, which is what NeedsFullRate compares.
constexpr size_t kFrameTimes = 3;
constexpr Duration kSlowFrame = Milliseconds(66);
constexpr Duration kSteadyDifference = Milliseconds(5);
// A share of the latest frame time: at 50 ms, a change of more than 15 ms.
constexpr double kLargestChange = 0.3;

// Subtracts the smaller from the larger, so the result does not depend on whether frames got
// longer or shorter.
Duration Difference(Duration a, Duration b) { return a < b ? b - a : a - b; }

}  // namespace

StatusOr<std::shared_ptr<AlwaysOnStreamingNode>> AlwaysOnStreamingNode::Make(std::string_view name,
                                                                             const CameraId& camera_id,
                                                                             AlwaysOnStreamingMode mode,
                                                                             const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(auto multicam, device_context.GetController<MulticamController>(),
                   " failed to get MulticamController");
  ASSIGN_OR_RETURN(auto model_data, device_context.GetController<ModelSpecificDataController>(),
                   " failed to get ModelSpecificDataController");
  return std::make_shared<AlwaysOnStreamingNode>(name, camera_id, mode, std::move(multicam), std::move(model_data));
}

AlwaysOnStreamingNode::AlwaysOnStreamingNode(std::string_view name, const CameraId& camera_id,
                                             AlwaysOnStreamingMode mode, std::shared_ptr<MulticamController> multicam,
                                             std::shared_ptr<ModelSpecificDataController> model_data)
    : Node(name),
      camera_number_(NumberOf(camera_id)),
      mode_(mode),
      multicam_(std::move(multicam)),
      model_data_(std::move(model_data)),
      debug_(kDebug.Get()),
      request_("request", MetadataAccessList({rezaz_vendor_tags::kMulticamState})) {
  AddInputGroup({&request_, &sensor_properties_, &dpm_mode_}, {});
}

// Has to succeed before any vote, as both Process and Withdraw take the camera from follower_. A
// mode without a camera or zoom range is returned as an error, whereas a device without a visible
// rear camera ends the process at the CHECK.
Status AlwaysOnStreamingNode::StartImpl() {
  ASSIGN_OR_RETURN(const CameraId physical, GetAlwaysOnPhysicalCameraId(mode_, *model_data_));
  const std::vector<CameraId> visible = model_data_->GetCameraIds();
  const auto logical = std::ranges::find(visible, CameraPosition::kRear,
                                         [](const CameraId& camera) { return camera.GetModuleSpec().position; });
  CHECK(logical != visible.end()) << "Fail to find logical camera id";
  ASSIGN_OR_RETURN(const rezaz_api::Range<float> zoom_range,
                   GetAlwaysOnEnablingZoomRange(
                       mode_, multicam_->GetSmoothTransitionParam(SmoothTransitionParam::kTeleTransition), *logical));
  follower_ = {*logical, NumberOf(physical), zoom_range, GetFollowerDecimation()};
  LOG(INFO) << GetInstanceName() << " Always-On working zoom range: " << zoom_range;
  return OkStatus();
}

Status AlwaysOnStreamingNode::StopImpl() {
  multicam_->RemoveClientVotes(ActivationVoteClientId::kAlwaysOn);
  // Without this a restarted node would still believe its old vote stands and would skip the first
  // one.
  Forget();
  return OkStatus();
}

// An empty full_rate_ equals neither true nor false, so the next decision is voted for whatever it
// is. With no frame times left, that decision starts out as the full rate.
void AlwaysOnStreamingNode::Forget() {
  frame_times_.clear();
  full_rate_.reset();
}

Status AlwaysOnStreamingNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Process(run));
}

Status AlwaysOnStreamingNode::Process(const NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  // With no request there is nothing to go by, and the last vote stays in force.
  if (request == nullptr) return OkStatus();
  const uint32_t request_id = request->request_id();
  // Comes before the checks below, so standby withdraws the vote even in the first frames, without
  // a multicam state or while another camera leads.
  if (GetPowerModeFromFrame(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby) return Withdraw(request_id);
  // Done ahead of the early returns, so that frames without a vote count too and the history is
  // filled when voting begins.
  AddFrameTime(run);

  const StatusOr<MulticamState> state = GetMulticamState(*request->request_metadata());
  if (!state.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Camera: " << camera_number_
                                << " fail to read multicam state on request:" << run.frame_number();
    return OkStatus();
  }
  constexpr uint32_t kFirstRequest = 30;  // until then the session has more urgent things to start
  if (state->multicam_frame_number < kFirstRequest) return OkStatus();
  // A state that names another current camera is an error. Another lead, checked next, is normal:
  // the node just leaves its last vote as it is.
  if (state->current_camera_id != camera_number_) {
    return FailedPreconditionErrorBuilder()
           << "Mismatch camera id between multicam_state.current_camera_id: " << state->current_camera_id
           << " and local stored camera_id: " << camera_number_;
  }
  if (state->lead_camera_id != camera_number_) return OkStatus();

  const bool full_rate = NeedsFullRate();
  // Votes go out only on a change. Before the first one full_rate_ is empty, and the comparison is
  // false for either answer.
  if (full_rate_ == full_rate) {
    if (debug_) {
      LOG(INFO) << "Camera: " << camera_number_ << " request: " << request_id << " Always on follower skip voting. ";
    }
    return OkStatus();
  }
  const ActivationVote vote = {.camera_id = follower_.physical_camera,
                               .client_id = ActivationVoteClientId::kAlwaysOn,
                               .framework_request_id = request_id,
                               .role = ActivationCameraRole::kFollower,
                               .zoom_range = {{follower_.zoom_range.min, follower_.zoom_range.max}},
                               .fps_decimation_factor = full_rate ? 1 : follower_.fps_decimation_factor};
  RETURN_IF_ERROR(multicam_->SetActivationVotes({&vote, 1}, follower_.logical_camera, /*check_latest_lead=*/false))
      << "Always on follower vote fail.";
  // Set only once the vote was accepted; after a failure the next frame tries again.
  full_rate_ = full_rate;
  if (debug_) {
    LOG(INFO) << "Camera: " << camera_number_ << " request: " << request_id
              << " Always on follower vote decimation factor: " << *vote.fps_decimation_factor
              << " current frame time: " << (frame_times_.empty() ? Duration() : frame_times_.back());
  }
  return OkStatus();
}

Status AlwaysOnStreamingNode::Withdraw(uint32_t request_id) {
  const ActivationVote vote = {.camera_id = follower_.physical_camera,
                               .client_id = ActivationVoteClientId::kAlwaysOn,
                               .framework_request_id = request_id,
                               .invalidate = true,
                               .role = ActivationCameraRole::kFollower,
                               .fps_decimation_factor = 1};
  RETURN_IF_ERROR(multicam_->SetActivationVotes({&vote, 1}, follower_.logical_camera, /*check_latest_lead=*/false));
  // Only after success, so a failed withdrawal leaves the memory of the vote intact.
  Forget();
  return OkStatus();
}

void AlwaysOnStreamingNode::AddFrameTime(const NodeRun& run) {
  const SensorProperties* const sensor = run.Get(sensor_properties_);
  // A frame without sensor properties adds nothing, so neighbouring entries need not be from
  // successive frames.
  if (sensor == nullptr) {
    LOG_EVERY_N_SEC(INFO, 1) << "Camera: " << camera_number_
                             << " sensor properties dropped on request:" << run.frame_number();
    return;
  }
  if (frame_times_.size() == kFrameTimes) frame_times_.pop_front();
  frame_times_.push_back(sensor->frame_duration);
}

// Two sensors whose rates differ get out of step, unless the faster one's is steady.
bool AlwaysOnStreamingNode::NeedsFullRate() const {
  const size_t count = frame_times_.size();
  // One frame time shows no change, so the full rate is kept until there are two.
  if (count < 2) return true;
  const Duration latest = frame_times_[count - 1];
  const Duration change = Difference(latest, frame_times_[count - 2]);
  // Applies whatever was voted for before: a latest frame of 66 ms or longer, or a large jump,
  // asks for the full rate at once.
  if (latest >= kSlowFrame || change > latest * kLargestChange) return true;
  // Leaving the full rate is harder than staying below it, which keeps the rate from flipping back
  // and forth. At the lower rate a change from 40 to 50 ms passes, being under 15; from the full
  // rate, both of the last two changes must be within 5 ms.
  if (full_rate_ != true) return false;
  // The count is tested first, so the two oldest entries are compared only when the history is
  // full.
  return count < kFrameTimes || change > kSteadyDifference ||
         Difference(frame_times_[1], frame_times_[0]) > kSteadyDifference;
}

}  // namespace rezaz
