/*
 * Drives one context of a hardware path through a stream. A session runs Acquire, which also
 * enables, then a ConfigureFrame per request, Disable, Drain and Release; flags guarded by mutex_
 * reject most steps taken out of order. Each frame becomes a record whose register writes go to
 * the kernel as one transaction, and sync_ then keeps that record in its pending queue.
 * ProcessEvent brings interrupts and transaction answers back, matches them to records through
 * sync_, and wakes those waiting on idle_ for the queue to empty. What the hardware was last given
 * outlives a session, so that the next can build on it.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/pipelines/z3aa_pipeline.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <limits>
#include <sstream>
#include <utility>

#include "absl/strings/numbers.h"
#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/file.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/recent_frame_durations.h"

namespace rezaz {
namespace {

constexpr Property<std::string> kLateFrames{"vendor.camera.debug.z3aa.late_frames", "",
                                            "frames, as 5-7,10, that are handed to the hardware one frame late"};
constexpr Property<std::string> kDroppedFrames{"vendor.camera.debug.z3aa.dropped_frames", "",
                                               "frames, as 5-7,10, that are not submitted"};
constexpr Property<bool> kEnableTrace{"vendor.camera.debug.z3aa.enable_trace", false,
                                      "traces each frame's way through the statistics engine"};
constexpr Property<bool> kDumpCsrs{"vendor.camera.debug.z3aa.csrsdump.enable", false,
                                   "writes the registers of a stream's first frames to files; "
                                   "enable bit and frame number are 0 there"};
constexpr Property<bool> kLogCsrs{"vendor.camera.debug.z3aa.csrslog.enable", false,
                                  "logs the registers of a stream's first frames"};
constexpr Property<int32_t> kCsrDumpCount{"vendor.camera.debug.z3aa.csrsdump.count", 10,
                                          "frames whose registers are dumped or logged"};

constexpr int kLoggedBatches = 5;  // at the start of a session

// Turns a list such as "5-7,10" into the set {5, 6, 7, 10}. An empty property gives an empty set,
// and a reversed range such as "7-5" adds nothing.
std::set<int64_t> LoadTestFrames(std::string_view id, const Property<std::string>& property) {
  constexpr int64_t kLongestRange = 100'000;
  std::set<int64_t> frames;
  const std::string text = property.Get();
  for (const absl::string_view item : absl::StrSplit(text, ',', absl::SkipEmpty())) {
    const std::pair<std::string, std::string> ends = absl::StrSplit(item, '-');
    int32_t first = 0;
    int32_t last = 0;
    // An item without a dash has an empty second half, which does not parse, so "10" becomes the
    // range 10 to 10.
    if (!absl::SimpleAtoi(ends.first, &first) || !absl::SimpleAtoi(ends.second, &last)) last = first;
    // The 64-bit counter keeps the sum and the increment from overflowing near the end of the
    // int32_t range. The cap bounds the set when a range is mistyped: "5-2000000000" stops at
    // 100005.
    for (int64_t frame = first; frame <= std::min<int64_t>(last, first + kLongestRange); ++frame) {
      if (frame > 1) {
        frames.insert(frame);
        continue;
      }
      LOG(ERROR) << fmt::format(
          "Ignoring invalid frame number of {} for property {}. Frame numbers must be greater than 1, and divisible by "
          "batch size (currently set at {})",
          frame, property.name, 1);
    }
  }
  if (!frames.empty())
    LOG(INFO) << fmt::format("[{}] Z3AA test frame range for {}: [{}]", id, property.name, absl::StrJoin(frames, ","));
  return frames;
}

// With either input read from memory no sensor drives the pipeline. Such sessions submit no
// SOF-sync transaction, never hold back a sensor and get no default frames.
bool IsFromMemory(const Z3aaRequirements& requirements) {
  return requirements.bayer_input_dma || requirements.pdaf_input_dma;
}

// Counts from the given start, not from now, so time that has already passed shortens the wait.
std::chrono::steady_clock::time_point Deadline(std::chrono::steady_clock::time_point start, Duration timeout) {
  return start + ToChronoNanoseconds(Stretched(timeout));
}

}  // namespace

// The test properties are read once here, so a change reaches only pipelines built afterwards.
// Once params has been moved from, the initializers read params_ instead. id_ feeds late_frames_,
// frames_to_drop_ and sync_, so it has to be declared before them in the class, because members
// are initialized in declaration order.
Z3aaPipeline::Z3aaPipeline(const Path& path, Z3aaBlockList blocks, Params params)
    : path_(path),
      blocks_(blocks),
      params_(std::move(params)),
      id_(fmt::format("{}{}", path.name, params_.context_index)),
      late_frames_(LoadTestFrames(id_, kLateFrames)),
      frames_to_drop_(LoadTestFrames(id_, kDroppedFrames)),
      enable_trace_(kEnableTrace.Get()),
      dump_csrs_(kDumpCsrs.Get()),
      log_csrs_(kLogCsrs.Get()),
      max_csr_dumps_(kCsrDumpCount.Get()),
      sync_(id_, path.start_of_frame, path.end_of_frame, *this) {
  // The index selects event ids, register offsets and a valid bit further on, so a wrong one ends
  // the process here rather than touching another context's registers.
  CHECK(params_.context_index >= 0 && params_.context_index < path.max_contexts) << id_ << ": no such context";
  CHECK(params_.io != nullptr) << "io cannot be nullptr";
}

Z3aaPipeline::~Z3aaPipeline() = default;

bool Z3aaPipeline::IsAcquired() const {
  const MutexLock lock(mutex_);
  return acquired_;
}

bool Z3aaPipeline::IsEnabled() const {
  const MutexLock lock(mutex_);
  return enabled_;
}

// Looks at the pending queue alone; frames that sync_ lists as dropped do not count.
bool Z3aaPipeline::IsIdle() const {
  const MutexLock lock(mutex_);
  return sync_.pending_requests().empty();
}

// ---- Sessions

Status Z3aaPipeline::Acquire(const Z3aaRequirements& requirements) {
  // The lock covers only the inner block, because Enable takes mutex_ itself.
  LOG(INFO) << fmt::format("[{}] Acquiring pipeline", id_);
  {
    const MutexLock lock(mutex_);
    if (acquired_)
      return FailedPreconditionError(fmt::format("[{}] Cannot acquire a pipeline which is already acquired!", id_));
    // Has to run before requirements_ is overwritten below, since it compares the last session's
    // requirements with the new ones.
    const bool same_stream = CanGracefullyDropFirstFrame(requirements);
    // Comes before any session state is changed, so that a failure leaves the pipeline unacquired
    // with its old requirements.
    if (!IsFromMemory(requirements)) RETURN_IF_ERROR(SubmitSofSyncTransaction());
    // From here programmed_ tells whether the hardware can start this session on what it already
    // holds. If it is false, BlockSensorStart holds the sensor back until a frame has been
    // configured.
    programmed_ = sync_.BeginSession(requirements.batch_size, IsFromMemory(requirements), same_stream);
    requirements_ = requirements;
    // Read per session, unlike the properties taken in the constructor.
    use_watchdog_ = kIspFeEventWatchdog.Get();
    block_defaults_ = {};
    // The blocks fill the defaults once per session; each frame then starts from a copy of them.
    for (const Z3aaBlock* block : blocks_) block->SetDefaults(requirements_, block_defaults_);
    acquired_ = true;

    const SofSyncState& state = sync_.state();
    LOG(INFO) << fmt::format(
        "[{}] Acquired pipeline. last_hw_frame_num={}, last_sw_sof_event_count={}, next_frame_number={}, "
        "next_trigger_count={}, next_shadow_set={}, session_first_frame_number={}, batch_size={}",
        id_, state.last_hw_frame_num, state.last_sw_sof_event_count, state.next_frame_number, state.next_trigger_count,
        state.next_shadow_set, state.session_first_frame_number, requirements.batch_size);
    if (programmed_) LOG(INFO) << fmt::format("[{}] Z3AA can gracefully drop the first frame", id_);
  }
  return Enable();
}

// True only if the hardware is still programmed and this path keeps both its enabled state and its
// input size. The members of path_ are pointers to members that pick this path's fields out of the
// requirements. Going from 4000x3000 to 1920x1080, for example, returns false and logs
// "Enabled;[4000x3000] --> Enabled;[1920x1080]".
bool Z3aaPipeline::CanGracefullyDropFirstFrame(const Z3aaRequirements& next) const {
  if (programmed_ && next.*path_.enabled == requirements_.*path_.enabled &&
      next.*path_.input_size == requirements_.*path_.input_size) {
    return true;
  }
  const auto describe = [&](const Z3aaRequirements& requirements) {
    const Size size = requirements.*path_.input_size;
    return fmt::format("{};[{}x{}]", requirements.*path_.enabled ? "Enabled" : "Disabled", size.width, size.height);
  };
  LOG(INFO) << fmt::format("[{}] Z3AA can NOT gracefully drop the first frame. Last HW programming changed {} --> {}",
                           id_, describe(requirements_), describe(next));
  return false;
}

// At every start of frame the kernel reads which programming the hardware has taken.
Status Z3aaPipeline::SubmitSofSyncTransaction() {
  // The transaction outlives a session: Release leaves it running and only OnPowerDown gives it
  // up, so a later Acquire finds it here and reuses it.
  if (sof_sync_transaction_) {
    LOG(INFO) << fmt::format("[{}] There is an existing repeating SOF-Sync transaction", id_);
    return OkStatus();
  }
  LOG(INFO) << fmt::format("[{}] Submitting repeating SOF-Sync transaction", id_);
  const int context = params_.context_index;
  TransactionBuilder transaction(params_.io);
  // Its success event is also the trigger that Submit sets for frames that must wait, so their
  // writes start after these reads are done.
  transaction.SetEmitSuccessEventId(path_.frame_sync_answers.success(context))
      .SetEmitErrorEventId(path_.frame_sync_answers.error(context))
      .SetTriggerEventId(Z3aaEvent(path_.start_of_frame, context))
      .SetTriggerAlways(true);
  // HandleSofSyncEvent picks the results by position: the sync block first, the valid bits second,
  // then one frame id for each shadow set. A change of order or number here must be repeated
  // there.
  transaction.ReadBytes(z3aa::kEngineBlock, {"z3aa", "sync", path_.sync_offset(context)}, z3aa::kSyncBlockSize)
      .ReadBytes(z3aa::kEngineBlock, {"z3aa", "frame_valid", z3aa::kFrameValid}, sizeof(uint32_t));
  for (int set = 0; set < kZ3aaNumShadowSets; ++set)
    transaction.Read(z3aa::kEngineBlock, Z3aaBankRegister("frame_id", path_.frame_id, set, context));

  const TransactionSubmitResult result = transaction.Submit(params_.io);
  if (result.status.ok()) {
    sof_sync_transaction_ = result.transaction_id;
  } else {
    LOG(ERROR) << fmt::format("Failed to submit a SOF-sync transaction. Kernel reported SOF count at {}. Error: {}",
                              result.event_count, result.status.ToString());
    LOG(INFO) << "Last SW Sync: " << sync_.state();
  }
  return result.status;
}

// Keeps the sensor from starting until the first frame's configuration has been answered. Nothing
// is held when the hardware is already programmed or the input comes from memory.
Status Z3aaPipeline::BlockSensorStart() {
  std::shared_ptr<PerCameraBarrier> barrier;
  std::optional<CameraId> camera;
  {
    // The barrier and camera are copied under the lock, and the blocker is acquired only after
    // mutex_ has been released.
    const MutexLock lock(mutex_);
    if (programmed_ || IsFromMemory(requirements_)) return OkStatus();
    barrier = requirements_.sensor_start_barrier;
    camera = requirements_.camera_id;
  }
  // A missing camera id is an error, while a missing barrier below only costs the protection and
  // lets the stream go on.
  if (!camera) return InvalidArgumentError("Camera id is not specified");
  if (barrier == nullptr) {
    LOG(WARNING) << "Z3AA: Sensor start barrier is null: sensor may start  before frame configuration.";
    return OkStatus();
  }
  return sensor_start_blocker_.Acquire(
      *barrier, *camera, fmt::format("Z3aa{}BlockCam{}ToStart", id_, camera->GetVorivuCameraHalIdDeprecated()));
}

// Called for each successful configuration answer while programmed_ is set, so only a call for
// which Release returns true is logged.
void Z3aaPipeline::ReleaseSensorStartBlocker(const Status& status) {
  if (!sensor_start_blocker_.Release(status)) return;
  LOG(INFO) << fmt::format("Releasing sensor start blocker for pipeline {} with status {}", id_, status.ToString());
}

// Acquire ends with this call. Calling it on an enabled pipeline succeeds and leaves the dump
// count as it is.
Status Z3aaPipeline::Enable() {
  const MutexLock lock(mutex_);
  LOG(INFO) << fmt::format("[{}] Enabling pipeline. Next frame number will be {}", id_,
                           sync_.state().next_frame_number);
  if (!acquired_)
    return FailedPreconditionError(fmt::format("[{}] Cannot enable a pipeline which is not acquired!", id_));
  if (std::exchange(enabled_, true)) {
    LOG(INFO) << fmt::format("[{}] Already enabled", id_);
    return OkStatus();
  }
  // Each enabling starts a new stream: the register dumps count from zero again, and Release
  // refuses until another Drain has run.
  csr_dumps_ = 0;
  drained_ = false;
  return OkStatus();
}

// From here on Configure rejects frames and Watch arms nothing, while events are still handled so
// that frames under way can finish. Transactions are cancelled only by a call that really disables
// the pipeline.
void Z3aaPipeline::Disable(bool cancel_pending) {
  const MutexLock lock(mutex_);
  LOG(INFO) << fmt::format("[{}] Disabling pipeline", id_);
  if (!std::exchange(enabled_, false)) {
    LOG(INFO) << fmt::format("[{}] Already disabled", id_);
  } else if (cancel_pending) {
    sync_.CancelPendingTransactions();
  }
}

// Allows 33 ms for each pending frame and for one more, plus 200 ms if the session's first frame
// still heads the queue, as the sensor may yet have to start. Three pending frames give 132 ms, or
// 332 ms with the first among them; an empty queue gives zero.
Duration Z3aaPipeline::GetDrainTimeout() const {
  const MutexLock lock(mutex_);
  const Z3aaFrameQueue& pending = sync_.pending_requests();
  if (pending.empty()) return ZeroDuration();
  const bool awaits_sensor = pending.front()->frame_number == sync_.state().session_first_frame_number;
  return Milliseconds(33) * (pending.size() + 1) + Milliseconds(awaits_sensor ? 200 : 0);
}

void Z3aaPipeline::WaitUntilIdle() {
  // Computed before the lock is taken, because GetDrainTimeout locks mutex_ itself. When the
  // deadline passes, the function returns without telling its caller.
  const auto deadline = Deadline(std::chrono::steady_clock::now(), GetDrainTimeout());
  const MutexLock lock(mutex_);
  WaitForPending(deadline, /*begun_only=*/false);
}

