/*
 * Overrides the choice of cameras while the zoom runs towards a requested target ratio. The first
 * request for a target fixes a plan: the way from the present lead to the target's lead, as rising
 * zoom ratios with a state for each. While the plan is in progress, each selection looks up the
 * state for the current ratio, and an empty answer means that there is nothing to override. The
 * request must therefore be processed before a state is selected. Both steps share the plan and
 * its countdown, which decides how long it outlasts the request and when it gives way early.
 */
#include "rezaz/controllers/multicam/selection/multicam_toggle_zoom_processor.h"

#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kOffCounter{"vendor.camera.debug.multicam.toggle_zoom_off_counter", 5,
                                        "requests for which a toggle zoom keeps its cameras at the target"};

using Role = std::optional<uint32_t> CameraRoles::*;
constexpr Role kUw = &CameraRoles::ultrawide, kW = &CameraRoles::wide, kWv = &CameraRoles::wide_virtual,
               kT = &CameraRoles::tele, kTv = &CameraRoles::tele_virtual, kAnyOther = nullptr;

enum When { kAlways, kViaTele, kTargetIsFirstOfWideVirtual };

struct Step {
  Role from = nullptr;  // above the least ratio at which this camera leads, times `factor`
  Role lead = nullptr;
  Role follower = nullptr;
  float factor = 1;
};

// The first row that fits holds.
constexpr struct {
  // Rows with a condition must stand before the kAlways row of the same pair, and kAnyOther after
  // the named targets, or they would never be reached. The steps of a row must rise in zoom ratio,
  // since their readers stop at the first one that is too high.
  Role current, target;
  When when;
  Step steps[3];
} kWays[] = {
    {kUw, kW, kViaTele, {{kUw, kUw, kW}, {kW, kW}, {kW, kW, kT, 1.5f}}},
    {kUw, kW, kAlways, {{kUw, kUw, kW}, {kW, kW}}},
    {kUw, kWv, kViaTele, {{kUw, kUw, kT}, {kWv, kWv, kT}}},
    {kUw, kWv, kAlways, {{kUw, kUw, kWv}, {kWv, kWv}}},
    {kUw, kAnyOther, kAlways, {{kUw, kUw}}},
    {kW, kWv, kViaTele, {{kW, kW, kT}, {kWv, kWv, kT}}},
    {kW, kWv, kAlways, {{kW, kW}, {kWv, kWv}}},
    {kW, kUw, kAlways, {{kUw, kUw, kW}, {kW, kW, kUw}}},
    {kW, kAnyOther, kViaTele, {{kW, kW, kT}}},
    {kW, kAnyOther, kAlways, {{kW, kW}}},
    {kWv, kW, kAlways, {{kW, kW}, {kWv, kWv}}},
    {kWv, kUw, kAlways, {{kUw, kUw}, {kWv, kWv, kUw}}},
    {kWv, kAnyOther, kViaTele, {{kWv, kWv, kT}}},
    {kWv, kAnyOther, kAlways, {{kWv, kWv}}},
    {kT, kWv, kAlways, {{kWv, kWv}, {kT, kT, kWv}}},
    {kT, kUw, kAlways, {{kUw, kUw}, {kW, kW, kUw}, {kT, kT, kW}}},
    {kT, kW, kAlways, {{kW, kW}, {kT, kT, kW}}},
    {kT, kAnyOther, kAlways, {{kW, kT}}},
    {kTv, kW, kAlways, {{kW, kW}, {kTv, kTv, kW}}},
    {kTv, kWv, kTargetIsFirstOfWideVirtual, {{kWv, kWv}, {kTv, kTv, kWv}}},
    {kTv, kWv, kAlways, {{kWv, kT, kWv}, {kTv, kTv}}},
    {kTv, kUw, kAlways, {{kUw, kUw}, {kW, kW, kUw}, {kTv, kTv, kW}}},
    {kTv, kAnyOther, kAlways, {{kW, kTv}}},
};

}  // namespace

