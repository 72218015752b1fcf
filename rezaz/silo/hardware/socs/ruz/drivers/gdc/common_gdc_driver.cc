#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/common_gdc_driver.h"

#include <algorithm>
#include <utility>

#include "absl/cleanup/cleanup.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/recycling_allocator.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {

struct GdcProcessingContext {
  const GdcRequirement requirement;
  // Given back in the reverse order, and without the driver's lock.
  PowerHold power = {};
  SecureSession secure_session = {};
  std::shared_ptr<Allocator> header_allocator = nullptr;  // null without the command queue

  // Guarded by the driver's lock.
  std::list<std::unique_ptr<MeshWarpResource>> spare_resources = {};
  PowerMode dpm_mode = requirement.dpm_mode;
  int64_t read_bytes = 0;  // of the latest batch
  int64_t write_bytes = 0;
  bool minimum_clock = false;
  bool in_flushing = false;
  int32_t unfinished_batches = 0;
};

namespace {

constexpr Property<bool> kTracing{"vendor.camera.debug.enable_gdc_tracing", false,
                                  "traces the warp engines' batches from submission to interrupt"};
constexpr Property<int32_t> kReadMo{"vendor.camera.debug.gdc_read_mo", 0,
                                    "outstanding reads of the warp engines; 0: as the stream needs"};
constexpr Property<bool> kCommandQueue{"vendor.camera.debug.enable_ruz_pro_gdc_cmdq", true,
                                       "false: meshes are written into the warp engines' registers directly"};

constexpr Duration kBatchTimeout = Milliseconds(75);
constexpr char kTracedBatch[] = "Gdc Frame (IRQ)";

constexpr EventId kCleanupDone = TxEvent(1);
constexpr EventId kCleanupFailed = TxErrorEvent(3);
constexpr EventId kTransactionEvents[] = {kCleanupDone, TxEvent(2), kCleanupFailed, TxErrorEvent(4)};

constexpr SsmtStreamConfig ReadStream(std::string_view name, int32_t id) {
  return {name, id, SsmtStreamConfig::kRead, 4 * id, /*allocate_override=*/false, /*register_block_id=*/1};
}
constexpr SsmtStreamConfig WriteStream(std::string_view name, int32_t id, bool of_image) {
  return {name, id, SsmtStreamConfig::kWrite, 4 * id, /*allocate_override=*/of_image, /*register_block_id=*/1};
}
constexpr SsmtStreamConfig kReadStreams[] = {
    ReadStream("secure_rdma_Luma", 0),           ReadStream("non_secure_rdma_Luma", 1),
    ReadStream("secure_rdma_chroma", 8),         ReadStream("non_secure_rdma_chroma", 9),
    ReadStream("secure_rdma_Luma_header", 2),    ReadStream("non_secure_rdma_Luma_header", 3),
    ReadStream("secure_rdma_chroma_header", 10), ReadStream("non_secure_rdma_chroma_header", 11),
};
constexpr SsmtStreamConfig kWriteStreams[] = {
    WriteStream("secure_wdma_Luma", 0, true),           WriteStream("non_secure_wdma_Luma", 1, true),
    WriteStream("secure_wdma_chroma", 4, true),         WriteStream("non_secure_wdma_chroma", 5, true),
    WriteStream("secure_wdma_Luma_header", 2, false),   WriteStream("non_secure_wdma_Luma_header", 3, false),
    WriteStream("secure_wdma_chroma_header", 6, false), WriteStream("non_secure_wdma_chroma_header", 7, false),
};

GdcProcessingContext* Get(const std::unique_ptr<GdcProcessingContext>& owner) { return owner.get(); }

}  // namespace

