/*
 * Runs batches of frames through one scaler that several contexts share. Process plans a batch and
 * queues it in pending_; one runner at a time, either a waiting caller or the processing thread,
 * moves it to running_, votes for clock and bandwidth, starts it and waits on batch_ended_. The
 * batch is ended by OnEvent, by Flush, or by the runner itself after an error or a timeout, and
 * its output fences carry the result. mutex_ guards the queue, the running batch, the contexts and
 * the reset state. A context must be acquired before Process and released after its batches have
 * ended.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/mcsc_driver.h"

#include <pthread.h>

#include <algorithm>
#include <utility>

#include "absl/cleanup/cleanup.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"

namespace rezaz {

struct ScalerProcessingContext {
  // Must stay ahead of dpm_mode, whose initial value is read from it.
  const ScalerRequirement requirement;
  // Given back in the reverse order, and without the driver's lock.
  PowerHold power = {};
  PowerHold streaming = {};
  SecureSession secure_session = {};

  // Guarded by the driver's lock.
  PowerMode dpm_mode = requirement.dpm_mode;
  // Stays 1 until the context's first batch runs; RunNextBatch then sets it to 2 or 3.
  float clock_factor = 1;
  // Both sizes are 0 until the first Process, so a new context votes for clock but for no
  // bandwidth.
  uint64_t input_bytes = 0;  // of a frame
  uint64_t output_bytes = 0;
  // Counts queued and running batches alike. Process raises it, FinishFrame lowers it, and
  // WaitForPendingRequests waits for 0.
  int32_t unfinished_batches = 0;
};

namespace {

constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_mcsc_debug_logging", false,
                                       "logs the plan of every batch of the scalers"};
constexpr Property<bool> kTracing{"vendor.camera.debug.enable_scaler_tracing", false,
                                  "traces the scalers' batches from interrupt to interrupt"};
constexpr Property<int32_t> kProfilerMode{"vendor.camera.debug.enable_mcsc_debug_profiling", 0,
                                          "mode of the profiler of the scalers' batches; 0: none"};

// Contexts that only power up do not count towards this limit.
constexpr int32_t kMaxStreams = 14;
constexpr Duration kBatchTimeout = Milliseconds(75);
constexpr Duration kDrainTimeout = Seconds(5);
constexpr Duration kWaitPerBatch = Milliseconds(500);
constexpr char kProfiledSection[] = "FrameStart->FrameEnd";

constexpr ScalerBlocks kMcscBlocks{.name = "ruz-mcsc", .chains = 5};
constexpr ScalerBlocks kScscBlocks{.name = "ruz-scsc", .chains = 2};

const ScalerStageSpecs kStageSpecs{.crop_and_up_scaler = {{1, 2.5}, {2, 4}},
                                   .crop_and_scaler = {{0.25, 24}, {2, 4}},
                                   .down_scaler = {{0.0625, 1}, {2, 4}}};

constexpr SsmtStreamConfig ReadStream(std::string_view name, int32_t id, bool of_image) {
  return {name, id, SsmtStreamConfig::kRead, 4 * id, /*allocate_override=*/of_image, /*register_block_id=*/1};
}
// Ids come in pairs, the even one secure and the odd one not. The headers take 2, 3, 6 and 7,
// between the image planes.
constexpr SsmtStreamConfig kReadStreams[] = {
    ReadStream("secure_rdma0_1p", 0, true),
    ReadStream("non_secure_rdma0_1p", 1, true),
    ReadStream("secure_rdma0_2p", 4, true),
    ReadStream("non_secure_rdma0_2p", 5, true),
    ReadStream("secure_rdma0_3p", 8, true),
    ReadStream("non_secure_rdma0_3p", 9, true),
    ReadStream("secure_rdma_luma_header", 2, false),
    ReadStream("non_secure_rdma_luma_header", 3, false),
    ReadStream("secure_rdma_chroma_header", 6, false),
    ReadStream("non_secure_rdma_chroma_header", 7, false),
};

const ScalerBlocks& BlocksOf(ScalerKind kind) { return kind == ScalerKind::kMultiChannel ? kMcscBlocks : kScscBlocks; }

