#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_driver.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_input_queue.h"

namespace rezaz {

struct RuzPdpProcessingContext {
  // From the acquisition to the release.
  struct Use {
    PdpRequirements requirements;
    PowerHold power;
    PowerMode power_mode = PowerMode::kUndefined;
    PdpFrameConfig saved_config = {};  // as the registers have it
    int64_t frame_counter = 0;         // frames submitted
    int64_t base_frame_number = 0;
    int64_t bytes_per_frame = 0;
    std::map<int64_t, std::shared_ptr<Image>> injected = {};  // by their frames, which may not have ended
  };

  int32_t index = -1;  // of the core; none for a context that only keeps the block powered
  std::optional<Use> use;
  PdpInputQueue inputs;
};

namespace {

using pdp::TransactionKind;

constexpr Duration kReleaseLimit = Milliseconds(60);
constexpr Duration kInputLimit = Milliseconds(100);
constexpr int64_t kPixelsPerClock = 4;

TransactionBuilder MakeTransaction(QmisClient* client, TransactionKind kind) {
  TransactionBuilder transaction(client);
  transaction.SetEmitSuccessEventId(pdp::SuccessEvent(kind)).SetEmitErrorEventId(pdp::ErrorEvent(kind));
  return transaction;
}

std::unique_ptr<RuzPdpProcessingContext> MakeCore(int32_t index) {
  auto core = std::make_unique<RuzPdpProcessingContext>();
  core->index = index;
  return core;
}

int64_t CountBytes(const PdpFrameImages& images) {
  int64_t bytes = 0;
  for (const auto& image : {images.bayer, images.pd, images.pd_stats_output})
    bytes += image ? image->GetSizeInBytes() : 0;
  return bytes;
}

}  // namespace

RuzPdpDriver::RuzPdpDriver(std::unique_ptr<QmisClientWithEventThread> client,
                           std::shared_ptr<DpmBandwidthController> dpm, ChipRevision chip_revision, bool corex_enabled)
    : io_(std::move(client)),
      chip_revision_(chip_revision),
      corex_enabled_(corex_enabled),
      event_log_(kEnableFrontEndEventLog.Get()),
      transactions_(io_.get()),
      power_(
          "pdp",
          [this] {
            mutex_.AssertHeld();
            return PowerUp();
          },
          [this] {
            mutex_.AssertHeld();
            error_notifier_.Clear();
            return PowerDown();
          }),
      cores_{MakeCore(0), MakeCore(1), MakeCore(2)},
      voter_(std::move(dpm), io_.get()) {
  CHECK(io_ != nullptr) << "qmis_pdp is nullptr";
}

RuzPdpDriver::~RuzPdpDriver() {
  const MutexLock lock(mutex_);
  for (const auto& core : cores_) core->use.reset();
  power_up_processing_contexts_.clear();
}

// ---- Contexts

StatusOr<RuzPdpProcessingContext*> RuzPdpDriver::AcquireProcessingContext(const PdpRequirements& requirements) {
  const MutexLock lock(mutex_);
  if (requirements.power_up_only) {
    ASSIGN_OR_RETURN(PowerHold power, power_.Hold());
    Context& context = *power_up_processing_contexts_.emplace_back(std::make_unique<Context>());
    context.use = Context::Use{requirements, std::move(power)};
    return &context;
  }

  RETURN_IF_ERROR(CheckLicInputRequirement(requirements));
  RETURN_IF_ERROR(CheckPdOutputLimits(GetAcquiredRequirements(), requirements));
  ASSIGN_OR_RETURN(const int32_t channel, ChoosePdpChannel(GetAcquiredRequirements(), requirements));
  ASSIGN_OR_RETURN(PowerHold power, power_.Hold());
  Context& context = *cores_[channel];
  context.use = Context::Use{requirements, std::move(power)};
  Status status = UpdateDpmVote();
  if (status.ok()) status = StartCore(context);
  if (!status.ok()) {
    FreeCore(context).IgnoreError();
    return status;
  }
  error_notifier_.Adopt(requirements.hang_notification_callback);
  LOG(INFO) << "PDP: acquired " << requirements.routing << " address " << &context << " as context " << channel;
  return &context;
}

PdpCoreRequirements RuzPdpDriver::GetAcquiredRequirements() const {
  PdpCoreRequirements acquired{};
  for (const auto& core : cores_) acquired[core->index] = core->use ? &core->use->requirements : nullptr;
  return acquired;
}

Status RuzPdpDriver::StartCore(Context& context) {
  IoEntryBuilder io(io_.get());
  ConfigureLicDynamicAlloc(io, GetAcquiredRequirements());
  RETURN_IF_ERROR(ConfigureContextRegisters(io, context.index, context.use->requirements, chip_revision_));
  RETURN_IF_ERROR(SetHwEventsEnable(true, context.index))
      << "PDP enable Hw events for core " << context.index << " failed";
  RETURN_IF_ERROR(io.Submit().status()) << "PDP(" << context.index << ") SubmitAcquisitionTransaction failed";
  return OkStatus();
}

Status RuzPdpDriver::ReleaseProcessingContext(RuzPdpProcessingContext* context) {
  CHECK(context != nullptr);
  LOG(INFO) << "PDP: releasing context " << context;
  if (!WaitForProcessingDone(*context, Stretched(kReleaseLimit)).ok())
    LOG(WARNING) << "Failed to wait until inflight request done.";

  const MutexLock lock(mutex_);
  CHECK(context->use.has_value()) << "context->acquired";
  if (context->index >= 0) return FreeCore(*context);
  PowerHold power = std::move(context->use->power);
  std::erase_if(power_up_processing_contexts_, [&](const auto& held) { return held.get() == context; });
  return power.Release();
}

// Every step is taken, whatever fails.
Status RuzPdpDriver::FreeCore(Context& context) {
  std::optional<Context::Use> use = std::exchange(context.use, std::nullopt);  // with what the core may still read
  IoEntryBuilder io(io_.get());
  ConfigureLicDynamicAlloc(io, GetAcquiredRequirements());
  AppendCoreStop(io, context.index);
  const Status steps[] = {SetHwEventsEnable(false, context.index), powered_ ? io.Submit().status() : OkStatus(),
                          UpdateDpmVote(), use->power.Release()};
  context.inputs.CancelAll();
  for (const Status& status : steps) RETURN_IF_ERROR(status);
  return OkStatus();
}

Status RuzPdpDriver::CheckContextOwned(const Context* context) const {
  if (context == nullptr) return InvalidArgumentError("PDP: null context.");
  if (std::ranges::any_of(cores_, [&](const auto& core) { return core.get() == context && core->use; }))
    return OkStatus();
  return InvalidArgumentError("PDP: context is not owned by the driver.");
}

StatusOr<int32_t> RuzPdpDriver::GetPdpChannel(const RuzPdpProcessingContext* context) const {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckContextOwned(context));
  return context->index;
}