MulticamToggleZoomProcessor::MulticamToggleZoomProcessor(const TransitionTable& table, const CameraRoles& roles,
                                                         bool enable_debug_logs)
    : table_(table),
      roles_(roles),
      enable_debug_logs_(enable_debug_logs),
      toggle_zoom_off_counter_max_(kOffCounter.Get()) {}

bool MulticamToggleZoomProcessor::IsInProgress() const {
  // An active plan may still steer nothing: it may have no target state, have exited early, or
  // have started at its target.
  return plan_.is_active && !plan_.early_exit && plan_.target_state && plan_.direction != Direction::kNone;
}

void MulticamToggleZoomProcessor::Reset() {
  if (enable_debug_logs_) LOG(INFO) << "Reset toggle zoom";
  plan_ = {};
}

float MulticamToggleZoomProcessor::GetLeadMinZoomRatio(uint32_t camera) const {
  const auto found = table_.lead_min_zoom_ratios().find(camera);
  // With 0, a step that starts at this camera holds from any positive ratio.
  return found == table_.lead_min_zoom_ratios().end() ? 0 : found->second;
}

bool MulticamToggleZoomProcessor::ProcessToggleZoomRequest(float zoom_ratio, const TransitionState& current,
                                                           const ToggleZoomRequest& request) {
  if (request.enable != 1) {
    // With a counter of 5 left, five requests without the flag keep the plan and the sixth resets
    // it, unless SelectState has counted some off already.
    if (plan_.is_active && plan_.off_counter >= 1) {
      --plan_.off_counter;
      LOG(VERBOSE) << "[ToggleZoom] Keep setting toggle zoom till we get to target: toggle_zoom_off_counter_ "
                   << plan_.off_counter;
    } else if (plan_.is_active) {
      Reset();
    }
  } else if (plan_.is_active && plan_.off_counter <= 0) {
    if (enable_debug_logs_ && !plan_.early_exit) LOG(INFO) << "Early exit toggle zoom at zoom ratio " << zoom_ratio;
    // The plan stays active but steers no more. Even a new target is not planned until a request
    // without the flag resets it.
    plan_.early_exit = true;
  } else if (!plan_.is_active || request.target_zoom_ratio != plan_.target_zoom_ratio) {
    PlanWay(zoom_ratio, current, request.target_zoom_ratio);
  }
  return IsInProgress();
}

void MulticamToggleZoomProcessor::PlanWay(float zoom_ratio, const TransitionState& current, float target) {
  plan_ = {.is_active = true,
           .off_counter = toggle_zoom_off_counter_max_,
           .target_zoom_ratio = target,
           .current_sensor_min_zoom_ratio = GetLeadMinZoomRatio(current.lead),
           .start_state = current};
  if (zoom_ratio != target) plan_.direction = zoom_ratio < target ? Direction::kIn : Direction::kOut;
  if (!table_.Contains(current)) {
    LOG(ERROR) << "[ToggleZoom] Cannot find ranges by current state " << current;
    // The plan remains active without a target state, so the same target is not planned again on
    // every request.
    return;
  }
  plan_.target_state = table_.StateAt(target);
  if (!plan_.target_state) return;

  plan_.approach_via_tele = plan_.target_state->lead == roles_.tele && current.lead != roles_.tele;
  // On the way to the tele, the camera before it keeps the lead and the tele only follows. The
  // target's lead is replaced before the way is looked up, which is why the kViaTele rows name
  // wide cameras as targets.
  if (const auto before_tele = roles_.wide_virtual ? roles_.wide_virtual : roles_.wide;
      plan_.approach_via_tele && before_tele) {
    plan_.target_state = {*before_tele, roles_.tele};
  }
  if (!roles_.wide) return;
  ComputeRuntimeTransitions();
  // Makes the end agree with the way: the last step at or below the target wins. With a wide that
  // leads from 1.0, the step of factor 1.5 applies to a target of 2.0 but not to one of 1.2.
  for (const RuntimeTransition& transition : plan_.runtime_transitions) {
    if (transition.zoom_ratio > target) break;
    plan_.target_state = transition.state;
  }
  LOG(INFO) << "[ToggleZoom] Target ratio " << target << ", target state " << *plan_.target_state
            << ", min ratio of current sensor " << plan_.current_sensor_min_zoom_ratio;
}

