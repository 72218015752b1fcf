#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_driver.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "absl/cleanup/cleanup.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_ztnr_merge_debug_logging", false,
                                       "logs every frame of the merge block"};
constexpr Property<bool> kTracing{"vendor.camera.debug.enable_ztnr_merge_tracing", false,
                                  "traces the merge block's frames from interrupt to interrupt"};
constexpr Property<bool> kRegisterDump{"vendor.camera.debug.enable_ztnr_merge_register_dump", false,
                                       "logs the merge block's registers after its first merged frame from 101 on"};
constexpr Property<int32_t> kProfilerMode{"vendor.camera.debug.enable_ztnr_merge_debug_profiling", 0,
                                          "mode of the profiler of the merge block's frames; 0: none"};
constexpr Property<float> kUtilFactor{"vendor.camera.debug.dpm_tnr_util_factor", 0.73f,
                                      "share of the merge block's clocks that frames may take; at least 0.1"};
constexpr float kLeastUtilFactor = 0.1f;
constexpr float kSharpenOnlyUtilFactor = 0.2f;
constexpr int32_t kFramesLoggedAfterFlush = 2;

constexpr int32_t kMaxContexts = 15;
constexpr size_t kMaxQueuedLinkedFrames = 4;
constexpr Duration kFrameTimeout = Milliseconds(110);
constexpr Duration kAsyncDrainTimeout = Seconds(1);
constexpr EventId kSoftwareEvents[] = {ztnr_merge::kFrameDone, ztnr_merge::kFrameDoneFailed};

ZtnrMergeProcessingContext* Get(const std::unique_ptr<ZtnrMergeProcessingContext>& owner) { return owner.get(); }

std::string_view FrameKind(const ZtnrMergeProcessCmd& command) {
  return command.merge_off ? "Ztnr Merge Frame Bypass Denoise (IRQ)" : "Ztnr Merge Frame (IRQ)";
}

std::string ProfiledSection(const ZtnrMergeProcessCmd& command) {
  return command.merge_off ? "FrameStart->AllFrameDone (bypass denoise)" : "FrameStart->AllFrameDone";
}

// Of the batch's last frame; null when there are no such images.
Image* LastOf(const std::vector<std::shared_ptr<Image>>& images, const ZtnrMergeInputs& inputs) {
  for (size_t k = images.size(); k-- > 0;) {
    if (inputs.current_images[k] != nullptr) return images[k].get();
  }
  return nullptr;
}

// Ends early when the image pipe gives the input up.
Status WaitForLinkedOutput(Image& output, Image& input) {
  const auto ended = std::make_shared<SoftwareFence>();
  RETURN_IF_ERROR(output.AddListener([ended](const Status& status) { ended->Signal(status); }));
  RETURN_IF_ERROR(input.AddListener([ended](const Status& status) {
    if (!status.ok()) ended->Signal(status);
  }));
  return Fence::WaitWithTimeout(ended.get(), Stretched(kFrameTimeout));
}

}  // namespace

ZtnrMergeDriver::ZtnrMergeDriver(std::unique_ptr<QmisClientWithEventThread> client,
                                 std::shared_ptr<DpmBandwidthController> dpm, ChipRevision chip_revision)
    : chip_revision_(chip_revision),
      io_(std::move(client)),
      frame_control_(chip_revision),
      event_handler_(chip_revision),
      dpm_util_factor_(std::max(kUtilFactor.Get(), kLeastUtilFactor)),
      enable_tracing_(kTracing.Get()),
      power_(
          GetName(), [this] { return PowerUp(); }, [this] { return PowerDown(); }),
      frame_builder_(chip_revision, io_.get(), &frame_control_),
      command_processor_(io_.get(), &frame_control_, &frame_builder_,
                         [this](const EventId& missed) { return OnMissedInterrupt(missed); }),
      cache_paths_(io_.get()),
      voter_(std::move(dpm), io_.get(), ClockFamily::kTnr),
      frames_to_log_(kDebugLogging.Get() ? -1 : 0),
      dumps_registers_(kRegisterDump.Get()) {
  event_thread_ = io_->AcquireEventThread([this](const QmisEvent& event) { return OnEvent(event); });
}