CommonGdcDriver::CommonGdcDriver(std::unique_ptr<QmisClientWithEventThread> client,
                                 std::shared_ptr<DpmBandwidthController> dpm, ChipRevision chip_revision,
                                 uint32_t index, SecureOperationController* secure_operation)
    : name_(StrCat("ruz-common-gdc", index)),
      index_(index),
      is_pro_(IsPro(chip_revision)),
      client_(std::move(client)),
      adapter_(GdcAdapter::Make(chip_revision)),
      secure_operation_(secure_operation),
      tracing_(kTracing.Get()),
      read_mo_override_(kReadMo.Get()),
      uses_command_queue_(is_pro_ && kCommandQueue.Get()),
      power_(
          name_, [this] { return PowerUp(); }, [this] { return PowerDown(); }),
      voter_(std::move(dpm), client_.get(), ClockFamily::kIntCam),
      read_streams_(kReadStreams),
      write_streams_(kWriteStreams) {
  event_thread_ = client_->AcquireEventThread([this](const QmisEvent& event) { return OnEvent(event); });
}

CommonGdcDriver::~CommonGdcDriver() {
  event_thread_.reset();
  std::list<std::unique_ptr<GdcProcessingContext>> left;  // gives the power back once the lock is free
  const MutexLock lock(mutex_);
  const Status gone = UnavailableError(name_ + " is being destroyed");
  Abandon([](const GdcFrameConfig&) { return true; }, gone, gone);
  left.swap(contexts_);
}

Status CommonGdcDriver::PowerUp() {
  const PerfTrace trace(0, "GdcDriver-PowerUp");
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(client_->DeviceEnable());
  absl::Cleanup disable = [this] { client_->DeviceDisable(); };
  RETURN_IF_ERROR(ResetEngine());
  if (!cleanup_armed_) {
    TransactionBuilder cleanup(client_.get());
    cleanup.SetTriggerEventId(kClientCleanupEvent)
        .SetEmitSuccessEventId(kCleanupDone)
        .SetEmitErrorEventId(kCleanupFailed);
    adapter_->AddSoftwareReset(cleanup);
    RETURN_IF_ERROR(cleanup.BuildAndSubmit(client_.get()).status());
    cleanup_armed_ = true;
  }
  std::move(disable).Cancel();
  powered_ = true;
  return OkStatus();
}

Status CommonGdcDriver::PowerDown() {
  const PerfTrace trace(0, "GdcDriver-PowerDown");
  const MutexLock lock(mutex_);
  Status status = client_->UpdateEventControls(client_->GetDeviceId(), adapter_->GetEnabledEvents(), 0);
  if (status.ok()) status = client_->UpdateEventControls(client_->GetDeviceId(), kTransactionEvents, 0);
  client_->DeviceDisable();
  powered_ = false;
  return Annotate(status, "Failed to power down GDC device");
}

Status CommonGdcDriver::Reset() {
  const MutexLock lock(mutex_);
  if (!powered_) return FailedPreconditionError(name_ + " not powered on");
  const Status status = ResetEngine();
  if (inflight_) Finish(TakeInflight(), AbortedError(name_ + " was reset"));
  StartIfIdle().IgnoreError();
  return status;
}

// One that fails, or leaves the interrupts off, is tried again before the next batch.
Status CommonGdcDriver::ResetEngine() {
  const PerfTrace trace(5, "GdcDriver-Reset");
  batches_since_reset_ = 0;
  needs_reset_ = true;
  Status status = is_pro_ ? adapter_->ResetDevice(*client_) : OkStatus();
  if (!status.ok()) LOG(ERROR) << "Failed Resetting " << name_ << ": " << status;
  last_reset_ns_ = GetCurrentBootTimeNanos();

  const uint32_t device = client_->GetDeviceId();
  const Status interrupts =
      client_->UpdateEventControls(device, adapter_->GetEnabledEvents(), kEventIrqEnable | kEventQueueEnable);
  if (!interrupts.ok()) LOG(ERROR) << name_ << " failed to enable event during SwReset: " << interrupts;
  if (const Status events = client_->UpdateEventControls(device, kTransactionEvents, kEventQueueEnable); !events.ok()) {
    LOG(ERROR) << name_ << " failed to enable Qmis sw event during SwReset: " << events;
  }
  ASSIGN_OR_RETURN(const uint64_t version, adapter_->ReadVersion(*client_));
  LOG(INFO) << name_
            << " Version: " << fmt::format("{}.{}.{}", version >> 24 & 0xFF, version >> 16 & 0xFF, version >> 8 & 0xFF);
  if (!is_pro_) {
    IoEntryBuilder io(client_.get());
    adapter_->AddSoftwareReset(io);
    status = io.Submit().status();
    if (!status.ok()) LOG(ERROR) << name_ << " Reset-like failed: " << status;
    last_reset_ns_ = GetCurrentBootTimeNanos();
  }
  needs_reset_ = !status.ok() || !interrupts.ok();
  return status;
}