Status RuzPdpDriver::UpdatePowerMode(RuzPdpProcessingContext* context, PowerMode mode, int64_t base_frame_number) {
  {
    const MutexLock lock(mutex_);
    RETURN_IF_ERROR(CheckContextOwned(context));
    if (mode < PowerMode::kNormal || mode > PowerMode::kStandby)
      return InvalidArgumentErrorBuilder() << "Invalid power mode " << static_cast<int>(mode);
    if (std::exchange(context->use->power_mode, mode) == mode) return OkStatus();
    if (mode != PowerMode::kStandby) context->use->base_frame_number = base_frame_number;
  }
  if (mode == PowerMode::kStandby) RETURN_IF_ERROR(WaitForProcessingDone(*context, InfiniteDuration()));
  const MutexLock lock(mutex_);
  return UpdateDpmVote();
}

Status RuzPdpDriver::WaitForProcessingDone(Context& context, Duration limit) {
  if (context.inputs.WaitUntilEmpty(limit)) return OkStatus();
  LOG(ERROR) << "Failed to wait for context " << context.index
             << " done. Number of pending output buffer:" << context.inputs.size();
  return DeadlineExceededErrorBuilder() << "Time out wait for PDP context " << context.index << " done.";
}

Status RuzPdpDriver::UpdateDpmVote() {
  BlockVote vote;
  for (const auto& core : cores_) {
    if (!core->use) continue;
    const PdpRequirements& requirements = core->use->requirements;
    vote.clock += int64_t{requirements.routing.bayer_size.area()} * requirements.max_fps / kPixelsPerClock;
    if (core->use->power_mode != PowerMode::kStandby) vote.read += core->use->bytes_per_frame * requirements.max_fps;
  }
  vote.peak = vote.real_time = vote.read;
  return voter_.Vote(vote);
}