// Drops the frames that are null on both sides and keeps the others in order. Inputs {a, null, b}
// with outputs {x}, {null}, {y} become two frames. A frame with an input but no output, or the
// reverse, fails the whole batch.
StatusOr<ScalerBatch> FilterBatchInputsAndOutputs(const ScalerBatch& batch) {
  if (batch.inputs.size() != batch.outputs.size()) {
    return InvalidArgumentErrorBuilder() << "Number of input frames " << batch.inputs.size()
                                         << " doesn't match the number of output frames " << batch.outputs.size();
  }
  ScalerBatch filtered{.roi = batch.roi, .crop_bounds = batch.crop_bounds};
  for (size_t i = 0; i < batch.inputs.size(); ++i) {
    const auto& outputs = batch.outputs[i];
    const bool has_output = std::ranges::any_of(outputs, [](const auto& image) { return image != nullptr; });
    if (batch.inputs[i] == nullptr) {
      if (!has_output) continue;
      return InvalidArgumentErrorBuilder() << "input[" << i << "] is nullptr, but its outputs have non-null elements";
    }
    // Compares with the first frame that was kept. Dropped frames never get here, so their number
    // of outputs does not matter.
    if (!filtered.outputs.empty() && outputs.size() != filtered.outputs.front().size()) {
      return InvalidArgumentErrorBuilder()
             << "Expected all vector sizes to be the same, but output_matrix[" << i << "] has " << outputs.size()
             << " elements, while the first vector has " << filtered.outputs.front().size() << " elements.";
    }
    if (!has_output) {
      return InvalidArgumentErrorBuilder() << "input[" << i << "] is non-null, but its outputs are all nullptrs";
    }
    filtered.inputs.push_back(batch.inputs[i]);
    filtered.outputs.push_back(outputs);
  }
  if (filtered.inputs.empty()) return InvalidArgumentError("Filtered input images cannot be empty.");
  // The limit holds after filtering, so a longer batch passes if enough of its frames are empty.
  if (filtered.inputs.size() > kMaxFroBatchSize) {
    return InvalidArgumentErrorBuilder() << "Expected MCSC batch size <= " << kMaxFroBatchSize
                                         << " but got filtered size " << filtered.inputs.size();
  }
  return filtered;
}

// Enlarging 4K at 60 frames a second takes half as much again.
float ClockFactor(const ScalerRequirement& requirement, const ScalerSequence& sequence) {
  // Slightly below 3840 x 2160, so that a lightly cropped 4K picture still counts.
  const auto is_4k = [](Size size) { return size.width >= 3792 && size.height >= 2132; };
  // All four conditions must hold. A 3840 x 2160 input at 60 frames a second with a ratio of 1.5
  // and a 4K output gets 3, but the same at 30 frames gets 2.
  const bool demanding =
      requirement.max_frame_rate >= 60 && is_4k(sequence.input().size) &&
      std::ranges::any_of(sequence.global_scaling_ratios(), [](float ratio) { return ratio > 1.45f; }) &&
      std::ranges::any_of(sequence.chains(), [&](const ScalerChain& chain) { return is_4k(chain.output.size); });
  return demanding ? 3 : 2;
}

}  // namespace

McscDriver::McscDriver(ScalerKind kind, std::unique_ptr<QmisClientWithEventThread> client,
                       std::shared_ptr<DpmBandwidthController> dpm, ChipRevision chip_revision,
                       SecureOperationController* secure_operation)
    : name_(BlocksOf(kind).name),
      sub_ip_(kind == ScalerKind::kMultiChannel ? IspSubipId::kMcsc : IspSubipId::kScsc),
      io_(std::move(client)),
      secure_operation_(secure_operation),
      adapter_(chip_revision),
      engine_(chip_revision, BlocksOf(kind)),
      event_handler_(kind, chip_revision),
      debug_logging_(kDebugLogging.Get()),
      tracing_(kTracing.Get()),
      power_(
          name_, [this] { return PowerUp(); }, [this] { return PowerDown(); }),
      streaming_(
          name_, [this] { return StartStreaming(); }, [this] { return StopStreaming(); }),
      voter_(std::move(dpm), io_.get(), ClockFamily::kIntCam),
      slc_ssmt_(kReadStreams) {
  CHECK(io_ != nullptr) << "qmis_mcsc is nullptr";
  // Comes last, because OnEvent may be called from then on and uses the members above.
  event_thread_ = io_->AcquireEventThread([this](const QmisEvent& event) { return OnEvent(event); });
}