StatusOr<GdcProcessingContext*> CommonGdcDriver::AcquireProcessingContext(const GdcRequirement& requirement) {
  if (!requirement.power_up_only &&
      (requirement.fps <= 0 || requirement.input_size.width <= 0 || requirement.input_size.height <= 0)) {
    return InvalidArgumentErrorBuilder() << "GDC invalid requirement, fps " << requirement.fps << " input size "
                                         << requirement.input_size;
  }
  const bool secure = requirement.security == BufferSecurity::kSecure;
  if (secure && secure_operation_ == nullptr) {
    return FailedPreconditionError(name_ + ": Requested secure operation mode but secure operation manager is unset");
  }

  auto context = std::make_unique<GdcProcessingContext>(requirement);
  GdcProcessingContext* const acquired = context.get();
  ASSIGN_OR_RETURN(context->power, power_.Hold());
  if (uses_command_queue_) {
    ASSIGN_OR_RETURN(context->header_allocator,
                     RecyclingAllocator::Create("gdc_cmdq_header_allocator", client_, ItemQuota{1}),
                     "Failed to create recycling allocator for cmdq header");
  }
  if (secure) {
    ASSIGN_OR_RETURN(context->secure_session, secure_operation_->RequestSecureSession(
                                                  SecureMode::kSecure, IspSubipId::kGdc, requirement.camera_id));
  }
  RETURN_IF_ERROR(Admit(context));
  return acquired;
}

// A context that is refused stays with the caller.
Status CommonGdcDriver::Admit(std::unique_ptr<GdcProcessingContext>& context) {
  const MutexLock lock(mutex_);
  const std::shared_ptr<CachePartition> held = GetSlcPartition(), brought = context->requirement.slc_partition;
  if (held != nullptr && brought != nullptr && held->GetPartitionId() != brought->GetPartitionId()) {
    return InvalidArgumentError("Error! gdc wdma can only accept one SLC partition!");
  }
  RETURN_IF_ERROR(read_streams_.Config(client_.get(), false, 0));
  if (held == nullptr) {
    RETURN_IF_ERROR(
        write_streams_.Config(client_.get(), brought != nullptr, brought != nullptr ? brought->GetPartitionId() : 0));
  }
  contexts_.push_back(std::move(context));
  const Status voted = UpdateDpmRequirements();
  if (!voted.ok()) context = Remove(contexts_.back().get());
  return voted;
}

void CommonGdcDriver::CheckContext(const GdcProcessingContext* context) const {
  CHECK(std::ranges::find(contexts_, context, Get) != contexts_.end())
      << name_ << ": GDC API call with nonexistent processing context.";
}

// The last one that writes through the cache takes the engine off it.
std::unique_ptr<GdcProcessingContext> CommonGdcDriver::Remove(GdcProcessingContext* context) {
  const auto found = std::ranges::find(contexts_, context, Get);
  std::unique_ptr<GdcProcessingContext> removed = std::move(*found);
  contexts_.erase(found);
  if (const auto& partition = context->requirement.slc_partition; partition && GetSlcPartition() == nullptr) {
    const Status status = write_streams_.Config(client_.get(), false, partition->GetPartitionId());
    if (!status.ok()) LOG(ERROR) << name_ << " failed to leave its cache partition: " << status;
  }
  return removed;
}