// Needs mutex_ held; the wait gives it up so that ProcessEvent can shorten the queue. With
// begun_only, frames without a received SOF sync are left out. That mode suits only a disabled
// pipeline, since ProcessEvent signals a queue that is not yet empty only then.
bool Z3aaPipeline::WaitForPending(std::chrono::steady_clock::time_point deadline, bool begun_only) {
  const auto is_awaited = [&](const auto& frame) { return !begun_only || frame->received_sof_sync; };
  const auto is_over = [&] {
    mutex_.AssertHeld();
    return std::ranges::none_of(sync_.pending_requests(), is_awaited);
  };
  // The condition is tested again after each wakeup, as one may come while frames are still
  // awaited. The last test, after the loop, also catches a queue that emptied just as the deadline
  // passed.
  while (!is_over() && idle_.WaitUntil(mutex_, deadline)) {
  }
  return is_over();
}

// Waits for the awaited frames of a disabled pipeline and marks it drained, which Release
// requires. Running out of time is not an error: the call still returns OkStatus, so teardown can
// go on.
Status Z3aaPipeline::Drain(AwaitedFrames awaited, Duration timeout, std::chrono::steady_clock::time_point start) {
  if (awaited == AwaitedFrames::kNone) timeout = ZeroDuration();
  const MutexLock lock(mutex_);
  // These are references into sync_, so the log lines after the wait show the state as it is by
  // then.
  const SofSyncState& state = sync_.state();
  const Z3aaFrameQueue& pending = sync_.pending_requests();
  const auto position = [&] {
    return fmt::format("next_frame_number={}, next_shadow_set={}, last_hw_frame_num={}, last_sw_sof_event_count={}",
                       state.next_frame_number, state.next_shadow_set, state.last_hw_frame_num,
                       state.last_sw_sof_event_count);
  };
  LOG(INFO) << fmt::format("[{}] Drain(timeout={}) entered. {}", id_, FormatDuration(timeout), position());
  if (enabled_)
    return FailedPreconditionError(fmt::format("[{}] Cannot drain a pipeline while it's still enabled!", id_));
  // Frames may rightly stop coming from here on, so the watchdog must not report a hang. Watch
  // cannot arm it again while the pipeline is disabled.
  Unwatch(path_.start_of_frame);
  Unwatch(path_.end_of_frame);
  // Repeated here because Disable may have been told to leave the transactions in place.
  sync_.CancelPendingTransactions();
  if (timeout <= ZeroDuration() && !pending.empty()) {
    LOG(WARNING) << fmt::format(
        "[{}] Draining the pipeline without waiting for the HW to finish. This is safe only if the HW has already been "
        "globally reset",
        id_);
  }

  LOG(INFO) << fmt::format(
      "[{}] Waiting for pipeline to drain. There are {} pending transactions for frames: {}, {} dropped frames: {}",
      id_, pending.size(), PendingText(), sync_.dropped_frames().size(), FormatFrameNumbers(sync_.dropped_frames()));
  // A flush may have stopped the sensor before its first frame, or kept it from starting: the wait is not stretched.
  const bool may_never_come =
      (!IsFromMemory(requirements_) && state.last_hw_frame_num < state.session_first_frame_number) ||
      std::ranges::all_of(pending, [](const auto& frame) { return frame->is_dummy; });
  const bool drained = WaitForPending(may_never_come ? start + ToChronoNanoseconds(timeout) : Deadline(start, timeout),
                                      /*begun_only=*/awaited == AwaitedFrames::kBegun);
  if (drained) {
    LOG(INFO) << fmt::format("[{}] Pipeline drained.", id_);
  } else {
    LOG(WARNING) << fmt::format(
        "[{0}] WaitUntilDrained() failed: [{0}] Timed out waiting for the pipeline to drain. {1} pending requests "
        "remain "
        "for frames: {2}",
        id_, pending.size(), PendingText());
  }
  // Runs after a timeout as well, with the argument telling sync_ which of the two cases it is.
  sync_.FinishDrain(/*rest_never_comes=*/drained);
  drained_ = true;
  LOG(INFO) << fmt::format("[{}] Drained; {}", id_, position());
  return OkStatus();
}

