#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_cmd_processor.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"

namespace rezaz {
namespace {

constexpr Duration kTimeToStart = Milliseconds(15);
constexpr Duration kStartToEnd = Milliseconds(110);
constexpr Duration kStallLimit = Seconds(1);
constexpr int64_t kShortestFrameNs = 1'000'000;
constexpr char kProfiledCommand[] = "ProcessCommand";

}  // namespace

ZtnrMergeCmdProcessor::ZtnrMergeCmdProcessor(QmisClientWithEventThread* client,
                                             const ZtnrMergeFrameControl* frame_control,
                                             const ZtnrMergeFrameBuilder* frame_builder,
                                             WatchdogHandler on_missed_interrupt)
    : client_(client),
      frame_control_(frame_control),
      frame_builder_(frame_builder),
      on_missed_interrupt_(std::move(on_missed_interrupt)) {}

size_t ZtnrMergeCmdProcessor::GetNumPendingCommands(const ZtnrMergeProcessingContext* context) const {
  return std::ranges::count(pending_, context, &ZtnrMergeProcessCmd::context) +
         (in_process_ && in_process_->command.context == context);
}

bool ZtnrMergeCmdProcessor::IsStalled() const {
  return in_process_ && Nanoseconds(GetCurrentBootTimeNanos() - in_process_->submitted_ns) > Stretched(kStallLimit);
}

bool ZtnrMergeCmdProcessor::HasLostInterrupt(const ZtnrMergeProcessingContext* context, int64_t frame_number) const {
  if (!in_process_ || in_process_->command.context != context || in_process_->command.frame_number != frame_number)
    return false;
  return !in_process_->sof_ns || frame_control_->IsIdle(*client_).value_or(true);
}

Status ZtnrMergeCmdProcessor::Enqueue(ZtnrMergeProcessCmd command) {
  if (!in_process_) return Start(command);
  pending_.push_back(std::move(command));
  return OkStatus();
}

// After an error nothing runs, and the command has its images back.
Status ZtnrMergeCmdProcessor::Start(ZtnrMergeProcessCmd& command) {
  if (needs_reset_) RETURN_IF_ERROR(ResetBlock());
  InProcess& batch = in_process_.emplace(std::move(command), /*after_flush=*/flushed_);
  if (batch.command.profiler != nullptr) {
    batch.command.profiler->BeginInterval(kProfiledCommand, static_cast<int32_t>(batch.command.frame_number));
  }
  const Status status = Submit(batch);
  if (status.ok()) {
    flushed_ = false;
  } else {
    command = std::move(batch.command);
    in_process_.reset();
  }
  return status;
}

Status ZtnrMergeCmdProcessor::Submit(InProcess& batch) {
  ZtnrMergeProcessCmd& command = batch.command;
  const auto check_producer = [&]() -> Status {
    if (!command.votf()) return OkStatus();
    for (const auto& image : command.images.current) {
      const FenceState state = image->WaitForDone(ZeroDuration());
      if (!state || state->ok()) continue;
      return StatusBuilder(*state) << command << " is already given up by ITP";  // also by a flush
    }
    return OkStatus();
  };
  RETURN_IF_ERROR(check_producer());
  ASSIGN_OR_RETURN(batch.completion_transaction_id, ArmCompletion(),
                   "Failed to submit the completion-triggered transaction for a TNR merge frame");
  const Status watched = client_->WatchEventSequence(ztnr_merge::kFrameStart, ztnr_merge::kFrameEnd, kTimeToStart,
                                                     kStartToEnd, on_missed_interrupt_);
  if (!watched.ok()) LOG(WARNING) << "Failed to watch TNR event pair (kFrameStart, kFrameEnd): " << watched;

  batch.submitted_ns = GetCurrentBootTimeNanos();
  Status status = client_->RegisterIoSubmit(std::move(command.program)).status();
  if (status.ok() && command.votf()) {
    status = TwoStageSoftwareFenceHelper::SignalReadyToStart(command.images.current, OkStatus());
    if (status.ok()) status = check_producer();
    if (!status.ok()) {  // the others of the batch have begun, and nobody else completes them
      for (const auto& image : command.images.current) image->SignalFences(status);
    }
  }
  if (!status.ok()) StopRunningBatch(batch).IgnoreError();  // half a program may have started frames
  return status;
}

void ZtnrMergeCmdProcessor::StartNext() {
  while (!in_process_ && !pending_.empty()) {
    ZtnrMergeProcessCmd next = std::move(pending_.front());
    pending_.pop_front();
    const Status status = Start(next);
    if (status.ok()) return;
    if (status.code() != StatusCode::kAborted) {  // as by a flush
      LOG(ERROR) << next << " Failed to process the next command because of " << status;
    }
    Finish(next, status);
  }
}

StatusOr<int64_t> ZtnrMergeCmdProcessor::ArmCompletion() const {
  TransactionBuilder completion(client_);
  completion.SetTriggerEventId(ztnr_merge::kFrameEnd).SetRunInEventContext(true);
  completion.SetEmitSuccessEventId(ztnr_merge::kFrameDone).SetEmitErrorEventId(ztnr_merge::kFrameDoneFailed);
  completion.Read(ztnr_merge::kBlock, ztnr_merge::kSharpenedImageAddress);
  return completion.BuildAndSubmit(client_);
}

void ZtnrMergeCmdProcessor::Unwatch() const {
  client_->UnwatchEventSequence(ztnr_merge::kFrameStart, ztnr_merge::kFrameEnd).IgnoreError();
}

// The five ways to reset the block:
//
//                        the block      the running batch        waiting batches           `flushed_`
//   ResetPoweredUpBlock  is reset       there is none            there are none            false
//   ResetBlock           is reset       there is none            stay                      stays
//   StopRunningBatch     is flushed     stays for the caller     stay                      true
//   Reset                as above (1)   is ended                 stay, the next starts     as above
//   Flush                as Reset (2)   is ended if it is meant  those meant are ended     as above
//
// (1) StopRunningBatch when a batch runs, else ResetBlock. (2) Only when the running batch is meant.
// All of them restore the block's settings. When that or the reset fails, `needs_reset_` has the next batch try again.
Status ZtnrMergeCmdProcessor::ResetPoweredUpBlock() {
  flushed_ = false;
  return ResetBlock();
}

Status ZtnrMergeCmdProcessor::ResetBlock() { return Restore(frame_control_->Reset(*client_)); }

Status ZtnrMergeCmdProcessor::Restore(Status status) {
  last_reset_ns_ = GetCurrentBootTimeNanos();
  if (status.ok()) {
    IoEntryBuilder restore(client_);
    frame_builder_->AppendRestoreEntries(restore);
    status = restore.Submit().status();
  }
  needs_reset_ = !status.ok();
  return Annotate(status, "Failed to sw reset TNR merge.");
}

// Its buffers may go when this returns.
Status ZtnrMergeCmdProcessor::StopRunningBatch(InProcess& batch) {
  Unwatch();
  // It may have run. Otherwise it would answer for the next batch.
  client_->TransactionCancel(batch.completion_transaction_id).IgnoreError();
  flushed_ = true;
  return Restore(frame_control_->Flush(*client_));
}

void ZtnrMergeCmdProcessor::Finish(const ZtnrMergeProcessCmd& command, const Status& status) {
  const ZtnrMergeBatch& images = command.images;
  const Status denoised = status.ok() && command.merge_off ? CancelledError("The frame was only sharpened") : status;
  for (const auto& image : images.denoised) image->SignalFences(denoised);
  // Last, since who waits for both waits for these first.
  for (const auto& image : images.sharpened) image->SignalFences(status);
  if (!status.ok()) {
    for (const auto& image : images.sharpened_on_the_fly) image->SignalFences(status);
  }
  if (!command.votf()) return;
  // The image pipe leaves it to its consumer to complete such an image.
  const Status input = status.ok() && command.input_stays_in_cache ? InternalError("WDMA cache hint is RAI") : status;
  if (!status.ok()) TwoStageSoftwareFenceHelper::SignalReadyToStart(images.current, status).IgnoreError();
  for (const auto& image : images.current) image->SignalFences(input);
}

void ZtnrMergeCmdProcessor::SignalSof(const QmisEvent& event) {
  if (!in_process_) return;
  in_process_->sof_ns = event.timestamp_ns;
  const ZtnrMergeProcessCmd& command = in_process_->command;
  if (command.performance && !command.votf()) command.performance->InjectEvent("tnr-merge_isp_non-votf_begin");
}

Status ZtnrMergeCmdProcessor::SignalProcessAck(const QmisEvent& event) {
  ASSIGN_OR_RETURN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event));
  if (!in_process_ || in_process_->completion_transaction_id != response.transaction_id) return OkStatus();
  const ZtnrMergeProcessCmd& command = in_process_->command;
  const uint32_t cookie = response.results.empty() ? 0 : response.results.front().Value();

  // A frame end that was on its way when the block was reset has used up this batch's transaction.
  const std::optional<int64_t> sof_ns = in_process_->sof_ns;
  const bool too_early = in_process_->after_flush && (!sof_ns || event.timestamp_ns - *sof_ns < kShortestFrameNs);
  if (too_early || cookie != command.ack_cookie) {
    const std::string text = fmt::format(" Received EOF for cookie {:#x}", cookie);
    if (too_early) {
      LOG(INFO) << command << text << ", which belongs to the flushed frame.";
    } else {
      LOG(WARNING) << command << text << ", which is not its own.";
    }
    ASSIGN_OR_RETURN(in_process_->completion_transaction_id, ArmCompletion(),
                     "Failed to submit the completion-triggered transaction for a TNR merge frame");
    return OkStatus();
  }

  if (command.performance) {
    command.performance->InjectEvent(command.votf() ? "tnr-merge_isp_votf_end" : "tnr-merge_isp_non-votf_end");
  }
  if (command.profiler != nullptr) {
    command.profiler->EndInterval(kProfiledCommand, static_cast<int32_t>(command.frame_number));
  }
  // What the producer could not complete is not good either.
  Status status;
  for (const auto& image : command.images.current) {
    const FenceState input = command.votf() ? image->WaitForDone(ZeroDuration()) : std::nullopt;
    if (input && !input->ok()) status = Annotate(*input, "Votf producer encountered error");
  }
  const InProcess done = *std::exchange(in_process_, std::nullopt);
  StartNext();
  Finish(done.command, status);
  return OkStatus();
}

