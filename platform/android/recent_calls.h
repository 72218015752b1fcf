// Keeps the latest calls of a stand-in that has nothing to act on, for host programs and tests to inspect.
// Thread-safe.
#pragma once

#include <cstddef>
#include <deque>
#include <iterator>
#include <utility>
#include <vector>

#include "platform/thread/mutex.h"

namespace platform {

template <typename Call>
class RecentCalls {
 public:
  static constexpr size_t kCapacity = 256;

  void Add(Call call) {
    MutexLock lock(mutex_);
    if (calls_.size() == kCapacity) calls_.pop_front();
    calls_.push_back(std::move(call));
  }

  // Hands out, oldest first, what was added since the last time.
  std::vector<Call> Take() {
    MutexLock lock(mutex_);
    std::vector<Call> taken(std::make_move_iterator(calls_.begin()), std::make_move_iterator(calls_.end()));
    calls_.clear();
    return taken;
  }

 private:
  Mutex mutex_;
  std::deque<Call> calls_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace platform
