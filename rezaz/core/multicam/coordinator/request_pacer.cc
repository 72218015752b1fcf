/*
 * Moves one request at a time through its stages and blocks its caller on a condition variable.
 * Enter waits out a flush, OnSplit ends the wait at once if there is room, and otherwise a later
 * OnShutter ends it, directly or through a timed task. Stop and the end of a flush release the
 * caller from whatever stage it is in. All changing state is under one mutex.
 */
#include "rezaz/core/multicam/coordinator/request_pacer.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

RequestPacer::RequestPacer(std::function<bool()> has_room, std::optional<float> defer_time_ratio)
    : has_room_(std::move(has_room)), defer_time_ratio_(defer_time_ratio) {
  if (!defer_time_ratio_) return;
  deferred_pool_ = std::make_unique<TimeTriggeredTaskPool>();
  deferred_release_ = deferred_pool_->CreateTask([this] {
    MutexLock lock(mutex_);
    // A stop or a flush may have released the caller since the task was set; a later request in
    // another stage must not be let go by it.
    if (stage_ == Stage::kDeferred) Release();
  });
}

RequestPacer::~RequestPacer() {
  // The callback uses the mutex and the condition variable, which are declared after the pool and
  // so destroyed before it.
  if (deferred_release_ != nullptr) deferred_release_->ClearCallback();
}

void RequestPacer::Release() {
  stage_ = Stage::kIdle;
  changed_.SignalAll();
}

void RequestPacer::Start() {
  MutexLock lock(mutex_);
  running_ = true;
}

void RequestPacer::Stop() {
  MutexLock lock(mutex_);
  running_ = false;
  // Lets a caller waiting in Enter notice the stop even if Start has set running_ again before it
  // wakes.
  ++stops_;
  flush_pending_count_ = 0;
  // Only a request that is not split yet is lost; for one already split, WaitForRoom still returns
  // OK.
  if (stage_ == Stage::kEntered) was_split_ = false;
  Release();
}

Status RequestPacer::Enter() {
  MutexLock lock(mutex_);
  const uint64_t stops = stops_;
  while (flush_pending_count_ != 0) changed_.Wait(mutex_);
  if (!running_ || stops != stops_) return CancelledError("MulticamNode stopped");
  stage_ = Stage::kEntered;
  was_split_ = true;
  entry_time_ns_ = GetCurrentBootTimeNanos();
  return OkStatus();
}

void RequestPacer::OnSplit() {
  MutexLock lock(mutex_);
  // After a stop in the meantime the stage is idle and stays so.
  if (stage_ == Stage::kEntered) stage_ = has_room_() ? Stage::kIdle : Stage::kSplit;
  changed_.SignalAll();
}

Status RequestPacer::WaitForRoom() {
  MutexLock lock(mutex_);
  while (stage_ != Stage::kIdle) changed_.Wait(mutex_);
  return was_split_ ? OkStatus() : CancelledError("MulticamNode stopped");
}

void RequestPacer::OnShutter(const ShutterInfo& shutter) {
  constexpr double kBudgetInFrames = 1.5;
  MutexLock lock(mutex_);
  if (stage_ != Stage::kSplit || !has_room_()) return;
  if (deferred_release_ == nullptr || shutter.IsDrop()) return Release();
  const int64_t now = GetCurrentBootTimeNanos();
  // With frames of 33 ms the caller is let go at once when more than 49.5 ms have passed since
  // Enter.
  if (const Duration waited = Nanoseconds(now - entry_time_ns_); waited > shutter.frame_duration * kBudgetInFrames) {
    LOG_EVERY_N_SEC(INFO, 5) << "Request process too long: " << waited
                             << ", skip fence signal deferring to avoid frame drop";
    return Release();
  }
  stage_ = Stage::kDeferred;
  // A readout at 100 ms seen at 103 ms, with frames of 33 ms and a ratio of 0.5, triggers at 116.5
  // ms. A readout still to come counts as now, which bounds the delay.
  deferred_release_->TriggerAt(std::min(shutter.readout_timestamp, now) +
                               ToInt64Nanoseconds(shutter.frame_duration * *defer_time_ratio_));
}

void RequestPacer::BeginFlush(uint32_t cameras) {
  MutexLock lock(mutex_);
  flush_pending_count_ = cameras;
}

void RequestPacer::WaitUntilSplit() {
  MutexLock lock(mutex_);
  while (stage_ == Stage::kEntered) changed_.Wait(mutex_);
}

void RequestPacer::EndFlushOfCamera() {
  MutexLock lock(mutex_);
  // Reports beyond the expected number are ignored, so the count cannot wrap below zero.
  if (flush_pending_count_ != 0 && --flush_pending_count_ == 0) Release();
}

}  // namespace rezaz
