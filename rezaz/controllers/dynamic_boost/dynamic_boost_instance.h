// One rule with its limits. With a mandatory cooldown a boost ends when the rule no longer wants it or after the
// longest boost, and the next must wait; without one the rule is simply followed. Not thread-safe.
#pragma once

#include <memory>

#include "rezaz/api/time/time.h"
#include "rezaz/controllers/dynamic_boost/dynamic_boost_rule.h"

namespace rezaz {

class DynamicBoostInstance {
 public:
  // Reads the two limits from their properties.
  DynamicBoostInstance(std::unique_ptr<DynamicBoostRule> rule, bool mandatory_cooldown);

  const DynamicBoostRule& rule() const { return *rule_; }

  // The factor that is granted at `now`, on any steady clock. A failing rule changes nothing.
  StatusOr<float> Apply(const BoostInput& input, Duration now);

 private:
  enum class State { kIdle, kBoosting, kCoolingDown };

  State NextState(float wanted, Duration elapsed) const;

  const std::unique_ptr<DynamicBoostRule> rule_;
  const bool mandatory_cooldown_;
  const Duration cooldown_time_;
  const Duration maximum_boost_duration_;
  State state_ = State::kIdle;
  Duration state_since_;
};

}  // namespace rezaz