McscDriver::~McscDriver() {
  // Ends the events first, so that OnEvent cannot touch the batches that are cancelled below.
  event_thread_.reset();
  std::list<std::unique_ptr<ScalerProcessingContext>> left;  // gives the power back once the lock is free
  // Declared after the list, so it is unlocked before the contexts die. Their holds end in
  // StopStreaming and PowerDown, which take this lock themselves.
  const MutexLock lock(mutex_);
  const Status unconsumed = CancelledError("Frame is unconsumed.");
  if (running_) {
    SwReset().IgnoreError();
    FinishRunningBatch(unconsumed);
  }
  if (!pending_.empty()) LOG(WARNING) << "Releasing " << pending_.size() << " pending frames.";
  for (const auto& config : std::exchange(pending_, {})) FinishFrame(config, unconsumed);
  // Only after the batches are finished, since FinishFrame still counts down in their contexts.
  left.swap(contexts_);
}

std::vector<ScalerSpec> McscDriver::GetScalerSpecs() const {
  ScalerSpec overall = CombineScalerSpecs(kStageSpecs);
  overall.output_count = engine_.GetMaxNumOutputs();
  return {overall};
}

Status McscDriver::PowerUp() {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(io_->DeviceEnable());
  // Turns the device off again on every early return below, until it is cancelled after the last
  // step that can fail.
  absl::Cleanup disable = [this] { io_->DeviceDisable(); };
  RETURN_IF_ERROR(SwReset());
  // The cleanup transaction is submitted once and outlives a power-down. The flag is set only
  // after success, so a failed submission is tried again at the next power-up.
  if (!cleanup_armed_) {
    TransactionBuilder cleanup(io_.get());
    cleanup.SetTriggerEventId(kClientCleanupEvent)
        .SetEmitSuccessEventId(TxEvent(1))
        .SetEmitErrorEventId(TxErrorEvent(3));
    adapter_.AppendCleanupEntries(cleanup);
    RETURN_IF_ERROR(cleanup.BuildAndSubmit(io_.get()).status());
    cleanup_armed_ = true;
  }
  ASSIGN_OR_RETURN(const uint64_t version, adapter_.GetVersion(*io_));
  std::move(disable).Cancel();
  // For example 0x02010300 is logged as 2.1.3; the lowest byte is left out.
  LOG(INFO) << name_ << ": successfully powered up, version: "
            << fmt::format("{}.{}.{}", version >> 24, version >> 16 & 0xFF, version >> 8 & 0xFF);
  // Read at each power-up, so a change takes effect without a new driver, unlike the logging and
  // tracing flags that the constructor reads.
  if (const int32_t mode = kProfilerMode.Get(); mode > 0) {
    profiler_ = CommonProfilerAdapter::Create(mode);
    profiler_->SetDumpPrefix("/data/vendor/camera/profiler/");
    profiler_->SetProfileName(name_ + "-Process");
  }
  return OkStatus();
}

// The cache partition is switched off while the device is still on. The device goes off even if
// that fails, and the failure is then returned. The next context has to bring a partition again.
Status McscDriver::PowerDown() {
  const MutexLock lock(mutex_);
  const auto partition = std::exchange(slc_partition_, nullptr);
  const Status status = partition ? slc_ssmt_.Config(io_.get(), false, partition->GetPartitionId()) : OkStatus();
  io_->DeviceDisable();
  profiler_.reset();
  return status;
}

// Enables the interrupts before the thread starts, so that no batch of the thread waits for an
// event that is still off. If that fails, no thread is left behind.
Status McscDriver::StartStreaming() {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(SetIrqEventsEnabled(true));
  stop_thread_ = false;
  thread_ = std::thread([this] { ProcessingThreadLoop(); });
  return OkStatus();
}

// The lock is given up before the join, because the thread needs it to see the flag and leave. The
// interrupts go off only after the join, since a batch the thread is still running needs them to
// end.
Status McscDriver::StopStreaming() {
  {
    const MutexLock lock(mutex_);
    stop_thread_ = true;
  }
  thread_needed_.Signal();
  thread_.join();
  return SetIrqEventsEnabled(false);
}

// Covers every event in the handler's table; a control value of 0 clears both the interrupt and
// the queue flag.
Status McscDriver::SetIrqEventsEnabled(bool enabled) {
  return io_->UpdateEventControls(io_->GetDeviceId(), GetEnabledEvents(event_handler_.GetIrqEventTable()),
                                  enabled ? kEventIrqEnable | kEventQueueEnable : 0);
}

