/*
 * Shares the statistics engine between camera contexts: it hands them out, turns each frame into
 * buffers and settings for the pipelines, and routes the engine's events back to the pipeline
 * concerned. Acquiring, releasing and power changes take turns under mutex_, while Process holds
 * only a reader's share of contexts_mutex_. The acquired flag and the requirements, which Process
 * reads, therefore change only with contexts_mutex_ held exclusively. The last release ends the
 * event thread and the power. After a hang, ResetHw sets recovering_, which turns frames, flushes
 * and power changes away until ReconfigHw has restored the acquired contexts.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_driver.h"

#include <algorithm>
#include <cstring>
#include <sstream>
#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_context.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_engine.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_input_checks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/pipelines/z3aa_bayer_pipeline.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/pipelines/z3aa_pdaf_pipeline.h"

namespace rezaz {
namespace {

// Read when a driver is constructed, so a later change reaches only drivers made after it.
constexpr Property<bool> kContextFlush{"vendor.camera.debug.enable_z3aa_context_flush", false,
                                       "a flush cancels the statistics frames in flight"};

// Limits the wait of a Process call that is not async, once Stretched() has adapted it.
constexpr Duration kOutputTimeout = Milliseconds(500);

void LogBanner(const std::string& text) {
  const std::string line(54, '-');
  LOG(INFO) << line;
  LOG(INFO) << text;
  LOG(INFO) << line;
}

// Leaves the batch padding out of the load: a buffer of 1000 bytes with 200 of padding counts as
// 800.
int64_t GetWrittenBytes(const Z3aaBufferDescriptor& descriptor) {
  return Z3aaBufferAllocator::GetInternalBufferSizeInBytes(descriptor) -
         Z3aaBufferAllocator::GetBatchPaddingSizeInBytes(descriptor);
}

// One pipeline's failure does not stop the other, and is the answer.
StatusOr<int64_t> ProcessPipelines(const Z3aaContext& context, const Z3aaFrame& frame, Z3aaPipeline::Request request,
                                   const Z3aaDmaInputConfig& bayer_input, const Z3aaDmaInputConfig& pdaf_input) {
  // Holds the first error, or else the number from the last pipeline. If Bayer fails and PDAF
  // answers 7, the result is Bayer's error; if both succeed, it is PDAF's number.
  std::optional<StatusOr<int64_t>> result;
  for (Z3aaPipeline* pipeline : context.GetPipelinesInUse()) {
    // The request was passed by value, so each pipeline gets its own input without a change to the
    // caller's copy.
    request.input = pipeline == context.bayer_pipeline.get() ? bayer_input : pdaf_input;
    const StatusOr<int64_t> number = pipeline->ConfigureFrame(frame, request);
    if (!result || result->ok()) result = number;
    if (number.ok()) continue;
    LOG(WARNING) << "Z3aa Process " << pipeline->GetId() << " pipeline error " << number.status();
    // Whoever waits for this frame's outputs or its fence learns of the error here instead of
    // waiting for statistics that were never configured.
    pipeline->SignalOutputs(request.outputs, number.status());
    request.outputs.done_fence->Signal(number.status());
  }
  // No pipeline may be in use although the context is acquired, for example when only PDAF was
  // asked for and AcquireProcessingContext switched it off.
  return result.value_or(ResourceExhaustedError("No pipelines are available"));
}

// Only logs the fault, and starts no recovery.
void HandleIommuPageFault(const QmisEvent& event) {
  constexpr std::string_view kHead = "############ Z3AA IOMMU PAGE FAULT ############\n";
  constexpr std::string_view kFoot = "\n###############################################";
  qmis_page_fault_payload fault;
  // The size must match exactly, since the copy below takes sizeof(fault) bytes whatever the
  // payload holds. Any other size ends the process.
  CHECK_EQ(event.payload.size(), sizeof(fault)) << kHead << "Unexpected payload size." << kFoot;
  std::memcpy(&fault, event.payload.data(), sizeof(fault));
  LOG(WARNING) << kHead
               << fmt::format(" IOMMU Page Fault at Address: 0x{:x} Flag: 0x{:x}", +fault.address, +fault.flags)
               << kFoot;
}

// The answers to transactions that belong to no pipeline.
Status HandleSwEvent(const QmisEvent& event, int context_index) {
  // A failed configuration is logged and still answered with OK, so that canceled transactions do
  // not look like faults of the event handling. Other answers pass without a message.
  if (event.id == kContextConfigAnswers.error(context_index)) {
    LOG(WARNING) << fmt::format(
        "Frame configuration failed for context {}. Event count: {}. This is expected for canceled transactions during "
        "Flush or shutdown, but could be problematic at stream-on",
        context_index, event.counter);
  }
  return OkStatus();
}

// Selects the interrupts whose first occurrence HandleEvent logs even when event logging is off.
bool IsStartOrEnd(Z3aaInterrupt interrupt) {
  using enum Z3aaInterrupt;
  return interrupt == kBayerStartOfFrame || interrupt == kBayerEndOfFrame || interrupt == kPdafStartOfFrame ||
         interrupt == kPdafEndOfFrame;
}

}  // namespace

// A null client ends the process rather than giving an error status. The bandwidth controller is
// handed on to the engine unchecked.
StatusOr<std::unique_ptr<Z3aaDriver>> Z3aaDriver::Create(std::unique_ptr<QmisClientWithEventThread> qmis_z3aa,
                                                         std::shared_ptr<DpmBandwidthControllerV1> dpm,
                                                         bool input_dma_requested) {
  CHECK(qmis_z3aa != nullptr) << "Invalid QMIS client for Z3AA";
  return std::make_unique<Z3aaDriver>(std::move(qmis_z3aa), std::move(dpm), input_dma_requested);
}

// The allocator, the engine and the pipelines get plain pointers to the client, so qmis_z3aa_ must
// be declared before them and outlive them. The hang callback captures this, so the driver must
// stay at one address.
Z3aaDriver::Z3aaDriver(std::unique_ptr<QmisClientWithEventThread> qmis_z3aa,
                       std::shared_ptr<DpmBandwidthControllerV1> dpm, bool input_dma_requested)
    : qmis_z3aa_(std::move(qmis_z3aa)),
      input_dma_requested_(input_dma_requested),
      log_events_(kEnableFrontEndEventLog.Get()),
      flush_contexts_(kContextFlush.Get()),
      buffer_allocator_(qmis_z3aa_.get()),
      engine_(std::make_unique<Z3aaEngine>(qmis_z3aa_.get(), std::move(dpm))),
      event_history_("Z3AA", 100, 50, QmisEventHistory::ThreadSafety::kThreadSafe) {
  for (int index = 0; index < kZ3aaNumContexts; ++index) {
    const Z3aaPipeline::Params params = {qmis_z3aa_.get(), index, &buffer_allocator_,
                                         [this](const EventId& event) { return HandleHangTimeout(event); }};
    Z3aaContext& context = *contexts_.emplace_back(std::make_unique<Z3aaContext>());
    context.index = index;
    context.bayer_pipeline = std::make_unique<Z3aaBayerPipeline>(params);
    context.pipelines.push_back(context.bayer_pipeline.get());
    // Only the first kZ3aaNumPdafContexts contexts get a PDAF pipeline. If that were 2 of 3
    // contexts, indexes 0 and 1 would have both pipelines and index 2 only Bayer.
    if (index >= kZ3aaNumPdafContexts) continue;
    context.pdaf_pipeline = std::make_unique<Z3aaPdafPipeline>(params);
    context.pipelines.push_back(context.pdaf_pipeline.get());
  }
}

// Every context must be released before, those held only for power included. The last release also
// ends the event thread, whose handlers use this object.
Z3aaDriver::~Z3aaDriver() {
  CHECK_EQ(CountActiveContexts(), 0) << "Z3AA Driver is being destroyed with " << CountActiveContexts()
                                     << " active contexts";
}

// ---- Contexts

StatusOr<Z3aaContext*> Z3aaDriver::AcquireProcessingContext(const Z3aaRequirements& requirements) {
  // Held through the whole start, so that two callers cannot take the same context between the
  // check and the marking.
  const MutexLock lock(mutex_);
  Z3aaContext* context = nullptr;
  // A hold on the power occupies none of the numbered contexts. It skips their checks and can
  // exist beside a context that uses DMA input.
  if (requirements.power_up_only) {
    CHECK(!requirements.bayer_pipeline_enabled && !requirements.pdaf_pipeline_enabled);
  } else {
    RETURN_IF_ERROR(CheckZ3aaRequirements(requirements, input_dma_requested_));
    RETURN_IF_ERROR(CheckContextIsFree(requirements));
  }
  {
    // Waits for the Process calls under way and keeps new ones out, because they search both lists
    // and read the fields set here.
    const MutexLock contexts_lock(contexts_mutex_);
    context = requirements.power_up_only ? power_up_only_contexts_.emplace_back(std::make_unique<Z3aaContext>()).get()
                                         : contexts_[requirements.context_index].get();
    // Set before the hardware starts, so that the context already counts as active and EndContext
    // can undo a failed start in the same way as a release.
    context->acquired = true;
    context->requirements = requirements;
    // Where a debug property has switched the input off, the context keeps less than was asked for.
    if (!engine_->HasPdafInput() && !requirements.pdaf_input_dma) context->requirements.pdaf_pipeline_enabled = false;
    context->power_mode = PowerMode::kNormal;
    context->graph_stopped = context->sensor_stopped = false;
  }
  // The caller gets the reason for the failed start, and an error of the cleanup is dropped. The
  // pointer must not be used after EndContext, which destroys a context that was only for power.
  if (const Status status = StartContext(*context); !status.ok()) {
    EndContext(*context).IgnoreError();
    return status;
  }
  hang_notifier_.Adopt(requirements.hang_notification_callback);
  LogActiveContexts();
  return context;
}

// With DMA input any acquired context blocks all others: while 0 is taken, a request for 1 is
// refused as well. Without it, only a request for the same index clashes. The index must be valid
// here, as it is used directly.
Status Z3aaDriver::CheckContextIsFree(const Z3aaRequirements& requirements) const {
  if (input_dma_requested_ && std::ranges::any_of(contexts_, &Z3aaContext::acquired))
    return ResourceExhaustedError("Only a single context is supported with DMA input");
  if (!contexts_[requirements.context_index]->acquired) return OkStatus();
  return InvalidArgumentErrorBuilder() << "Context for this PDP channel " << requirements.context_index
                                       << " is already acquired.";
}

// Returns at the first failure without undoing the steps before it; the caller has to call
// EndContext then.
Status Z3aaDriver::StartContext(Z3aaContext& context) {
  RETURN_IF_ERROR(engine_->PowerUp());
  LogBanner(fmt::format("Acquiring context {}. Requirements: {}", context.requirements.context_index,
                        fmt::streamed(context.requirements)));
  // One thread serves all contexts: the first start creates it, and later ones find it in place
  // until the last release.
  if (event_thread_ == nullptr) {
    event_thread_ = qmis_z3aa_->AcquireEventThread(
        EventHandlers{[this](const QmisEvent& event) { return HandleEvent(event); }, HandleIommuPageFault});
  }
  if (context.requirements.power_up_only) return OkStatus();
  RETURN_IF_ERROR(context.AcquirePipelines());
  // Keeps each sensor from starting before its first frame is configured. The block is lifted
  // again by ReleasePipelines if a later step fails.
  for (Z3aaPipeline* pipeline : context.GetPipelinesInUse()) RETURN_IF_ERROR(pipeline->BlockSensorStart());
  return engine_->AddLoad(context.requirements);
}

Status Z3aaDriver::ReleaseProcessingContext(Z3aaContext* processing_context) {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckProcessingContext(processing_context));
  const int index = processing_context->index;
  LogBanner("Releasing context " + (index >= 0 ? std::to_string(index) : "[Power Up]"));
  return EndContext(*processing_context);
}

// Goes through all steps, and answers the first error. The other contexts go on processing while this one drains.
Status Z3aaDriver::EndContext(Z3aaContext& context) {
  // Drained under mutex_ alone, as taking contexts_mutex_ here would halt Process for the other
  // contexts. The flag set by NotifyGraphStop decides whether the pipelines forget their frames.
  Status first = context.ReleasePipelines(context.graph_stopped);
  const auto keep_first = [&first](const Status& status) { first = first.ok() ? status : first; };
  {
    const MutexLock contexts_lock(contexts_mutex_);
    // A context that is only for power has index -1 and never added a load.
    if (context.index >= 0) keep_first(engine_->RemoveLoad(context.index));
    context.acquired = false;
    context.power_mode = PowerMode::kUndefined;
    // With empty requirements GetPipelinesInUse returns nothing for this context until it is
    // acquired again.
    context.requirements = {};
    // Destroys a context that was only for power, so the reference must not be used below this
    // line.
    std::erase_if(power_up_only_contexts_, [](const auto& held) { return !held->acquired; });
  }
  LogActiveContexts();
  if (CountActiveContexts() > 0) return first;

  // From here on only for the last context. The event thread ends before the power goes, so its
  // handler does not run during the power-down, and events still pending are drained before
  // another acquisition can start a new thread.
  hang_notifier_.Clear();
  event_thread_.reset();
  keep_first(PowerDown());
  DrainPendingEvents(qmis_z3aa_.get());
  // With no context left, nothing needs restoring. If the flag stayed set after a reset, the next
  // owner's frames would be refused.
  recovering_ = false;
  return first;
}

// Does nothing if the power is off already, as after ResetHw. The pipelines are told even when the
// engine reports an error, which is returned afterwards.
Status Z3aaDriver::PowerDown() {
  if (!engine_->IsPowered()) return OkStatus();
  const Status status = engine_->PowerDown();
  for (const auto& context : contexts_) {
    for (Z3aaPipeline* pipeline : context->pipelines) pipeline->OnPowerDown();
  }
  return status;
}

// Compares addresses and reads the flag through the driver's own pointers, so the argument is
// never dereferenced and may be null or point to a context already destroyed. The caller must hold
// one of the two locks.
Status Z3aaDriver::CheckProcessingContext(const Z3aaContext* processing_context) const {
  const auto is_it = [&](const auto& context) { return context.get() == processing_context && context->acquired; };
  if (std::ranges::any_of(contexts_, is_it) || std::ranges::any_of(power_up_only_contexts_, is_it)) return OkStatus();
  return InvalidArgumentErrorBuilder() << "processing_context does not belong to " << GetName()
                                       << " or the context has not being acquired yet.";
}

// Contexts held only for power need no look at their flag, since EndContext removes them on
// release.
int Z3aaDriver::CountActiveContexts() const {
  return std::ranges::count_if(contexts_, &Z3aaContext::acquired) + std::ssize(power_up_only_contexts_);
}

void Z3aaDriver::LogActiveContexts() const {
  LOG(INFO) << fmt::format("Number of active HW contexts: {}, power-up-only contexts: {}. Details:",
                           CountActiveContexts() - power_up_only_contexts_.size(), power_up_only_contexts_.size());
  for (const auto& context : contexts_) {
    if (!context->acquired) continue;
    for (const Z3aaPipeline* pipeline : context->pipelines) {
      LOG(INFO) << fmt::format("\tContext {}, {} pipeline. Acquired: {}. Enabled: {}", context->index,
                               pipeline->GetId(), pipeline->IsAcquired(), pipeline->IsEnabled());
    }
  }
}

// ---- Frames

StatusOr<int64_t> Z3aaDriver::Process(Z3aaContext* processing_context, bool async, Allocator* allocator,
                                      const Z3aaFrame& frame_config, Z3aaStatisticsOutputs* outputs,
                                      std::optional<int64_t> target_frame, int32_t batch_size,
                                      Z3aaInternalBuffers* internal_buffers_out, std::ostream* register_dump) {
  const PerfTrace trace(5, "Z3aaDriver-Process");
  // Shared, so several contexts can process at once. It must be taken before the recovery check:
  // ResetHw sets the flag first and then waits for this lock, so a call either sees the flag or is
  // waited for.
  ReaderLock contexts_lock(contexts_mutex_);
  RETURN_IF_ERROR(CheckNotRecovering("Process"));
  RETURN_IF_ERROR(CheckProcessingContext(processing_context));
  const Z3aaContext& context = *processing_context;
  // Holds only for contexts acquired for power alone; the numbered ones have at least a Bayer
  // pipeline.
  if (context.pipelines.empty()) return ResourceExhaustedError("No pipelines are available");

  RETURN_IF_ERROR(CheckZ3aaInputImages(frame_config, context.requirements));
  ASSIGN_OR_RETURN(const Z3aaDmaInputConfig bayer_input, MapImageToDmaAddress(frame_config.bayer_input_image));
  ASSIGN_OR_RETURN(const Z3aaDmaInputConfig pdaf_input, MapImageToDmaAddress(frame_config.pdaf_input_image));
  // Frames with DMA input therefore run one after another, even for async callers. Without the
  // wait, routing this frame could change the registers under one that is still being read.
  if (input_dma_requested_) {  // there is one set of input registers
    for (Z3aaPipeline* pipeline : context.pipelines) pipeline->WaitUntilIdle();
  }
  ASSIGN_OR_RETURN(const CsrSwRegistersValue csrs, engine_->RouteInputs(context.requirements, bayer_input, pdaf_input));

  ASSIGN_OR_RETURN(const auto descriptor,
                   Z3aaBufferAllocator::MakeBufferDescriptor(frame_config, context.requirements));
  ASSIGN_OR_RETURN(const auto buffer_sets, AllocateBufferSets(allocator, descriptor, batch_size));
  // Raised before the frame is configured, so that the bandwidth is there when it runs. Statistics
  // of 1 MB with inputs of 10 MB and 2 MB make 13 MB.
  RETURN_IF_ERROR(engine_->RaiseBytesPerFrame(
      context.index, GetWrittenBytes(descriptor) + bayer_input.GetSizeInBytes() + pdaf_input.GetSizeInBytes()));
  // The caller's outputs refer to the first set alone, which AllocateBufferSets repeats through
  // the first half of a batch.
  RETURN_IF_ERROR(Z3aaBufferAllocator::AssignStatisticsOutputs(descriptor, buffer_sets.front(), *outputs));
  // The request points to csrs on this stack, so the pipelines must be done with it when
  // ConfigureFrame returns.
  const StatusOr<int64_t> frame_number = ProcessPipelines(
      context, frame_config, {*outputs, buffer_sets, target_frame, {}, &csrs}, bayer_input, pdaf_input);

  // Both optional results are also filled in when a pipeline has failed, since frame_number is not
  // examined until later.
  if (internal_buffers_out != nullptr) *internal_buffers_out = buffer_sets.front();
  if (register_dump != nullptr) {
    *register_dump << csrs.ToString();
    for (const Z3aaPipeline* pipeline : context.pipelines) pipeline->DumpLastRequestCsrs(*register_dump);
  }
  // Let go before the wait, which would otherwise hold up acquisitions, releases and a reset for
  // as long as the timeout.
  contexts_lock.unlock();
  // A frame that failed is not waited for. If the wait itself fails, its error replaces the frame
  // number.
  if (frame_number.ok() && !async) RETURN_IF_ERROR(WaitForStatisticsOutputs(*outputs, Stretched(kOutputTimeout)));
  return frame_number;
}

// A missing image is no error and gives an empty configuration, so Process can call this for both
// inputs whichever of them the frame has.
StatusOr<Z3aaDmaInputConfig> Z3aaDriver::MapImageToDmaAddress(const std::shared_ptr<Image>& image) const {
  if (image == nullptr) return Z3aaDmaInputConfig();
  if (image->buffers().empty()) return InvalidArgumentError("Expected at least one buffer in the image");
  // Maps only the first buffer of the image, and for reading only. An address of 0 counts as a
  // failed mapping.
  ASSIGN_OR_RETURN(const uint64_t address, qmis_z3aa_->BufferEnrollReadOnly(image->buffers().front()));
  if (address == 0) return InvalidArgumentError("The provided Image type could not be mapped to a DMA virtual address");
  return Z3aaDmaInputConfig{image, static_cast<uint32_t>(address)};
}

// The second half of a batch writes into buffers that nobody reads, so that the first half's can be read meanwhile.
StatusOr<std::vector<Z3aaInternalBuffers>> Z3aaDriver::AllocateBufferSets(Allocator* allocator,
                                                                          const Z3aaBufferDescriptor& descriptor,
                                                                          int32_t batch_size) const {
  ASSIGN_OR_RETURN(const Z3aaInternalBuffers first, buffer_allocator_.AllocateInternalBuffers(allocator, descriptor));
  // The first half shares one set of buffers. A batch of 4 becomes first, first, second, second; a
  // batch of 3 becomes first, second, second; 0 and 1 give a single set.
  std::vector<Z3aaInternalBuffers> sets(std::max(batch_size / 2, 1), first);
  if (batch_size < 2) return sets;

  Z3aaBufferDescriptor unread = descriptor;
  // Keeps the unread half from claiming the framework's YUV output, which belongs to the first
  // half.
  unread.framework_yuv_output_index.reset();
  ASSIGN_OR_RETURN(const Z3aaInternalBuffers second, buffer_allocator_.AllocateInternalBuffers(allocator, unread));
  // Nobody reads these images, so their slots are signaled in advance instead of being left open.
  second.scaled_rgb->Signal(OkStatus());
  for (const Z3aaInternalBuffers::Slot& image : second.scaled_yuv) image->Signal(OkStatus());
  sets.resize(batch_size, second);
  return sets;
}

// ---- Control

Status Z3aaDriver::UpdatePowerMode(Z3aaContext* context, PowerMode mode, int64_t frame_number,
                                   bool incomplete_request) {
  // Asked before taking mutex_, which ResetHw and ReconfigHw hold while they work, so a call
  // during recovery fails at once instead of waiting.
  RETURN_IF_ERROR(CheckNotRecovering("UpdatePowerMode"));
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckProcessingContext(context));
  const std::string_view name = PowerModeToString(mode);
  LogBanner(fmt::format("Z3AA power mode for context {0} changing from {1}({1}) -> {2}({2})", context->index,
                        PowerModeToString(context->power_mode), name));
  const bool standby = mode == PowerMode::kStandby;
  // A negative frame number tells that the sensor has stopped. The flag is only ever added here:
  // standby at frame 12 followed by standby at -1 returns early below, yet the next wake-up sees
  // the flag and acquires the pipelines anew.
  context->sensor_stopped |= standby && frame_number < 0;  // also when the context rests already, to save power
  // An incomplete request goes on even in an unchanged mode, because its defaults still have to be
  // configured.
  if (mode == context->power_mode && !incomplete_request) return OkStatus();
  if (mode < PowerMode::kNormal || mode > PowerMode::kStandby)
    return InvalidArgumentErrorBuilder() << "Invalid power mode " << static_cast<int>(mode);
  context->power_mode = mode;  // Process does not read it
  // A context held only for power has neither pipelines nor a load, so recording the mode is all
  // there is to do.
  if (context->index < 0) return OkStatus();

  // A stopped sensor begins no more frames, so waiting for those not yet begun would only end in a
  // timeout.
  const AwaitedFrames awaited = frame_number < 0 ? AwaitedFrames::kBegun : AwaitedFrames::kAll;
  RETURN_IF_ERROR(standby ? context->StopPipelines(/*cancel=*/false, awaited) : WakePipelines(*context));
  // Cleared only after a successful wake-up, so that a repeated attempt after a failure again
  // takes the full way.
  if (!standby) context->sensor_stopped = false;
  if (incomplete_request && !standby) {
    LOG(INFO) << "Z3AA incomplete request detected on frame " << frame_number << " context " << context->index;
    for (Z3aaPipeline* pipeline : context->pipelines) {
      // A failure here does not fail the mode change. The sensor is freed instead, since it would
      // otherwise wait for a configuration that did not come about.
      if (const Status status = pipeline->ConfigureDefaultsAndDropHwOutputs(1); !status.ok()) {
        LOG(WARNING) << "ConfigureDefaultsAndDropHwOutputs() for frame 1 failed with: " << status;
        pipeline->ReleaseSensorStartBlocker(OkStatus());
      }
    }
  }
  // For standby this follows the drain, so the last frames keep their clock and bandwidth until
  // they are done.
  RETURN_IF_ERROR(engine_->SetStandby(context->index, standby))
      << "Failed to update clock/bandwidth after power mode change to " << static_cast<int>(mode);
  LOG(INFO) << fmt::format("Z3AA power mode for context {0} changed to {1}({1}) done", context->index, name);
  LogActiveContexts();
  return OkStatus();
}

