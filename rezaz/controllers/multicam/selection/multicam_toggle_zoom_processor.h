// When the application announces where a zoom will end, plans the cameras of the whole way, so that the last lead
// streams early and cameras that would lead for a moment only are passed over. Not thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/controllers/multicam/selection/selection_records.h"
#include "rezaz/controllers/multicam/selection/transition_table.h"

namespace rezaz {

class MulticamToggleZoomProcessor {
 public:
  // The table outlives the processor; the roles are those of its cameras.
  MulticamToggleZoomProcessor(const TransitionTable& table, const CameraRoles& roles, bool enable_debug_logs);

  // For every request. Whether a toggle zoom is in progress.
  bool ProcessToggleZoomRequest(float zoom_ratio, const TransitionState& current, const ToggleZoomRequest& request);

  // Empty leaves the choice to the table.
  std::optional<TransitionState> SelectState(float zoom_ratio, const TransitionState& selected);

 private:
  struct RuntimeTransition {
    float zoom_ratio;  // the state applies above it
    TransitionState state;
  };

  enum class Direction { kNone, kOut, kIn };

  struct Plan {
    bool is_active = false;  // asked for, or kept alive
    bool early_exit = false;
    int32_t off_counter = 0;  // requests left at the target
    float target_zoom_ratio = 0;
    float current_sensor_min_zoom_ratio = 0;
    Direction direction = Direction::kNone;
    TransitionState start_state;
    std::optional<TransitionState> target_state;
    bool approach_via_tele = false;
    std::vector<RuntimeTransition> runtime_transitions;
  };

  bool IsInProgress() const;
  void Reset();
  void PlanWay(float zoom_ratio, const TransitionState& current, float target);
  void ComputeRuntimeTransitions();
  std::optional<TransitionState> SelectWithoutTransitions(float zoom_ratio, const TransitionState& selected) const;
  float GetLeadMinZoomRatio(uint32_t camera) const;

  const TransitionTable& table_;
  const CameraRoles roles_;
  const bool enable_debug_logs_;
  const int32_t toggle_zoom_off_counter_max_;
  Plan plan_;
};

}  // namespace rezaz