// Checks the requirement before it takes anything. An early return after that destroys the
// context, which gives back whatever it holds by then. A context that only powers up skips the
// checks, the streaming and the secure session.
StatusOr<ScalerProcessingContext*> McscDriver::AcquireProcessingContext(const ScalerRequirement& requirement) {
  LOG(INFO) << name_ << ": " << (requirement.power_up_only ? "Power up only, " : "") << requirement.num_outputs
            << " outputs, " << requirement.input_size << ", fps " << requirement.max_frame_rate << ", input medium "
            << requirement.input_medium;
  const bool secure = requirement.security == BufferSecurity::kSecure;
  if (!requirement.power_up_only) {
    if (requirement.max_frame_rate <= 0 || requirement.input_size.width <= 0 || requirement.input_size.height <= 0) {
      return InvalidArgumentErrorBuilder() << "MCSC invalid requirement, fps " << requirement.max_frame_rate
                                           << " input size " << requirement.input_size;
    }
    if (requirement.num_outputs > engine_.GetMaxNumOutputs()) {
      return OutOfRangeErrorBuilder() << "Requested " << requirement.num_outputs << " outputs, but " << name_
                                      << " only supports up to " << engine_.GetMaxNumOutputs() << " outputs.";
    }
    if (secure && secure_operation_ == nullptr) {
      return FailedPreconditionErrorBuilder()
             << name_ << ": Requested secure operation mode but secure operation manager is unset";
    }
  }

  auto context = std::make_unique<ScalerProcessingContext>(requirement);
  // Taken before Admit moves the owner into contexts_. The pointer stays valid until
  // ReleaseProcessingContext removes the context.
  ScalerProcessingContext* const acquired = context.get();
  // Taken without mutex_, because PowerUp and StartStreaming lock it.
  ASSIGN_OR_RETURN(context->power, power_.Hold());
  if (!requirement.power_up_only) {
    ASSIGN_OR_RETURN(context->streaming, streaming_.Hold());
  }
  if (secure && !requirement.power_up_only) {
    ASSIGN_OR_RETURN(context->secure_session,
                     secure_operation_->RequestSecureSession(SecureMode::kSecure, sub_ip_, requirement.camera_id));
  }
  RETURN_IF_ERROR(Admit(context));
  return acquired;
}

// A context that is refused stays with the caller.
Status McscDriver::Admit(std::unique_ptr<ScalerProcessingContext>& context) {
  const MutexLock lock(mutex_);
  // Stays valid when the owner moves into the list below, as the context itself does not move.
  const ScalerRequirement& requirement = context->requirement;
  const auto is_stream = [](const auto& other) { return !other->requirement.power_up_only; };
  if (!requirement.power_up_only && std::ranges::count_if(contexts_, is_stream) == kMaxStreams) {
    return ResourceExhaustedErrorBuilder() << "Failed to allocate processing context: "
                                           << " input medium: " << requirement.input_medium;
  }
  contexts_.push_back(std::move(context));
  if (requirement.power_up_only) return OkStatus();

  Status status = UpdateClockAndBandwidth();
  if (status.ok() && requirement.slc_partition != nullptr) status = UseSlcPartition(requirement.slc_partition);
  if (status.ok()) return status;
  // Hands the context back to the caller, so that its holds end after the lock is free. The second
  // vote then takes its share out again.
  context = Remove(contexts_.back().get());
  UpdateClockAndBandwidth().IgnoreError();
  return status;
}

// Needs the lock. It returns the owner instead of destroying it, because giving back the holds
// would lock mutex_ again.
std::unique_ptr<ScalerProcessingContext> McscDriver::Remove(ScalerProcessingContext* context) {
  const auto found = std::ranges::find(contexts_, context, [](const auto& owner) { return owner.get(); });
  CHECK(found != contexts_.end()) << "context->acquired";
  std::unique_ptr<ScalerProcessingContext> removed = std::move(*found);
  contexts_.erase(found);
  return removed;
}