// A sensor that has stopped counts its frames from 1 again, as for a new owner, and waits for the first one's settings.
Status Z3aaDriver::WakePipelines(const Z3aaContext& context) {
  // A sensor that kept running also kept its frame count, so enabling the pipelines is enough.
  if (!context.sensor_stopped) return context.EnablePipelines();
  // Acquiring skips pipelines that are still acquired, so they must be released first. That also
  // lifts the block on the sensor, which is why it is set again below.
  RETURN_IF_ERROR(context.ReleasePipelines(/*forget_frames=*/false));
  RETURN_IF_ERROR(context.AcquirePipelines());
  for (Z3aaPipeline* pipeline : context.GetPipelinesInUse()) RETURN_IF_ERROR(pipeline->BlockSensorStart());
  return OkStatus();
}

// True as well for a context without pipelines. It takes no lock of the driver.
bool Z3aaDriver::IsIdle(const Z3aaContext& context) const {
  return std::ranges::all_of(context.pipelines, &Z3aaPipeline::IsIdle);
}

Status Z3aaDriver::Flush(Z3aaContext* context) {
  const PerfTrace trace(0, "Z3aaDriver-Flush");
  RETURN_IF_ERROR(CheckNotRecovering("Flush"));
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckProcessingContext(context));
  LOG(INFO) << "Flush() begin";
  // In standby the pipelines are stopped already, and enabling them afterwards would wake them
  // against the power mode.
  if (flush_contexts_ && context->power_mode != PowerMode::kStandby) {
    LOG(INFO) << "Flushing Z3AA context " << context->index;
    RETURN_IF_ERROR(context->StopPipelines(/*cancel=*/true, AwaitedFrames::kAll));
    RETURN_IF_ERROR(context->EnablePipelines());
    LOG(INFO) << "Done flushing Z3AA context " << context->index;
  }
  // Runs whether or not the property is set. Without it this is all that a flush does, and frames
  // that have started go on to their end.
  for (Z3aaPipeline* pipeline : context->GetPipelinesInUse()) pipeline->FailUnstartedFrames();
  LOG(INFO) << "Flush() end";
  return OkStatus();
}

