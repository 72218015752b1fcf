#include "rezaz/core/ae/exposure_decision_signal.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

std::shared_ptr<DeciderNodeExecutionSignal> DeciderNodeExecutionSignal::MakeTimeTriggered(int64_t schedule_time,
                                                                                          TimeTriggeredTaskPool& pool) {
  auto signal = std::make_shared<DeciderNodeExecutionSignal>(schedule_time);
  signal->timer_ =
      pool.CreateTask([weak = std::weak_ptr(signal)] { TriggerDeciderNodeExecutionSignal(weak, "timer"); });
  signal->timer_->TriggerAt(schedule_time);
  return signal;
}

std::shared_ptr<DeciderNodeExecutionSignal> DeciderNodeExecutionSignal::MakeSignaledByScheduler() {
  auto signal = MakeUntriggered();
  signal->trigger_source_ = "scheduler";
  signal->fence_.Signal(OkStatus());
  return signal;
}

std::shared_ptr<DeciderNodeExecutionSignal> DeciderNodeExecutionSignal::MakeUntriggered() {
  return std::make_shared<DeciderNodeExecutionSignal>(GetCurrentBootTimeNanos());
}

void DeciderNodeExecutionSignal::Trigger(const char* source) {
  if (const char* none = nullptr; !trigger_source_.compare_exchange_strong(none, source)) return;
  const int64_t now = GetCurrentBootTimeNanos();
  scheduling_delay_ns_ = now - schedule_time_;
  fence_.Signal(OkStatus());
  fence_signal_latency_ns_ = GetCurrentBootTimeNanos() - now;
}

std::string_view DeciderNodeExecutionSignal::trigger_source() const {
  CHECK(IsSignaled());
  const char* const source = trigger_source_;
  return source != nullptr ? source : "flush";
}

Duration DeciderNodeExecutionSignal::scheduling_delay() const {
  CHECK(IsSignaled());
  return Nanoseconds(scheduling_delay_ns_.load());
}

Duration DeciderNodeExecutionSignal::fence_signal_latency() const {
  CHECK(IsSignaled());
  return Nanoseconds(fence_signal_latency_ns_.load());
}

void TriggerDeciderNodeExecutionSignal(const std::weak_ptr<DeciderNodeExecutionSignal>& signal, const char* source) {
  if (const std::shared_ptr<DeciderNodeExecutionSignal> alive = signal.lock()) return alive->Trigger(source);
  LOG_EVERY_N_SEC(INFO, 5) << "DeciderNodeExecutionSignal is gone.";
}

}  // namespace rezaz
