// Which camera leads at which zoom ratio, and which neighbour streams beside it to take over or to hand back.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <ostream>
#include <set>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/controllers/multicam/selection/multicam_activation_resolver.h"
#include "rezaz/controllers/multicam/selection/selection_records.h"

namespace rezaz {

struct TransitionState {  // cameras by number
  uint32_t lead = 0;
  std::optional<uint32_t> follower;

  friend auto operator<=>(const TransitionState&, const TransitionState&) = default;
};
std::ostream& operator<<(std::ostream& out, const TransitionState& state);

// Zoom ratios on the way from one camera to another.
struct SwitchAndOffPoint {
  float switch_point = 0;  // the lead passes
  float off_point = 0;     // the former lead stops
};
using FovTransitionPoints = std::map<std::pair<CameraId, CameraId>, SwitchAndOffPoint>;

// The cameras of a session that have a role in zooming, by number.
struct CameraRoles {
  CameraRoles() = default;
  explicit CameraRoles(const std::set<CameraId>& cameras);

  std::optional<uint32_t> ultrawide, wide, wide_virtual, tele, tele_virtual;
  std::optional<uint32_t> front_wide, front_virtual, front_inner, front_outer;
};

class TransitionTable {
 public:
  // At least one participant, widest first.
  TransitionTable(const std::vector<CameraId>& participants, const FovTransitionPoints& points, ZoomRange zoom_range);

  std::optional<TransitionState> StateAt(float zoom_ratio) const;
  bool Contains(const TransitionState& state) const { return states_.contains(state); }

  ZoomRange zoom_ratio_range() const { return {ranges_.front().range.first, ranges_.back().range.second}; }
  const LeadMinZoomRatios& lead_min_zoom_ratios() const { return lead_min_zoom_ratios_; }

  void Dump() const;

 private:
  struct StateRange {
    ZoomRange range;
    TransitionState target_state;
  };

  std::vector<StateRange> ranges_;  // by start; of two that overlap the first holds
  std::set<TransitionState> states_;
  LeadMinZoomRatios lead_min_zoom_ratios_;
};

}  // namespace rezaz
