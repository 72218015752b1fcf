#include "rezaz/api/thread/fence.h"

#include <algorithm>
#include <atomic>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/two_stage_software_fence.h"

namespace rezaz {
namespace {

// One timeout shared by several waits in a row.
class TimeBudget {
 public:
  explicit TimeBudget(Duration timeout)
      : timeout_(timeout), start_ns_(timeout > ZeroDuration() ? GetCurrentBootTimeNanos() : 0) {}

  Duration Remaining() const {
    if (timeout_ <= ZeroDuration()) return timeout_;
    return timeout_ - Nanoseconds(GetCurrentBootTimeNanos() - start_ns_);
  }

 private:
  const Duration timeout_;
  const int64_t start_ns_;
};

class MergedFence : public Fence {
 public:
  explicit MergedFence(std::vector<std::shared_ptr<FencedObject>> objects) : objects_(std::move(objects)) {
    std::erase(objects_, nullptr);
  }

  FenceState WaitForDone(Duration timeout) const override {
    const TimeBudget budget(timeout);
    Status first_error;
    for (const auto& object : objects_) {
      FenceState state = object->WaitForDone(budget.Remaining());
      if (!state) return std::nullopt;
      if (first_error.ok()) first_error = *std::move(state);
    }
    return first_error;
  }

  bool IsSignalable() const override { return std::ranges::any_of(objects_, &FencedObject::IsSignalable); }

  void Signal(const Status& status) override {
    // Copies, since a waiter or listener may destroy this fence as soon as the last pending object is done.
    const Status result = status;
    const auto objects = objects_;
    for (const auto& object : objects) {
      if (object->IsSignalable()) object->Signal(result);
    }
  }

  bool IsFenceResettable() const override { return std::ranges::all_of(objects_, &FencedObject::IsFenceResettable); }

  void ResetFence() override {
    for (const auto& object : objects_) {
      if (object->IsFenceResettable()) object->ResetFence();
    }
  }

  Status AddListenerImpl(FenceListener listener, SourceLocation location) override {
    const auto join = std::make_shared<Join>(objects_.size(), std::move(listener));
    for (size_t i = 0; i < objects_.size(); ++i) {
      const Status added = objects_[i]->AddListener(
          [join, i](const Status& status) {
            join->results[i] = status;
            join->Arrive();
          },
          location);
      if (!added.ok()) return added;
    }
    join->Arrive();
    return OkStatus();
  }

 private:
  // Runs a listener when every object, and the call that adds it, have arrived.
  struct Join {
    Join(size_t count, FenceListener on_done) : results(count), missing(count + 1), listener(std::move(on_done)) {}

    void Arrive() {
      if (--missing != 0) return;
      const auto error = std::ranges::find_if_not(results, &Status::ok);
      listener(error == results.end() ? OkStatus() : *error);
    }

    absl::InlinedVector<Status, 4> results;
    std::atomic<size_t> missing;
    FenceListener listener;
  };

