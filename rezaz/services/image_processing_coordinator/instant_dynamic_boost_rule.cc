/*
 * Answers each evaluation with the factor that the rule wants: its own from a trigger until a set
 * time later, and 1, no boost, otherwise.
 */
#include "rezaz/services/image_processing_coordinator/instant_dynamic_boost_rule.h"

#include "rezaz/api/strings/printable.h"

namespace rezaz {

StatusOr<float> InstantDynamicBoostRule::Evaluate(const BoostInput& input) {
  const int64_t now_ns = GetCurrentBootTimeNanos();
  if (input.instant_reasons.contains(reason_)) {
    // A further trigger restarts the time and does not add to it: with 33 ms, triggers at 0 and 20
    // ms hold the boost until 53 ms.
    boosted_until_ns_ = now_ns + ToInt64Nanoseconds(minimum_boost_duration_);
    return boost_factor_;
  }
  return now_ns < boosted_until_ns_ ? boost_factor_ : 1.0f;
}

std::string InstantDynamicBoostRule::ToString() const {
  return BuildRezazDebugStr("InstantDynamicBoostRule", {{"BoostFactor", std::to_string(boost_factor_)},
                                                        {"BoostReason", BoostReasonToString(reason_)}});
}

std::string InstantDynamicBoostRule::ToDetailedString() const {
  return BuildRezazDebugStr("InstantDynamicBoostRule",
                            {{"BoostFactor", std::to_string(boost_factor_)},
                             {"BoostReason", BoostReasonToString(reason_)},
                             {"MinimumBoostDuration", std::to_string(ToInt64Milliseconds(minimum_boost_duration_))}});
}

}  // namespace rezaz