// All contexts read through the largest partition that any of them has brought. One that cannot be set is not kept.
Status McscDriver::UseSlcPartition(const std::shared_ptr<CachePartition>& partition) {
  if (slc_partition_ != nullptr) {
    // A partition of equal size does not replace the present one. With 4 MB in use, 2 MB or 4 MB
    // changes nothing, while for 8 MB the old one is switched off before the new one is set.
    const bool stays = slc_partition_->GetSize() >= partition->GetSize();
    RETURN_IF_ERROR(slc_ssmt_.Config(io_.get(), /*enable=*/stays, slc_partition_->GetPartitionId()));
    if (stays) return OkStatus();
  }
  const Status status = slc_ssmt_.Config(io_.get(), true, partition->GetPartitionId());
  if (status.ok()) {
    slc_partition_ = partition;
  } else if (slc_partition_ != nullptr) {
    slc_ssmt_.Config(io_.get(), true, slc_partition_->GetPartitionId()).IgnoreError();
  }
  return status;
}

// If the context's batches do not end within kDrainTimeout, it returns the error and the context
// stays acquired, so the call can be repeated.
Status McscDriver::ReleaseProcessingContext(ScalerProcessingContext* context) {
  if (context == nullptr) return InvalidArgumentError("invalid processing context!");
  std::unique_ptr<ScalerProcessingContext> released;
  Status voted;
  {
    const MutexLock lock(mutex_);
    RETURN_IF_ERROR(WaitForPendingRequests(context));
    if (needs_reset_ && !running_) Reset().IgnoreError();  // else the next batch does it
    released = Remove(context);
    voted = UpdateClockAndBandwidth();
  }
  // From here on without the lock, which StopStreaming and PowerDown take. The session ends first,
  // then streaming, then power. Each step is done even if an earlier one failed, and the first
  // failure is returned.
  released->secure_session = {};
  const Status stopped = released->streaming.Release();
  const Status powered_down = released->power.Release();
  return !voted.ok() ? voted : !stopped.ok() ? stopped : powered_down;
}

Status McscDriver::UpdatePowerMode(ScalerProcessingContext* context, PowerMode mode) {
  CHECK(context != nullptr);
  const MutexLock lock(mutex_);
  if (context->dpm_mode == mode) return OkStatus();
  // Waits for the context's own batches only. The mode changes after the wait, and from then on
  // Process refuses the context.
  if (mode == PowerMode::kStandby) {
    RETURN_IF_ERROR(WaitForPendingRequests(context));
    context->clock_factor = 1;
  }
  context->dpm_mode = mode;
  return pending_.empty() && !running_ ? UpdateClockAndBandwidth() : OkStatus();  // else the next batch votes
}

// The caller holds mutex_, which is free during the wait so that batches can end. Other state may
// therefore have changed on return. With no unfinished batch it returns at once.
Status McscDriver::WaitForPendingRequests(const ScalerProcessingContext* context) {
  if (batch_ended_.WaitFor(mutex_, kDrainTimeout, [context] { return context->unfinished_batches == 0; }))
    return OkStatus();
  return DeadlineExceededErrorBuilder() << "Failed to wait until pending requests done, remaining "
                                        << context->unfinished_batches << " requests";
}

// Votes for the sum over all active contexts, so it must run again whenever one is added, removed
// or changed. Contexts in standby or with an undefined mode add nothing.
Status McscDriver::UpdateClockAndBandwidth() {
  constexpr float kClocksPerPixel = 0.25;
  constexpr float kShareReadFromMemory = 0.1;  // of an input that comes through the cache
  BlockVote vote;
  for (const auto& context : contexts_) {
    const ScalerRequirement& requirement = context->requirement;
    if (requirement.power_up_only || context->dpm_mode == PowerMode::kUndefined ||
        context->dpm_mode == PowerMode::kStandby)
      continue;
    // 64 bits wide, so that the product below does not overflow: 7680 x 4320 at 120 frames a
    // second is about 3.98 billion pixels.
    const int64_t fps = requirement.max_frame_rate;
    const bool cached = slc_partition_ != nullptr && requirement.input_medium == InputMedium::kDmaVotf;
    // For example 1920 x 1080 at 30 frames a second with a factor of 2 adds 62,208,000 * 2 * 0.25
    // = 31,104,000.
    vote.clock +=
        context->clock_factor * (fps * requirement.input_size.width * requirement.input_size.height) * kClocksPerPixel;
    vote.read += (cached ? kShareReadFromMemory : 1) * (context->input_bytes * fps);
    vote.write += context->output_bytes * fps;
  }
  return voter_.Vote(vote);
}