ZtnrMergeDriver::~ZtnrMergeDriver() {
  event_thread_.reset();
  std::list<std::unique_ptr<ZtnrMergeProcessingContext>> left;  // gives the power back once the lock is free
  const MutexLock lock(mutex_);
  command_processor_.Flush([](const ZtnrMergeProcessCmd&) { return true; }).IgnoreError();
  left.swap(contexts_);
}

bool ZtnrMergeDriver::IsFormatSupported(const HalImageFormat& input, const HalImageFormat& output) const {
  const HalImageFormat k8Bits = HalPixelFormat::YCBCR_420_888, kPacked10 = HalPixelFormat::YCBCR_10_PACKED;
  const bool is_pro = IsPro(chip_revision_);
  if (input == k8Bits) return is_pro;
  if (input == kPacked10) return is_pro || output == k8Bits || output == kPacked10;
  return input == HalImageFormat(HalPixelFormat::YCBCR_420_888, /*stride_alignment=*/64);
}

Status ZtnrMergeDriver::SetEventsEnabled(bool enabled) {
  const uint32_t queued = enabled ? kEventQueueEnable : 0;
  RETURN_IF_ERROR(io_->UpdateEventControls(io_->GetDeviceId(), GetEnabledEvents(event_handler_.GetIrqEventTable()),
                                           enabled ? kEventIrqEnable | queued : 0));
  return io_->UpdateEventControls(io_->GetDeviceId(), kSoftwareEvents, queued);
}

Status ZtnrMergeDriver::PowerUp() {
  const PerfTrace trace(5, "ZtnrMergeDriver-PowerUp");
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(io_->DeviceEnable()) << "Failed to enable TNR merge device.";
  absl::Cleanup disable = [this] { io_->DeviceDisable(); };
  RETURN_IF_ERROR(command_processor_.ResetPoweredUpBlock());
  RETURN_IF_ERROR(SetEventsEnabled(true));
  RETURN_IF_ERROR(frame_control_.LogVersion(*io_)) << "Failed to power up merge block";
  if (!std::exchange(cleanup_armed_, true)) frame_control_.ArmCleanup(*io_);
  if (const int32_t mode = kProfilerMode.Get(); mode > 0) {
    profiler_ = CommonProfilerAdapter::Create(mode);
    profiler_->SetDumpPrefix("/data/vendor/camera/profiler/");
    profiler_->SetProfileName("ZtnrMergeDriver-Process");
  }
  std::move(disable).Cancel();
  powered_ = dma_error_events_enabled_ = true;
  LOG(INFO) << "Successfully powered up merge block.";
  return OkStatus();
}

Status ZtnrMergeDriver::PowerDown() {
  const PerfTrace trace(5, "ZtnrMergeDriver-PowerDown");
  const MutexLock lock(mutex_);
  if (const Status status = SetEventsEnabled(false); !status.ok()) {
    LOG(ERROR) << "Failed to disable the events of TNR merge: " << status;
  }
  frame_control_.Stop(*io_).IgnoreError();  // it has said what failed
  io_->DeviceDisable();
  powered_ = is_hung_ = false;
  profiler_.reset();
  return OkStatus();
}

StatusOr<ZtnrMergeProcessingContext*> ZtnrMergeDriver::AcquireProcessingContext(
    const ZtnrMergeRequirement& requirement) {
  auto context = std::make_unique<ZtnrMergeProcessingContext>(requirement);
  ZtnrMergeProcessingContext* const acquired = context.get();
  if (!requirement.power_up_only) {
    const Size size = requirement.input_size;
    if (requirement.max_frame_rate == 0 || size.width <= 0 || size.height <= 0) {
      return InvalidArgumentErrorBuilder() << "ZTNR merge invalid requirement, fps " << requirement.max_frame_rate
                                           << " input width " << size.width << " input height " << size.height;
    }
    if (requirement.async && requirement.votf_enabled) {
      LOG(WARNING) << "ZTNR merge async process with VOTF enable is not recommended!";
    }
    ASSIGN_OR_RETURN(const ImageFormat input, ImageFormat::Make(size, requirement.input_format));
    context->read_bytes_per_frame = context->write_bytes_per_frame = input.GetSizeInBytes();
  }
  ASSIGN_OR_RETURN(context->power, power_.Hold(),
                   "Failed to acquire TNR merge processing context due to a failure in power up.");
  RETURN_IF_ERROR(Admit(context));
  return acquired;
}

