#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/algorithms/z3a/z3a_coordinator.h"

namespace rezaz::z3a {

// For algorithms that gather no telemetry: reports of zeros in the shape that the session's telemetry expects.
class BlankTelemeter final : public AlgorithmTelemeter {
 public:
  explicit BlankTelemeter(size_t list_count) : list_count_(list_count) {}

  Status Record(const TelemetryData&) override { return OkStatus(); }
  AlgorithmStatsRecord BuildReport(uint32_t, uint64_t, uint64_t) override {
    return {.lists = std::vector<std::vector<int32_t>>(list_count_)};
  }

 private:
  const size_t list_count_;
};

}  // namespace rezaz::z3a