// Filters, plans and checks the batch without the lock, so that planning does not hold up a
// running batch. Errors up to the queueing are returned directly and leave the fences untouched.
Status McscDriver::Process(ScalerProcessingContext* context, bool async, const ScalerBatch& batch, CamDataDump* dump) {
  const PerfTrace trace(5, "McscDriver-Process");
  if (context == nullptr || context->requirement.power_up_only)
    return InvalidArgumentError("invalid processing context!");
  ASSIGN_OR_RETURN(ScalerBatch images, FilterBatchInputsAndOutputs(batch));
  const ScalerRequirement& requirement = context->requirement;
  const ScalerIoOptions io{.is_votf = requirement.input_medium == InputMedium::kDmaVotf,
                           .has_ssmt_config = requirement.slc_partition != nullptr,
                           .secure = requirement.security == BufferSecurity::kSecure};
  ASSIGN_OR_RETURN(ScalerSequence sequence, [&] {
    const PerfTrace planning(5, "McscDriver-Config ScalerSequence");
    return ScalerSequence::Configure(kStageSpecs, {io, ScalerCropPolicy::kFitRoi, CropAndUpScalerMode::kFractional},
                                     images, io_.get());
  }());
  if (dump != nullptr) PublishScalerSetting(sequence, ScalerSettingMetadata::kFinalName, *dump);
  RETURN_IF_ERROR(engine_.CheckConstraints(sequence)) << "Failed to meet constraint: " << sequence.DebugStr();

  std::vector<const FencedObject*> outputs;  // which the caller keeps alive
  uint64_t output_bytes = 0;
  for (const auto& of_frame : images.outputs) {
    for (const auto& image : of_frame) {
      if (image == nullptr) continue;
      outputs.push_back(image.get());
      output_bytes += image->GetSizeInBytes();
    }
  }
  size_t batches_to_wait_for = 0;
  bool has_work_for_thread = false;
  {
    const MutexLock lock(mutex_);
    if (context->dpm_mode == PowerMode::kStandby) return FailedPreconditionError("The scaler context is in standby");
    context->input_bytes = images.inputs.front()->GetSizeInBytes();
    // An average over the frames, since the vote multiplies it by the frame rate. Two frames with
    // 6 MB of outputs in all count as 3 MB.
    context->output_bytes = output_bytes / images.inputs.size();
    ++context->unfinished_batches;
    // The images move into the queue and may be gone when the batch ends, so the wait below uses
    // the pointers collected above.
    pending_.push_back({context, std::move(sequence), std::move(images)});
    batches_to_wait_for = pending_.size();
    // Who waits for the end of the batch can as well wait for its interrupt, which saves waking the thread twice.
    if (!async && !has_runner_ && batches_to_wait_for == 1) RunNextBatch();
    // Asked again after RunNextBatch, which frees the lock while it waits. Others may have queued
    // batches meanwhile, and the thread, if woken for them, went back to sleep because there was a
    // runner. It needs a new signal now.
    has_work_for_thread = !pending_.empty();
  }
  if (has_work_for_thread) thread_needed_.Signal();
  if (async) return OkStatus();
  // Allows for the batches ahead as well: with one ahead it is 2 * 500 ms + 5 s = 6 s, before any
  // stretching.
  const Status ended = Fence::WaitWithTimeout(outputs, Stretched(kWaitPerBatch) * batches_to_wait_for + kDrainTimeout);
  // Only a timeout is returned. Any other failure of the batch is told by the fences of its
  // outputs.
  return IsDeadlineExceeded(ended) ? ended : OkStatus();
}

void McscDriver::ProcessingThreadLoop() {
  pthread_setname_np(pthread_self(), "RuzScaler");
  LOG(INFO) << name_ << ": entering processing thread.";
  const MutexLock lock(mutex_);
  while (!stop_thread_) {
    // Also sleeps while a caller of Process runs a batch itself. The lock is free during that
    // batch, but the scaler is not.
    if (pending_.empty() || has_runner_) {
      thread_needed_.Wait(mutex_);
    } else {
      RunNextBatch();
    }
  }
  LOG(INFO) << name_ << ": exiting processing thread.";
}