// A context that is refused stays with the caller.
Status ZtnrMergeDriver::Admit(std::unique_ptr<ZtnrMergeProcessingContext>& context) {
  const MutexLock lock(mutex_);
  if (contexts_.size() == kMaxContexts) {
    return ResourceExhaustedError("Failed to allocate processing context for TNR merge.");
  }
  ReleaseUnusedCachePathsIfIdle();
  contexts_.push_back(std::move(context));
  Status status = cache_paths_.Use(contexts_.back()->requirement);
  if (status.ok()) status = VoteIfIdle();
  if (status.ok()) return status;
  context = Remove(contexts_.back().get());
  ReleaseUnusedCachePathsIfIdle();
  return status;
}

void ZtnrMergeDriver::CheckContext(const ZtnrMergeProcessingContext* context) const {
  CHECK(std::ranges::find(contexts_, context, Get) != contexts_.end()) << "context->acquired";
}

std::unique_ptr<ZtnrMergeProcessingContext> ZtnrMergeDriver::Remove(ZtnrMergeProcessingContext* context) {
  const auto found = std::ranges::find(contexts_, context, Get);
  std::unique_ptr<ZtnrMergeProcessingContext> removed = std::move(*found);
  contexts_.erase(found);
  return removed;
}

// The running batch may use them, whoever has asked for them.
void ZtnrMergeDriver::ReleaseUnusedCachePathsIfIdle() {
  if (command_processor_.GetInProcessCommand() == nullptr) ReleaseUnusedCachePaths();
}

void ZtnrMergeDriver::ReleaseUnusedCachePaths() {
  ZtnrMergeCachePaths::Requirements requirements;
  for (const auto& context : contexts_) requirements.push_back(&context->requirement);
  cache_paths_.ReleaseUnused(requirements);
}

Status ZtnrMergeDriver::ReleaseProcessingContext(ZtnrMergeProcessingContext* context) {
  if (context == nullptr) return InvalidArgumentError("Invalid TNR merge processing context.");
  std::unique_ptr<ZtnrMergeProcessingContext> released;
  Status flushed, voted;
  {
    const MutexLock lock(mutex_);
    CheckContext(context);
    if (const size_t pending = command_processor_.GetNumPendingCommands(context); pending > 0) {
      LOG(INFO) << "Canceling " << pending << " pending command(s) in TNR merge driver for safe power down.";
      flushed = command_processor_.Flush([&](const auto& command) { return command.context == context; });
    }
    released = Remove(context);
    ReleaseUnusedCachePathsIfIdle();
    voted = VoteIfIdle();
  }
  const Status powered_down = released->power.Release();
  LOG(INFO) << Dump();
  return !flushed.ok() ? flushed : !voted.ok() ? voted : powered_down;
}

Status ZtnrMergeDriver::UpdateClockAndBandwidth(float util_factor) {
  // Of a linked input of that size the older chip needs more clocks.
  constexpr Size kDemandingSize{2260, 1272};
  constexpr float kDemandingUtilFactor = 0.6f;
  BlockVote vote{.peak = 0};
  for (const auto& context : contexts_) {
    const ZtnrMergeRequirement& requirement = context->requirement;
    if (requirement.power_up_only || requirement.sharpen_only || context->dpm_mode == PowerMode::kUndefined ||
        context->dpm_mode == PowerMode::kStandby) {
      continue;
    }
    const int64_t fps = requirement.max_frame_rate;
    const int64_t read = context->read_bytes_per_frame * fps, write = context->write_bytes_per_frame * fps;
    const bool demanding =
        !IsPro(chip_revision_) && requirement.votf_enabled && requirement.input_size == kDemandingSize;
    const float factor = demanding ? std::min(util_factor, kDemandingUtilFactor) : util_factor;
    const int64_t pixels = fps * requirement.input_size.width * requirement.input_size.height;
    vote.read += read;
    vote.write += write;
    *vote.peak += std::max(read, write);
    vote.clock += static_cast<int64_t>(static_cast<float>(pixels) / factor) / 2;
  }
  return Annotate(voter_.Vote(vote), "Failed to update clock and bandwidth for TNR merge.");
}