std::shared_ptr<CachePartition> CommonGdcDriver::GetSlcPartition() const {
  for (const auto& context : contexts_) {
    if (context->requirement.slc_partition != nullptr) return context->requirement.slc_partition;
  }
  return nullptr;
}

Status CommonGdcDriver::ReleaseProcessingContext(GdcProcessingContext* context) {
  std::unique_ptr<GdcProcessingContext> released;
  Status voted;
  {
    const MutexLock lock(mutex_);
    CheckContext(context);
    DrainContext(context);
    released = Remove(context);
    voted = UpdateDpmRequirements();
  }
  released->spare_resources.clear();
  released->secure_session = {};
  const Status powered_down = released->power.Release();
  return voted.ok() ? powered_down : voted;
}

Status CommonGdcDriver::UpdatePowerMode(GdcProcessingContext* context, PowerMode mode) {
  const MutexLock lock(mutex_);
  CheckContext(context);
  if (mode == PowerMode::kStandby) DrainContext(context);
  if (std::exchange(context->dpm_mode, mode) == mode) return OkStatus();
  return inflight_ ? OkStatus() : UpdateDpmRequirements();  // else the next batch votes
}

Status CommonGdcDriver::UpdateDpmRequirements() {
  constexpr int64_t kPixelsPerClock = 4;
  constexpr int64_t kMinimumClock = 134'835'840;
  constexpr float kShareWrittenToMemory = 0.1;  // of an output that goes through the cache
  BlockVote vote;
  int64_t floor = 0;
  for (const auto& context : contexts_) {
    if (context->dpm_mode == PowerMode::kUndefined || context->dpm_mode == PowerMode::kStandby) continue;
    const GdcRequirement& requirement = context->requirement;
    const int64_t fps = requirement.fps;
    vote.clock += fps * requirement.input_size.width * requirement.input_size.height / kPixelsPerClock;
    vote.read += context->read_bytes * fps;
    vote.write +=
        static_cast<int64_t>(context->write_bytes * fps * (requirement.slc_partition ? kShareWrittenToMemory : 1));
    if (context->minimum_clock) floor = kMinimumClock;
  }
  vote.clock = std::max(vote.clock, floor);
  return voter_.Vote(vote);
}

void CommonGdcDriver::SetInFlushing(GdcProcessingContext* context, bool in_flushing) {
  const MutexLock lock(mutex_);
  CheckContext(context);
  context->in_flushing = in_flushing;
}

Status CommonGdcDriver::Process(GdcProcessingContext* context, bool async, bool hw_dma_sync,
                                const GdcProcessInput& input, std::span<const std::shared_ptr<Image>> outputs) {
  const PerfTrace trace(5, "GdcDriver-Process");
  ASSIGN_OR_RETURN(GdcBatch batch, MakeGdcBatch(input, outputs));
  if (hw_dma_sync) RETURN_IF_ERROR(WaitForConsumer(*batch.outputs.front()));

  const std::shared_ptr<Image> last_output = batch.outputs.back();
  size_t batches_to_wait_for = 0;
  {
    const MutexLock lock(mutex_);
    CheckContext(context);
    if (context->dpm_mode == PowerMode::kStandby) return FailedPreconditionError("The GDC context is in standby");
    if (context->in_flushing) return CancelledError(name_ + " cancelled per flush request.");
    ASSIGN_OR_RETURN(GdcFrameConfig config, BuildFrameConfig(*context, input, std::move(batch), hw_dma_sync));
    if (inflight_) {
      pending_.push_back(std::move(config));
    } else if (const Status status = Submit(config); status.ok()) {
      inflight_ = std::move(config);
    } else {
      context->spare_resources.push_back(std::move(config.resource));
      return status;
    }
    ++context->unfinished_batches;
    batches_to_wait_for = pending_.size() + 1;
  }
  if (async) return OkStatus();
  const Status ended = Fence::WaitWithTimeout(last_output.get(), Stretched(kBatchTimeout) * batches_to_wait_for);
  if (IsDeadlineExceeded(ended)) TimeOut(*last_output);
  return ended;
}

