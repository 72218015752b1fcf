// Decides when the recycled allocations of one spec are more than its users need. A cache that has not run empty for
// the time to live gives up one allocation; when that causes a miss, it waits longer the next time. Time is counted in
// the frame numbers of requests, so requests without one (-1) never expire anything.
#pragma once

#include <cstdint>

namespace rezaz {

class CacheLifetime {
 public:
  // 0: nothing ever expires.
  explicit CacheLifetime(int64_t time_to_live_frames) : time_to_live_frames_(time_to_live_frames) {}

  void OnMiss(int64_t frame);

  // An allocation made for `frame` has come back. True when it is to be dropped.
  bool ExpiresOnReturn(int64_t frame, bool cache_is_empty);

 private:
  static constexpr int64_t kNever = -1;

  int64_t time_to_live_frames_;
  int64_t last_nonempty_frame_ = kNever;  // at which the cache last began to fill, or last expired
  int64_t last_expiry_frame_ = kNever;
  int64_t grace_frames_ = 0;
};

}  // namespace rezaz