// While a batch runs, its end votes.
Status ZtnrMergeDriver::VoteIfIdle() {
  return command_processor_.GetInProcessCommand() == nullptr ? UpdateClockAndBandwidth(dpm_util_factor_) : OkStatus();
}

Status ZtnrMergeDriver::UpdatePowerMode(ZtnrMergeProcessingContext* context, PowerMode mode, int64_t frame_number,
                                        bool* require_flush) {
  if (context == nullptr) return InvalidArgumentError("Invalid TNR merge processing context.");
  const MutexLock lock(mutex_);
  CheckContext(context);
  if (std::exchange(context->dpm_mode, mode) == mode) return OkStatus();
  LOG(INFO) << "Camera " << context->camera_index() << ": frame " << frame_number
            << " UpdatePowerMode: mode = " << PowerModeToString(mode) << " for context " << context;
  const auto count_pending = [this, context] {
    mutex_.AssertHeld();
    return command_processor_.GetNumPendingCommands(context);
  };
  const Duration limit = context->requirement.async ? kAsyncDrainTimeout : kFrameTimeout;
  if (mode == PowerMode::kStandby &&
      !batch_ended_.WaitFor(mutex_, Stretched(limit), [&] { return count_pending() == 0; })) {
    LOG(ERROR) << "Failed to wait for pending commands to put context " << context
               << " to standby. The number of pending commands is " << count_pending();
    const ZtnrMergeProcessCmd* const running = command_processor_.GetInProcessCommand();
    *require_flush = running != nullptr && running->context == context;
  }
  return VoteIfIdle();
}

Status ZtnrMergeDriver::CheckReady(const ZtnrMergeProcessingContext& context, bool& require_flush) {
  if (context.dpm_mode == PowerMode::kStandby) return FailedPreconditionError("The TNR merge context is in standby");
  const size_t pending = command_processor_.GetNumPendingCommands(&context);
  if (context.requirement.votf_enabled && !context.requirement.async && pending >= kMaxQueuedLinkedFrames) {
    require_flush = true;
    return InternalErrorBuilder() << "TNR driver is with " << pending << " queued for votf context " << &context
                                  << " already. Requesting a flush instead of processing the next frame";
  }
  is_hung_ = is_hung_ || command_processor_.IsStalled();
  if (!is_hung_) return OkStatus();
  require_flush = true;
  return InvalidArgumentError("ZtnrMerge driver is in a hung state");
}

Status ZtnrMergeDriver::Process(ZtnrMergeProcessingContext* context, const ZtnrMergeInputs& inputs,
                                ZtnrMergeOutputs& outputs, const NodePerformanceAnalyzer* performance) {
  const PerfTrace trace(5, "ZtnrMergeDriver-Process");
  if (context == nullptr || context->requirement.power_up_only)
    return InvalidArgumentError("Invalid TNR merge processing context.");
  bool denoises = false;
  {
    const MutexLock lock(mutex_);
    CheckContext(context);
    RETURN_IF_ERROR(CheckReady(*context, outputs.require_flush));
    ASSIGN_OR_RETURN(ZtnrMergeProcessCmd command,
                     frame_builder_.Build(*context, inputs, outputs, cache_paths_.GetUse()));
    if (performance != nullptr) command.performance.emplace(*performance).SetFrameNumber(inputs.frame_number);
    command.profiler = profiler_.get();
    denoises = !command.merge_off;
    if (command_processor_.GetInProcessCommand() == nullptr) {
      RETURN_IF_ERROR(UpdateClockAndBandwidth(denoises ? dpm_util_factor_ : kSharpenOnlyUtilFactor));
    }
    if (frames_to_log_ != 0) {
      LOG(INFO) << command << " Process: Enqueue a frame command with votf enable = " << command.votf()
                << ", ack = " << fmt::format("{:#x}", command.ack_cookie);
    }
    RETURN_IF_ERROR(command_processor_.Enqueue(std::move(command)));
    if (frames_to_log_ > 0) --frames_to_log_;
  }
  return context->requirement.async ? OkStatus() : WaitForOutputs(*context, inputs, outputs, denoises);
}

