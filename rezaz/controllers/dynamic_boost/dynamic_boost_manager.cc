/*
 * Keeps the boost rules in a map by identifier and reduces their answers to one factor. AddRule
 * wraps a rule in a DynamicBoostInstance, which applies the cooldown, and ApplyRules multiplies
 * what the instances grant, caps the product and remembers it, so that the next call logs only a
 * change. One mutex covers all of this, including the calls into the rules.
 */
#include "rezaz/controllers/dynamic_boost/dynamic_boost_manager.h"

#include <algorithm>
#include <vector>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr Property<float> kMaximumFactor{"vendor.camera.debug.maximum_dynamic_boost_factor", 3,
                                         "the cap on the product of all dynamic boosts"};

}  // namespace

DynamicBoostManager& DynamicBoostManager::GetInstance() {
  static DynamicBoostManager manager;
  return manager;
}

DynamicBoostManager::DynamicBoostManager() : maximum_boost_factor_(kMaximumFactor.Get()) {}

int64_t DynamicBoostManager::AddRule(std::unique_ptr<DynamicBoostRule>&& rule, bool mandatory_cooldown) {
  const MutexLock lock(mutex_);
  // Used up even when the rule is refused: after 0 and a refusal the next rule gets 2.
  const int64_t id = next_id_++;
  // The rule is used from here on, so it must not be null.
  LOG(INFO) << "DynamicBoostManager adding id: " << id << " for rule: " << rule->ToDetailedString()
            << " with mandatory cooldown: " << mandatory_cooldown;
  const BoostReason reason = rule->GetReason();
  const auto has_that_reason = [reason](const auto& entry) { return entry.second.rule().GetReason() == reason; };
  if (reason != BoostReason::kReprocessing && reason != BoostReason::kOnDemandImageProcessingHal &&
      std::ranges::any_of(instances_, has_that_reason)) {
    LOG(WARNING) << "Rule with the same reason already exists.";
    // Nothing has been moved out of the reference yet, which is why the caller still owns the
    // rule.
    return kRefused;
  }
  // Built in place, because the instance's constant members keep it from being moved.
  instances_.try_emplace(id, std::move(rule), mandatory_cooldown);
  return id;
}

Status DynamicBoostManager::DeleteRule(int64_t id) {
  const MutexLock lock(mutex_);
  // Taken out rather than erased, so that the rule can still be named in the log. It is destroyed
  // before the mutex is released, so its destructor must not call the manager either.
  const auto entry = instances_.extract(id);
  if (entry.empty()) return InvalidArgumentErrorBuilder() << "The rule handle " << id << " does not exist.";
  LOG(INFO) << "DynamicBoostManager deleting id: " << id << " for rule: " << entry.mapped().rule().ToString();
  return OkStatus();
}

StatusOr<float> DynamicBoostManager::ApplyRules(const BoostInput& input) {
  const MutexLock lock(mutex_);
  float product = 1;
  std::vector<std::string> reasons;
  for (auto& [id, instance] : instances_) {
    const StatusOr<float> factor = instance.Apply(input, Nanoseconds(GetCurrentBootTimeNanos()));
    if (!factor.ok()) {
      // A failure counts as a factor of 1 and does not stop the other rules.
      LOG(WARNING) << "Failed to apply rule " << id << ": " << factor.status();
    } else if (*factor != 1) {
      reasons.push_back(StrCat("id: ", id, " ", instance.rule().ToString()));
      product *= *factor;
    }
  }
  // The cap works upwards only: 2 times 2 becomes 3 by default, while 0.5 stays 0.5.
  const float factor = std::min(product, maximum_boost_factor_);
  if (factor != boost_factor_) {
    LOG(INFO) << "DPM controller not set";  // no product passes the factor on to its clocks
    LOG(INFO) << "Boost factor updating from " << boost_factor_ << " to " << factor
              << ". Reasons: " << StrJoin(reasons, "; ");
  }
  return boost_factor_ = factor;
}

}  // namespace rezaz
