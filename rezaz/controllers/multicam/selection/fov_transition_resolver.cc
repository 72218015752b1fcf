/*
 * Chooses cameras for a zoom ratio and votes for them. Create pairs each camera with a participant
 * of the transitions, and the constructor builds the table. For a request, GetActivationVotes
 * derives the current state from the last result, clamps and filters the ratio, asks the toggle
 * zoom processor and then the table for the next state, and votes either for that state or again
 * for the cameras of the last result. Filter must run before ShouldKeepCameras, which reads the
 * count of turns that it leaves.
 */
#include "rezaz/controllers/multicam/selection/fov_transition_resolver.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/camera_fov.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kNoiseThreshold{"vendor.camera.debug.ftr_params.state_change_noise_th", 2,
                                            "turns of the zoom from which the cameras are kept"};
constexpr Property<bool> kFilter{"vendor.camera.debug.ftr_params.state_change_filter_enable", true,
                                 "false: a zoom that goes to and fro switches cameras each time"};
constexpr Property<bool> kToggleZoom{"vendor.camera.debug.multicam.enable_toggle_zoom", true,
                                     "false: an announced zoom target is ignored"};
constexpr Property<int32_t> kDebugLogs{"vendor.camera.debug.ftr_enable_debug_logs", 0,
                                       "1: logs the cameras chosen for each zoom ratio; 2: and the table"};

// Equal neighbours are passed over, so 1, 2, 1, 1, 2 has two turns: down after the first 2 and up
// after the last 1. Fewer than three ratios cannot turn.
uint32_t CountTurns(const std::deque<float>& history) {
  uint32_t turns = 0;
  if (history.size() < 3) return turns;
  bool rising = history[1] >= history[0];
  for (size_t i = 2; i < history.size(); ++i) {
    if (history[i] == history[i - 1] || (history[i] > history[i - 1]) == rising) continue;
    rising = !rising;
    ++turns;
  }
  return turns;
}

}  // namespace

StatusOr<std::unique_ptr<FovTransitionResolver>> FovTransitionResolver::Create(const InitParams& init_params) {
  const std::set<CameraId>& set = init_params.smooth_transition_participant_camera_ids;
  std::vector<CameraId> participants(set.begin(), set.end());
  std::map<uint32_t, uint32_t> participant_of;
  std::string names;
  for (const CameraId& camera : participants) {
    participant_of[NumberOf(camera)] = NumberOf(camera);
    names += NameAndNumber(camera) + ", ";
  }
  // A camera outside the transitions is stood for by the first participant with its kind of lens,
  // so that a result which holds it can still be placed in the table.
  for (const CameraId& camera : init_params.non_smooth_transition_participant_camera_ids) {
    const LensType lens = camera.GetModuleSpec().lens_type;
    const auto same =
        std::ranges::find(participants, lens, [](const CameraId& other) { return other.GetModuleSpec().lens_type; });
    if (same == participants.end()) {
      return InvalidArgumentErrorBuilder() << "Cannot find ST camera for non-ST camera: " << NameAndNumber(camera)
                                           << ", Lens type: " << LensTypeToString(lens);
    }
    // A camera in both sets keeps the entry for itself made above.
    participant_of.try_emplace(NumberOf(camera), NumberOf(*same));
  }
  LOG(INFO) << "FovTransition: participant: " << names;
  RETURN_IF_ERROR(SortCamerasByFov(participants));
  return std::make_unique<FovTransitionResolver>(init_params, participants, std::move(participant_of));
}

FovTransitionResolver::FovTransitionResolver(const InitParams& init_params, const std::vector<CameraId>& widest_first,
                                             std::map<uint32_t, uint32_t> participant_of)
    : debug_log_level_(kDebugLogs.Get()),
      state_change_noise_th_(kNoiseThreshold.Get()),
      zoom_history_max_(init_params.zoom_history_max),
      state_change_filter_enable_(kFilter.Get() && zoom_history_max_ != 0),
      enable_toggle_zoom_(kToggleZoom.Get()),
      table_(widest_first, init_params.fov_transition_points_map, init_params.zoom_ratio_range),
      participant_of_(std::move(participant_of)),
      toggle_zoom_processor_(table_, CameraRoles(init_params.smooth_transition_participant_camera_ids),
                             debug_log_level_ != 0) {
  // While there is no result yet, the state is the first normal camera with the capability of
  // kWideModule, or the widest participant if there is none. That fallback is why the participants
  // must not be empty.
  const auto main_camera = std::ranges::find_if(widest_first, [](const CameraId& camera) {
    const ModuleSpec& module = camera.GetModuleSpec();
    return module.lens_type == LensType::kNormal && module.capability == kWideModule.capability;
  });
  initial_state_ = {NumberOf(main_camera == widest_first.end() ? widest_first.front() : *main_camera)};
  if (debug_log_level_ == 2) table_.Dump();
}

StatusOr<uint32_t> FovTransitionResolver::GetParticipant(uint32_t camera) const {
  if (const auto found = participant_of_.find(camera); found != participant_of_.end()) return found->second;
  return NotFoundErrorBuilder() << "Camera " << camera << " is not one of the participant.";
}

