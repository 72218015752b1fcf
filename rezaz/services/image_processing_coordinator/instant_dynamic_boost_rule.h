// Wants a boost from the moment of a trigger on, for some time.
#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/time/time.h"
#include "rezaz/controllers/dynamic_boost/dynamic_boost_rule.h"

namespace rezaz {

// The trigger is an input that names the rule's reason.
class InstantDynamicBoostRule : public DynamicBoostRule {
 public:
  InstantDynamicBoostRule(float boost_factor, BoostReason reason, Duration minimum_boost_duration)
      : boost_factor_(boost_factor), reason_(reason), minimum_boost_duration_(minimum_boost_duration) {}

  StatusOr<float> Evaluate(const BoostInput& input) override;
  std::string ToString() const override;
  std::string ToDetailedString() const override;
  BoostReason GetReason() const override { return reason_; }

 private:
  const float boost_factor_;
  const BoostReason reason_;
  const Duration minimum_boost_duration_;
  int64_t boosted_until_ns_ = 0;  // boot clock
};

}  // namespace rezaz