// ---- Frames

Status RuzPdpDriver::Process(RuzPdpProcessingContext* context, const PdpFrameConfig& config,
                             const PdpFrameImages& images, bool async, std::optional<int64_t> frame_number) {
  const PerfTrace trace(0, "PdpDriver-Process");
  {
    const MutexLock lock(mutex_);
    if (!powered_) return FailedPreconditionError("PDP driver is not powered yet.");
    RETURN_IF_ERROR(CheckContextOwned(context));
    RETURN_IF_ERROR(CheckRdmaImages(context->use->requirements.routing, images));
    RETURN_IF_ERROR(SubmitFrame(*context, config, images, frame_number));
    if (images.bayer == nullptr) return OkStatus();
    context->use->bytes_per_frame = CountBytes(images);
    RETURN_IF_ERROR(UpdateDpmVote());
  }
  return async ? OkStatus() : Fence::WaitWithTimeout({images.bayer.get(), images.pd.get()}, Stretched(kInputLimit));
}

Status RuzPdpDriver::SubmitFrame(Context& context, const PdpFrameConfig& config, const PdpFrameImages& images,
                                 std::optional<int64_t> frame_number) {
  Context::Use& use = *context.use;
  const FrontEndRoutingConfig& routing = use.requirements.routing;
  TransactionBuilder transaction = MakeTransaction(io_.get(), TransactionKind::kFrame);
  if (routing.HasPdOutput())
    RETURN_IF_ERROR(ApplyPdFrameConfiguration(transaction, context.index, config, use.saved_config));
  RETURN_IF_ERROR(ApplyDmaFrameConfiguration(transaction, context.index, images, *io_));

  const int64_t frames_before = frame_number ? *frame_number - use.base_frame_number : use.frame_counter;
  if (routing.input_type != PdpInputType::kCamera) {
    if (frames_before >= 1)
      transaction.SetTriggerEventId(pdp::FrameEndEvent(context.index)).SetTriggerEventCounter(frames_before);
    transaction.Write(context.index, pdp::kOneShotEnable, 0).Write(context.index, pdp::kOneShotEnable, 1);
  }

  if (!transaction.empty()) {
    if (images.bayer != nullptr) context.inputs.Push(images);
    const Status status = use.frame_counter == 0 ? io_->RegisterIoSubmit(transaction.Take()).status()
                                                 : transactions_.Submit(transaction).status;
    if (!status.ok() && images.bayer != nullptr) context.inputs.TakeBackNewest();
    RETURN_IF_ERROR(status);
  }
  use.saved_config = config;
  use.frame_counter = std::max<int64_t>(frames_before, 0) + 1;
  return OkStatus();
}

Status RuzPdpDriver::Inject(RuzPdpProcessingContext* context, const std::shared_ptr<Image>& image, int64_t frame) {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckContextOwned(context));
  if (!powered_) return FailedPreconditionError("PDP driver is not powered yet.");
  Context::Use& use = *context->use;
  const FrontEndRoutingConfig& routing = use.requirements.routing;
  if (routing.input_type != PdpInputType::kCamera || image->GetSize() != routing.bayer_size)
    return InvalidArgumentErrorBuilder() << "PDP: an image of " << image->GetSize() << " cannot replace one of "
                                         << routing;

  // A start shows the registers to its frame, and what it triggers is for the next.
  const auto submit_for_start = [&](TransactionBuilder& transaction, int64_t start) {
    transaction.SetTriggerEventId(pdp::FrameStartEvent(context->index)).SetTriggerEventCounter(start);
    return transactions_.Submit(transaction.SetLevelTriggered(false));
  };
  // The way back comes first: without it, the image would replace all further frames.
  TransactionBuilder back = MakeTransaction(io_.get(), TransactionKind::kFrame);
  AppendCameraInput(back, context->index);
  const TransactionSubmitResult scheduled = submit_for_start(back, frame);
  RETURN_IF_ERROR(scheduled.status) << "PDP: frame " << frame << " has begun";
  std::erase_if(use.injected, [&](const auto& entry) { return entry.first < scheduled.event_count; });

  TransactionBuilder read = MakeTransaction(io_.get(), TransactionKind::kFrame);
  RETURN_IF_ERROR(AppendMemoryInput(read, context->index, image, *io_));
  use.injected[frame] = image;
  return frame > 1 ? submit_for_start(read, frame - 1).status : io_->RegisterIoSubmit(read.Take()).status();
}