void MulticamToggleZoomProcessor::ComputeRuntimeTransitions() {
  for (const auto& way : kWays) {
    if (roles_.*way.current != plan_.start_state.lead) continue;
    if (way.target != kAnyOther && roles_.*way.target != plan_.target_state->lead) continue;
    if (way.when == kViaTele && !plan_.approach_via_tele) continue;
    // The wide virtual camera exists here, as the check of the row's target has already matched it
    // to a lead.
    if (way.when == kTargetIsFirstOfWideVirtual &&
        plan_.target_zoom_ratio != GetLeadMinZoomRatio(*roles_.wide_virtual)) {
      continue;
    }
    for (const Step& step : way.steps) {
      // The test for null comes first because unused places in `steps` have null members. Steps
      // that need a camera the device lacks are left out.
      if (step.lead == nullptr || !(roles_.*step.lead) || !(roles_.*step.from)) continue;
      plan_.runtime_transitions.push_back(
          {step.factor * GetLeadMinZoomRatio(*(roles_.*step.from)),
           {*(roles_.*step.lead), step.follower != nullptr ? roles_.*step.follower : std::nullopt}});
    }
    return;
  }
}

std::optional<TransitionState> MulticamToggleZoomProcessor::SelectWithoutTransitions(
    float zoom_ratio, const TransitionState& selected) const {
  // Zooming in keeps the starting lead until the target is reached; zooming out changes to the
  // target once the ratio falls below the least at which the starting camera leads.
  TransitionState candidate = plan_.start_state;
  if (plan_.direction == Direction::kOut) {
    candidate = zoom_ratio < plan_.current_sensor_min_zoom_ratio ? *plan_.target_state : selected;
  }
  if (!table_.Contains(candidate)) return std::nullopt;
  // Prefers to have the target's lead already following, and falls back to the lead alone if the
  // table has no such pair.
  const TransitionState with_target = {candidate.lead, plan_.target_state->lead};
  return table_.Contains(with_target) ? with_target : TransitionState{candidate.lead};
}

std::optional<TransitionState> MulticamToggleZoomProcessor::SelectState(float zoom_ratio,
                                                                        const TransitionState& selected) {
  constexpr float kAtTarget = 0.001f;
  if (!IsInProgress()) return std::nullopt;
  // Needed because the steps below begin strictly above their ratio: at a target of exactly 1.0, a
  // step from 1.0 would not be taken yet.
  if (std::abs(zoom_ratio - plan_.target_zoom_ratio) < kAtTarget) return plan_.target_state;

  std::optional<TransitionState> state;
  if (plan_.runtime_transitions.empty()) state = SelectWithoutTransitions(zoom_ratio, selected);
  for (const RuntimeTransition& transition : plan_.runtime_transitions) {
    if (zoom_ratio <= transition.zoom_ratio) break;
    state = transition.state;
  }
  // The ratio lies at or below the first step, or the table lacks the candidate, so the plan no
  // longer fits the zoom.
  if (!state) {
    LOG(INFO) << "Toggle zoom might be interrupted at zoom ratio " << zoom_ratio;
    Reset();
  } else if (*state != selected) {
    LOG(VERBOSE) << "[ToggleZoom] Change selected_state from " << selected << " to " << *state;
  } else if (state->lead == plan_.target_state->lead) {
    // Counts only requests where the plan agrees with the selection and the target's lead is in
    // place; at 0, the next request with the flag set ends the steering.
    --plan_.off_counter;
  }
  return state;
}

}  // namespace rezaz
