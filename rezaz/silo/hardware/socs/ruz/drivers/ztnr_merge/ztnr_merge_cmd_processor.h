// The merge block runs one batch at a time. This keeps the batches of all contexts in their order, starts each when the
// one before it has ended, and sees to it that the outputs of every one are signalled.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>

#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame_control.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_process_cmd.h"

namespace rezaz {

// For the driver, under its lock.
class ZtnrMergeCmdProcessor {
 public:
  // Told of a frame's interrupt that did not come, on the event thread and without the driver's lock.
  ZtnrMergeCmdProcessor(QmisClientWithEventThread* client, const ZtnrMergeFrameControl* frame_control,
                        const ZtnrMergeFrameBuilder* frame_builder, WatchdogHandler on_missed_interrupt);

  // After an error the batch is gone, and its outputs are as they were.
  Status Enqueue(ZtnrMergeProcessCmd command);

  // Null while nothing runs.
  const ZtnrMergeProcessCmd* GetInProcessCommand() const { return in_process_ ? &in_process_->command : nullptr; }
  size_t GetNumPendingCommands(const ZtnrMergeProcessingContext* context) const;
  // Nothing can take so long: the end has been lost.
  bool IsStalled() const;
  // For one that has taken too long: the block does not work on it, or has never said that it does.
  bool HasLostInterrupt(const ZtnrMergeProcessingContext* context, int64_t frame_number) const;

  void SignalSof(const QmisEvent& event);
  // Of the transaction that runs at a frame's end. Answers for batches that are gone change nothing.
  Status SignalProcessAck(const QmisEvent& event);
  Status HandleFailedAck(const QmisEvent& event);

  // Ends the running batch, if there is one, and goes on with the next.
  Status Reset(const Status& reason);

  // Ends the batches that are meant. The block writes to none of their buffers afterwards.
  Status Flush(absl::FunctionRef<bool(const ZtnrMergeProcessCmd&)> is_meant);

  int64_t last_reset_ns() const { return last_reset_ns_; }  // boot clock; earlier interrupts belong to lost batches

  // For a block that has just been powered up: nothing is left of what it did before.
  Status ResetPoweredUpBlock();

 private:
  struct InProcess {
    ZtnrMergeProcessCmd command;
    bool after_flush = false;
    int64_t completion_transaction_id = 0;
    std::optional<int64_t> sof_ns = {};  // boot clock
    int64_t submitted_ns = 0;            // boot clock
  };

  Status Start(ZtnrMergeProcessCmd& command);
  Status Submit(InProcess& batch);
  void StartNext();
  StatusOr<int64_t> ArmCompletion() const;
  void Unwatch() const;
  Status ResetBlock();
  Status StopRunningBatch(InProcess& batch);
  Status Restore(Status reset);  // what the reset has cleared
  static void Finish(const ZtnrMergeProcessCmd& command, const Status& status);

  QmisClientWithEventThread* const client_;
  const ZtnrMergeFrameControl* const frame_control_;
  const ZtnrMergeFrameBuilder* const frame_builder_;
  const WatchdogHandler on_missed_interrupt_;

  std::deque<ZtnrMergeProcessCmd> pending_;  // empty while nothing runs
  std::optional<InProcess> in_process_;
  bool flushed_ = false;      // the next batch may meet the end of one that is gone
  bool needs_reset_ = false;  // the latest reset has failed
  int64_t last_reset_ns_ = 0;
};

}  // namespace rezaz