// Cameras are translated to participants first. The first pair that the table contains is the
// state, and without one the lead stands alone. An unknown camera met on the way is an error.
StatusOr<TransitionState> FovTransitionResolver::StateOf(const MulticamConsolidatedResult* result) const {
  if (result == nullptr) return initial_state_;
  ASSIGN_OR_RETURN(const uint32_t lead, GetParticipant(result->lead_camera_id));
  for (const auto& [camera, info] : result->active_cameras) {
    ASSIGN_OR_RETURN(const uint32_t follower, GetParticipant(camera));
    if (table_.Contains({lead, follower})) return TransitionState{lead, follower};
  }
  return TransitionState{lead};
}

float FovTransitionResolver::Clamp(float zoom_ratio) const {
  const auto [first, past_last] = table_.zoom_ratio_range();
  // The end of the range is exclusive, so the ratio stops at the float just below it. The order of
  // the arguments makes a NaN come out as the first ratio.
  return std::max(first, std::min(zoom_ratio, std::nextafter(past_last, -INFINITY)));
}

float FovTransitionResolver::Filter(float zoom_ratio) {
  if (!state_change_filter_enable_) return zoom_ratio;
  direction_change_count_ = zoom_history_.size() > state_change_noise_th_ ? CountTurns(zoom_history_) : 0;
  zoom_history_.push_front(zoom_ratio);
  float filtered = zoom_ratio;
  // At the default threshold of 2 the mean applies from the third turn. After 1.9, 2.1, 1.9, 2.1,
  // 1.9 a new 2.1 gives 12 / 6 = 2.0, if the history has room for them.
  if (direction_change_count_ > state_change_noise_th_) {
    filtered = Clamp(std::accumulate(zoom_history_.begin(), zoom_history_.end(), 0.0f) / zoom_history_.size());
  }
  if (zoom_history_.size() > zoom_history_max_) zoom_history_.pop_back();
  // The filter may lower the ratio but not raise it, so noise pulls towards the wider camera: a
  // new 1.9 in the same history has a mean of about 1.97 and stays 1.9.
  return std::min(filtered, zoom_ratio);
}

// Keeps the cameras when the next lead starts at the same ratio as the current one or at a higher
// one. A wider lead is taken at once, since the current one may not cover the lower ratio. A
// toggle zoom also switches at once.
bool FovTransitionResolver::ShouldKeepCameras(const TransitionState& current, const TransitionState& next) const {
  return state_change_filter_enable_ && direction_change_count_ >= state_change_noise_th_ &&
         !is_toggle_zoom_in_progress_ &&
         lead_min_zoom_ratios().at(next.lead) >= lead_min_zoom_ratios().at(current.lead);
}

StatusOr<std::vector<ActivationVote>> FovTransitionResolver::GetActivationVotes(const FovTransitionRequest& request) {
  ASSIGN_OR_RETURN(const TransitionState current, StateOf(request.last_result));
  if (Clamp(request.zoom_ratio) != request.zoom_ratio) {
    LOG_EVERY_N_SEC(WARNING, 5) << "Zoom factor out of range: " << request.zoom_ratio;
  }
  const float zoom_ratio = Filter(Clamp(request.zoom_ratio));

  // Set before the next state is chosen, because ShouldKeepCameras and the client id of the votes
  // depend on it.
  is_toggle_zoom_in_progress_ =
      enable_toggle_zoom_ && toggle_zoom_processor_.ProcessToggleZoomRequest(zoom_ratio, current, request.toggle_zoom);
  std::optional<TransitionState> next;
  if (is_toggle_zoom_in_progress_) next = toggle_zoom_processor_.SelectState(zoom_ratio, current);
  // The table decides also when the toggle zoom has no state to offer.
  if (!next) next = table_.StateAt(zoom_ratio);
  if (!next) {
    return NotFoundErrorBuilder() << "Failed to find next transition state for zoom_ratio: " << zoom_ratio
                                  << ", current_state " << current;
  }
  if (debug_log_level_ != 0) {
    LOG(INFO) << "FovTransition: zoom: " << zoom_ratio << ", current state: " << current << ", next state " << *next
              << ", is_toggle_zoom_in_progress_ " << is_toggle_zoom_in_progress_;
  }

  std::vector<ActivationVote> votes;
  const auto vote = [&](uint32_t camera, bool leads, uint32_t fps_decimation_factor) {
    votes.push_back({.camera_id = camera,
                     .client_id = is_toggle_zoom_in_progress_ ? ActivationVoteClientId::kToggleZoom
                                                              : ActivationVoteClientId::kFovTransition,
                     .framework_request_id = request.framework_request_id,
                     .role = leads ? ActivationCameraRole::kLead : ActivationCameraRole::kFollower,
                     .fps_decimation_factor = fps_decimation_factor});
  };
  is_last_result_reused_ = request.last_result != nullptr && ShouldKeepCameras(current, *next);
  if (is_last_result_reused_) {
    // Repeats the cameras by their own numbers, not those of the participants, and with their
    // frame rate factors.
    for (const auto& [camera, info] : request.last_result->active_cameras) {
      vote(camera, camera == request.last_result->lead_camera_id, info.fps_decimation_factor);
    }
    return votes;
  }
  vote(next->lead, true, 1);
  if (next->follower) vote(*next->follower, false, 1);
  return votes;
}

}  // namespace rezaz