// Without the lock, which a flush and the end of another batch need meanwhile.
Status CommonGdcDriver::WaitForConsumer(Image& output) {
  int64_t streams = 0;
  {
    const MutexLock lock(mutex_);
    streams = std::ranges::count_if(contexts_, [](const auto& context) { return context->requirement.fps != 0; });
  }
  const Status ready =
      TwoStageSoftwareFenceHelper::WaitForReadyToStart(output, Stretched(Milliseconds(30 * streams + 10)));
  if (IsDeadlineExceeded(ready)) return FailedPreconditionError(ready.message());
  if (ready.ok() || output.buffers().front()->GetReadyToStartFence() == nullptr) return ready;
  return CancelledError(ready.message());
}

StatusOr<CommonGdcDriver::GdcFrameConfig> CommonGdcDriver::BuildFrameConfig(GdcProcessingContext& context,
                                                                            const GdcProcessInput& input,
                                                                            GdcBatch batch, bool votf) {
  const GdcProgramOptions options = {.secure = static_cast<bool>(context.secure_session),
                                     .votf = votf,
                                     .fps = context.requirement.fps,
                                     .read_mo_override = read_mo_override_};
  IoEntryBuilder io(client_.get());
  RETURN_IF_ERROR(AddBatchRegisters(batch, input, options, *adapter_, *client_, io));

  const auto frames = static_cast<int32_t>(batch.inputs.size());
  std::unique_ptr<MeshWarpResource> resource;
  auto& spare = context.spare_resources;
  if (const auto found = std::ranges::find(spare, frames, &MeshWarpResource::num_frames); found != spare.end()) {
    resource = std::move(*found);
    spare.erase(found);
  } else {
    ASSIGN_OR_RETURN(resource, MeshWarpResource::Make(client_, index_, context.header_allocator, frames));
  }
  RETURN_IF_ERROR(resource->SetMeshRegisters(*input.warp_mesh, *adapter_, io));

  context.minimum_clock = input.minimum_clock;
  context.read_bytes = frames * batch.inputs.front()->GetSizeInBytes();
  context.write_bytes = frames * batch.outputs.front()->GetSizeInBytes();
  return GdcFrameConfig{&context, std::move(batch), std::move(resource), io.Take()};
}

// A batch that cannot be started fails, and the next is tried. The result is the first failure.
Status CommonGdcDriver::StartIfIdle() {
  Status first_failure;
  while (!inflight_ && !pending_.empty()) {
    GdcFrameConfig config = std::move(pending_.front());
    pending_.pop_front();
    if (const Status status = Submit(config); status.ok()) {
      inflight_ = std::move(config);
    } else {
      Finish(std::move(config), status);
      if (first_failure.ok()) first_failure = status;
    }
  }
  return first_failure;
}

Status CommonGdcDriver::Submit(GdcFrameConfig& config) {
  RETURN_IF_ERROR(UpdateDpmRequirements());
  if (needs_reset_) RETURN_IF_ERROR(ResetEngine());
  if (const Status status = client_->RegisterIoSubmit(std::move(config.program)).status(); !status.ok()) {
    ResetEngine().IgnoreError();  // half a program may have started frames
    return status;
  }
  ++batches_since_reset_;
  if (tracing_) BeginAsyncTrace(kTracedBatch, batches_since_reset_);
  return OkStatus();
}

