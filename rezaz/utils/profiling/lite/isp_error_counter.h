#pragma once

#include <cstdint>
#include <map>
#include <string_view>

#include "rezaz/api/profiling/camera_performance_analyzer.h"

namespace rezaz {

// Sorts what the ISP's drivers report of one camera into the counts that telemetry knows. Not thread-safe.
class IspErrorCounter {
 public:
  static constexpr int64_t kNever = -1;

  // `latest_overflow_time` is the latest last_overflow_time() of all cameras, this one included.
  void AddError(std::string_view entity, const IspErrorRecord& error, int64_t latest_overflow_time);
  void AddEvent(const IspEventRecord& event);

  int64_t last_overflow_time() const { return last_overflow_time_; }
  IspStats GetStats() const;  // without the ids of camera and session

 private:
  IspStats stats_;
  std::map<int32_t, uint32_t> backend_hang_recoveries_;  // by code
  std::map<int32_t, uint32_t> dynamic_boosts_;           // by code
  int64_t last_overflow_time_ = kNever;
};

}  // namespace rezaz
