// The contexts in which a node has a block of the image pipe work, one for each pipeline, and the power mode that they
// have taken.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/dpm.h"

namespace rezaz {

// A member of its node. Only VisitForFlush may be called beside the node's start, runs and stop.
template <typename Context>
class BlockContexts {
 public:
  using List = std::vector<std::shared_ptr<Context>>;

  // For the node's start.
  void Set(List contexts) {
    const MutexLock lock(mutex_);
    contexts_.swap(contexts);  // the old ones are released after the mutex
  }

  // For its stop.
  void Release() {
    power_mode_ = PowerMode::kUndefined;
    Set({});
  }

  const List& all() const { return contexts_; }

  // Tells each mode once. One that a context has refused is told again by the next call.
  Status UpdatePowerMode(PowerMode mode) {
    if (power_mode_ == mode) return OkStatus();
    power_mode_ = PowerMode::kUndefined;
    for (const std::shared_ptr<Context>& context : contexts_) RETURN_IF_ERROR(context->UpdatePowerMode(mode));
    power_mode_ = mode;
    return OkStatus();
  }

  // A stop waits for it.
  void VisitForFlush(absl::FunctionRef<void(Context&)> flush) {
    const MutexLock lock(mutex_);
    for (const std::shared_ptr<Context>& context : contexts_) flush(*context);
  }

 private:
  PowerMode power_mode_ = PowerMode::kUndefined;  // the latest that all have taken

  // Written by start and stop, under the mutex, which only a flush needs for reading.
  Mutex mutex_;
  List contexts_;
};

}  // namespace rezaz
