// The hardware driver of the ranging sensor. Products bring their own; nodes go through the TofController.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "rezaz/controllers/tof/tof_controller.h"

namespace rezaz {

// What is absent stays as it is.
struct TofAppUsage {
  std::optional<bool> third_party_app_usage = {};
  std::optional<bool> ranging_distance_experimental_app_usage = {};
};

// Thread-safe.
class TofDriver {
 public:
  virtual ~TofDriver() = default;

  virtual std::string GetName() const = 0;
  virtual TofSensorKind GetRangingCapability() const = 0;
  virtual bool IsPowerThrottleApplicable() const = 0;

  // In the order of a session.
  virtual Status PowerUp() = 0;
  virtual Status Init() = 0;
  virtual Status StartRanging() = 0;
  virtual Status StopRanging() = 0;
  virtual Status Uninit() = 0;
  virtual Status PowerDown() = 0;

  virtual Status Configure(const LdafParams& params) = 0;
  virtual Status SetAppUsage(const TofAppUsage& usage) = 0;
  virtual Status SetRangingMode(TofRangingMode mode) = 0;
  virtual Status SetRangingRateLimit(std::optional<int32_t> per_second) = 0;

  virtual std::shared_ptr<RangingResults> GetRangingResults() = 0;  // never null
};

}  // namespace rezaz
