// The batches that the image pipe has accepted, from their submission to their end. It starts each when its turn has
// come, and sees to it that the outputs of every one are signalled.
//
// A batch's first two transactions wait for the start and the end of the batch before it, by the count of these
// interrupts. So when one is given up, or one of its interrupts gets lost, all behind it are armed anew.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_core.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/events/itp_event_handler.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_resources.h"

namespace rezaz {

// Fences are signalled under its lock, which comes before that of the resources.
class ItpFrameQueue {
 public:
  ItpFrameQueue(ChipRevision chip_revision, QmisClientWithEventThread* client, const ItpCore* core,
                ItpResources* resources, std::optional<uint32_t> ztnr_merge_device_id, bool debug_logging);

  ItpEventHandler& event_handler() { return event_handler_; }

  // These five by one thread at a time, while the pipe is powered.
  Status Start();  // after the power-up, and after every Abort
  // After an error nothing is queued, and the shadow banks may hold anything.
  //
  // The event thread starts the batch once the pipe is ready for it. If its output goes over a link, it is held back
  // from then on until the merge block has started, and that event starts it. When the event does not come,
  // CheckProgress starts the batch or drops it. ItpEventHandler::TakeHeldFrame sees to it that only one does.
  Status Submit(std::shared_ptr<FrameConfiguration> frame);
  // Resets the pipe and then ends all batches with the reason, also when the reset fails. A hang is over unless it
  // does.
  Status Abort(const Status& reason);
  // Returns when the batches of one context have ended. Those of others go on. After an error, an Abort is due.
  Status Flush(const ItpProcessingContext* context, const Status& reason);
  Status Stop();  // without batches, before the power goes

  // The rest is thread-safe.
  bool IsStarted() const;
  bool IsHung() const;  // nothing runs until Abort
  // Makes up for interrupts that got lost: starts a batch that is held for too long, and ends one that the pipe has
  // finished. Resets a pipe that hangs. To be called now and then while batches are pending.
  void CheckProgress();
  size_t CountPending(const ItpProcessingContext* context = nullptr) const;  // null: of all
  Status WaitForPendingRequests(const ItpProcessingContext* context, Duration timeout);

 private:
  using FramePtr = std::shared_ptr<FrameConfiguration>;
  using Clock = std::chrono::steady_clock;

  StatusOr<bool> InitializeCorex();  // false: no answer came in time

  // On the event thread.
  void HandleFrameStart();
  void HandleFrameDeveloped();
  Status NotifyWdmaDone();
  Status SubmitOneShotTransaction();
  Status HandleHang(const EventId& missed);
  std::optional<ItpEventCallbacks::PendingFrame> GetOldestPendingFrame() const;
  StatusOr<FramePtr> StartOldestFrameUnlessLinked();
  Status WaitForConsumer(const FrameConfiguration& frame) const;

  StatusOr<int64_t> SubmitTransaction(Transaction& transaction);
  StatusOr<int64_t> SubmitInTurn(Transaction& transaction, int64_t& count) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Arm(FrameConfiguration& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Rearm(FrameConfiguration& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // The first gets the turn of the given batch, which has not run.
  void RearmWaitingFrames(const FrameConfiguration& turn) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status StartOldestFrame() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status StartLinkedFrame(const Status& answer) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ReleaseHeldFrame() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void GiveUpOldestFrame(const Status& reason) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void DeclareHang() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status FinishRunningFrame(bool end_was_seen) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Finish(const FrameConfiguration& frame, const Status& status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  size_t CountPendingLocked(const ItpProcessingContext* context) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::string DescribePendingFrames(const ItpProcessingContext* context) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const ChipRevision chip_revision_;
  QmisClientWithEventThread* const client_;
  const ItpCore* const core_;
  ItpResources* const resources_;
  const bool debug_logging_;
  SoftwareFence corex_initialized_;

  mutable Mutex mutex_;
  CondVar progressed_;
  bool started_ ABSL_GUARDED_BY(mutex_) = false;
  bool hung_ ABSL_GUARDED_BY(mutex_) = false;
  bool waits_for_consumer_ ABSL_GUARDED_BY(mutex_) = false;
  std::deque<FramePtr> waiting_ ABSL_GUARDED_BY(mutex_);  // in the log: inflight_config_for_one_shot_queue_
  FramePtr running_ ABSL_GUARDED_BY(mutex_);              // in the log: inflight_config_for_wdma_done_queue_
  // The interrupts that the kernel will have counted when the next batch that is armed may run.
  int64_t starts_ ABSL_GUARDED_BY(mutex_) = 0;
  int64_t ends_ ABSL_GUARDED_BY(mutex_) = 0;
  FramePtr lost_settings_ ABSL_GUARDED_BY(mutex_);  // given up before its blocks were written; the next builds on them
  Clock::time_point last_progress_ ABSL_GUARDED_BY(mutex_);

  ItpEventHandler event_handler_;  // last: its thread uses all of the above
};

}  // namespace rezaz
