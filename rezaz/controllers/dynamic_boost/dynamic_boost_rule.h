// What somebody who may need more speed adds to the DynamicBoostManager.
#pragma once

#include <cstdint>
#include <iterator>
#include <set>
#include <string>
#include <string_view>

#include "rezaz/api/status/status.h"

namespace rezaz {

enum class BoostReason : uint32_t {
  kUnspecified = 0,
  kReprocessing = 1,
  kSnapshot = 2,
  kBacklog = 3,
  kZoom = 4,
  kOnDemandImageProcessingHal = 5,
};

constexpr std::string_view BoostReasonToString(BoostReason reason) {
  constexpr std::string_view kNames[] = {"Unspecified", "Reprocessing", "Snapshot",
                                         "Backlog",     "Zoom",         "OnDemandImageProcessingHal"};
  const auto index = static_cast<size_t>(reason);
  return index < std::size(kNames) ? kNames[index] : "UnknownInstantBoostReason";
}

// The situation of whoever applies the rules. Only the rules look at it.
struct BoostInput {
  int32_t source = 0;
  bool active = false;  // the zoom is changing
  float parameter = 0;
  std::set<BoostReason> instant_reasons;
};

// Called under the manager's lock, so it must not call the manager.
class DynamicBoostRule {
 public:
  virtual ~DynamicBoostRule() = default;

  virtual StatusOr<float> Evaluate(const BoostInput& input) = 0;  // the factor that it wants now; 1: no boost
  virtual std::string ToString() const = 0;
  virtual std::string ToDetailedString() const = 0;  // with all parameters
  virtual BoostReason GetReason() const = 0;
};

}  // namespace rezaz
