/*
 * Turns the factor that a rule wants into the one it is granted, by a small state machine with a
 * clock. Apply asks the rule, lets NextState decide from the time spent in the present state, and
 * restarts that time when the state changes. Time is looked at only during these calls, so a
 * cooldown counts from the call that ends the boost.
 */
#include "rezaz/controllers/dynamic_boost/dynamic_boost_instance.h"

#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kCooldownSeconds{"vendor.camera.debug.boost_cooldown_time_in_seconds", 1,
                                             "the pause after a dynamic boost that must cool down"};
constexpr Property<int32_t> kMaximumBoostSeconds{"vendor.camera.debug.maximum_boost_duration_in_seconds", 1,
                                                 "the longest dynamic boost that must cool down"};

}  // namespace

DynamicBoostInstance::DynamicBoostInstance(std::unique_ptr<DynamicBoostRule> rule, bool mandatory_cooldown)
    : rule_(std::move(rule)),
      mandatory_cooldown_(mandatory_cooldown),
      cooldown_time_(Seconds(kCooldownSeconds.Get())),
      maximum_boost_duration_(Seconds(kMaximumBoostSeconds.Get())) {}

StatusOr<float> DynamicBoostInstance::Apply(const BoostInput& input, Duration now) {
  ASSIGN_OR_RETURN(const float wanted, rule_->Evaluate(input));
  const State next = NextState(wanted, now - state_since_);
  // Staying in a state keeps its start, or a steady boost would never reach its limit.
  if (std::exchange(state_, next) != next) state_since_ = now;
  return state_ == State::kCoolingDown ? 1 : wanted;
}

DynamicBoostInstance::State DynamicBoostInstance::NextState(float wanted, Duration elapsed) const {
  if (state_ == State::kBoosting) {
    // With a limit of one second, a boost begun at 6000 ms still stands at 6999 and ends at 7000.
    const bool is_over = mandatory_cooldown_ && (wanted == 1 || elapsed >= maximum_boost_duration_);
    return is_over ? State::kCoolingDown : State::kBoosting;
  }
  if (state_ == State::kCoolingDown && elapsed < cooldown_time_) return State::kCoolingDown;
  // Leads from a finished cooldown straight into the next boost. Factors below 1 are no boost and
  // leave the state idle.
  return wanted > 1 ? State::kBoosting : State::kIdle;
}

}  // namespace rezaz