Status ZtnrMergeDriver::WaitForOutputs(const ZtnrMergeProcessingContext& context, const ZtnrMergeInputs& inputs,
                                       ZtnrMergeOutputs& outputs, bool denoises) const {
  const bool linked = context.requirement.votf_enabled;
  Image* const input = LastOf(inputs.current_images, inputs);
  Image* const sharpened = LastOf(outputs.sharpener_dma_outputs, inputs);
  Status ended = linked && sharpened != nullptr ? WaitForLinkedOutput(*sharpened, *input)
                                                : Fence::WaitWithTimeout(sharpened, Stretched(kFrameTimeout));
  std::string_view late = "sharpener";
  if (ended.ok() && denoises) {
    late = "denoise";
    ended = Fence::WaitWithTimeout(LastOf(outputs.denoise_outputs, inputs), Stretched(kFrameTimeout));
  }
  if (ended.ok()) return ended;
  if (IsDeadlineExceeded(ended)) {
    LOG(ERROR) << "Camera " << context.camera_index() << ": frame " << inputs.frame_number << " Error! TNR " << late
               << " output error in sync mode due to " << ended << " Input current image is " << input->DebugStr()
               << " from context " << &context;
  }
  const MutexLock lock(mutex_);
  if (command_processor_.GetNumPendingCommands(&context) == 0) return ended;
  // The image pipe may only be late, unless it has given the frame up.
  const FenceState producer = linked ? input->WaitForDone(ZeroDuration()) : std::nullopt;
  outputs.require_flush =
      !linked || (producer && !producer->ok()) || command_processor_.HasLostInterrupt(&context, inputs.frame_number);
  return ended;
}

Status ZtnrMergeDriver::Flush(ZtnrMergeProcessingContext* context, std::optional<int64_t> frame_number) {
  const MutexLock lock(mutex_);
  CheckContext(context);
  if (frames_to_log_ >= 0) frames_to_log_ = kFramesLoggedAfterFlush;
  const ZtnrMergeProcessCmd* const hanging =
      std::exchange(is_hung_, false) ? command_processor_.GetInProcessCommand() : nullptr;
  const Status status = command_processor_.Flush([&](const ZtnrMergeProcessCmd& command) {
    const bool is_own = command.context == context && command.frame_number <= frame_number.value_or(INT64_MAX);
    return is_own || &command == hanging;
  });
  if (!status.ok()) LOG(ERROR) << "Failed to flush TNR: " << status;
  batch_ended_.SignalAll();
  return status;
}

Status ZtnrMergeDriver::OnEvent(const QmisEvent& event) {
  using enum ZtnrMergeEventHandler::Action;
  event_history_.Record(event);
  const ZtnrMergeEventHandler::Action action = event_handler_.HandleEvent(event);
  const MutexLock lock(mutex_);
  const bool of_lost_batch = event.id.Has(QMIS_EVENT_HW) && event.timestamp_ns < command_processor_.last_reset_ns();
  if (!powered_ || of_lost_batch) return OkStatus();
  if (frames_to_log_ != 0)
    LOG(INFO) << "ZTNR merge event " << event.id << " at " << event.timestamp_ns / 1'000'000 << " ms";
  Status status;
  switch (action) {
    case kNone: return OkStatus();
    case kFrameStart: OnFrameStart(event); return OkStatus();
    case kFrameEnd: OnFrameEnd(event); return OkStatus();
    case kDmaError: SetDmaErrorEventsEnabled(false); return OkStatus();
    case kFrameDone: status = OnFrameDone(event); break;
    case kFrameDoneFailed:
      status = command_processor_.HandleFailedAck(event);
      SetDmaErrorEventsEnabled(true);
      break;
    case kReset:
      status = command_processor_.Reset(AbortedErrorBuilder()
                                        << GetName() << " was reset after the error event " << event.id);
      break;
  }
  batch_ended_.SignalAll();
  return status;
}