// Requires Disable and Drain beforehand. programmed_ and requirements_ are kept, because the next
// Acquire compares against them to decide whether it can go on from the current programming.
Status Z3aaPipeline::Release(bool graph_stopped) {
  LOG(INFO) << fmt::format("[{}] Releasing pipeline, graph_stopped: {}", id_, graph_stopped);
  const MutexLock lock(mutex_);
  if (!acquired_)
    return FailedPreconditionError(fmt::format("[{}] Cannot release a pipeline which is not acquired!", id_));
  if (enabled_)
    return FailedPreconditionError(fmt::format("[{}] Cannot release a pipeline while it's still enabled!", id_));
  if (!drained_) {
    return FailedPreconditionError(fmt::format(
        "[{}] Cannot release the pipeline because pipeline is not drained. There are still pending requests: {}", id_,
        PendingText()));
  }
  // Without a graph stop the dropped frames stay listed past the session.
  if (graph_stopped) {
    if (!sync_.dropped_frames().empty()) {
      LOG(INFO) << fmt::format("[{}] clearing dropped_frames_ queue with {} since graph stop was called ", id_,
                               FormatFrameNumbers(sync_.dropped_frames()));
    }
    sync_.ForgetFrames();
  }
  sync_.LogFrameDropRate(std::numeric_limits<int64_t>::max());
  acquired_ = false;
  return OkStatus();
}