// Takes effect on release, where EndContext passes the flag to the pipelines. The next acquisition
// clears it.
Status Z3aaDriver::NotifyGraphStop(Z3aaContext* context) {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckProcessingContext(context));
  context->graph_stopped = true;  // Process does not read it
  return OkStatus();
}

// Reaches the pipelines of all contexts, acquired or not. The list is filled in the constructor
// and not changed afterwards, so it is walked without a lock.
void Z3aaDriver::ForgetFrames(const CameraId& camera) {
  for (const auto& context : contexts_) {
    for (Z3aaPipeline* pipeline : context->pipelines) pipeline->ForgetFrames(camera);
  }
}

// ---- Hang recovery

Status Z3aaDriver::CheckNotRecovering(std::string_view operation) const {
  if (!recovering_) return OkStatus();
  return FailedPreconditionError(fmt::format("Hang recovery is in progress; rejecting {}() request", operation));
}

// Takes the hardware down but leaves the contexts acquired, which tells ReconfigHw what to
// restore. The flag recovering_ stays set on return, also after an error, until ReconfigHw
// succeeds or the last context is released.
Status Z3aaDriver::ResetHw() {
  LOG(WARNING) << "[Hang Recovery] Resetting Z3AA HW";
  // Tests and sets in one step, so of two simultaneous callers only one goes on to reset.
  if (recovering_.exchange(true))
    return FailedPreconditionError("Cannot reset HW while hang recovery is already in progress");
  const MutexLock lock(mutex_);
  {
    // Locked and let go at once: the exclusive lock is granted only when every Process call that
    // got past the recovery check has finished.
    const MutexLock running_frames_end(contexts_mutex_);
  }  // later ones are refused
  for (const auto& context : contexts_) {
    for (const Z3aaPipeline* pipeline : context->GetPipelinesInUse())
      LOG(WARNING) << "[Hang Recovery] Resetting " << pipeline->GetId() << " pipeline";
    // Awaits no frames, since a hung engine may never finish them.
    RETURN_IF_ERROR(context->StopPipelines(/*cancel=*/true, AwaitedFrames::kNone));  // the sensors are paused
    // A sensor that waits for its first frame's configuration goes on waiting, for the defaults.
    for (Z3aaPipeline* pipeline : context->pipelines) {
      if (pipeline->IsAcquired()) RETURN_IF_ERROR(pipeline->Release(/*graph_stopped=*/false));
    }
  }
  // The reset needs a powered engine, and so comes before PowerDown, which also informs the
  // pipelines.
  if (engine_->IsPowered()) RETURN_IF_ERROR(qmis_z3aa_->DeviceReset().status());
  RETURN_IF_ERROR(PowerDown());
  LOG(WARNING) << "[Hang Recovery] Done resetting Z3AA HW";
  return OkStatus();
}

