// Puts a camera's results and notifications back into frame order and hands them to the framework
// from one thread. For capture sessions, whose pipelines answer in any order.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/camera_framework/hal_types.h"
#include "platform/camera_framework/result_sequencer.h"
#include "platform/thread/mutex.h"

namespace android::vorivu_camera_hal {

// `ResultSequencer` describes the order. The callables run on the dispatcher's thread, one at a
// time and without a lock. All methods are thread-safe, and all but `Drain` return at once.
class ResultDispatcher {
 public:
  // The batch callables may be empty; with one, whatever becomes deliverable at once goes out as
  // one list. The thread carries `name`. Null when the count is 0, or `process_capture_result` or
  // `notify` is empty.
  static std::unique_ptr<ResultDispatcher> Create(uint32_t partial_result_count,
                                                  ProcessCaptureResultFunc process_capture_result,
                                                  ProcessBatchCaptureResultFunc process_batch_capture_result,
                                                  NotifyFunc notify, NotifyBatchFunc notify_batch,
                                                  NotifyOverridePendingBufferFunc notify_override_pending_buffer,
                                                  const StreamConfiguration& stream_config, std::string_view name);

  // Delivers what is held, gaps ignored.
  ~ResultDispatcher();

  // -EEXIST for a frame that is pending.
  status_t AddPendingRequest(const CaptureRequest& request);
  // For a request whose submission failed, which would hold back every later frame.
  void RemovePendingRequest(uint32_t frame_number);

  // -ENOENT for a frame that is not pending; what came is delivered all the same, since its buffers
  // must get home.
  status_t AddResult(std::unique_ptr<CaptureResult> result);
  status_t AddShutter(const ShutterMessage& shutter);
  status_t AddError(const ErrorMessage& error);
  status_t NotifyOverridePendingBuffer(uint32_t frame_number, std::vector<StreamGroupState> stream_groups);

  // Returns when what is deliverable by now has been delivered; a flush ends with it. Not from a callable.
  void Drain();

 private:
  struct Callbacks {
    ProcessCaptureResultFunc result;
    ProcessBatchCaptureResultFunc result_batch;
    NotifyFunc notify;
    NotifyBatchFunc notify_batch;
    NotifyOverridePendingBufferFunc override_pending_buffer;
  };

  ResultDispatcher(Callbacks callbacks, uint32_t partial_result_count, const StreamConfiguration& config,
                   std::string_view name);

  // Runs `change` on the sequencer and wakes the thread if something became deliverable.
  template <typename Change>
  status_t Update(Change change);
  void Run();
  void Deliver(std::vector<ResultSequencer::Delivery> deliveries) const;

  const Callbacks callbacks_;

  platform::Mutex mutex_;
  platform::CondVar wake_;
  platform::CondVar round_ended_;
  std::atomic<int> signalling_ = 0;  // calls that have let go of the lock to wake the thread
  ResultSequencer sequencer_ ABSL_GUARDED_BY(mutex_);
  bool stopping_ ABSL_GUARDED_BY(mutex_) = false;
  uint64_t rounds_begun_ ABSL_GUARDED_BY(mutex_) = 0;  // a round delivers all that is deliverable when it begins
  uint64_t rounds_ended_ ABSL_GUARDED_BY(mutex_) = 0;

  std::thread thread_;
};

}  // namespace android::vorivu_camera_hal