// Clearing programmed_ makes CanGracefullyDropFirstFrame return false at the next Acquire. During
// a session the flag is left alone, since it then also tells HandleAnswer whether an answer may
// release the sensor.
void Z3aaPipeline::ForgetFrames(const CameraId& camera) {
  const MutexLock lock(mutex_);
  // The next sensor may no longer start before the hardware has a new programming.
  if (sync_.ForgetDroppedFrames(camera) && !acquired_) programmed_ = false;
}

// Registers lose their contents without power, so everything that mirrors them is reset and the
// next session starts from nothing.
void Z3aaPipeline::OnPowerDown() {
  LOG(INFO) << fmt::format("[{}] Pipeline received power down notification", id_);
  const MutexLock lock(mutex_);
  requirements_ = {};
  programmed_ = false;
  // tables_ is handed to the blocks with each frame. It is cleared wherever its contents may no
  // longer match the hardware: here, after a failed submission, and after a cancelled or failed
  // transaction.
  tables_.clear();
  sync_.OnPowerDown();
  // The id is cleared whether or not the cancellation succeeds. The next Acquire then submits a
  // new transaction, and HandleSofSyncEvent discards late answers to the old one.
  const std::optional<int64_t> transaction = std::exchange(sof_sync_transaction_, std::nullopt);
  if (!transaction) {
    LOG(INFO) << fmt::format("[{}] There is no repeating SOF-sync transaction to cancel", id_);
    return;
  }
  const Status status = params_.io->TransactionCancel(*transaction);
  const std::string text = fmt::format("[{}] Canceling repeating SOF-sync transaction id {}: [{}]", id_, *transaction,
                                       status.ok() ? "OK" : "FAILED");
  if (status.ok() || status.code() == StatusCode::kNotFound) {  // withdrawing its interrupt has cancelled it
    LOG(INFO) << text;
  } else {
    LOG(WARNING) << text;
  }
}

// ---- Submitting frames

StatusOr<int64_t> Z3aaPipeline::ConfigureFrame(const Z3aaFrame& frame, const Request& request) {
  const MutexLock lock(mutex_);
  return Configure(&frame, request);
}

// The complete register values for a frame without settings of its own. Reads session state
// without locking, so callers hold mutex_.
Z3aaRegisterValues Z3aaPipeline::GetDefaultConfiguration() const {
  Z3aaRegisterValues values = block_defaults_;
  AddFixedDefaults(values, requirements_);
  return values;
}

// Derives the descriptor from the same register values that a default frame will use, so the
// buffers fit what it writes. Locks mutex_ itself and must be called without it.
StatusOr<Z3aaBufferDescriptor> Z3aaPipeline::MakeDefaultBufferDescriptor() const {
  const MutexLock lock(mutex_);
  const Z3aaRegisterValues values = GetDefaultConfiguration();
  return Z3aaBufferAllocator::MakeDefaultBufferDescriptor(values.bayer, values.pdaf, requirements_);
}

Status Z3aaPipeline::ConfigureDefaultsAndDropHwOutputs(int64_t target_frame) {
  if (!IsAcquired()) return OkStatus();
  LOG(INFO) << fmt::format("Try to configure frame {} for pipeline {} with default.", target_frame, id_);
  ASSIGN_OR_RETURN(const Z3aaBufferDescriptor descriptor, MakeDefaultBufferDescriptor());
  ASSIGN_OR_RETURN(const Z3aaInternalBuffers buffers,
                   params_.buffer_allocator->AllocateInternalBuffers(params_.io, descriptor));
  Z3aaStatisticsOutputs outputs;
  RETURN_IF_ERROR(Z3aaBufferAllocator::AssignStatisticsOutputs(descriptor, buffers, outputs));

  const MutexLock lock(mutex_);
  if (IsFromMemory(requirements_)) return OkStatus();  // no frame comes by itself
  // The real frame may have been submitted while the buffers were being allocated.
  if (sync_.IsSubmitted(target_frame)) {
    ReleaseSensorStartBlocker(OkStatus());  // nothing else does when the submission has failed
    return OkStatus();
  }
  // The null frame asks Configure for defaults. Configure insists on one set of buffers per frame
  // of the batch, so the same set is repeated: a batch size of 4 gives four equal entries.
  const Status status =
      Configure(nullptr, {outputs, std::vector(requirements_.batch_size, buffers), target_frame}).status();
  if (status.ok()) return status;
  LOG(INFO) << "Z3aa" << id_ << " failed to configure pipeline with default and drop output for frame " << target_frame
            << " due to: " << status << " abandoning the frames the pipeline";
  // One failure here gives up all pending frames. The queue shrinks outside ProcessEvent, so
  // waiters on idle_ have to be woken separately.
  sync_.ClearPendingRequests(status.ToString());
  idle_.SignalAll();
  return status;
}