// The second half of the recovery, valid only after ResetHw. Contexts held only for power need no
// more than the PowerUp, so the loop leaves them out.
Status Z3aaDriver::ReconfigHw() {
  LOG(WARNING) << "[Hang Recovery] Recovering Z3AA HW";
  if (!recovering_) return FailedPreconditionError("Cannot recover HW without initiating hang recovery first");
  const MutexLock lock(mutex_);
  // A reset may also happen without any active context, and then the engine stays off.
  if (CountActiveContexts() > 0) RETURN_IF_ERROR(engine_->PowerUp());
  for (const auto& context : contexts_) {
    if (!context->acquired) continue;
    context->sensor_stopped = false;  // all count anew
    RETURN_IF_ERROR(context->AcquirePipelines());
    RETURN_IF_ERROR(ConfigureContextDefaults(*context));
  }
  LOG(WARNING) << "[Hang Recovery] Done recovering Z3AA HW";
  // Cleared last, so that Process is refused until the defaults are in place. An error above
  // leaves it set.
  recovering_ = false;
  return OkStatus();
}

// The first two batches, which run before the callers are back.
Status Z3aaDriver::ConfigureContextDefaults(Z3aaContext& context) {
  // Adds up both pipelines' statistics. No input images are counted, as the defaults have none.
  int64_t bytes_per_frame = 0;
  for (const Z3aaPipeline* pipeline : context.GetPipelinesInUse()) {
    ASSIGN_OR_RETURN(const Z3aaBufferDescriptor descriptor, pipeline->MakeDefaultBufferDescriptor());
    bytes_per_frame += GetWrittenBytes(descriptor);
  }
  RETURN_IF_ERROR(engine_->AddLoad(context.requirements));  // anew: the frames before the reset no longer count
  // A context that was in standby before the hang returns to it, rather than coming back with its
  // full load.
  RETURN_IF_ERROR(engine_->SetStandby(context.index, context.power_mode == PowerMode::kStandby));
  RETURN_IF_ERROR(engine_->RaiseBytesPerFrame(context.index, bytes_per_frame));
  // The first frame of each batch: with a batch size of 4 these are frames 1 and 5, with 1 they
  // are frames 1 and 2.
  for (const int64_t frame : {1, 1 + context.requirements.batch_size}) {
    for (Z3aaPipeline* pipeline : context.GetPipelinesInUse())
      RETURN_IF_ERROR(pipeline->ConfigureDefaultsAndDropHwOutputs(frame));
  }
  return OkStatus();
}

