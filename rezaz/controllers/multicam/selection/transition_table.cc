/*
 * Turns the zoom points between pairs of cameras into zoom ranges, each with a lead and perhaps a
 * follower, and looks zoom ratios up in them. The table's constructor does the work: it builds the
 * ranges, sorts them and reads each lead's smallest zoom ratio from the sorted list; afterwards
 * nothing changes. Ranges overlap where the way in and the way back switch at different points, so
 * StateAt gives one state there although another may be just as valid.
 */
#include "rezaz/controllers/multicam/selection/transition_table.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/multicam/camera_fov.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& out, const TransitionState& state) {
  out << "Lead: " << state.lead << ", ";
  return state.follower ? out << "Follower: " << *state.follower : out << "Others Off";
}

// The inner and outer front roles go by position alone, the others need the whole module to be
// equal. Of two cameras that fit one role, the later in the set's order stays.
CameraRoles::CameraRoles(const std::set<CameraId>& cameras) {
  constexpr std::pair<ModuleSpec, std::optional<uint32_t> CameraRoles::*> kRoles[] = {
      {kUltrawideModule, &CameraRoles::ultrawide},       {kWideModule, &CameraRoles::wide},
      {kWideVirtualModule, &CameraRoles::wide_virtual},  {kTeleModule, &CameraRoles::tele},
      {kTeleVirtualModule, &CameraRoles::tele_virtual},  {kFrontWideModule, &CameraRoles::front_wide},
      {kFrontVirtualModule, &CameraRoles::front_virtual}};
  for (const CameraId& camera : cameras) {
    const ModuleSpec& module = camera.GetModuleSpec();
    if (module.position == CameraPosition::kFrontInner) front_inner = NumberOf(camera);
    if (module.position == CameraPosition::kFrontOuter) front_outer = NumberOf(camera);
    for (const auto& [role_module, role] : kRoles) {
      if (module == role_module) this->*role = NumberOf(camera);
    }
  }
}

TransitionTable::TransitionTable(const std::vector<CameraId>& participants, const FovTransitionPoints& points,
                                 ZoomRange zoom_range) {
  CHECK(!participants.empty()) << "No smooth transition participant camera ID";
  const auto number = [&](size_t i) { return NumberOf(participants[i]); };
  const auto way = [&](size_t from, size_t to) {
    const auto found = points.find({participants[from], participants[to]});
    // A pair without points gives 0 and 0. Equal points mean that there is no stretch of zoom
    // where both cameras stream.
    return found == points.end() ? SwitchAndOffPoint() : found->second;
  };
  const auto has_zone = [&](size_t from, size_t to) { return way(from, to).switch_point != way(from, to).off_point; };
  const auto add = [&](float a, float b, TransitionState state) { ranges_.push_back({std::minmax(a, b), state}); };

  // StateAt leaves out the end of a range, so the last range ends one float step higher; otherwise
  // the largest zoom ratio would have no state.
  const float past_largest = std::nextafter(zoom_range.second, INFINITY);
  // Say wide 2 hands over to tele 4 at 5 and stops at 5.5, and tele 4 hands back at 4.8 and stops
  // at 4.5. Then 2 leads alone up to 4.5 and with 4 in [4.5, 5); 4 leads with 2 in [4.8, 5.5) and
  // alone from 5.5.
  for (size_t i = 0; i < participants.size(); ++i) {
    const bool widest = i == 0, narrowest = i + 1 == participants.size();
    if (!widest && has_zone(i - 1, i)) {
      add(way(i, i - 1).switch_point, way(i - 1, i).off_point, {number(i), number(i - 1)});
    }
    add(widest ? zoom_range.first : way(i - 1, i).off_point, narrowest ? past_largest : way(i + 1, i).off_point,
        {number(i)});
    if (!narrowest && has_zone(i + 1, i)) {
      add(way(i + 1, i).off_point, way(i, i + 1).switch_point, {number(i), number(i + 1)});
    }
    states_.insert({number(i)});
    // Any pair with a zone counts here, not just neighbours, so Contains can accept a state that
    // has no range.
    for (size_t other = 0; other < participants.size(); ++other) {
      if (has_zone(other, i)) states_.insert({number(i), number(other)});
    }
  }
  std::ranges::stable_sort(ranges_, {}, [](const StateRange& entry) { return entry.range.first; });
  // The sort has put each lead's lowest start first, and try_emplace keeps the first: 4.8 for the
  // tele above.
  for (const StateRange& entry : ranges_) lead_min_zoom_ratios_.try_emplace(entry.target_state.lead, entry.range.first);
}

// In an overlap the lower start wins: at 4.9 the example gives 2 with 4, not 4 with 2.
std::optional<TransitionState> TransitionTable::StateAt(float zoom_ratio) const {
  for (const auto& [range, state] : ranges_) {
    if (range.first <= zoom_ratio && zoom_ratio < range.second) return state;
  }
  return std::nullopt;
}

void TransitionTable::Dump() const {
  for (const TransitionState& state : states_) LOG(INFO) << "FovTransition machine: state " << state;
  for (const auto& [range, state] : ranges_) {
    LOG(INFO) << "FovTransition machine: range: start: " << range.first << ", end: " << range.second
              << ", target_state: " << state;
  }
}

}  // namespace rezaz