// ---- Power

Status RuzPdpDriver::PowerUp() {
  const PerfTrace trace(0, "PdpDriver-PowerUp");
  if (powered_) return OkStatus();
  RETURN_IF_ERROR(io_->DeviceEnable());
  LOG(INFO) << "PDP: device enabled";
  powered_ = true;
  event_thread_ = io_->AcquireEventThread([this](const QmisEvent& event) { return HandleEvent(event); });
  const Status status = StartHw();
  if (!status.ok()) PowerDown().IgnoreError();
  return status;
}

Status RuzPdpDriver::StartHw() {
  const PerfTrace trace(5, "PdpDriver-Device Enable And Reset");
  RETURN_IF_ERROR(SetQmisEventsEnable(true));
  RETURN_IF_ERROR(SwReset());
  if (!cleanup_armed_) {  // it stays until the device is closed
    TransactionBuilder cleanup = MakeTransaction(io_.get(), TransactionKind::kCrashCleanup);
    AppendCrashCleanup(cleanup.SetTriggerEventId(kClientCleanupEvent).SetRunInEventContext(true));
    RETURN_IF_ERROR(transactions_.Submit(cleanup).status);
    cleanup_armed_ = true;
  }

  TransactionBuilder start = MakeTransaction(io_.get(), TransactionKind::kStart);
  AppendStart(start, chip_revision_);
  RETURN_IF_ERROR(transactions_.Submit(start).status);
  TransactionBuilder corex = MakeTransaction(io_.get(), TransactionKind::kCorex);
  ConfigureCorex(corex, corex_enabled_);
  RETURN_IF_ERROR(transactions_.Submit(corex).status);

  ASSIGN_OR_RETURN(const uint64_t version, io_->RegisterRead(0, pdp::kIpVersion));
  LOG(INFO) << "PDP Version: " << fmt::format("{}.{}.{}", version >> 24 & 0xFF, version >> 16 & 0xFF, version & 0xFFFF);
  LOG(INFO) << "PDP: finished power up";
  return OkStatus();
}

// The block is off also after a failure.
Status RuzPdpDriver::PowerDown() {
  const PerfTrace trace(0, "PdpDriver-PowerDown");
  if (!std::exchange(powered_, false)) return OkStatus();
  const Status status = SetQmisEventsEnable(false);
  event_thread_ = nullptr;
  io_->DeviceDisable();
  DrainPendingEvents(io_.get());
  transactions_.ForgetAll();
  for (const auto& core : cores_) core->inputs.CancelAll();
  LOG(INFO) << "PDP: finished power down";
  return status;
}

Status RuzPdpDriver::SwReset() {
  IoEntryBuilder reset(io_.get());
  reset.Write(0, pdp::kSwReset, 1).Poll(0, pdp::kSwReset, 0, 1, Milliseconds(5));
  RETURN_IF_ERROR(reset.Submit().status());
  TransactionBuilder stop = MakeTransaction(io_.get(), TransactionKind::kSwReset);
  for (const auto& core : cores_) {
    AppendCoreStop(stop, core->index);
    if (core->use) core->use->frame_counter = 0;
  }
  return transactions_.Submit(stop).status;
}

Status RuzPdpDriver::SetHwEventsEnable(bool enable, int32_t index) {
  return io_->UpdateEventControls(io_->GetDeviceId(), GetEnabledEvents(GetRuzPdpEventIds(), index),
                                  enable ? kEventIrqEnable | kEventQueueEnable : 0);
}

Status RuzPdpDriver::SetQmisEventsEnable(bool enable) {
  std::vector<EventId> events;
  for (uint32_t code = 1; code <= pdp::kNumTransactionKinds; ++code) {
    events.push_back(pdp::SuccessEvent(TransactionKind{code}));
    events.push_back(pdp::ErrorEvent(TransactionKind{code}));
  }
  return io_->UpdateEventControls(io_->GetDeviceId(), events, enable ? kEventQueueEnable : 0);
}

