/*
 * Counts its users and keeps one worker thread while there are any; the fences of the points given
 * to Enqueue are signalled there.
 */
#include "rezaz_iq/controller/tuning_signaller.h"

#include <utility>

#include "rezaz/api/thread/thread_schedule.h"

namespace rezaz {

void TuningSignaller::Start() {
  MutexLock lock(mutex_);
  if (users_ == 0) worker_ = std::make_unique<Worker>();
  ++users_;
}

void TuningSignaller::Stop() {
  // Declared before the lock and so destroyed after it: Enqueue on other threads need not wait
  // while the worker finishes.
  std::unique_ptr<Worker> ending;  // joined outside the lock
  MutexLock lock(mutex_);
  if (users_ > 0 && --users_ == 0) ending = std::move(worker_);
}

void TuningSignaller::Enqueue(std::shared_ptr<TuningPoint> point) {
  MutexLock lock(mutex_);
  if (worker_ != nullptr) worker_->Push(std::move(point));
}

TuningSignaller::Worker::~Worker() {
  queue_.Stop();
  thread_.join();
}

void TuningSignaller::Worker::SignallingThreadLoop() {
  ApplyThreadSchedule({.name = "TuningSig", .nice = kSchedHighPriority.nice});
  while (queue_.WaitForItem()) {
    std::shared_ptr<TuningPoint> point;
    if (queue_.TryPop(&point) && point != nullptr) point->GetFence()->Signal(OkStatus());
  }
}

}  // namespace rezaz