Status CommonGdcDriver::OnEvent(const QmisEvent& event) {
  if (event.id.Has(QMIS_EVENT_TX)) {
    return event.id == kCleanupFailed ? InternalError("ConfigErrorEvent is submitted ") : OkStatus();
  }
  const MutexLock lock(mutex_);
  if (!powered_ || event.timestamp_ns < last_reset_ns_) return OkStatus();
  ASSIGN_OR_RETURN(const bool batch_ended, adapter_->HandleEvent(event.id, *client_));
  return batch_ended ? HandleFrameDone() : OkStatus();
}

// The engine gets its next batch before anybody hears of this one.
Status CommonGdcDriver::HandleFrameDone() {
  if (tracing_) EndAsyncTrace(kTracedBatch, batches_since_reset_);
  if (!inflight_) {
    LOG(INFO) << "inflight_config_queue_ empty";
    return OkStatus();
  }
  GdcFrameConfig done = TakeInflight();
  const Status next = StartIfIdle();
  Finish(std::move(done), OkStatus());
  return next;
}

CommonGdcDriver::GdcFrameConfig CommonGdcDriver::TakeInflight() { return *std::exchange(inflight_, std::nullopt); }

void CommonGdcDriver::Finish(GdcFrameConfig config, const Status& status) {
  for (const std::shared_ptr<Image>& output : config.images.outputs) output->SignalFences(status);
  config.context->spare_resources.push_back(std::move(config.resource));
  --config.context->unfinished_batches;
  batch_ended_.SignalAll();
}

// The batches that remain go on; one of them that cannot start says so on its own fences.
template <typename Predicate>
void CommonGdcDriver::Abandon(Predicate is_meant, const Status& of_pending, const Status& of_inflight) {
  for (GdcFrameConfig& config : std::exchange(pending_, {})) {
    if (is_meant(config)) {
      Finish(std::move(config), of_pending);
    } else {
      pending_.push_back(std::move(config));
    }
  }
  if (!inflight_ || !is_meant(*inflight_)) return;
  LOG(INFO) << name_ << " flush inflight config";
  if (const Status status = ResetEngine(); !status.ok()) {
    LOG(ERROR) << name_ << " failed to reset while flushing: " << status;
  }
  Finish(TakeInflight(), of_inflight);
  StartIfIdle().IgnoreError();
}

void CommonGdcDriver::DrainContext(GdcProcessingContext* context) {
  if (batch_ended_.WaitFor(mutex_, Stretched(kBatchTimeout), [context] { return context->unfinished_batches == 0; })) {
    return;
  }
  LOG(ERROR) << name_ << ": Failed to wait until pending requests done after waiting for " << kBatchTimeout;
  if (inflight_ && inflight_->context == context) {
    LOG(WARNING) << "GDC driver context release is called, abandon an inflight frame";
  } else {
    LOG(INFO) << "GDC driver context release is called, abandon a frame";
  }
  Abandon([context](const GdcFrameConfig& config) { return config.context == context; },
          UnavailableError("GDC context is being released, pending frame abandoned"),
          UnavailableError("GDC context is being released, inflight frame abandoned"));
}

Status CommonGdcDriver::Flush(GdcProcessingContext* context) {
  const PerfTrace trace(5, "GdcDriver-Flush");
  const MutexLock lock(mutex_);
  CheckContext(context);
  Abandon([context](const GdcFrameConfig& config) { return config.context == context; },
          UnavailableError("GDC context flushed, pending frame abandoned"),
          UnavailableError("GDC context flushed, inflight frame abandoned"));
  return OkStatus();
}

void CommonGdcDriver::TimeOut(const Image& output) {
  const auto writes_it = [&](const GdcFrameConfig& config) {
    return std::ranges::any_of(config.images.outputs, [&](const auto& image) { return image.get() == &output; });
  };
  const Status timed_out = DeadlineExceededError("GDC processing timed out");
  const MutexLock lock(mutex_);
  if (inflight_ && writes_it(*inflight_)) adapter_->LogStatusRegisters(*client_).IgnoreError();
  Abandon(writes_it, timed_out, timed_out);
}

}  // namespace rezaz