// Common path of real frames and default ones, for which frame is null; mutex_ must be held. The
// record joins the queue only after the kernel has accepted its transaction. On any earlier
// failure it is destroyed on return and the status goes to the caller.
StatusOr<int64_t> Z3aaPipeline::Configure(const Z3aaFrame* frame, const Request& request) {
  if (!acquired_ || !enabled_) {
    return FailedPreconditionError(fmt::format("[{}][Frame {}] Rejecting frame submission because the pipeline is {}",
                                               id_, sync_.state().next_frame_number,
                                               acquired_ ? "not enabled" : "not acquired"));
  }
  // A wrong number of buffer sets is a caller's error and ends the process, unlike the state
  // checks above, which return a status.
  CHECK_EQ(std::ssize(request.dma_outs), requirements_.batch_size);
  RETURN_IF_ERROR(sync_.AlignWithTarget(request.target_frame));

  auto record = std::make_unique<Z3aaFrameRecord>();
  // A real frame starts from the block defaults and has its blocks configured from its settings. A
  // default frame needs the fixed values as well, since its blocks are configured from the
  // registers alone.
  record->values = frame != nullptr ? block_defaults_ : GetDefaultConfiguration();
  record->input = request.input;
  record->dma_outs = request.dma_outs;
  record->outputs = request.outputs;
  record->is_dummy = frame == nullptr;
  record->camera_id = requirements_.camera_id;
  if (frame != nullptr) {
    record->frame_duration = frame->frame_duration;
    record->exposure_time = frame->exposure_time;
    // Kept for GetWatchdogTimeout, which needs a duration even when no frame is pending. Default
    // frames leave it as it was.
    latest_frame_duration_ = frame->frame_duration;
  }
  // Must come before BuildAndSubmit, which uses the record's frame number, shadow set and trigger
  // count.
  sync_.AssignNextFrame(*record);
  if (const Status status = BuildAndSubmit(frame, *record, request.global_csrs); !status.ok()) {
    LOG(INFO) << "Resetting blocks after submission failure: " << status;
    // The blocks may have noted tables as written by a transaction that never ran; with tables_
    // empty, the next frame does not rely on them.
    tables_.clear();
    return status;
  }
  // Copied first, because the record is moved into sync_ below.
  const int64_t frame_number = record->frame_number;
  // Set on acceptance by the kernel, before the writes have run. From now on a successful
  // configuration answer may release the sensor.
  programmed_ = true;
  sync_.OnSubmitted(std::move(record));
  return frame_number;
}

// Collects the writes of all blocks in one transaction, then derives the interrupts, checks the
// result and submits it. The first block to fail ends the work with its name added to the error,
// and nothing has been sent by then.
Status Z3aaPipeline::BuildAndSubmit(const Z3aaFrame* frame, Z3aaFrameRecord& record,
                                    const CsrSwRegistersValue* global_csrs) {
  TransactionBuilder transaction = NewFrameTransaction();
  Z3aaBlockJob job = {requirements_, record, transaction, tables_};
  for (const Z3aaBlock* block : blocks_)
    RETURN_IF_ERROR(frame != nullptr ? block->Configure(*frame, job) : block->ConfigureFromRegisters(job))
        << block->name;
  ProgramBatchMode(job);
  // Computed after the blocks, because it depends on the register values they leave in the record.
  // Both masks start out equal.
  record.expected_interrupts = record.pending_interrupts = GetExpectedInterrupts(record.values);

  DumpCsrs(record, global_csrs);
  CheckConfiguration(record.values, requirements_, global_csrs);
  RETURN_IF_ERROR(ValidateOutputs(record));
  // Leaves by the same error path as a real failure, but before anything reaches the kernel.
  if (frames_to_drop_.contains(record.frame_number)) {
    LOG(INFO) << fmt::format("[{}][Frame {}] *** Intentionally dropping frame", id_, record.frame_number);
    return DeadlineExceededError("Test is intentionally dropping the frame");
  }
  if (late_frames_.contains(record.frame_number)) SubmitLateShadowSetSwitch(record);
  // The switch is added last, so the shadow set is filled before it is selected. If the late
  // submission above failed, the id is unset and the frame is switched on time after all.
  if (!record.late_transaction_id) ProgramShadowSetSwitch(record, transaction);
  return Submit(record, transaction);
}

// A late switch is built here too, so its answers arrive under the same event ids as those of
// ordinary configurations.
TransactionBuilder Z3aaPipeline::NewFrameTransaction() const {
  TransactionBuilder transaction(params_.io);
  transaction.SetEmitSuccessEventId(path_.config_answers.success(params_.context_index))
      .SetEmitErrorEventId(path_.config_answers.error(params_.context_index));
  return transaction;
}

// Writes the value and then zero, in this order, so the bits are set only for a moment and do not
// stay in the register.
void Z3aaPipeline::PulseBatchMode(Z3aaBlockJob& job, const BatchModeCommonValue& value) {
  uint32_t word;
  std::memcpy(&word, value.GetNativeData(), sizeof(word));
  job.WriteWord("batch_mode_common", z3aa::kBatchModeCommon, word);
  job.WriteWord("batch_mode_common", z3aa::kBatchModeCommon, 0);
}

// Hands a filled shadow set to the hardware: frame id and enable bit go into that set's bank, then
// the sync record selects it. Frame 12 on set 1 writes 12 and 1 to bank 1 and sets the select bit.
// The id register takes the low 32 bits of the frame number, and the SOF-sync transaction reads it
// back.
void Z3aaPipeline::ProgramShadowSetSwitch(Z3aaFrameRecord& record, IoEntryBuilder& entries) const {
  const int context = params_.context_index;
  SyncRecordValue& sync = record.values.sync;
  sync.SetSwShadowSetSelect(record.shadow_set == 1);
  entries
      .Write(z3aa::kEngineBlock, Z3aaBankRegister("frame_id", path_.frame_id, record.shadow_set, context),
             static_cast<uint32_t>(record.frame_number))
      .Write(z3aa::kEngineBlock, Z3aaBankRegister("hw_enable", path_.hw_enable, record.shadow_set, context), 1)
      .WriteBytes(z3aa::kEngineBlock, {"z3aa", "sync", path_.sync_offset(context)}, sync.GetNativeSize(),
                  sync.GetNativeData());
}

