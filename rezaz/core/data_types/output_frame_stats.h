// Counts what the statistics engine has delivered, for the log. Thread-safe.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <ostream>

namespace rezaz {

class OutputFrameStats {
 public:
  enum Counter {
    kProcessInputCount,
    kDroppedAllOutputs,
    kAe,
    kPreLscAe,
    kUae,
    kAwb,
    kHistogram,
    kFlicker,
    kMotion,
    kCdaf,
    kPdaf,
    kAlign,
    kAliasMap,
    kGaussianPyramid,
    kMultiPlanarImagePyramid,
    kScaledRgbStats,
    kScaledYuvStats,
    kLsc,
    kBilateralGrid,
    kScaledRgb,
    kScaledYuv,
    kCamDataDump,
    kPixelPatch,
    kNumCounters,
  };

  void Add(Counter counter, uint32_t count = 1) { counters_[counter].fetch_add(count, std::memory_order_relaxed); }
  uint32_t Get(Counter counter) const { return counters_[counter].load(std::memory_order_relaxed); }
  void Clear();

 private:
  std::array<std::atomic<uint32_t>, kNumCounters> counters_{};
};

// "{process_input_count = 3, dropped_all_outputs = 0, valid_ae = 3, ...}"
std::ostream& operator<<(std::ostream& out, const OutputFrameStats& stats);

}  // namespace rezaz
