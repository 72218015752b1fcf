#pragma once

#include <cstddef>
#include <functional>
#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"

namespace rezaz {

// Logs and triggers that a recording decides on under its camera's locks, and runs when it has released them.
class PostActions {
 public:
  static constexpr size_t kMaxActions = 4;

  void Add(std::function<void()> action) {
    CHECK_LT(actions_.size(), kMaxActions) << "Too many post actions queued up";
    actions_.push_back(std::move(action));
  }

  // In the order of adding; the list is empty then.
  void Run() {
    for (const std::function<void()>& action : actions_) action();
    actions_.clear();
  }

 private:
  absl::InlinedVector<std::function<void()>, kMaxActions> actions_;
};

}  // namespace rezaz