// Puts the switch into a transaction of its own, due one SOF-sync answer after the frame's
// trigger: at 21 for a frame meant for 20. The id is stored only on success, and its absence tells
// BuildAndSubmit to switch in the ordinary way.
void Z3aaPipeline::SubmitLateShadowSetSwitch(Z3aaFrameRecord& record) const {
  LOG(INFO) << fmt::format("[{}][Frame {}] *** Intentionally not writing frame ID, enabled, and set-switch on time",
                           id_, record.frame_number);
  TransactionBuilder transaction = NewFrameTransaction();
  transaction.SetTriggerEventId(path_.frame_sync_answers.success(params_.context_index))
      .SetTriggerEventCounter(record.trigger_count + 1);
  ProgramShadowSetSwitch(record, transaction);
  if (const StatusOr<int64_t> id = transaction.BuildAndSubmit(params_.io); id.ok()) record.late_transaction_id = *id;
}

// Without a trigger the kernel runs the transaction at once; otherwise it waits until the SOF-sync
// success event reaches the frame's count.
Status Z3aaPipeline::Submit(Z3aaFrameRecord& record, TransactionBuilder& transaction) {
  const SofSyncState& state = sync_.state();
  const bool waits = sync_.MustWaitForTrigger(record);
  if (waits) {
    transaction.SetTriggerEventId(path_.frame_sync_answers.success(params_.context_index))
        .SetTriggerEventCounter(record.trigger_count);
  }
  const TransactionSubmitResult result = transaction.Submit(params_.io);
  record.transaction_id = result.transaction_id;
  // Logs the first five batches of a session, which is 20 frames at a batch size of 4, and after
  // that only when submission_log_ says so.
  if (IsEarly(record.frame_number, kLoggedBatches * requirements_.batch_size) || submission_log_.Count()) {
    LOG(INFO) << fmt::format(
        "[{}][Frame {}] Submitted {}transaction on shadow {}. TriggerAt: {}. Last received HW Frame {} at SOF {}. "
        "Queue: {}. Result: {}",
        id_, record.frame_number, record.is_dummy ? "default " : "", record.shadow_set,
        waits ? fmt::format("SOF {}", record.trigger_count) : "Immediate", state.last_hw_frame_num,
        state.last_sw_sof_event_count, PendingText(), result.status.ToString());
  }
  if (result.status.ok()) return OkStatus();

  const std::string text = fmt::format(
      "[{}][Frame {}] Dropped. Submit failed. TriggerAt: {}, but current QMIS counter is {}. Last received HW Frame# "
      "register: {}, last received SW/HW SOF event counts: ({}, {}), Pending Queue: {}.",
      id_, record.frame_number, waits ? record.trigger_count : -1, result.event_count, state.last_hw_frame_num,
      state.last_sw_sof_event_count, state.last_hw_sof_event_count, PendingText());
  LOG(ERROR) << text;
  // The late switch was accepted earlier and would otherwise select a shadow set that was never
  // filled.
  if (record.late_transaction_id) params_.io->TransactionCancel(*record.late_transaction_id).IgnoreError();
  sync_.OnSubmitFailed(result.status, result.event_count);
  return Annotate(result.status, text);
}

// Files and log share one count, which Enable resets. Runs before the switch is added to the
// transaction, and also for frames that a test then drops.
void Z3aaPipeline::DumpCsrs(const Z3aaFrameRecord& record, const CsrSwRegistersValue* global_csrs) {
  if ((!dump_csrs_ && !log_csrs_) || csr_dumps_ >= max_csr_dumps_) return;
  ++csr_dumps_;
  std::string text = global_csrs != nullptr ? global_csrs->ToString() + "\n" : "";
  text += fmt::format("{}\n{}\n{}\n", record.values.bayer.ToString(), record.values.pdaf.ToString(),
                      record.values.batch_mode.ToString());
  if (dump_csrs_) {
    const std::string path = fmt::format("/data/vendor/camera/z3aa_{}__frame_{}.log", id_, record.frame_number);
    LOG(INFO) << "Saving CSRs to " << path;
    // A dump that cannot be written is only logged; the frame goes on.
    if (const Status status = WriteFileAtomically(DevicePath(path), text); !status.ok()) LOG(WARNING) << status;
  }
  if (!log_csrs_) return;
  LOG(INFO) << fmt::format("Z3AA CSR Dump for {} frame {}:", id_, record.frame_number);
  for (const absl::string_view line : absl::StrSplit(text, '\n')) LOG(INFO) << line;
}

// Passes the status to whoever waits for the frame's outputs or its done_fence, so that they do
// not wait for a frame that will not come.
void Z3aaPipeline::Abandon(Z3aaFrameRecord& frame, const Status& status) {
  SignalOutputs(frame.outputs, status);
  if (frame.outputs.done_fence != nullptr) frame.outputs.done_fence->Signal(status);
  LOG(VERBOSE) << fmt::format("[{}][Frame {}{}] Abandoned", id_, frame.frame_number, frame.is_dummy ? "D" : "");
}

// Returns true if either transaction was withdrawn, because without its switch a late frame is not
// handed over even when its other writes have run. In that case tables_ stays valid, so it is
// cleared only when the main transaction was cancelled. Both cancellations are tried, whatever the
// first returns.
bool Z3aaPipeline::CancelTransaction(Z3aaFrameRecord& frame) {
  mutex_.AssertHeld();
  // A late frame is handed over by its second transaction.
  const bool withheld = frame.late_transaction_id && params_.io->TransactionCancel(*frame.late_transaction_id).ok();
  const bool canceled = params_.io->TransactionCancel(frame.transaction_id).ok();
  if (canceled) tables_.clear();
  return canceled || withheld;
}

// ---- Events

