// Tells the sensor controller and the sessions which clock rates of a sensor's interface disturb the radio least.
#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

enum class ClockType : uint32_t { kMipi = 0, kDbr = 1 };
// kMipiCphyHalf: half the link's rate, so whoever compares it with a sensor mode's doubles it first.
enum class PreferredFrequencyUnit : uint32_t { kUnknown = 0, kMipiDphy, kMipiCphy, kMipiCphyHalf, kDbr };

struct PreferredFrequencies {
  std::vector<uint32_t> frequencies;
  PreferredFrequencyUnit unit = PreferredFrequencyUnit::kUnknown;

  friend bool operator==(const PreferredFrequencies&, const PreferredFrequencies&) = default;
};

class PreferredFrequencyProvider {
 public:
  virtual ~PreferredFrequencyProvider() = default;
  virtual StatusOr<PreferredFrequencies> GetPreferredFrequencies(const CameraId& camera_id, ClockType clock) = 0;
};

}  // namespace rezaz
