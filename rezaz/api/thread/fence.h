// Fences say when work that was handed over is done, and how it ended. A producer passes on an image with a
// pending fence and signals it later; consumers wait or listen. All operations are thread-safe.
//
//   SoftwareFence filled;
//   pool.Schedule([&] { filled.Signal(Fill(image)); });
//   RETURN_IF_ERROR(Fence::WaitWithTimeout(&filled, Seconds(1)));
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

class Fence;

// Empty while the fence is pending, then the status that it completed with.
using FenceState = std::optional<Status>;
using FenceListener = std::function<void(const Status&)>;

// Something whose content becomes valid later. Every operation is passed to GetFence(); an object without
// a fence is done with OK.
class FencedObject {
 public:
  virtual ~FencedObject() = default;

  // A timeout of zero or less polls; InfiniteDuration() never gives up.
  virtual FenceState WaitForDone(Duration timeout) const;

  // The first signal counts, and later ones change nothing. Signalling an object whose fence cannot be
  // signalled does nothing, since connectors signal every frame that they drop.
  virtual bool IsSignalable() const;
  virtual void Signal(const Status& status);

  // Makes the fence pending again and drops the listeners that have not run.
  virtual bool IsFenceResettable() const;
  virtual void ResetFence();

  // The earlier stage of a fence that has two, else null.
  virtual Fence* GetReadyToStartFence() const;

  virtual bool IsQmisFence() const { return false; }
  virtual Status AddListenerImpl(FenceListener listener, SourceLocation location);

  // May be null.
  virtual Fence* GetFence() const = 0;

  // Listeners run once, in the order added, on the signalling thread and with no lock of the fence held;
  // when the fence is done already, at once on the caller's thread.
  Status AddListener(FenceListener listener, SourceLocation location = SourceLocation::current()) {
    return AddListenerImpl(std::move(listener), location);
  }

  bool IsSignaled() const { return WaitForDone(ZeroDuration()).has_value(); }
  bool IsDone() const { return IsSignaled(); }
};

// The base of all fences. By default a fence can only be waited for: Signal and ResetFence are fatal, and
// adding a listener while it is pending is Unimplemented.
class Fence : public FencedObject {
 public:
  FenceState WaitForDone(Duration timeout) const override = 0;
  bool IsSignalable() const override { return false; }
  void Signal(const Status& status) override;
  bool IsFenceResettable() const override { return false; }
  void ResetFence() override;
  Fence* GetReadyToStartFence() const override { return nullptr; }
  Status AddListenerImpl(FenceListener listener, SourceLocation location) override;
  Fence* GetFence() const final { return const_cast<Fence*>(this); }

  // The completion status, or Unavailable while the object is pending.
  static Status GetStatus(const FencedObject& object);

  // The completion status, or DeadlineExceeded. Null counts as done.
  static Status WaitWithTimeout(const FencedObject* object, Duration timeout);

  // Waits for one after the other under one deadline, and ends at the first error.
  static Status WaitWithTimeout(const std::vector<const FencedObject*>& objects, Duration timeout);
};

// A fence that code in this process signals. It may be destroyed as soon as a wait on it has returned, or by
// one of its listeners.
class SoftwareFence : public Fence {
 public:
  SoftwareFence();
  explicit SoftwareFence(std::string name);

  // Nobody is left waiting for a fence that is gone: a pending one ends as Cancelled, and every wait that has begun
  // returns first. An owner whose listeners must not run while it is taken apart resets the fence beforehand.
  ~SoftwareFence() override;

  const std::string& name() const { return name_; }

  FenceState WaitForDone(Duration timeout) const override;
  bool IsSignalable() const override { return true; }
  void Signal(const Status& status) override;
  bool IsFenceResettable() const override { return true; }
  void ResetFence() override;
  Status AddListenerImpl(FenceListener listener, SourceLocation location) override;

 private:
  const std::string name_;
  mutable Mutex mutex_;
  mutable CondVar done_cv_;  // a signal has come, or the last waiter has left
  mutable int waiter_count_ ABSL_GUARDED_BY(mutex_) = 0;
  bool done_ ABSL_GUARDED_BY(mutex_) = false;
  // These two outlast a reset, so that a waiter that wakes after it still learns of the signal.
  uint32_t signal_count_ ABSL_GUARDED_BY(mutex_) = 0;
  Status last_status_ ABSL_GUARDED_BY(mutex_);
  std::vector<FenceListener> listeners_ ABSL_GUARDED_BY(mutex_);
};

// The fence of what is complete when it is made. It cannot become pending: an owner that needs that
// replaces it with a SoftwareFence.
class DoneFence : public Fence {
 public:
  explicit DoneFence(Status status = OkStatus()) : status_(std::move(status)) {}

  FenceState WaitForDone(Duration) const override { return status_; }
  void Signal(const Status&) override {}
  void ResetFence() override;

 private:
  const Status status_;
};

// A fence that is done when all objects are, with the first error in list order. It holds the objects,
// passes a signal to those that can be signalled, and a reset to those that can be reset.
std::shared_ptr<Fence> MergeFences(std::vector<std::shared_ptr<FencedObject>> objects);

using FenceFactory = std::function<std::unique_ptr<Fence>()>;
FenceFactory GetDoneFenceFactory();
FenceFactory GetSoftwareFenceFactory();
FenceFactory GetTwoStageFenceFactory();

}  // namespace rezaz