// ---- Hang recovery

Status RuzPdpDriver::Reset() {
  LOG(INFO) << "[Hang Recovery] Resetting PDP HW";
  const MutexLock lock(mutex_);
  if (!powered_) return FailedPreconditionError("PDP not powered on");
  RETURN_IF_ERROR(SwReset()) << "PDP SwReset failed";
  for (const auto& core : cores_) {
    if (!core->use) continue;
    RETURN_IF_ERROR(SetHwEventsEnable(false, core->index))
        << "PDP disable Hw events for core " << core->index << " failed";
    core->use->base_frame_number = 0;
    core->use->injected.clear();
  }
  LOG(INFO) << "[Hang Recovery] Done resetting PDP HW";
  return PowerDown();
}

// A core that makes its own frames gets its configuration back with the next one.
Status RuzPdpDriver::Reconfig() {
  LOG(INFO) << "[Hang Recovery] Reconfig PDP HW";
  const MutexLock lock(mutex_);
  if (powered_) return FailedPreconditionError("PDP is already powered up");
  // When the last context has left since the reset, nobody would switch the block off again.
  const bool is_core_used = std::ranges::any_of(cores_, [](const auto& core) { return core->use.has_value(); });
  if (!is_core_used && power_up_processing_contexts_.empty()) return OkStatus();
  RETURN_IF_ERROR(PowerUp());
  for (const auto& core : cores_) {
    if (!core->use) continue;
    RETURN_IF_ERROR(StartCore(*core));
    const PdpFrameConfig config = std::exchange(core->use->saved_config, {});
    if (core->use->requirements.routing.input_type == PdpInputType::kCamera)
      RETURN_IF_ERROR(SubmitFrame(*core, config, {}, std::nullopt));
  }
  LOG(INFO) << "[Hang Recovery] Done reconfig PDP HW";
  return OkStatus();
}

// ---- Events

Status RuzPdpDriver::HandleEvent(const QmisEvent& event) {
  const DriverEventInfo* info = FindEvent(GetRuzPdpEventIds(), event.id);
  if (event_log_ && info != nullptr) {
    LOG(INFO) << "[FEIRQ] PDP incoming interrupt: " << info->name << " event counter: " << event.counter
              << " time: " << event.timestamp_ns;
  } else if (event_log_) {
    LOG(INFO) << "PDP event: " << event.id;
  }
  if (event.id.Has(QMIS_EVENT_TX)) return HandleTransactionEvent(event);
  if (info == nullptr) return InternalErrorBuilder() << "PDP: Unrecognized event id: " << event.id;

  const bool is_end = event.id == pdp::FrameEndEvent(info->instance);
  if (event.counter == 1 && (is_end || event.id == pdp::FrameStartEvent(info->instance))) {
    LOG(INFO) << "Pdp context(" << info->instance << "), " << (is_end ? "EOF " : "SOF ") << event.counter
              << " timestamp " << event.timestamp_ns;
  }
  if (is_end) cores_[info->instance]->inputs.CompleteOldest();
  if (pdp::IsErrorInterrupt(event.id)) {
    LOG(ERROR) << "PDP error interrupt: " << info->name << " event counter: " << event.counter
               << "time: " << event.timestamp_ns;
    error_notifier_.Notify();
  }
  return OkStatus();
}

Status RuzPdpDriver::HandleTransactionEvent(const QmisEvent& event) {
  ASSIGN_OR_RETURN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event));
  const bool is_known = transactions_.Complete(response.transaction_id);
  if (response.error_code == -ECANCELED) return OkStatus();
  if (event.id == pdp::ErrorEvent(TransactionKind::kCrashCleanup))
    return InternalError("PDP: CrashCleanupErrorEvent for PDP driver.");
  if (event.id.Has(QMIS_EVENT_ERROR)) return InternalError("PDP: Sw event error.");
  if (!is_known) return NotFoundErrorBuilder() << "PDP: Unknown event " << response.transaction_id << " received.";
  return OkStatus();
}

}  // namespace rezaz
