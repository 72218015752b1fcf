#include "rezaz/memory/cache_lifetime.h"

namespace rezaz {

void CacheLifetime::OnMiss(int64_t frame) {
  if (last_expiry_frame_ == kNever || frame <= last_expiry_frame_) return;
  const int64_t since_expiry = frame - last_expiry_frame_;
  grace_frames_ += time_to_live_frames_ + (since_expiry < time_to_live_frames_ ? since_expiry : 0);
}

bool CacheLifetime::ExpiresOnReturn(int64_t frame, bool cache_is_empty) {
  if (time_to_live_frames_ == 0 || frame <= last_nonempty_frame_) return false;
  if (last_nonempty_frame_ == kNever || cache_is_empty) {
    last_nonempty_frame_ = frame;
    return false;
  }
  if (frame - last_nonempty_frame_ <= grace_frames_ + time_to_live_frames_) return false;
  last_nonempty_frame_ = last_expiry_frame_ = frame;
  if (grace_frames_ >= time_to_live_frames_) grace_frames_ -= time_to_live_frames_;
  return true;
}

}  // namespace rezaz
