/*
 * Wraps a kernel sync fence descriptor as a fence that can be waited on but not signaled or reset.
 * The constructor duplicates the descriptor and settles the state at once if there is nothing to
 * wait for. Otherwise the first wait that ends in success or error stores the state, which later
 * waits return without a system call.
 */
#include "rezaz/thread/native_fence.h"

#include <cerrno>

#include "platform/android/sync.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;

native_handle_t* CloneFenceHandle(const native_handle_t* handle) {
  if (handle == nullptr) return nullptr;
  if (handle->numFds != 1) {
    LOG(ERROR) << "Invalid acquire fence fd number: " << handle->numFds;
    return nullptr;
  }
  native_handle_t* clone = native_handle_clone(handle);
  if (clone == nullptr) LOG(ERROR) << "native_handle_clone() returned nullptr!";
  return clone;
}

}  // namespace

NativeFence::NativeFence(const native_handle_t* handle) : handle_(CloneFenceHandle(handle)) {
  if (handle_ != nullptr) return;
  state_ = handle != nullptr && handle->numFds == 1 ? InternalError("Failed to copy a native fence") : OkStatus();
}

NativeFence::~NativeFence() {
  native_handle_close(handle_);
  native_handle_delete(handle_);
}

FenceState NativeFence::WaitForDone(Duration timeout) const {
  const PerfTrace trace(kTraceLevel, "NativeFence WaitForDone");
  if (MutexLock lock(mutex_); state_) return state_;

  // errno is read before the lock is taken, since locking may overwrite it. ETIME leaves the state
  // empty, so a later wait can still succeed.
  const int error = sync_wait(handle_->data[0], ToUnixPollTimeout(timeout)) == 0 ? 0 : errno;
  MutexLock lock(mutex_);
  if (!state_ && error != ETIME) state_ = StatusFromErrno(error, "Failed to wait for a native fence");
  return state_;
}

void NativeFence::Signal(const Status&) { LOG(FATAL) << "Native fence cannot be signaled"; }

void NativeFence::ResetFence() { LOG(FATAL) << "Native fence cannot be reset"; }

}  // namespace rezaz
