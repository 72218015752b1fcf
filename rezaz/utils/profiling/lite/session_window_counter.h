#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// Counts the frames and drops of all cameras in the first second after the first frame (the warm-up), and in the last
// two seconds after that (the rolling window). Times are starts of frame in nanoseconds, -1 when not known.
// Thread-safe.
class SessionWindowCounter {
 public:
  struct Totals {  // the frames include those that the sensor dropped
    uint32_t warm_up_frames = 0;
    uint32_t rolling_frames = 0;
    uint32_t warm_up_drops = 0;
    uint32_t rolling_drops = 0;
  };

  // The sensor's drops lie between the camera's previous frame and this one.
  void AddFrame(uint32_t camera, int64_t time, int64_t previous_time, uint32_t sensor_drops);
  void AddFrameworkDrop(uint32_t camera, int64_t time);
  Totals GetTotals() const;

 private:
  struct RecentFrame {
    std::optional<uint32_t> sensor_drops;  // empty when only its framework drop is in the window
    bool framework_drop = false;
  };

  RecentFrame& ExpireAndFind(uint32_t camera, int64_t time) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  mutable Mutex mutex_;
  int64_t warm_up_end_ ABSL_GUARDED_BY(mutex_) = -1;
  uint32_t warm_up_frames_ ABSL_GUARDED_BY(mutex_) = 0;
  uint32_t warm_up_drops_ ABSL_GUARDED_BY(mutex_) = 0;
  std::map<std::pair<int64_t, uint32_t>, RecentFrame> recent_frames_ ABSL_GUARDED_BY(mutex_);  // by time and camera
};

}  // namespace rezaz
