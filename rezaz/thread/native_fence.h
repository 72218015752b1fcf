// The acquire fence of a framework buffer, as a Fence. The kernel signals it; waiting is all that can be done with it.
#pragma once

#include "platform/android/native_handle.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class NativeFence : public Fence {
 public:
  // Copies the handle. The fence is done from the start when the handle is null or has not exactly one descriptor,
  // and has failed when the descriptor cannot be copied: the buffer may still be in use.
  explicit NativeFence(const native_handle_t* handle);
  ~NativeFence() override;

  // A descriptor that cannot be waited on completes the fence with the error. Any number of threads may wait.
  FenceState WaitForDone(Duration timeout) const override;

  // Both are fatal.
  void Signal(const Status& status) override;
  void ResetFence() override;

 private:
  native_handle_t* const handle_;  // owned; may be null
  mutable Mutex mutex_;            // not held while waiting
  mutable FenceState state_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