Status Z3aaPipeline::ProcessEvent(const QmisEvent& event) {
  const MutexLock lock(mutex_);
  // After Release events are still handled as long as the SOF-sync transaction repeats, which
  // keeps sync_ in step between sessions.
  if (!acquired_ && !sof_sync_transaction_) return OkStatus();  // queued before the power-down
  const Status status = event.id.Has(QMIS_EVENT_HW) ? HandleInterrupt(event) : HandleAnswer(event);
  // Done after the handlers, which still use the frame's record, and also when they failed, so
  // that an error does not hold up the queue.
  sync_.ReturnCompletedRequests();
  // While the pipeline is disabled each event wakes the waiters, because Drain may be waiting only
  // for begun frames and the queue need not become empty for that.
  if (!enabled_ || sync_.pending_requests().empty()) idle_.SignalAll();
  return status;
}

// sync_ decides which frame the interrupt belongs to, or returns null if none matches. A start of
// frame without a frame is normal, as the sensor may run without requests; for other interrupts it
// is logged.
Status Z3aaPipeline::HandleInterrupt(const QmisEvent& event) {
  const Z3aaInterrupt interrupt = GetZ3aaInterrupt(event.id);
  Z3aaFrameRecord* const frame = sync_.TakeInterrupt(interrupt, event.counter);
  // Each start of frame arms the watchdog for the next one, whether or not a frame was matched.
  if (interrupt == path_.start_of_frame) {
    Watch(interrupt);
  } else if (frame == nullptr) {
    LOG(WARNING) << fmt::format(
        "[{}] Received an interrupt ({}) with no in-flight requests! Dropped: {}, EventCount: {}, {}", id_,
        GetZ3aaEventName(event.id), sync_.state().num_frames_dropped, event.counter, event.id);
  }
  if (frame == nullptr) return OkStatus();
  if (!frame->sof_sync.valid) {
    LOG(VERBOSE) << fmt::format("[{}] Ignoring interrupt ({}) from stale frame {}", id_, GetZ3aaEventName(event.id),
                                frame->frame_number);
    return OkStatus();
  }

  const Status status = HandleEvent(interrupt, *frame, requirements_);
  // Runs even if HandleEvent failed, so that the done_fence is signalled and the watchdog moves on
  // to the next frame.
  if (interrupt == path_.end_of_frame) OnEndOfFrame(*frame, event.counter);
  if (status.ok()) return status;
  LOG(ERROR) << fmt::format("[{}] Error! Event handling failed with error: {}", id_, status.ToString());
  LOG(ERROR) << fmt::format("[{}] Name: {}, Count: {}, Timestamp: {}", id_, GetZ3aaEventName(event.id), event.counter,
                            event.timestamp_ns);
  LOG(ERROR) << fmt::format("[{}]{} [Event matched with this SOF sync data from Frame {}]", id_, frame->sof_sync,
                            frame->frame_number);
  LOG(ERROR) << fmt::format("[{}]{} [Last received SOF sync data]", id_, sync_.state().last_sof_sync);
  LOG(INFO) << fmt::format("[{}] Pending Queue: {}", id_, PendingText());
  return status;
}

void Z3aaPipeline::OnEndOfFrame(const Z3aaFrameRecord& frame, int64_t event_count) {
  if (frame.outputs.done_fence != nullptr) frame.outputs.done_fence->Signal(OkStatus());
  if (!enabled_ || IsEarly(frame.frame_number, kLoggedBatches))
    LOG(INFO) << fmt::format("[{}][Frame {}][EOF {}] Queue: {}", id_, frame.frame_number, event_count, PendingText());
  // ProcessEvent returns completed frames only after this, so the finished one is still counted
  // and pending[1] is taken as its successor. The gap is converted into batches: after frame 8
  // with 16 next and a batch size of 4, the watchdog allows for 2.
  const Z3aaFrameQueue& pending = sync_.pending_requests();
  if (pending.size() > 1) {
    Watch(path_.end_of_frame, (pending[1]->frame_number - frame.frame_number) / requirements_.batch_size);
  } else {
    // With no further frame queued, a missing end of frame is no sign of a hang.
    Unwatch(path_.end_of_frame);
  }
}

// Sorts transaction answers by event id. A failed SOF sync is not treated as an error, since the
// repeating transaction runs again at the next start of frame.
Status Z3aaPipeline::HandleAnswer(const QmisEvent& event) {
  const int context = params_.context_index;
  if (event.id == path_.frame_sync_answers.success(context)) return HandleSofSyncEvent(event);
  if (event.id == path_.frame_sync_answers.error(context)) {
    LOG(VERBOSE) << fmt::format("[{}] Received failed SOF sync event: {}", id_, event.id);
    return OkStatus();
  }
  if (event.id == path_.config_answers.success(context)) {
    // An answer from the session before says nothing about this one's first frame.
    if (programmed_) ReleaseSensorStartBlocker(OkStatus());
    return OkStatus();
  }
  if (event.id != path_.config_answers.error(context))
    return UnimplementedError(fmt::format("[{}] Unimplemented SW event: {}", id_, GetZ3aaEventName(event.id)));

  const std::string text = fmt::format(
      "[{}] Frame configuration failed. Event count: {}. This is expected for canceled transactions during Flush() or "
      "shutdown",
      id_, event.counter);
  // A cancelled transaction is expected, and CancelTransaction has already cleared tables_ for it.
  // After any other failure the writes may not have reached the hardware, so tables_ is cleared
  // here.
  if (const auto response = QmisClient::ParseTransactionResponse(event);
      response.ok() && response->error_code == -ECANCELED) {
    LOG(INFO) << text;
  } else {
    LOG(WARNING) << text;
    tables_.clear();
  }
  return OkStatus();
}

// Decodes what the repeating transaction read at a start of frame and passes it to sync_. After a
// power-down the stored id is empty and equals no answer's id.
Status Z3aaPipeline::HandleSofSyncEvent(const QmisEvent& event) {
  ASSIGN_OR_RETURN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event));
  if (response.transaction_id != sof_sync_transaction_) return OkStatus();  // of an earlier power cycle
  constexpr size_t kReads = 2 + kZ3aaNumShadowSets;
  const std::vector<TransactionReadResult>& reads = response.results;
  if (reads.size() != kReads || reads[0].bytes.size() != z3aa::kSyncBlockSize) {
    return InternalError(fmt::format("[{}] Error! Expected sync SW event to read back {} registers but instead got {}",
                                     id_, kReads, reads.size()));
  }
  std::array<uint32_t, z3aa::kSyncBlockSize / sizeof(uint32_t)> words;
  std::memcpy(words.data(), reads[0].bytes.data(), sizeof(words));
  // Follows the order in which SubmitSofSyncTransaction queued its reads. The shift binds tighter
  // than the mask, so with a first_valid_bit of 4 and context 2 it is bit 6 that is tested.
  const SofRegisters registers = {
      .frame_counter = words[0],
      .counter_at_last_switch = words[1],
      .shadow_set = (words[2] & z3aa::kSetInUseBit) != 0,
      .valid = (reads[1].Value() >> (path_.first_valid_bit + params_.context_index) & 1) != 0,
      .frame_ids = {reads[2].Value(), reads[3].Value()}};

  const auto sync = SofSyncRecord::Make(registers, requirements_.batch_size, event.counter, event.timestamp_ns);
  // Comes before the logging, so that the log line shows the queue as this sync left it.
  sync_.OnSofSync(sync, {.enabled = enabled_, .blocks_sensor = sensor_start_blocker_.IsHeld()});
  LogSofSync(sync);
  return OkStatus();
}