// ---- Events

Status Z3aaDriver::HandleEvent(const QmisEvent& event) {
  // Runs on the event thread without mutex_ or contexts_mutex_. It must stay so, because drains
  // hold mutex_ while they wait for frames whose events arrive here.
  event_history_.Record(event);
  // One row for each kind of pipeline, with its two event tables and the member that holds it, so
  // that one loop serves both kinds.
  const struct {
    std::string_view name;
    const DriverEventTable& interrupts;
    const DriverEventTable& answers;
    std::unique_ptr<Z3aaPipeline> Z3aaContext::* pipeline;
  } routes[] = {{"bayer", Z3aaBayerInterrupts(), Z3aaBayerSwInterrupts(), &Z3aaContext::bayer_pipeline},
                {"PDAF", Z3aaPdafInterrupts(), Z3aaPdafSwInterrupts(), &Z3aaContext::pdaf_pipeline}};
  const bool is_interrupt = event.id.Has(QMIS_EVENT_HW);
  for (const auto& route : routes) {
    const DriverEventInfo* const info = FindEvent(is_interrupt ? route.interrupts : route.answers, event.id);
    if (info == nullptr) continue;
    // Without the logging property only the first start and end of frame are logged, which shows
    // that a stream is running without a line for each frame.
    if (is_interrupt && (log_events_ || (event.counter == 1 && IsStartOrEnd(GetZ3aaInterrupt(event.id))))) {
      LOG(INFO) << "[FEIRQ] Received Z3AA " << route.name << " event: " << info->name << " counter: " << event.counter
                << " time: " << event.timestamp_ns;
    }
    // The table entry's instance is the context's index. The PDAF tables may name only contexts
    // that have such a pipeline, as the pointer is not checked.
    return (*contexts_[info->instance].*route.pipeline)->ProcessEvent(event);
  }

  if (const DriverEventInfo* info = FindEvent(Z3aaSwInterrupts(), event.id))
    return HandleSwEvent(event, info->instance);
  // Heeded only where IsZ3aaPro() holds. There it leads to the same notification as a timeout in a
  // pipeline.
  if (const DriverEventInfo* info = FindEvent(Z3aaDebugInterrupts(), event.id); info != nullptr && IsZ3aaPro()) {
    LOG(WARNING) << "Received error interrupt " << info->name;
    if (!hang_notifier_.Notify()) LOG(ERROR) << "Hang notification callback function is nullptr.";
  }
  return UnimplementedError("Neither a SW nor a HW event! " + GetZ3aaEventName(event.id));
}

// The pipelines call this through the callback from the constructor. It always answers with an
// error, so the caller treats the missing event as a failure.
Status Z3aaDriver::HandleHangTimeout(const EventId& event) const {
  // From nanoseconds to whole milliseconds: 2,500,000,000 is logged as 2500 ms.
  LOG(WARNING) << "Z3AA hang detected at time: " << GetCurrentBootTimeNanos() / 1'000'000 << " ms";
  LOG(WARNING) << "Timeout detected for " << GetZ3aaEventName(event);
  std::ostringstream state;
  // Written before the notification, since a recovery that follows would change the state to be
  // examined.
  DumpState(state);
  LOG(WARNING) << state.str();
  if (!hang_notifier_.Notify()) LOG(WARNING) << "Hang notification callback function is nullptr.";
  return DeadlineExceededError("");
}

// Takes neither of the driver's two locks, so a timeout can be reported while another thread holds
// them. Pipelines that are not acquired are included.
void Z3aaDriver::DumpState(std::ostream& out) const {
  event_history_.Dump(AllZ3aaEvents(), out);
  for (const auto& context : contexts_) {
    for (const Z3aaPipeline* pipeline : context->pipelines) pipeline->DumpState(out);
  }
}

}  // namespace rezaz