  std::vector<std::shared_ptr<FencedObject>> objects_;
};

}  // namespace

FenceState FencedObject::WaitForDone(Duration timeout) const {
  const Fence* fence = GetFence();
  return fence == nullptr ? OkStatus() : fence->WaitForDone(timeout);
}

bool FencedObject::IsSignalable() const {
  const Fence* fence = GetFence();
  return fence != nullptr && fence->IsSignalable();
}

void FencedObject::Signal(const Status& status) {
  if (Fence* fence = GetFence(); fence != nullptr && fence->IsSignalable()) fence->Signal(status);
}

bool FencedObject::IsFenceResettable() const {
  const Fence* fence = GetFence();
  return fence != nullptr && fence->IsFenceResettable();
}

void FencedObject::ResetFence() {
  if (Fence* fence = GetFence(); fence != nullptr) fence->ResetFence();
}

Fence* FencedObject::GetReadyToStartFence() const {
  const Fence* fence = GetFence();
  return fence == nullptr ? nullptr : fence->GetReadyToStartFence();
}

Status FencedObject::AddListenerImpl(FenceListener listener, SourceLocation location) {
  if (Fence* fence = GetFence(); fence != nullptr) return fence->AddListenerImpl(std::move(listener), location);
  listener(OkStatus());
  return OkStatus();
}

void Fence::Signal(const Status&) { LOG(FATAL) << "This fence cannot be signalled."; }

void Fence::ResetFence() { LOG(FATAL) << "This fence cannot be reset."; }

Status Fence::AddListenerImpl(FenceListener listener, SourceLocation) {
  const FenceState state = WaitForDone(ZeroDuration());
  if (!state) return UnimplementedError("This fence takes no listeners.");
  listener(*state);
  return OkStatus();
}

Status Fence::GetStatus(const FencedObject& object) {
  FenceState state = object.WaitForDone(ZeroDuration());
  return state ? *std::move(state) : UnavailableError("Fence not yet (fully) signalled.");
}

Status Fence::WaitWithTimeout(const FencedObject* object, Duration timeout) {
  if (object == nullptr) return OkStatus();
  if (FenceState state = object->WaitForDone(timeout)) return *std::move(state);
  return DeadlineExceededError("timed out waiting for fence with a timeout duration: " + FormatDuration(timeout));
}

Status Fence::WaitWithTimeout(const std::vector<const FencedObject*>& objects, Duration timeout) {
  const TimeBudget budget(timeout);
  for (const FencedObject* object : objects) {
    if (object == nullptr) continue;
    const FenceState state = object->WaitForDone(budget.Remaining());
    if (!state) {
      return DeadlineExceededError("Timed out waiting for fence with a timeout duration: " + FormatDuration(timeout));
    }
    if (!state->ok()) return *state;
  }
  return OkStatus();
}

SoftwareFence::SoftwareFence() = default;

SoftwareFence::SoftwareFence(std::string name) : name_(std::move(name)) {}

SoftwareFence::~SoftwareFence() {
  if (MutexLock lock(mutex_); waiter_count_ == 0 && listeners_.empty()) return;
  SoftwareFence::Signal(CancelledError("The fence was destroyed before it was signalled."));
  MutexLock lock(mutex_);
  while (waiter_count_ > 0) done_cv_.Wait(mutex_);
}

FenceState SoftwareFence::WaitForDone(Duration timeout) const {
  MutexLock lock(mutex_);
  if (done_) return last_status_;
  if (timeout <= ZeroDuration()) return std::nullopt;

  ++waiter_count_;
  const bool signalled = done_cv_.WaitFor(mutex_, timeout, [this, count = signal_count_] {
    mutex_.AssertHeld();
    return signal_count_ != count;
  });
  if (--waiter_count_ == 0) done_cv_.SignalAll();
  return signalled ? FenceState(last_status_) : std::nullopt;
}

void SoftwareFence::Signal(const Status& status) {
  // Once the lock is released the fence, and whatever holds `status`, may be gone.
  const Status result = status;
  std::vector<FenceListener> listeners;
  bool has_waiters;
  {
    MutexLock lock(mutex_);
    if (done_) return;
    done_ = true;
    ++signal_count_;
    last_status_ = result;
    listeners.swap(listeners_);
    has_waiters = waiter_count_ > 0;
    if (has_waiters) ++waiter_count_;  // keeps the fence until they are woken
  }
  if (has_waiters) {
    done_cv_.SignalAll();  // without the lock, on which they would sleep again
    MutexLock lock(mutex_);
    if (--waiter_count_ == 0) done_cv_.SignalAll();
  }
  for (const FenceListener& listener : listeners) listener(result);
}

void SoftwareFence::ResetFence() {
  std::vector<FenceListener> dropped;  // destroyed after the lock is released
  MutexLock lock(mutex_);
  done_ = false;
  dropped.swap(listeners_);
}

Status SoftwareFence::AddListenerImpl(FenceListener listener, SourceLocation) {
  Status result;
  {
    MutexLock lock(mutex_);
    if (!done_) {
      listeners_.push_back(std::move(listener));
      return OkStatus();
    }
    result = last_status_;
  }
  listener(result);
  return OkStatus();
}

void DoneFence::ResetFence() { LOG(ERROR) << "A DoneFence cannot be reset; it stays done."; }

std::shared_ptr<Fence> MergeFences(std::vector<std::shared_ptr<FencedObject>> objects) {
  return std::make_shared<MergedFence>(std::move(objects));
}

FenceFactory GetDoneFenceFactory() {
  return [] { return std::make_unique<DoneFence>(); };
}

FenceFactory GetSoftwareFenceFactory() {
  return [] { return std::make_unique<SoftwareFence>(); };
}

FenceFactory GetTwoStageFenceFactory() {
  return [] { return std::make_unique<TwoStageSoftwareFence>(); };
}

}  // namespace rezaz