void Z3aaPipeline::LogSofSync(const SofSyncRecord& sync) {
  const bool summarize = summary_log_.Count().has_value();
  if (summarize) sync_.LogFrameDropRate(sync.hw_frame_number);
  // The text is built only in the branches that log it, as this runs at each start of frame. The
  // assertion tells the thread-safety analysis, which does not look through lambdas, that the lock
  // is held.
  const auto line = [&] {
    mutex_.AssertHeld();
    return fmt::format("[{}]{} Queue: {}.", id_, sync, PendingText());
  };
  if (!enabled_) {
    LOG_EVERY_N_SEC(INFO, 3) << line();  // the sensor runs on at the end of every stream
  } else if (summarize || IsEarly(sync.hw_frame_number, kLoggedBatches * requirements_.batch_size)) {
    LOG(INFO) << line();
  } else if (sync.stale || !sync.valid) {
    LOG(VERBOSE) << line();
  }
}

// A failure to arm the watchdog is only logged, at most every five seconds, and does not stop the
// stream.
void Z3aaPipeline::Watch(Z3aaInterrupt interrupt, int64_t frames) {
  if (!use_watchdog_ || !enabled_) return;
  const Status status = params_.io->WatchEvent(Z3aaEvent(interrupt, params_.context_index), GetWatchdogTimeout(frames),
                                               params_.hang_callback);
  if (!status.ok()) LOG_EVERY_N_SEC(WARNING, 5) << "[" << id_ << "] Cannot watch for the next frame: " << status;
}

// Unlike Watch it does not ask for enabled_, because Drain calls it on a disabled pipeline.
// Failing is normal when the event was not being watched.
void Z3aaPipeline::Unwatch(Z3aaInterrupt interrupt) const {
  if (!use_watchdog_) return;
  if (const Status status = params_.io->UnwatchEvent(Z3aaEvent(interrupt, params_.context_index)); !status.ok()) {
    LOG(VERBOSE) << (interrupt == path_.start_of_frame ? "SOF" : "EOF")
                 << " not being watched by Watchdog. UnwatchEventPair status: " << status;
  }
}

// Bases the timeout on the longest pending frame, but never goes below the duration last
// requested, which the sensor may still be using.
Duration Z3aaPipeline::GetWatchdogTimeout(int64_t frames) const {
  constexpr Duration kMargin = Milliseconds(150);
  const auto longest = std::ranges::max_element(sync_.pending_requests(), {}, &Z3aaFrameRecord::frame_duration);
  // A sensor that gets no other settings goes on with the last.
  if (longest == sync_.pending_requests().end()) return AddWatchMargin(latest_frame_duration_, kMargin);
  // Short exposures get at least five frame durations, so that a few late frames are no hang: 33
  // ms frames count as 165 ms before the margin. Longer ones keep the given number, as five frames
  // of one second would delay the report of a hang too much.
  if ((*longest)->exposure_time <= Milliseconds(200)) frames = std::max<int64_t>(frames, 5);
  return AddWatchMargin(std::max((*longest)->frame_duration * frames, latest_frame_duration_), kMargin);
}

// With a first frame of 11 and 5 frames, the numbers up to 15 are early, including those left from
// before the session.
bool Z3aaPipeline::IsEarly(int64_t number, int frames) const {
  return number < sync_.state().session_first_frame_number + frames;
}

// ---- Dumps

std::string Z3aaPipeline::PendingText() const { return FormatFrameNumbers(sync_.pending_requests()); }

// The heading is written before the lock is taken, so it appears even if another thread holds
// mutex_.
void Z3aaPipeline::DumpState(std::ostream& out) const {
  out << fmt::format("====== Beginning of DumpState() for {} ======\n", id_);
  const MutexLock lock(mutex_);
  sync_.DumpEvents(out);
  out << "\n====== Last SW Sync ======\n\t" << sync_.state() << "\n====== Pending Queue Dump ======\n\t";
  if (sync_.pending_requests().empty()) out << "Empty";
  for (const auto& frame : sync_.pending_requests()) {
    out << fmt::format(
        "[Frame {}]\n\tShadow: {}\n\tTransaction Trigger At SOF count: {}\n\tTransaction ID: {}\n\tInterrupt Mask: "
        "{:#X}\n\tPending Interrupts: {:#X}\n\tSOF-Sync: {}\n",
        frame->frame_number, frame->shadow_set, frame->trigger_count, frame->transaction_id, frame->expected_interrupts,
        frame->pending_interrupts, frame->sof_sync);
    PrintOutputs(out << "\tOutputs:", frame->outputs);
    out << "\n";
  }
  out << "\n====== Requirements ======\n\t" << requirements_
      << fmt::format("\nAcquired: {:d}, Enabled: {:d}, Drained: {:d}\n", acquired_, enabled_, drained_)
      << "Stale frame list: " << FormatFrameNumbers(sync_.dropped_frames())
      << fmt::format("\n====== End of DumpState() for {} ======\n", id_);
}

// Prints the registers of the frame submitted last, and nothing once all frames have left the
// queue.
void Z3aaPipeline::DumpLastRequestCsrs(std::ostream& out) const {
  const MutexLock lock(mutex_);
  if (sync_.pending_requests().empty()) return;
  PrintRegisters(out, sync_.pending_requests().back()->values);
  sync_.pending_requests().back()->values.batch_mode.Print(out, 0);
}

}  // namespace rezaz
