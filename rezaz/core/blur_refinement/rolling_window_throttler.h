// Bounds how many of the latest frames are deblurred, which costs much power.
//
//   const bool deblurred = !throttler.IsThrottled() && Deblur();
//   throttler.Push(deblurred);  // for every frame
#pragma once

#include <cstdint>
#include <deque>

namespace rezaz {

// Not thread-safe.
class RollingWindowThrottler {
 public:
  // A window of no frames never throttles.
  RollingWindowThrottler(int32_t rolling_window_size, int32_t max_deblur_num)
      : rolling_window_size_(rolling_window_size), max_deblur_num_(max_deblur_num) {}

  bool IsThrottled() const;
  void Push(bool deblurred);
  void Clear();

 private:
  bool IsFull() const { return static_cast<int64_t>(rolling_window_.size()) >= rolling_window_size_; }

  const int32_t rolling_window_size_;
  const int32_t max_deblur_num_;
  std::deque<bool> rolling_window_;  // whether each frame was deblurred, the oldest first
  int32_t deblurred_num_ = 0;        // of them
};

}  // namespace rezaz
