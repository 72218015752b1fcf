// Marks a thread that works under a lock which every camera needs, such as the one under which graphs are built and
// started. What it calls must not wait for another process there; see rezaz/thread/peer.h.
#pragma once

#include <utility>

namespace rezaz {

class CommonLockScope {
 public:
  // A thread that works for another one takes its mark over.
  explicit CommonLockScope(bool is_marked = true) : previous_(std::exchange(is_marked_, is_marked)) {}
  ~CommonLockScope() { is_marked_ = previous_; }
  CommonLockScope(const CommonLockScope&) = delete;

  static bool IsMarked() { return is_marked_; }

 private:
  static inline thread_local bool is_marked_ = false;
  const bool previous_;
};

}  // namespace rezaz
