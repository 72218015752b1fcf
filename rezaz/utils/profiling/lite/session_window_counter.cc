#include "rezaz/utils/profiling/lite/session_window_counter.h"

#include <algorithm>

namespace rezaz {
namespace {

constexpr int64_t kNoTime = -1;
constexpr int64_t kWarmUpNs = 1'000'000'000;
constexpr int64_t kRollingWindowNs = 2'000'000'000;

// How many of the drops between two frames fell up to `end`, taking them as evenly spaced.
uint32_t DropsUpTo(int64_t end, int64_t previous_time, int64_t time, int64_t drops) {
  if (time <= end) return drops;
  if (previous_time == kNoTime || previous_time > end) return 0;
  const int64_t spacing = (time - previous_time) / (drops + 1);
  return spacing > 0 ? std::min((end - previous_time) / spacing, drops) : 0;
}

}  // namespace

void SessionWindowCounter::AddFrame(uint32_t camera, int64_t time, int64_t previous_time, uint32_t sensor_drops) {
  const MutexLock lock(mutex_);
  if (warm_up_end_ == kNoTime) warm_up_end_ = time + kWarmUpNs;
  const uint32_t early_drops = DropsUpTo(warm_up_end_, previous_time, time, sensor_drops);
  warm_up_frames_ += early_drops;
  warm_up_drops_ += early_drops;
  if (time <= warm_up_end_) {
    ++warm_up_frames_;
  } else if (RecentFrame& frame = ExpireAndFind(camera, time); !frame.sensor_drops.has_value()) {
    frame.sensor_drops = sensor_drops;
  }
}

void SessionWindowCounter::AddFrameworkDrop(uint32_t camera, int64_t time) {
  const MutexLock lock(mutex_);
  if (time <= warm_up_end_) {
    ++warm_up_drops_;
  } else {
    ExpireAndFind(camera, time).framework_drop = true;
  }
}

SessionWindowCounter::RecentFrame& SessionWindowCounter::ExpireAndFind(uint32_t camera, int64_t time) {
  recent_frames_.erase(recent_frames_.begin(), recent_frames_.lower_bound({time - kRollingWindowNs, 0}));
  return recent_frames_[{time, camera}];
}

SessionWindowCounter::Totals SessionWindowCounter::GetTotals() const {
  const MutexLock lock(mutex_);
  Totals totals{.warm_up_frames = warm_up_frames_, .warm_up_drops = warm_up_drops_};
  for (const auto& [key, frame] : recent_frames_) {
    if (frame.sensor_drops.has_value()) totals.rolling_frames += 1 + *frame.sensor_drops;
    totals.rolling_drops += frame.sensor_drops.value_or(0) + (frame.framework_drop ? 1 : 0);
  }
  return totals;
}

}  // namespace rezaz