void ZtnrMergeDriver::OnFrameStart(const QmisEvent& event) {
  const ZtnrMergeProcessCmd* const command = command_processor_.GetInProcessCommand();
  if (command == nullptr) return;
  if (enable_tracing_) BeginAsyncTrace(FrameKind(*command), ended_frames_);
  if (profiler_ != nullptr) profiler_->BeginInterval(ProfiledSection(*command), ended_frames_);
  command_processor_.SignalSof(event);
}

void ZtnrMergeDriver::OnFrameEnd(const QmisEvent& event) {
  constexpr uint32_t kDumpedBytes = 12288;
  constexpr int64_t kFirstDumpedFrame = 101;
  if (std::exchange(is_hung_, false)) {
    LOG(INFO) << "ZtnrMerge driver is hung, yet still received Frame End Interrupt. Watchdog timeout value might be "
                 "too low.";
  }
  ReleaseUnusedCachePaths();  // the next batch begins only with the answer of this one's transaction
  const ZtnrMergeProcessCmd* const command = command_processor_.GetInProcessCommand();
  if (command == nullptr) return;
  if (enable_tracing_) EndAsyncTrace(FrameKind(*command), ended_frames_);
  if (profiler_ != nullptr) profiler_->EndInterval(ProfiledSection(*command), ended_frames_);
  ++ended_frames_;
  if (!dumps_registers_ || event.counter < kFirstDumpedFrame || command->merge_off) return;
  DumpRegisters("ztnr merge", io_.get(), ztnr_merge::kBlock, kDumpedBytes);
  dumps_registers_ = false;
}

Status ZtnrMergeDriver::OnFrameDone(const QmisEvent& event) {
  SetDmaErrorEventsEnabled(true);
  if (const Status voted = UpdateClockAndBandwidth(dpm_util_factor_); !voted.ok()) LOG(ERROR) << voted;
  return command_processor_.SignalProcessAck(event);
}

// A broken image brings them by the thousand.
void ZtnrMergeDriver::SetDmaErrorEventsEnabled(bool enabled) {
  if (std::exchange(dma_error_events_enabled_, enabled) == enabled) return;
  const Status status = io_->UpdateEventControls(io_->GetDeviceId(), event_handler_.GetDmaErrorEvents(),
                                                 enabled ? kEventIrqEnable | kEventQueueEnable : 0);
  if (!status.ok()) LOG(ERROR) << "Failed to switch the TNR merge DMA error events because " << status;
}

Status ZtnrMergeDriver::OnMissedInterrupt(const EventId& missed) {
  std::ostringstream history;
  event_history_.Dump(event_handler_.GetIrqEventTable(), history);
  LOG(WARNING) << "Ztnr Merge hang detected at time: " << ToUnixMillis(Now()) << " ms, for " << missed << "\n"
               << history.str();
  const MutexLock lock(mutex_);
  if (missed == ztnr_merge::kFrameEnd) is_hung_ = true;
  return DeadlineExceededError("");
}

std::string ZtnrMergeDriver::Dump() const {
  const MutexLock lock(mutex_);
  std::ostringstream out;
  out << "RuzZtnrMergeDriver has " << contexts_.size() << " acquired contexts";
  for (const auto& context : contexts_) {
    const ZtnrMergeRequirement& requirement = context->requirement;
    out << "; " << context.get() << " Camera: " << context->camera_index()
        << (requirement.power_up_only ? " power-up-only" : "") << (requirement.votf_enabled ? " votf-enabled" : "");
  }
  return out.str();
}

}  // namespace rezaz
