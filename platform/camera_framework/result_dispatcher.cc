/*
 * Lets several threads report a camera's results, shutters and errors while a single thread
 * delivers them. A report changes the sequencer under the mutex and wakes the thread if anything
 * may go out; the thread takes all that is deliverable as one round, releases the mutex and calls
 * the callbacks. Counting the rounds tells a draining caller when its share is out. The destructor
 * makes everything still held deliverable and then waits for the thread to finish.
 */
#include "platform/camera_framework/result_dispatcher.h"

#include <pthread.h>
#include <string>
#include <utility>
#include <variant>

namespace android::vorivu_camera_hal {
namespace {

// Linux limits a thread name to 16 bytes with its terminator; pthread_setname_np refuses a longer
// one and leaves the name unset.
constexpr size_t kMaxThreadNameLength = 15;

using Deliveries = std::vector<ResultSequencer::Delivery>;

// Hands the deliveries of type T that begin at `next` over: as one list if there is a `batch`.
template <typename T, typename Single, typename Batch>
void DeliverRun(Deliveries::iterator& next, Deliveries::iterator end, const Single& single, const Batch& batch) {
  // A run ends where the type changes, which keeps the order between types. Two shutters, a result
  // and a third shutter thus reach the batch callables as lists of 2, 1 and 1. `next` is a
  // reference, so the caller goes on where the run stopped.
  std::vector<T> run;
  for (; next != end && std::holds_alternative<T>(*next); ++next) {
    if (batch) {
      run.push_back(std::get<T>(std::move(*next)));
    } else {
      single(std::get<T>(std::move(*next)));
    }
  }
  if (!run.empty()) batch(std::move(run));
}

}  // namespace

std::unique_ptr<ResultDispatcher> ResultDispatcher::Create(
    uint32_t partial_result_count, ProcessCaptureResultFunc process_capture_result,
    ProcessBatchCaptureResultFunc process_batch_capture_result, NotifyFunc notify, NotifyBatchFunc notify_batch,
    NotifyOverridePendingBufferFunc notify_override_pending_buffer, const StreamConfiguration& stream_config,
    std::string_view name) {
  if (partial_result_count == 0 || !process_capture_result || !notify) return nullptr;
  Callbacks callbacks = {.result = std::move(process_capture_result),
                         .result_batch = std::move(process_batch_capture_result),
                         .notify = std::move(notify),
                         .notify_batch = std::move(notify_batch),
                         .override_pending_buffer = std::move(notify_override_pending_buffer)};
  return std::unique_ptr<ResultDispatcher>(
      new ResultDispatcher(std::move(callbacks), partial_result_count, stream_config, name));
}

// The thread starts at once and may use the other members, which works because `thread_` is
// declared last and so is built last. It gets its own copy of the name, since the view's
// characters may be gone before it reads them.
ResultDispatcher::ResultDispatcher(Callbacks callbacks, uint32_t partial_result_count,
                                   const StreamConfiguration& config, std::string_view name)
    : callbacks_(std::move(callbacks)),
      sequencer_(partial_result_count, config),
      thread_([this, thread_name = std::string(name.substr(0, kMaxThreadNameLength))] {
        pthread_setname_np(pthread_self(), thread_name.c_str());
        Run();
      }) {}

ResultDispatcher::~ResultDispatcher() {
  {
    platform::MutexLock lock(mutex_);
    // Releasing the held items and setting the flag under one lock keeps the thread from seeing
    // the stop without the last deliveries.
    sequencer_.RemoveAllRequests();
    stopping_ = true;
  }
  wake_.Signal();
  thread_.join();
  // What such a call has reported may be delivered, and thus be the last, before it returns.
  while (signalling_ > 0) std::this_thread::yield();
}

template <typename Change>
status_t ResultDispatcher::Update(Change change) {
  platform::MutexLock lock(mutex_);
  const status_t status = change(sequencer_);
  if (!sequencer_.HasDeliverable()) return status;
  // Raised while the lock is held, so that the destructor, which takes the same lock, cannot miss
  // this call and destroy `wake_` while it is being signalled.
  ++signalling_;
  lock.unlock();  // so that the thread does not wake only to wait for it
  wake_.Signal();
  // The last use of a member: from here on the dispatcher may be gone.
  --signalling_;
  return status;
}

status_t ResultDispatcher::AddPendingRequest(const CaptureRequest& request) {
  return Update([&](ResultSequencer& sequencer) { return sequencer.AddRequest(request); });
}

void ResultDispatcher::RemovePendingRequest(uint32_t frame_number) {
  Update([&](ResultSequencer& sequencer) {
    // Taking a frame away can free later ones, so a removal may have to wake the thread too.
    sequencer.RemoveRequest(frame_number);
    return OK;
  });
}

status_t ResultDispatcher::AddResult(std::unique_ptr<CaptureResult> result) {
  return Update([&](ResultSequencer& sequencer) { return sequencer.AddResult(std::move(result)); });
}

status_t ResultDispatcher::AddShutter(const ShutterMessage& shutter) {
  return Update([&](ResultSequencer& sequencer) { return sequencer.AddShutter(shutter); });
}

status_t ResultDispatcher::AddError(const ErrorMessage& error) {
  return Update([&](ResultSequencer& sequencer) { return sequencer.AddError(error); });
}

status_t ResultDispatcher::NotifyOverridePendingBuffer(uint32_t frame_number,
                                                       std::vector<StreamGroupState> stream_groups) {
  return Update(
      [&](ResultSequencer& sequencer) { return sequencer.AddOverride({frame_number, std::move(stream_groups)}); });
}

void ResultDispatcher::Drain() {
  platform::MutexLock lock(mutex_);
  // If round 3 is being delivered and something new is waiting, the target is round 4; with
  // nothing new it is 3. When the thread is idle, begun and ended are equal and the call returns
  // at once.
  const uint64_t last_round = rounds_begun_ + (sequencer_.HasDeliverable() ? 1 : 0);
  while (rounds_ended_ < last_round) round_ended_.Wait(mutex_);
}

void ResultDispatcher::Run() {
  while (true) {
    Deliveries deliveries;
    {
      platform::MutexLock lock(mutex_);
      // Coming back here means that the previous round has been delivered; on the first pass both
      // counts are 0.
      rounds_ended_ = rounds_begun_;
      round_ended_.SignalAll();
      while (!stopping_ && !sequencer_.HasDeliverable()) wake_.Wait(mutex_);
      deliveries = sequencer_.TakeDeliverable();
      ++rounds_begun_;
    }
    // Without a stop the wait ends only when something is deliverable, so an empty list means the
    // end. Work left at the stop goes out first, and the next pass finds nothing.
    if (deliveries.empty()) return;
    Deliver(std::move(deliveries));
  }
}

void ResultDispatcher::Deliver(Deliveries deliveries) const {
  const auto end = deliveries.end();
  for (auto next = deliveries.begin(); next != end;) {
    if (const auto* override = std::get_if<ResultSequencer::PendingBufferOverride>(&*next)) {
      // Without a callable the override is dropped, but it is still stepped over so that the loop
      // moves on.
      if (callbacks_.override_pending_buffer) {
        callbacks_.override_pending_buffer(override->frame_number, override->stream_groups);
      }
      ++next;
    }
    DeliverRun<NotifyMessage>(next, end, callbacks_.notify, callbacks_.notify_batch);
    DeliverRun<std::unique_ptr<CaptureResult>>(next, end, callbacks_.result, callbacks_.result_batch);
  }
}

}  // namespace android::vorivu_camera_hal