// Returns when the batch has ended, in whatever way.
void McscDriver::RunNextBatch() {
  // The caller holds mutex_ and has made sure that pending_ is not empty. The flag keeps a second
  // runner out while the wait below frees the lock.
  has_runner_ = true;
  const absl::Cleanup leave = [this] {
    mutex_.AssertHeld();
    has_runner_ = false;
  };
  // Refers into running_, so it must not be used once the batch has ended, which can happen during
  // the wait.
  const ScalerFrameConfig& config = running_.emplace(std::move(pending_.front()));
  pending_.pop_front();
  if (debug_logging_) LOG(INFO) << name_ << " processing one frame config: " << config.sequence.DebugStr();
  config.context->clock_factor = ClockFactor(config.context->requirement, config.sequence);
  // A failed vote is only logged, and the batch runs all the same.
  if (!UpdateClockAndBandwidth().ok()) LOG(INFO) << name_ << " failed to update clock and bandwidth";

  // Makes up for a reset that an earlier batch put off or that failed. If it fails again, this
  // batch fails too and is not started.
  Status status = needs_reset_ ? Reset() : OkStatus();
  if (status.ok()) status = engine_.ProcessOneBatch(config.sequence, config.images.inputs, *io_);
  if (!status.ok()) return FailRunningBatch(status);

  const PerfTrace trace(
      10, config.sequence.input().options.is_votf ? "Scaler WaitProcessingDoneWithVotf" : "Scaler WaitProcessingDone");
  // Whoever ends the batch empties running_. No other batch can have taken its place, because
  // has_runner_ is still set.
  const auto has_ended = [this] {
    mutex_.AssertHeld();
    return !running_;
  };
  if (batch_ended_.WaitFor(mutex_, Stretched(kBatchTimeout), has_ended)) return;
  const PerfTrace timed_out(10, "Scaler ProcessingTimedOut");
  FailRunningBatch(DeadlineExceededErrorBuilder() << name_ << ": DMA timed out after " << kBatchTimeout);
}

void McscDriver::FailRunningBatch(const Status& status) {
  // A cancelled batch is finished without an error in the log and without a reset.
  if (status.code() != StatusCode::kCancelled) {
    LOG(ERROR) << name_ << " Processing error: " << status << " with this config " << running_->sequence.DebugStr();
    // After a timeout on a link the reset is only noted, as the picture may still arrive. It is
    // made up for before the next batch, or earlier by a release, a flush or
    // ResetAfterLinkTimeout.
    if (IsDeadlineExceeded(status) && running_->sequence.input().options.is_votf) {
      needs_reset_ = true;
    } else {
      const Status reset = Reset();
      LOG(WARNING) << "Performed Reset: " << reset;
    }
  }
  FinishRunningBatch(status);
  batch_ended_.SignalAll();
}

// Leaves it to the caller to signal batch_ended_.
void McscDriver::FinishRunningBatch(const Status& status) {
  FinishFrame(*running_, status);
  running_.reset();
}

// Ends a batch, whether it was queued or running: tells its fences the status and counts it off in
// its context. It must run once for each batch, or the context's count goes wrong. The caller
// takes the batch out of pending_ or running_.
void McscDriver::FinishFrame(const ScalerFrameConfig& config, const Status& status) {
  if (!status.ok() && config.sequence.input().options.is_votf) {
    // The producer need not wait for a batch that never starts.
    TwoStageSoftwareFenceHelper::SignalReadyToStart(config.images.inputs, status).IgnoreError();
  }
  for (const auto& of_frame : config.images.outputs) {
    for (const auto& image : of_frame) {
      if (image != nullptr) image->SignalFences(status);
    }
  }
  --config.context->unfinished_batches;
}

