// Turns the zoom ratio of each request into votes for a lead and a follower. While the ratio goes to and fro it keeps
// the wider camera, which can show either. Not thread-safe.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "rezaz/api/algo/data_types/activation_vote.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/multicam/selection/multicam_toggle_zoom_processor.h"
#include "rezaz/controllers/multicam/selection/transition_table.h"

namespace rezaz {

struct FovTransitionRequest {
  const MulticamConsolidatedResult* last_result = nullptr;  // null at first
  float zoom_ratio = 1;
  uint32_t framework_request_id = 0;
  ToggleZoomRequest toggle_zoom;
};

class FovTransitionResolver {
 public:
  struct InitParams {
    std::set<CameraId> smooth_transition_participant_camera_ids;  // not empty
    std::set<CameraId> non_smooth_transition_participant_camera_ids;
    FovTransitionPoints fov_transition_points_map;
    ZoomRange zoom_ratio_range;
    uint32_t zoom_history_max = 0;  // 0: the ratio is not filtered
  };

  // InvalidArgument when one of the other cameras shares its kind of lens with no participant.
  static StatusOr<std::unique_ptr<FovTransitionResolver>> Create(const InitParams& init_params);
  FovTransitionResolver(const InitParams& init_params, const std::vector<CameraId>& widest_first,
                        std::map<uint32_t, uint32_t> participant_of);

  StatusOr<std::vector<ActivationVote>> GetActivationVotes(const FovTransitionRequest& request);

  // Of the latest request.
  bool IsToggleZoomInProgress() const { return is_toggle_zoom_in_progress_; }
  bool IsLastResultReused() const { return is_last_result_reused_; }

  const LeadMinZoomRatios& lead_min_zoom_ratios() const { return table_.lead_min_zoom_ratios(); }

 private:
  StatusOr<uint32_t> GetParticipant(uint32_t camera) const;
  StatusOr<TransitionState> StateOf(const MulticamConsolidatedResult* result) const;
  float Clamp(float zoom_ratio) const;
  float Filter(float zoom_ratio);
  bool ShouldKeepCameras(const TransitionState& current, const TransitionState& next) const;

  const int32_t debug_log_level_;
  const uint32_t state_change_noise_th_;
  const uint32_t zoom_history_max_;
  const bool state_change_filter_enable_;
  const bool enable_toggle_zoom_;
  const TransitionTable table_;
  const std::map<uint32_t, uint32_t> participant_of_;  // that stands for each camera
  TransitionState initial_state_;
  MulticamToggleZoomProcessor toggle_zoom_processor_;

  std::deque<float> zoom_history_;  // newest first
  uint32_t direction_change_count_ = 0;
  bool is_last_result_reused_ = false;
  bool is_toggle_zoom_in_progress_ = false;
};

}  // namespace rezaz
