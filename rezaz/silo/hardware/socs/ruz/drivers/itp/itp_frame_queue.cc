#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_frame_queue.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/clut_block.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_diagnosis.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"

namespace rezaz {
namespace {

constexpr Duration kCorexTimeout = Milliseconds(300);
constexpr int kStartAttempts = 3;  // an answer may get lost, and without the pipe the whole session has no picture
constexpr Duration kTimeToStart = Milliseconds(40);
constexpr Duration kStartToEnd = Seconds(1);
constexpr Duration kLongFrame = Milliseconds(110);  // in which the merge block also waits for its input
constexpr Duration kConsumerWaitPerStream = Milliseconds(30);
constexpr Duration kConsumerWaitMargin = Milliseconds(10);
constexpr Duration kConsumerStartLimit = Milliseconds(15);  // from its readiness to its interrupt
constexpr std::chrono::milliseconds kHeldFramePollPeriod(2);

constexpr struct {
  std::string_view name;
  int32_t block;
  uint32_t size;
} kDumpedBlocks[] = {{"Itp", kItpBlock, 0x3B00}, {"Dns", kDnsBlock, 0x4200}, {"Itsc", kItscBlock, 0x3000}};

bool IsClutVersionCurrent(QmisClient& client, uint8_t version) {
  const StatusOr<uint8_t> in_use = ReadClutSetVersion(client);
  if (!in_use.ok()) LOG(ERROR) << "Reading CLUT version failed: " << in_use.status();
  return in_use.ok() && *in_use == version;
}

StatusOr<int64_t> GetTransactionId(const TransactionSubmitResult& result, const Transaction& transaction) {
  RETURN_IF_ERROR(result.status) << "Submitting a transaction failed. Trigger event counter: "
                                 << transaction.trigger_event_counter.value_or(-1)
                                 << " Current event counter: " << result.event_count;
  return result.transaction_id;
}

// The later batch writes the blocks of the earlier one before its own.
void Inherit(const FrameConfiguration& earlier, FrameConfiguration& later) {
  later.shadow.entries.Prepend(earlier.shadow.entries);
  later.color_tables.insert(later.color_tables.end(), earlier.color_tables.begin(), earlier.color_tables.end());
  if (!later.direct_clut_load) later.direct_clut_load = earlier.direct_clut_load;
}

}  // namespace

ItpFrameQueue::ItpFrameQueue(ChipRevision chip_revision, QmisClientWithEventThread* client, const ItpCore* core,
                             ItpResources* resources, std::optional<uint32_t> ztnr_merge_device_id, bool debug_logging)
    : chip_revision_(chip_revision),
      client_(client),
      core_(core),
      resources_(resources),
      debug_logging_(debug_logging),
      event_handler_(chip_revision, client, ztnr_merge_device_id,
                     {.on_corex_initialized = [this] { corex_initialized_.Signal(OkStatus()); },
                      .on_frame_start = [this] { HandleFrameStart(); },
                      .on_frame_developed = [this] { HandleFrameDeveloped(); },
                      .on_frame_end = [this] { return NotifyWdmaDone(); },
                      .on_submit_one_shot = [this] { return SubmitOneShotTransaction(); },
                      .oldest_pending_frame = [this] { return GetOldestPendingFrame(); }},
                     debug_logging) {}

// The answer to the initialisation comes behind all events of earlier batches, so none of these meets a new batch.
StatusOr<bool> ItpFrameQueue::InitializeCorex() {
  RETURN_IF_ERROR(event_handler_.EnableEvents());
  TransactionBuilder init(client_);
  init.SetEmitSuccessEventId(itp::kInitConfigSuccessEvent).SetEmitErrorEventId(itp::kInitConfigErrorEvent);
  init.SetTriggerEventId(itp::GetPacingEvents(chip_revision_).corex_init_trigger).SetTriggerEventCounter(0);
  core_->AppendInitEntries(init);
  ASSIGN_OR_RETURN(Transaction transaction, init.Build());
  LOG(INFO) << "Initializing ITP/DNS COREX";
  corex_initialized_.ResetFence();
  RETURN_IF_ERROR(SubmitTransaction(transaction).status()) << "Submitting COREX initialization transaction failed.";
  return corex_initialized_.WaitForDone(Stretched(kCorexTimeout)).has_value();
}

Status ItpFrameQueue::Start() {
  for (int attempts_left = kStartAttempts - 1;; --attempts_left) {
    ASSIGN_OR_RETURN(const bool answered, InitializeCorex());
    if (answered) break;
    if (attempts_left == 0) {
      return (InternalErrorBuilder() << "Waiting for ITP corex to initialize timed out after " << kCorexTimeout << ".")
          .Log(android::base::ERROR);
    }
    RETURN_IF_ERROR(Abort(AbortedError("The image pipe starts anew")));
  }
  const MutexLock lock(mutex_);
  started_ = true;
  hung_ = false;
  starts_ = ends_ = 0;
  return OkStatus();
}

Status ItpFrameQueue::Abort(const Status& reason) {
  const MutexLock lock(mutex_);
  if (debug_logging_) LOG(INFO) << DescribePendingFrames(nullptr);
  if (const Status status = event_handler_.UnwatchFrameEvents(); !status.ok()) {
    LOG(INFO) << "No events being watched by Watchdog. UnwatchEventPair status: " << status;
  }
  const Status disabled = event_handler_.DisableEvents();
  Status reset = core_->SwReset(/*tolerate_dns_failure=*/true);
  if (reset.ok()) reset = core_->ReadVersions();
  started_ = false;
  hung_ = !reset.ok();
  lost_settings_ = nullptr;

  if (running_ != nullptr) Finish(*std::exchange(running_, nullptr), reason);
  for (const FramePtr& frame : std::exchange(waiting_, {})) Finish(*frame, reason);
  while (waits_for_consumer_) progressed_.Wait(mutex_);  // that thread still holds a batch's images
  return disabled.ok() ? reset : disabled;
}

// Each batch keeps its turn, since those behind build on its settings. A linked one ends when that comes, as its
// consumer is flushed too, and will not start.
Status ItpFrameQueue::Flush(const ItpProcessingContext* context, const Status& reason) {
  const MutexLock lock(mutex_);
  for (const FramePtr& frame : waiting_) {
    if (frame->context == context && frame->votf_output_enabled)
      TwoStageSoftwareFenceHelper::SignalReadyToStart(frame->out_images, reason).IgnoreError();
  }
  const Clock::time_point begin = Clock::now();
  while (CountPendingLocked(context) > 0) {
    if (!waiting_.empty() && waiting_.front()->context == context && event_handler_.TakeHeldFrame()) {
      GiveUpOldestFrame(reason);
      continue;
    }
    const Clock::time_point deadline = std::max(begin, last_progress_) + ToChronoNanoseconds(Stretched(kLongFrame));
    if (hung_ || Clock::now() >= deadline) return DeadlineExceededError("A batch does not end");
    progressed_.WaitUntil(mutex_, std::min(deadline, Clock::now() + kHeldFramePollPeriod));
  }
  return OkStatus();
}

Status ItpFrameQueue::Stop() {
  const MutexLock lock(mutex_);
  started_ = hung_ = false;
  lost_settings_ = nullptr;
  return event_handler_.DisableEvents();
}

bool ItpFrameQueue::IsStarted() const {
  const MutexLock lock(mutex_);
  return started_;
}

bool ItpFrameQueue::IsHung() const {
  const MutexLock lock(mutex_);
  return hung_;
}

// A pipe that has gone idle need not be given the time that a busy one may take, but the event thread may be late. When
// the pipe has also developed the batch, the pictures are written, and only their interrupt is missing.
void ItpFrameQueue::CheckProgress() {
  const MutexLock lock(mutex_);
  ReleaseHeldFrame();
  const Duration silence = FromChrono(Clock::now() - last_progress_);
  const bool is_stuck = silence >= Stretched(kTimeToStart + kStartToEnd);
  if (running_ == nullptr) {
    if (!is_stuck || waiting_.empty() || waits_for_consumer_) return;
    return event_handler_.TakeHeldFrame() ? GiveUpOldestFrame(DeadlineExceededError("The merge block does not start"))
                                          : DeclareHang();
  }
  const bool is_idle = silence >= Stretched(kLongFrame) && core_->IsIdle().value_or(false);
  if (is_idle && client_->device().Wait(Device::kReadable, ZeroDuration()).ok()) return;
  if (!is_idle && !is_stuck) return;
  if (!is_idle || !running_->was_developed) return DeclareHang();
  event_handler_.UnwatchFrameEvents().IgnoreError();
  if (const Status voted = FinishRunningFrame(/*end_was_seen=*/false); !voted.ok()) LOG(ERROR) << voted;
}

// The running batch gives its buffers back only after the reset.
void ItpFrameQueue::DeclareHang() {
  LOG(ERROR) << "ITP hang detected at time: " << ToUnixMillis(Now()) << " ms; " << DescribePendingFrames(nullptr);
  hung_ = true;
  progressed_.SignalAll();
  if (running_ == nullptr) return;
  event_handler_.UnwatchFrameEvents().IgnoreError();
  if (const Status reset = core_->SwReset(/*tolerate_dns_failure=*/true); !reset.ok()) LOG(ERROR) << reset;
  Finish(*std::exchange(running_, nullptr), DeadlineExceededError("ITP lost the end of this frame."));
}

// When no batch is before it, its turn is now, whatever the kernel has counted: an interrupt may have got lost, or have
// come after it counted as lost.
StatusOr<int64_t> ItpFrameQueue::SubmitInTurn(Transaction& transaction, int64_t& count) {
  transaction.trigger_event_counter = count;
  TransactionSubmitResult result = client_->TransactionSubmitWithFences(transaction);
  const bool was_counted = result.status.ok() || result.status.code() == StatusCode::kNotFound;
  if (running_ == nullptr && waiting_.empty() && was_counted && result.event_count != count) {
    if (result.status.ok()) RETURN_IF_ERROR(client_->TransactionCancel(result.transaction_id));
    transaction.trigger_event_counter = count = result.event_count;
    result = client_->TransactionSubmitWithFences(transaction);
  }
  return GetTransactionId(result, transaction);
}

StatusOr<int64_t> ItpFrameQueue::SubmitTransaction(Transaction& transaction) {
  return GetTransactionId(client_->TransactionSubmitWithFences(transaction), transaction);
}

Status ItpFrameQueue::Submit(FramePtr frame) {
  const MutexLock lock(mutex_);
  if (const Status armed = Arm(*frame); !armed.ok()) {
    // Its turn has passed, as an interrupt that counted as lost came after all. Only the next start counts anew.
    if (armed.code() == StatusCode::kNotFound) DeclareHang();
    return armed;
  }
  if (CountPendingLocked(nullptr) == 0) last_progress_ = Clock::now();
  waiting_.push_back(std::move(frame));
  return OkStatus();
}

// For the turn behind all that are armed.
Status ItpFrameQueue::Arm(FrameConfiguration& frame) {
  if (lost_settings_ != nullptr) Inherit(*std::exchange(lost_settings_, nullptr), frame);
  ASSIGN_OR_RETURN(frame.shadow_transaction_id, SubmitInTurn(frame.shadow, starts_), "shadow transaction failed");
  const StatusOr<int64_t> copy_shadow = SubmitInTurn(frame.copy_shadow, ends_);
  if (!copy_shadow.ok()) {
    client_->TransactionCancel(frame.shadow_transaction_id).IgnoreError();  // it may have run
    return Annotate(copy_shadow.status(), "copy shadow transaction failed");
  }
  frame.copy_shadow_transaction_id = *copy_shadow;
  ++starts_;
  ++ends_;
  return OkStatus();
}

Status ItpFrameQueue::Rearm(FrameConfiguration& frame) {
  LOG(INFO) << frame << " Replacing transactions for config: ShadowTransactionId " << frame.shadow_transaction_id
            << ", CopyShadowTransactionId " << frame.copy_shadow_transaction_id;
  Status cancelled;
  for (const int64_t id : {frame.shadow_transaction_id, frame.copy_shadow_transaction_id}) {
    const Status status = client_->TransactionCancel(id);
    if (status.ok() || status.code() == StatusCode::kNotFound) continue;  // one that has run may run again
    cancelled = Annotate(status, StrCat("Cancelling a ITP transaction failed. id: ", id));
    client_->TransactionCancel(id).IgnoreError();  // once more: it would run in another batch's turn
  }
  const Status armed = cancelled.ok() ? Arm(frame) : cancelled;
  return Annotate(armed, StrCat("Replacing shadow transaction id ", frame.shadow_transaction_id, " failed"));
}

void ItpFrameQueue::GiveUpOldestFrame(const Status& reason) {
  const FramePtr given_up = std::move(waiting_.front());
  waiting_.pop_front();
  Finish(*given_up, reason);
  RearmWaitingFrames(*given_up);
}

void ItpFrameQueue::RearmWaitingFrames(const FrameConfiguration& turn) {
  starts_ = *turn.shadow.trigger_event_counter;
  ends_ = *turn.copy_shadow.trigger_event_counter;
  LOG(INFO) << turn << " Replacing " << waiting_.size()
            << " entries in one shot queue. Reset frame_start_end_event_count to " << starts_;
  for (FramePtr& frame : std::exchange(waiting_, {})) {
    const Status status = Rearm(*frame);
    if (status.ok()) {
      waiting_.push_back(std::move(frame));
      continue;
    }
    LOG(ERROR) << *frame << " " << status;
    Finish(*frame, status);
    frame->in_images.clear();
    frame->out_images.clear();
    if (lost_settings_ != nullptr) Inherit(*lost_settings_, *frame);
    lost_settings_ = std::move(frame);
  }
}

void ItpFrameQueue::Finish(const FrameConfiguration& frame, const Status& status) {
  if (!status.ok() || !frame.votf_output_enabled) {
    for (const auto& image : frame.out_images) image->SignalFences(status);
  }
  if (!status.ok() && frame.votf_output_enabled) {
    // Ends a wait for the consumer.
    TwoStageSoftwareFenceHelper::SignalReadyToStart(frame.out_images, status).IgnoreError();
  }
  for (const auto& dump : frame.register_dumps) dump->fence.Signal(status);
  last_progress_ = Clock::now();
  progressed_.SignalAll();
}

std::optional<ItpEventCallbacks::PendingFrame> ItpFrameQueue::GetOldestPendingFrame() const {
  const MutexLock lock(mutex_);
  if (waiting_.empty()) return std::nullopt;
  return {{waiting_.front()->votf_output_enabled, waiting_.front()->copy_shadow_transaction_id}};
}

Status ItpFrameQueue::SubmitOneShotTransaction() {
  ASSIGN_OR_RETURN(FramePtr linked, StartOldestFrameUnlessLinked());
  if (linked == nullptr) return OkStatus();
  const Status ready = WaitForConsumer(*linked);

  const MutexLock lock(mutex_);
  const FramePtr frame = std::move(linked);  // let go before a flush can return
  waits_for_consumer_ = false;
  progressed_.SignalAll();
  if (hung_ || !started_) return OkStatus();  // a flush has it, or will
  return StartLinkedFrame(ready);
}

// `answer`: the consumer's. It may have given the frame up since, and would take it for its next one.
Status ItpFrameQueue::StartLinkedFrame(const Status& answer) {
  const FenceState ended = waiting_.front()->out_images.front()->WaitForDone(ZeroDuration());
  const Status& consumer = answer.ok() && ended ? *ended : answer;
  if (!consumer.ok()) {
    // A consumer that is flushed says so, and nothing is wrong then.
    LOG(INFO) << *waiting_.front() << " DMA HW sync failed in RuzItpDriver due to " << consumer;
    GiveUpOldestFrame(AbortedError("ITP gave up producing this frame because DMA HW sync failed."));
    return IsDeadlineExceeded(consumer) ? consumer : OkStatus();
  }
  const Status status = StartOldestFrame();
  if (!status.ok()) GiveUpOldestFrame(status);
  return status;
}

// The merge block's start, for which a linked frame is held back, may get lost, and none comes for a frame that the
// block's driver has given up. Without this the pipe would stand still until the next start or a flush.
void ItpFrameQueue::ReleaseHeldFrame() {
  if (hung_ || !started_ || running_ != nullptr || waits_for_consumer_ || waiting_.empty()) return;
  FrameConfiguration& frame = *waiting_.front();
  const Fence* const ready =
      frame.votf_output_enabled ? frame.out_images.front()->buffers().front()->GetReadyToStartFence() : nullptr;
  const FenceState answer = ready != nullptr ? ready->WaitForDone(ZeroDuration()) : std::nullopt;
  if (!answer) return;
  if (answer->ok()) {
    if (!frame.consumer_ready_since) frame.consumer_ready_since = Clock::now();
    if (Clock::now() - *frame.consumer_ready_since < ToChronoNanoseconds(Stretched(kConsumerStartLimit))) return;
  }
  if (!event_handler_.TakeHeldFrame()) return;
  LOG(INFO) << frame << " No longer waits for the start of the merge block";
  Status status = *answer;
  if (status.ok()) {
    status = resources_->PrepareFrame(*frame.context, frame.crop, /*votf_output=*/true, waiting_.size() - 1);
  }
  StartLinkedFrame(status).IgnoreError();  // it has said what failed, and the frame's fences tell it
}

// Returns the batch that must wait for its consumer first, or null.
StatusOr<ItpFrameQueue::FramePtr> ItpFrameQueue::StartOldestFrameUnlessLinked() {
  const MutexLock lock(mutex_);
  if (running_ != nullptr) {
    LOG(ERROR) << *running_
               << " inflight_config_for_wdma_done_queue_ is not empty at SubmitOneShotTransaction(); context "
               << *running_->context;
    DeclareHang();
  }
  if (hung_ || !started_) return FramePtr();
  if (waiting_.empty()) {
    LOG(WARNING)
        << "No frame configuration is ready for one shot because inflight_config_for_one_shot_queue_ is empty!";
    return FramePtr();
  }

  const FramePtr frame = waiting_.front();
  Status status =
      resources_->PrepareFrame(*frame->context, frame->crop, frame->votf_output_enabled, waiting_.size() - 1);
  if (status.ok() && frame->votf_output_enabled) {
    waits_for_consumer_ = true;
    return frame;
  }
  if (status.ok()) status = StartOldestFrame();
  if (status.ok()) return FramePtr();
  GiveUpOldestFrame(status);
  return status;
}

Status ItpFrameQueue::WaitForConsumer(const FrameConfiguration& frame) const {
  const PerfTrace trace(5, "ItpDriver-Wait for DMA HW sync");
  const Image& output = *frame.out_images.front();
  if (debug_logging_) LOG(INFO) << frame << " SubmitOneShotTransaction: waiting 2-stage fence " << output.DebugStr();
  const Fence* const ready = output.buffers().front()->GetReadyToStartFence();
  if (ready == nullptr) return FailedPreconditionError("The output has no ready-to-start fence");
  const Duration timeout = kConsumerWaitPerStream * resources_->CountStreams() + kConsumerWaitMargin;

  const FenceState state = ready->WaitForDone(Stretched(timeout));
  if (state) return *state;
  return DeadlineExceededErrorBuilder() << "Timed out waiting for ready-to-start with a timeout of: " << timeout;
}

Status ItpFrameQueue::StartOldestFrame() {
  FrameConfiguration& frame = *waiting_.front();
  if (frame.direct_clut_load && !IsClutVersionCurrent(*client_, frame.direct_clut_load->version)) {
    frame.one_shot.entries.Prepend(frame.direct_clut_load->entries);
  }
  RETURN_IF_ERROR(event_handler_.WatchFrameEvents(kTimeToStart, kStartToEnd,
                                                  [this](const EventId& missed) { return HandleHang(missed); }));
  if (const Status status = SubmitTransaction(frame.one_shot).status(); !status.ok()) {
    LOG(ERROR) << frame << " SubmitOneShotTransaction: Submitting one shot transaction failed";
    event_handler_.UnwatchFrameEvents().IgnoreError();
    return status;
  }
  running_ = std::move(waiting_.front());
  waiting_.pop_front();
  last_progress_ = Clock::now();
  if (debug_logging_) {
    LOG(INFO) << frame << " SubmitOneShotTransaction: submitted! votf enable = " << frame.votf_output_enabled
              << " at time:" << ToUnixMillis(Now()) << " ms, one shot queue size = " << waiting_.size();
  }
  return OkStatus();
}

void ItpFrameQueue::HandleFrameStart() {
  const MutexLock lock(mutex_);
  resources_->OnFrameStart();
  if (running_ == nullptr) {
    LOG(INFO) << "Cannot find the config in process";
    if (!waiting_.empty()) RearmWaitingFrames(*waiting_.front());  // which may count it for the next batch
    return;
  }
  if (std::exchange(running_->start_was_seen, true)) {
    LOG(WARNING) << *running_ << " has started twice, so those behind it are out of step";
    return DeclareHang();
  }
  const bool linked = running_->votf_output_enabled;
  if (running_->performance)
    running_->performance->InjectEvent(linked ? "itp_isp_votf_begin" : "itp_isp_non-votf_begin");
  if (debug_logging_) LOG(INFO) << *running_ << " HandleFrameStart: votf_output_enabled " << linked;
}

void ItpFrameQueue::HandleFrameDeveloped() {
  const MutexLock lock(mutex_);
  if (running_ != nullptr) running_->was_developed = true;
}

Status ItpFrameQueue::NotifyWdmaDone() {
  const MutexLock lock(mutex_);
  if (running_ != nullptr) return FinishRunningFrame(/*end_was_seen=*/true);
  LOG(INFO) << "inflight_config_for_wdma_done_queue_ empty";
  return OkStatus();
}

Status ItpFrameQueue::FinishRunningFrame(bool end_was_seen) {
  const FramePtr frame = std::exchange(running_, nullptr);
  if (debug_logging_) LOG(INFO) << *frame << " NotifyWdmaDone: votf_output_enabled " << frame->votf_output_enabled;
  if (frame->performance && !frame->votf_output_enabled) frame->performance->InjectEvent("itp_isp_non-votf_end");
  for (size_t k = 0; k < frame->register_dumps.size(); ++k) {
    std::string& text = frame->register_dumps[k]->text;
    text = DumpCrc(chip_revision_, *client_, frame->frame_numbers[k]);
    for (const auto& [name, block, size] : kDumpedBlocks) DumpRegisters(name, client_, block, size, &text);
  }
  Finish(*frame, OkStatus());
  if (!frame->start_was_seen || !end_was_seen) {
    LOG(WARNING) << *frame << " has ended without the interrupt of its " << (end_was_seen ? "start" : "end")
                 << ", for whose count those behind it wait";
    if (!IsPro(chip_revision_)) {
      DeclareHang();  // their copies have begun, and tell nothing of whose they are
    } else if (!waiting_.empty()) {
      RearmWaitingFrames(*waiting_.front());
    }
  }
  return resources_->UpdateClockAndBandwidth();
}

Status ItpFrameQueue::HandleHang(const EventId& missed) {
  const MutexLock lock(mutex_);
  const bool is_end = event_handler_.IsFrameEndEvent(missed);
  LOG(INFO) << (is_end ? "Timeout detected for FrameEnd." : "Timeout detected for FrameStart.");
  const bool was_running = running_ != nullptr;
  if (was_running) {
    const auto signalled =
        std::ranges::count_if(running_->out_images, [](const auto& image) { return image->IsSignaled(); });
    LOG(INFO) << *running_ << std::boolalpha << " Votf output enabled: " << running_->votf_output_enabled
              << " Input image signaled: " << running_->in_images.front()->IsSignaled()
              << " Number of output images signaled before timeout: " << signalled << " / "
              << running_->out_images.size();
  }
  if (is_end && started_) DeclareHang();
  return was_running ? DeadlineExceededError("") : InternalError("inflight_config_for_wdma_done_queue_ empty");
}

size_t ItpFrameQueue::CountPending(const ItpProcessingContext* context) const {
  const MutexLock lock(mutex_);
  return CountPendingLocked(context);
}

size_t ItpFrameQueue::CountPendingLocked(const ItpProcessingContext* context) const {
  const auto counts = [context](const FramePtr& frame) {
    return frame != nullptr && (context == nullptr || frame->context == context);
  };
  return std::ranges::count_if(waiting_, counts) + counts(running_);
}

std::string ItpFrameQueue::DescribePendingFrames(const ItpProcessingContext* context) const {
  const auto describe = [context](const FramePtr& frame) {
    const bool counts = frame != nullptr && (context == nullptr || frame->context == context);
    return counts ? StrCat(" frame ", frame->frame_numbers.front()) : "";
  };
  std::string text = "pending oneshot:";
  for (const FramePtr& frame : waiting_) text += describe(frame);
  return StrCat(text, "; pending wdma:", describe(running_));
}

Status ItpFrameQueue::WaitForPendingRequests(const ItpProcessingContext* context, Duration timeout) {
  const MutexLock lock(mutex_);
  if (CountPendingLocked(context) == 0) return OkStatus();
  const int32_t camera = context->camera_index();
  LOG(INFO) << "Camera " << camera << " start waiting " << timeout << " for " << DescribePendingFrames(context);
  const auto have_ended = [&] {
    mutex_.AssertHeld();
    return CountPendingLocked(context) == 0;
  };
  if (progressed_.WaitFor(mutex_, Stretched(timeout), have_ended)) {
    LOG(INFO) << "Camera " << camera << " completed all request";
    return OkStatus();
  }
  LOG(WARNING) << "Camera " << camera << " timed out after " << timeout << " while waiting for "
               << DescribePendingFrames(context);
  return DeadlineExceededErrorBuilder() << "Failed to wait until pending requests done, remaining "
                                        << CountPendingLocked(context) << " requests";
}

}  // namespace rezaz