Status McscDriver::OnEvent(const QmisEvent& event) {
  using enum ScalerEventHandler::Action;
  // Events that do not come from the hardware are ignored.
  const ScalerEventHandler::Action action = event.id.Has(QMIS_EVENT_HW) ? event_handler_.HandleEvent(event) : kNone;
  const auto cookie = static_cast<int32_t>(event.counter);
  Status status;
  {
    const MutexLock lock(mutex_);
    // An event from before the last reset belongs to a batch that has already been ended, and must
    // not end the one that runs now.
    if (action == kNone || event.timestamp_ns < last_reset_ns_) return OkStatus();
    if (action == kFrameStart) {
      if (tracing_) BeginAsyncTrace(name_ + " Frame (IRQ)", cookie);
      if (profiler_ != nullptr) profiler_->BeginInterval(kProfiledSection, cookie);
      return OkStatus();
    }
    if (action == kFrameEnd) {
      if (tracing_) EndAsyncTrace(name_ + " Frame (IRQ)", cookie);
      if (profiler_ != nullptr) profiler_->EndInterval(kProfiledSection, cookie);
      OnFrameEnd(event);
    } else if (running_ && running_->sequence.input().options.is_votf) {
      // Its picture is on the way, and would reach the next batch. The reset waits until it has come, or the link has
      // been flushed.
      needs_reset_ = true;
      // The batch goes on until its end interrupt, a flush or the runner's timeout.
      return OkStatus();
    } else {
      // Resets even when no batch is running, so that the error does not reach the next one.
      status = Reset();
      if (running_)
        FinishRunningBatch(AbortedErrorBuilder() << name_ << " was reset after the error event " << event.id);
    }
  }
  // Signalled after the lock is free, so that a woken runner can take it at once.
  batch_ended_.SignalAll();
  return status;
}

// Called with the lock held. An end without a running batch is only logged.
void McscDriver::OnFrameEnd(const QmisEvent& event) {
  if (!running_) {
    LOG(WARNING) << "Received " << event_handler_.GetIrqEventTable().at(event.id).name
                 << " but inflight_frame_configs_ is empty.";
    return;
  }
  FinishRunningBatch(OkStatus());
  adapter_.OnFrameEnd(*io_).IgnoreError();
}

// Cancels the context's queued batches and, if its own batch is running, resets the scaler to stop
// it. Batches of other contexts stay.
Status McscDriver::Flush(ScalerProcessingContext* context) {
  const int64_t start_ns = GetCurrentBootTimeNanos();
  const Status cancelled = CancelledError("cancelled per flush request.");
  const MutexLock lock(mutex_);
  const auto is_own = [context](const ScalerFrameConfig& config) { return config.context == context; };
  // Finishes the batches before they are erased, since their images and context are still needed
  // for that.
  for (const ScalerFrameConfig& config : pending_) {
    if (is_own(config)) FinishFrame(config, cancelled);
  }
  const size_t flushed = std::erase_if(pending_, is_own);
  batch_ended_.SignalAll();  // heard once the lock is free, so also for the running batch

  // While another context's batch runs, nothing is reset here. With none running, a reset that is
  // still owed is done now.
  if (running_ ? is_own(*running_) : needs_reset_) {
    const Status reset = SwReset();
    LOG(INFO) << "Performed SwReset to flush the inflight frame: " << reset;
    // Done whatever the reset gave, so that the runner and the fences are not left waiting. The
    // errors are returned further down.
    if (running_) FinishRunningBatch(cancelled);
    const Status enabled = SetIrqEventsEnabled(true);
    // Adds to what SwReset has set, so that a failed reset is not forgotten when enabling the
    // events works.
    needs_reset_ |= !enabled.ok();
    RETURN_IF_ERROR(reset);
    RETURN_IF_ERROR(enabled);
  }
  LOG(INFO) << name_ << ": flushed " << flushed << " frames; took "
            << Nanoseconds(GetCurrentBootTimeNanos() - start_ns);
  return OkStatus();
}

Status McscDriver::ResetAfterLinkTimeout() {
  const MutexLock lock(mutex_);
  // Leaves a running batch alone; a reset still owed then comes before the next one.
  return needs_reset_ && !running_ ? Reset() : OkStatus();
}

// One that fails is tried again before the next batch, like a failed Reset.
Status McscDriver::SwReset() {
  IoEntryBuilder reset(io_.get());
  adapter_.AppendSwResetEntries(reset);
  const Status status = io_->DeviceReset(reset.Take()).status();
  needs_reset_ = !status.ok();
  // Taken after the reset, successful or not, so that OnEvent drops whatever was raised before it.
  last_reset_ns_ = GetCurrentBootTimeNanos();
  return Annotate(status, "RuzCommonScalerDriver::SwReset failed");
}

Status McscDriver::Reset() {
  Status status = SwReset();
  if (status.ok()) status = SetIrqEventsEnabled(false);
  if (status.ok()) status = SetIrqEventsEnabled(true);
  // SwReset alone would clear the flag. Here the events must be on again as well, or the whole
  // reset is repeated later.
  needs_reset_ = !status.ok();
  return status;
}

}  // namespace rezaz
