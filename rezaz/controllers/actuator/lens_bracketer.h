// Moves a lens in timed steps on a thread of its own, so that each frame of a high-speed batch gets its share of a
// move. A step that is overdue is left out, unless it is the last of its move.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <span>
#include <string>
#include <thread>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// Thread-safe.
class LensBracketer {
 public:
  struct Move {
    uint32_t camera_number = 0;
    float from = 0;
    float to = 0;
    std::span<const float> positions;  // the last stands for `to`; empty: even steps
    Duration duration;
    int32_t batch_size = 2;
  };

  LensBracketer(std::string name, std::function<Status(uint32_t camera_number, float position)> set_focus)
      : name_(std::move(name)), set_focus_(std::move(set_focus)) {}
  ~LensBracketer() { Enable(false); }

  // Disabling waits for the thread and forgets the steps that are left.
  void Enable(bool enable);

  // The first step is due at once. Unavailable for a move that is too short to be worth it.
  Status Queue(const Move& move);

  // Forgets the steps that are left, for a lens that has gone elsewhere.
  void ClearBracketQueue();

 private:
  struct BracketEntry {
    float position;
    int64_t time_ns;
    uint32_t camera_number;
    bool is_last;
  };

  void Run();
  std::optional<BracketEntry> WaitForStep();  // none: the thread is to end

  const std::string name_;
  const std::function<Status(uint32_t, float)> set_focus_;

  Mutex control_mutex_;  // taken before mutex_
  std::thread thread_ ABSL_GUARDED_BY(control_mutex_);

  Mutex mutex_;
  CondVar changed_;
  bool running_ ABSL_GUARDED_BY(mutex_) = false;
  std::deque<BracketEntry> steps_ ABSL_GUARDED_BY(mutex_);
  uint32_t times_cleared_ ABSL_GUARDED_BY(mutex_) = 0;
  uint32_t missed_steps_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
