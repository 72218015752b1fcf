// Lets the exposure decider go ahead with one frame. Whoever comes first fires it: the exposure node when it is done, a
// timer at the deadline, or the decider's scheduler when there is nothing to wait for. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/time_triggered_task_pool.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class DeciderNodeExecutionSignal : public FencedObject {
 public:
  // `schedule_time` is the deadline, in ns of the boot clock. A signal that is released first cancels its timer.
  static std::shared_ptr<DeciderNodeExecutionSignal> MakeTimeTriggered(int64_t schedule_time,
                                                                       TimeTriggeredTaskPool& pool);
  static std::shared_ptr<DeciderNodeExecutionSignal> MakeSignaledByScheduler();
  static std::shared_ptr<DeciderNodeExecutionSignal> MakeUntriggered();

  explicit DeciderNodeExecutionSignal(int64_t schedule_time) : schedule_time_(schedule_time) {}

  // Only the first counts. `source` is a literal.
  void Trigger(const char* source);

  int64_t schedule_time() const { return schedule_time_; }

  // Fatal before the signal has fired.
  std::string_view trigger_source() const;
  Duration scheduling_delay() const;      // from the schedule time to the trigger; negative when that was early
  Duration fence_signal_latency() const;  // zero until the fence's listeners have returned

  Fence* GetFence() const override { return &fence_; }

 private:
  const int64_t schedule_time_;
  mutable SoftwareFence fence_;
  std::shared_ptr<TimeTriggeredTaskPool::Task> timer_;  // may be null

  // Atomic, since a flush may fail the fence, and so let readers in, while they are written.
  std::atomic<const char*> trigger_source_ = nullptr;
  std::atomic<int64_t> scheduling_delay_ns_ = 0;
  std::atomic<int64_t> fence_signal_latency_ns_ = 0;
};

// The payload by which the exposure node reaches a signal. Its frames do not wait for the signal.
struct DeciderSignalTrigger {
  std::weak_ptr<DeciderNodeExecutionSignal> signal;
};

// Does nothing when the decision is over and the signal gone.
void TriggerDeciderNodeExecutionSignal(const std::weak_ptr<DeciderNodeExecutionSignal>& signal, const char* source);

}  // namespace rezaz
