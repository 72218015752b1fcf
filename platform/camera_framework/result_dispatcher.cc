#include "platform/camera_framework/result_dispatcher.h"

#include <pthread.h>
#include <string>
#include <utility>
#include <variant>

namespace android::vorivu_camera_hal {
namespace {

constexpr size_t kMaxThreadNameLength = 15;

using Deliveries = std::vector<ResultSequencer::Delivery>;

// Hands the deliveries of type T that begin at `next` over: as one list if there is a `batch`.
template <typename T, typename Single, typename Batch>
void DeliverRun(Deliveries::iterator& next, Deliveries::iterator end, const Single& single, const Batch& batch) {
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
    std::lock_guard lock(mutex_);
    sequencer_.RemoveAllRequests();
    stopping_ = true;
  }
  wake_.notify_one();
  thread_.join();
}

template <typename Change>
status_t ResultDispatcher::Update(Change change) {
  std::lock_guard lock(mutex_);
  const status_t status = change();
  if (sequencer_.HasDeliverable()) wake_.notify_one();
  return status;
}

status_t ResultDispatcher::AddPendingRequest(const CaptureRequest& request) {
  return Update([&] { return sequencer_.AddRequest(request); });
}

void ResultDispatcher::RemovePendingRequest(uint32_t frame_number) {
  Update([&] {
    sequencer_.RemoveRequest(frame_number);
    return OK;
  });
}

status_t ResultDispatcher::AddResult(std::unique_ptr<CaptureResult> result) {
  return Update([&] { return sequencer_.AddResult(std::move(result)); });
}

status_t ResultDispatcher::AddShutter(const ShutterMessage& shutter) {
  return Update([&] { return sequencer_.AddShutter(shutter); });
}

status_t ResultDispatcher::AddError(const ErrorMessage& error) {
  return Update([&] { return sequencer_.AddError(error); });
}

status_t ResultDispatcher::NotifyOverridePendingBuffer(uint32_t frame_number,
                                                       std::vector<StreamGroupState> stream_groups) {
  return Update([&] { return sequencer_.AddOverride({frame_number, std::move(stream_groups)}); });
}

void ResultDispatcher::Drain() {
  std::unique_lock lock(mutex_);
  const uint64_t last_round = rounds_begun_ + (sequencer_.HasDeliverable() ? 1 : 0);
  round_ended_.wait(lock, [&] { return rounds_ended_ >= last_round; });
}

void ResultDispatcher::Run() {
  while (true) {
    Deliveries deliveries;
    {
      std::unique_lock lock(mutex_);
      rounds_ended_ = rounds_begun_;
      round_ended_.notify_all();
      wake_.wait(lock, [this] { return stopping_ || sequencer_.HasDeliverable(); });
      deliveries = sequencer_.TakeDeliverable();
      ++rounds_begun_;
    }
    if (deliveries.empty()) return;
    Deliver(std::move(deliveries));
  }
}

void ResultDispatcher::Deliver(Deliveries deliveries) const {
  const auto end = deliveries.end();
  for (auto next = deliveries.begin(); next != end;) {
    if (const auto* override = std::get_if<ResultSequencer::PendingBufferOverride>(&*next)) {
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