Status ZtnrMergeCmdProcessor::HandleFailedAck(const QmisEvent& event) {
  ASSIGN_OR_RETURN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event));
  if (!in_process_ || in_process_->completion_transaction_id != response.transaction_id) return OkStatus();
  LOG(ERROR) << in_process_->command << " Error! TNR merge sw frame done transaction failed, Drop frame!";
  return Reset(InternalError("Request to drop frame!"));
}

Status ZtnrMergeCmdProcessor::Reset(const Status& reason) {
  if (!in_process_) return ResetBlock();
  const Status reset = StopRunningBatch(*in_process_);
  const InProcess ended = *std::exchange(in_process_, std::nullopt);
  Finish(ended.command, reason);
  StartNext();
  return reset;
}

Status ZtnrMergeCmdProcessor::Flush(absl::FunctionRef<bool(const ZtnrMergeProcessCmd&)> is_meant) {
  const Status flushed = CancelledError("ztnr frame drop due to flush operation");
  std::deque<ZtnrMergeProcessCmd> given_up;
  for (ZtnrMergeProcessCmd& command : std::exchange(pending_, {})) {
    (is_meant(command) ? given_up : pending_).push_back(std::move(command));
  }
  for (const ZtnrMergeProcessCmd& command : given_up) {
    LOG(INFO) << command << " Flushing idle queued frame";
    Finish(command, flushed);
  }
  if (!in_process_ || !is_meant(in_process_->command)) return OkStatus();
  LOG(INFO) << in_process_->command << " Flushing in-process frame";
  return Reset(flushed);
}

}  // namespace rezaz
