/*
 * Keeps one flag per recent frame and a running count of the set ones, so asking costs no walk
 * through the window.
 */
#include "rezaz/core/blur_refinement/rolling_window_throttler.h"

namespace rezaz {

// The next frame pushes the oldest out.
bool RollingWindowThrottler::IsThrottled() const {
  if (rolling_window_size_ <= 0) return false;
  return deblurred_num_ - (IsFull() && rolling_window_.front()) >= max_deblur_num_;
}

void RollingWindowThrottler::Push(bool deblurred) {
  if (rolling_window_size_ <= 0) return;
  if (IsFull()) {
    // The oldest flag leaves the count before it leaves the window, so both always agree.
    deblurred_num_ -= rolling_window_.front();
    rolling_window_.pop_front();
  }
  rolling_window_.push_back(deblurred);
  deblurred_num_ += deblurred;
}

void RollingWindowThrottler::Clear() {
  rolling_window_.clear();
  deblurred_num_ = 0;
}

}  // namespace rezaz
