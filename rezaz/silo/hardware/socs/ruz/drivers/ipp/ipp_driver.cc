/*
 * Shares the IPP block between three processing contexts and decides when it is powered, how much
 * clock and bandwidth it votes for, and who owns which context. Acquiring takes a power hold,
 * records a binding, votes and starts the context; the last release undoes this through Unbind.
 * Batches are passed on to the context, and the sensor is unblocked once one is programmed. The
 * bindings are guarded by mutex_, which is let go before waiting for frames. Events arrive on a
 * separate thread, which looks them up in two tables and hands them to their context without
 * taking that mutex.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_driver.h"

#include <algorithm>
#include <utility>

#include "absl/cleanup/cleanup.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_context.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"

namespace rezaz {
namespace {

using namespace ipp;

constexpr Duration kPollLimit = Milliseconds(5);
constexpr Duration kReleaseLimit = Milliseconds(60);
constexpr Duration kStandbyLimit = Seconds(1);
constexpr Duration kPyramidLimit = Seconds(5);
// Turns a pixel rate into a clock vote: 4000 x 3000 at 30 fps is 360,000,000 pixels per second,
// hence 90,000,000 clocks.
constexpr int64_t kPixelsPerClock = 4;

// The reset bit is set, then the whole register is polled until it reads 0, for at most 5 ms.
// SwReset and the clean-up transaction share this step.
void AppendSwReset(IoEntryBuilder& io) { io.Write(0, kSwReset, 1).Poll(0, kSwReset, 0, ~0u, kPollLimit); }

// The kernel runs it when the process dies.
Status RegisterCleanUp(QmisClient& client) {
  constexpr uint32_t kIdle = 0x11;
  TransactionBuilder cleanup(&client);
  // The transaction is only submitted here; it runs when the clean-up event fires, so it must hold
  // all it needs and cannot count on code of this process.
  cleanup.SetTriggerEventId(kClientCleanupEvent).SetEmitSuccessEventId(TxEvent(0)).SetEmitErrorEventId(TxErrorEvent(0));
  AppendSwReset(cleanup);
  // The reset is written once for the whole block, but each core has its own idle status, so all
  // of them are polled.
  for (int32_t core = 0; core < kNumCores; ++core) cleanup.Poll(core, kIdlenessStatus, kIdle, ~0u, kPollLimit);
  return cleanup.BuildAndSubmit(&client).status();
}

Status EnableSwEvents(QmisClient& client, bool enable) {
  return client.UpdateEventControls(client.GetDeviceId(), GetEnabledEvents(IppSwEventTable()),
                                    enable ? kEventQueueEnable : 0);
}

int64_t GetGpBytesPerFrame(const TnrAlignData& outputs) {
  // Only the first pyramid and the first alias map are measured, so the frames of a batch are
  // taken to be of equal size. Neither list may be empty, which ProcessStatistics checks before it
  // gets here.
  const ImagePyramid& pyramid = *outputs.gaussian_pyramids.front();
  int64_t bytes = outputs.alias_maps.front()->GetSize();
  // The last level is included. Each one is sized for a single frame, because UpdateDpmVote
  // multiplies the sum by the frame rate.
  for (int level = pyramid.GetFirstLevel(); level <= pyramid.GetLastLevel(); ++level) {
    bytes +=
        image_pyramid_utils::GetBufferSizeForFrameInterleavedLevel(pyramid.GetBaseSize(), level, /*row_alignment=*/32,
                                                                   /*bits_per_pixel=*/8, /*num_frames=*/1);
  }
  return bytes;
}

}  // namespace

RuzIppDriver::RuzIppDriver(std::unique_ptr<QmisClientWithEventThread> client,
                           std::shared_ptr<DpmBandwidthController> dpm, ChipRevision chip_revision)
    : io_(std::move(client)),
      event_log_(kEnableFrontEndEventLog.Get()),
      power_(
          "ipp",
          [this] {
            // Hold and Release run these callbacks, and this class calls both with the mutex held.
            // The assertion states that here, where the lock itself is out of sight.
            mutex_.AssertHeld();
            return PowerUp();
          },
          [this] {
            mutex_.AssertHeld();
            return PowerDownLocked();
          }),
      voter_(std::move(dpm), io_.get()) {
  CHECK(io_ != nullptr);
  // A context that misses an event reports it through this, together with the recorded history of
  // what did arrive.
  const auto on_event_timeout = [this](const EventId& missed) {
    return hang_notifier_.ReportMissedEvent("IPP", missed, IppHwEventTable(), event_history_);
  };
  for (int32_t index = 0; index < kMaxNumContexts; ++index)
    processing_contexts_[index] = std::make_unique<Context>(io_.get(), index, chip_revision, on_event_timeout);
}

RuzIppDriver::~RuzIppDriver() {
  const MutexLock lock(mutex_);
  // Bindings still present are undone whatever their reference count, since no owner can use a
  // context after the driver is gone.
  for (int32_t index = 0; index < kMaxNumContexts; ++index) {
    if (bindings_[index]) Unbind(index).IgnoreError();
  }
  power_up_only_contexts_.clear();
}

// ---- Contexts

StatusOr<RuzIppProcessingContext*> RuzIppDriver::AcquireProcessingContext(const IppRequirements& requirements) {
  // Callers that want nothing but power go through AcquirePowerUpOnlyContext instead.
  CHECK(!requirements.power_up_only);
  // A context that goes to standby, or is on its way out, may have what this one needs.
  for (const auto& context : processing_contexts_) context->WaitForStandby();
  const MutexLock lock(mutex_);
  // A count of 0 marks a context whose last release is waiting for the hardware without the mutex.
  // Its slot is still taken, so an acquisition waits here until Unbind frees it and signals.
  while (std::ranges::any_of(bindings_, [](const auto& binding) { return binding && binding->ref_count == 0; }))
    context_released_.Wait(mutex_);

  // EnableGp may have come first. After a refusal the context's next owner must not wait for a pyramid.
  const absl::Cleanup forget_gp_if_free = [this, index = requirements.context_index] {
    // The clean-up object is declared after the lock and thus destroyed before it, so the mutex is
    // still held on every return path. On success the slot is bound and the setting stays.
    mutex_.AssertHeld();
    if (index >= 0 && index < kMaxNumContexts && !bindings_[index]) processing_contexts_[index]->EnableGp(false);
  };
  const auto [width, height] = requirements.bayer_input_size;
  if (requirements.max_fps == 0 || width <= 0 || height <= 0) {
    return InvalidArgumentErrorBuilder() << "IPP invalid requirement, fps " << requirements.max_fps
                                         << " bayer input width " << width << " bayer input height " << height;
  }

  for (int32_t index = 0; index < kMaxNumContexts; ++index) {
    // Acquisitions with the same binding id share one context. The first owner's size, rate and
    // vote stay in force, and only the count goes up.
    if (!bindings_[index] || bindings_[index]->source_id != requirements.binding_id) continue;
    ++bindings_[index]->ref_count;
    return processing_contexts_[index].get();
  }

  // Refusals come before the power hold, so a request that cannot be met never switches the block
  // on.
  RETURN_IF_ERROR(CheckAllocation(requirements));
  ASSIGN_OR_RETURN(PowerHold power, power_.Hold(), "IPP PowerUp failed");
  const int32_t index = requirements.context_index;
  // The binding must exist before the vote, which sums over the bindings. The product is computed
  // in 64 bits, as 8000 x 6000 at 60 fps is 2,880,000,000 and would overflow an int32_t.
  bindings_[index] = Binding{.source_id = requirements.binding_id,
                             .pixel_rate = int64_t{width} * height * requirements.max_fps,
                             .fps = requirements.max_fps,
                             .power = std::move(power)};
  Status status = UpdateDpmVote();
  if (status.ok()) status = processing_contexts_[index]->Start(requirements);
  if (!status.ok()) {
    // Unbind takes back the binding, the vote and the power hold alike, whether the vote or the
    // start failed. Its own error is dropped in favour of the one that caused it.
    Unbind(index).IgnoreError();
    return status;
  }
  hang_notifier_.Adopt(requirements.hang_notification_callback);
  return processing_contexts_[index].get();
}

Status RuzIppDriver::CheckAllocation(const IppRequirements& requirements) const {
  if (std::ranges::all_of(bindings_, [](const auto& binding) { return binding.has_value(); }))
    return ResourceExhaustedError("IPP run out of hardware contexts.");
  const int32_t index = requirements.context_index;
  // The index must be known to be in range before it selects a line buffer below, so this test has
  // to stay ahead of the width test. A width equal to the buffer's is accepted.
  if (index < 0 || index >= kMaxNumContexts || bindings_[index]) {
    return ResourceExhaustedErrorBuilder() << "IPP failed to allocate processing context:  raw: " << requirements.raw
                                           << " stats: " << requirements.stats;
  }
  if (requirements.bayer_input_size.width <= kLineBufferWidths[index]) return OkStatus();
  return ResourceExhaustedErrorBuilder() << "IPP line buffer is not big enough, input width: "
                                         << requirements.bayer_input_size.width
                                         << " line buffer size: " << kLineBufferWidths[index];
}

Status RuzIppDriver::ReleaseProcessingContext(RuzIppProcessingContext* context) {
  CHECK(context != nullptr);
  {
    const MutexLock lock(mutex_);
    std::optional<Binding>& binding = bindings_[context->index()];
    CHECK(binding && binding->ref_count > 0) << "context->acquired";
    // With two owners the first release lowers the count to 1 and returns. The second lowers it to
    // 0, which keeps new owners out while the code below runs without the mutex.
    if (--binding->ref_count > 0) return OkStatus();
  }
  context->SetWatching(false);
  // A timeout is only logged, because the context has to be stopped and its slot freed in any
  // case.
  if (const Status status = context->WaitForProcessingDone(kReleaseLimit, front_end_hang_); !status.ok())
    LOG(WARNING) << "Failed to wait for context " << context->index() << " done. " << status;
  // This comes before Unbind frees the slot; done later, it could wipe out an EnableGp meant for
  // the next owner.
  context->EnableGp(false);
  const MutexLock lock(mutex_);
  return Unbind(context->index());
}

// Every step is taken, whatever fails.
Status RuzIppDriver::Unbind(int32_t index) {
  // The hold is moved out first, since resetting the binding would otherwise drop it while the
  // context still has to be stopped.
  PowerHold power = std::move(bindings_[index]->power);
  bindings_[index].reset();
  // Waiters cannot go on before the caller lets go of the mutex, so they find the context stopped
  // although the signal comes first.
  context_released_.SignalAll();
  // A braced list is evaluated from left to right: the context stops, the vote is lowered without
  // it, and the power goes last. The first error in that order is returned.
  const Status steps[] = {processing_contexts_[index]->Stop(), UpdateDpmVote(),
                          Annotate(power.Release(), "IPP PowerDown failed")};
  for (const Status& status : steps) RETURN_IF_ERROR(status);
  return OkStatus();
}

StatusOr<RuzIppDriver::PowerUpOnlyContext*> RuzIppDriver::AcquirePowerUpOnlyContext() {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(PowerHold power, power_.Hold());
  // The vector owns the contexts through pointers, so the address handed out stays valid when the
  // vector grows.
  return power_up_only_contexts_.emplace_back(std::make_unique<PowerUpOnlyContext>(std::move(power))).get();
}

Status RuzIppDriver::ReleasePowerUpOnlyContext(PowerUpOnlyContext* context) {
  CHECK(context != nullptr);
  const MutexLock lock(mutex_);
  const auto found = std::ranges::find(power_up_only_contexts_, context, &std::unique_ptr<PowerUpOnlyContext>::get);
  CHECK(found != power_up_only_contexts_.end()) << "Trying to release unknown power-up only context";
  // Released explicitly rather than by the erase, so that an error of powering down reaches the
  // caller.
  const Status status = context->power.Release();
  power_up_only_contexts_.erase(found);
  return status;
}

StatusOr<int32_t> RuzIppDriver::GetIppChannel(const RuzIppProcessingContext* context) const {
  CHECK(context != nullptr);
  const MutexLock lock(mutex_);
  CHECK(bindings_[context->index()].has_value()) << "context->acquired";
  return context->index();
}

void RuzIppDriver::EnableGp(int32_t context_index) {
  CHECK_GE(context_index, 0);
  CHECK_LT(context_index, kMaxNumContexts);
  // No lock is needed to reach the context, as the array does not change after construction.
  processing_contexts_[context_index]->EnableGp(true);
}

Status RuzIppDriver::UpdatePowerMode(RuzIppProcessingContext* context, PowerMode mode, int64_t frame_number,
                                     bool incomplete_request) {
  CHECK(context != nullptr);
  if (mode < PowerMode::kNormal || mode > PowerMode::kStandby)
    return InvalidArgumentErrorBuilder() << "Invalid power mode " << static_cast<int>(mode);
  {
    const MutexLock lock(mutex_);
    std::optional<Binding>& binding = bindings_[context->index()];
    CHECK(binding.has_value()) << "context->acquired";
    // The new mode is stored and compared with the old one in a single step. A repeated mode ends
    // here, unless an incomplete request still has to be handled.
    if (std::exchange(binding->power_mode, mode) == mode && !incomplete_request) return OkStatus();
  }
  context->SetWatching(mode != PowerMode::kStandby);
  if (mode == PowerMode::kStandby) {
    // Waits without the mutex, for up to a second. A request that is both standby and incomplete
    // takes this branch alone, in which the sensor's blocker is released anyway.
    RETURN_IF_ERROR(context->WaitForProcessingDone(kStandbyLimit, front_end_hang_));
    context->ReleaseRecoveryBlockerInStandby();
  } else if (incomplete_request) {
    context->HandleIncompleteRequest(frame_number);
  }
  const MutexLock lock(mutex_);
  return UpdateDpmVote();
}

Status RuzIppDriver::UpdateDpmVote() {
  BlockVote vote;
  for (const std::optional<Binding>& binding : bindings_) {
    if (!binding) continue;
    // Each bound context counts towards the clock, also in standby, but only those out of standby
    // count towards write bandwidth. Pyramids of 10 MB at 30 fps add 300 MB per second.
    vote.clock += binding->pixel_rate / kPixelsPerClock;
    if (binding->power_mode != PowerMode::kStandby) vote.write += binding->gp_bytes_per_frame * binding->fps;
  }
  vote.peak = vote.real_time = vote.write;
  return voter_.Vote(vote);
}

// ---- Batches

StatusOr<int64_t> RuzIppDriver::ProcessRaw(RuzIppProcessingContext* context, std::optional<int64_t> target_frame,
                                           const Image& raw_image, const IppRawConfig& config, int32_t batch_size,
                                           IppRawOutput& output) {
  const PerfTrace trace(0, "IppDriver-ProcessRaw");
  if (context == nullptr) return InvalidArgumentError("IPP got null context when process raw");
  CHECK_LE(batch_size, kMaxNumBatchFrames);
  ASSIGN_OR_RETURN(const int64_t number, context->ProcessRaw(target_frame, raw_image, config, batch_size, output));
  // Reached only when the batch has been programmed, so after a failure above, this call leaves
  // the sensor blocked.
  RETURN_IF_ERROR(context->ReleaseSensorStartBlocker())
      << "IPP(" << context->index() << ") failed to release sensor start blocker";
  return number;
}

StatusOr<int64_t> RuzIppDriver::ProcessStatistics(RuzIppProcessingContext* context, std::optional<int64_t> target_frame,
                                                  int32_t batch_size, bool no_wait, const IppGpInput& input,
                                                  const TnrAlignData& outputs, CamDataDump* dump_data) {
  const PerfTrace trace(0, "IppDriver-ProcessStatistics");
  CHECK(outputs.align_stats != nullptr);
  CHECK_EQ(outputs.alias_maps.size(), outputs.gaussian_pyramids.size());
  CHECK(!outputs.alias_maps.empty());
  // The steps that may fail are gathered in a lambda, so that each early return passes through the
  // one place below that signals the fences with the error. Otherwise a consumer could wait for a
  // pyramid that never comes.
  const auto program = [&]() -> StatusOr<int64_t> {
    if (context == nullptr) return InvalidArgumentError("IPP got null context when processing stats");
    CHECK(context->IsGpEnabled());
    // The vote is raised before the batch is programmed, so that the bandwidth has been asked for
    // when the pyramids are written.
    RETURN_IF_ERROR(UpdateGpBandwidth(*context, outputs))
        << "IPP(" << context->index() << ") update bandwidth for GP failed";
    return context->ProcessGp(target_frame, batch_size, input, outputs, dump_data);
  };
  const StatusOr<int64_t> number = program();
  if (!number.ok()) {
    SignalTnrAlignData(outputs, number.status());
    return number;
  }
  RETURN_IF_ERROR(context->ReleaseSensorStartBlocker())
      << "IPP(" << context->index() << ") failed to release sensor start blocker";
  if (!no_wait)
    RETURN_IF_ERROR(Fence::WaitWithTimeout(outputs.align_stats.get(), kPyramidLimit)) << "Wait fence failed";
  return number;
}

Status RuzIppDriver::UpdateGpBandwidth(const Context& context, const TnrAlignData& outputs) {
  const MutexLock lock(mutex_);
  std::optional<Binding>& binding = bindings_[context.index()];
  if (!binding) return FailedPreconditionError("The context is not acquired");
  // The size is kept in the binding, so later votes caused by other contexts include it as well.
  binding->gp_bytes_per_frame = GetGpBytesPerFrame(outputs);
  return UpdateDpmVote();
}

StatusOr<std::array<float, 4>> RuzIppDriver::GetDynamicBlackLevel(
    ColorFilterArrangement arrangement, const std::shared_ptr<const TuningBlock>& blc_tuning) {
  ASSIGN_OR_RETURN(const zeruzeve::BayerPattern pattern, ColorFilterArrangementToBayerPattern(arrangement));
  if (blc_tuning == nullptr) return InvalidArgumentError("Blc tuning block is empty.");
  return GetBlcBlackLevel(*blc_tuning, pattern);
}

void RuzIppDriver::CompareCounts(RuzIppProcessingContext* context, const FrameEvent& link_start) {
  if (context->IsBehind(link_start)) miscount_notifier_.Notify();
}

Status RuzIppDriver::Flush(RuzIppProcessingContext* context) {
  CHECK(context != nullptr);
  context->Flush();
  return OkStatus();
}

// ---- Power

Status RuzIppDriver::PowerUp() {
  const PerfTrace trace(0, "IppDriver-PowerUp");
  RETURN_IF_ERROR(io_->DeviceEnable()) << "IPP DeviceEnable failed";
  // The event thread starts before the hardware is set up, so that no event of the start is left
  // without a reader. If StartHw fails, PowerDownLocked undoes both this and the device enable.
  event_thread_ = io_->AcquireEventThread([this](const QmisEvent& event) { return HandleEvent(event); });
  const Status status = StartHw();
  if (!status.ok()) PowerDownLocked().IgnoreError();
  return status;
}

Status RuzIppDriver::StartHw() {
  const PerfTrace trace(5, "IppDriver-Device Enable And Reset");
  // The transaction outlives a power cycle, so it is registered once. The flag is set only after
  // success, and a failed attempt is repeated at the next power-up.
  if (!cleanup_armed_) RETURN_IF_ERROR(RegisterCleanUp(*io_)) << "IPP RegisterCleanUp failed";
  cleanup_armed_ = true;  // it stays until the device is closed
  RETURN_IF_ERROR(SwReset()) << "IPP SwReset failed when PowerUp";
  RETURN_IF_ERROR(InitCommonRegisters()) << "IPP init common registers failed when PowerUp";
  RETURN_IF_ERROR(EnableSwEvents(*io_, true)) << "IPP enable sw events failed.";
  ASSIGN_OR_RETURN(const uint64_t version, io_->RegisterRead(0, kIpIspVersion));
  // A value of 0x02010003 is logged as 2.1.3.
  LOG(INFO) << "IPP Version: " << fmt::format("{}.{}.{}", version >> 24 & 0xFF, version >> 16 & 0xFF, version & 0xFFFF);
  return OkStatus();
}

// The block is off also after a failure.
Status RuzIppDriver::PowerDownLocked() {
  const PerfTrace trace(0, "IppDriver-PowerDownLocked");
  // The handle also serves as the mark that the block is powered, which ResetHw and ReconfigHw
  // test. Callbacks are cleared here too, so each power-up begins without any.
  event_thread_ = nullptr;
  hang_notifier_.Clear();
  // The status is kept until the end, so that the device is disabled and left-over events are
  // drained even if this fails.
  const Status status = EnableSwEvents(*io_, false);
  io_->DeviceDisable();
  DrainPendingEvents(io_.get());
  return Annotate(status, "IPP disable sw events failed.");
}

Status RuzIppDriver::SwReset() {
  IoEntryBuilder io(io_.get());
  AppendSwReset(io);
  return Annotate(io.Submit().status(), "Sw reset failed");
}

Status RuzIppDriver::InitCommonRegisters() {
  static constexpr RegisterValue kSequence[] = {{0, kIpProcessing, 1}, {0, kIpRolSelect, 0x3FF}, {0, kIpRolMode, 1}};
  return IoEntryBuilder(io_.get()).Write(kSequence).Submit().status();
}

// ---- Hang recovery

Status RuzIppDriver::ResetHw() {
  LOG(INFO) << "[Hang Recovery] Resetting IPP HW";
  const MutexLock lock(mutex_);
  if (event_thread_ == nullptr) return FailedPreconditionError("IPP not powered on");
  RETURN_IF_ERROR(SwReset()) << "IPP SwReset failed";
  for (int32_t index = 0; index < kMaxNumContexts; ++index) {
    // The reset hits the whole block, so each bound context is told, including one whose release
    // is still waiting. ReconfigHw skips that one, as nobody will use it again.
    if (bindings_[index]) RETURN_IF_ERROR(processing_contexts_[index]->ResetHw());
  }
  LOG(INFO) << "[Hang Recovery] Done resetting IPP HW";
  return OkStatus();
}

Status RuzIppDriver::ReconfigHw(const std::shared_ptr<PerCameraBarrier>& recovery_barrier) {
  LOG(INFO) << "[Hang Recovery] Reconfig IPP HW";
  const MutexLock lock(mutex_);
  if (event_thread_ == nullptr) return FailedPreconditionError("IPP not powered on");
  // The common registers are written anew after the reset and before any context is started on top
  // of them.
  RETURN_IF_ERROR(InitCommonRegisters()) << "IPP init common registers failed when Reconfig";
  for (int32_t index = 0; index < kMaxNumContexts; ++index) {
    if (!bindings_[index] || bindings_[index]->ref_count == 0) continue;
    RETURN_IF_ERROR(processing_contexts_[index]->ReconfigHw(*recovery_barrier));
    // A context in standby expects no frames, so it is started again without being watched.
    processing_contexts_[index]->SetWatching(bindings_[index]->power_mode != PowerMode::kStandby);
  }
  LOG(INFO) << "[Hang Recovery] Done reconfig IPP HW";
  return OkStatus();
}

bool RuzIppDriver::HasRecoveryBlocker() const {
  return std::ranges::any_of(processing_contexts_, &Context::HasRecoveryBlocker);
}

// ---- Events

Status RuzIppDriver::HandleEvent(const QmisEvent& event) {
  // Recorded before the lookup, so the history also shows events that neither table knows.
  event_history_.Record(event);
  // Software events are the answers to submitted transactions. They go to the context named by the
  // table entry and skip the interrupt log below.
  if (const DriverEventInfo* info = FindEvent(IppSwEventTable(), event.id))
    return processing_contexts_[info->instance]->HandleAnswer(event, *info);

  const DriverEventInfo* info = FindEvent(IppHwEventTable(), event.id);
  if (info == nullptr) return UnknownErrorBuilder() << "Unrecognized event: " << event.id;
  if (event_log_)
    LOG(INFO) << "[FEIRQ] Received IPP event: " << info->name << " counter: " << event.counter
              << " time: " << event.timestamp_ns;
  // HandleInterrupt returns true when the context's count no longer fits the frames; CompareCounts
  // reports through the same notifier.
  if (processing_contexts_[info->instance]->HandleInterrupt(event, *info)) miscount_notifier_.Notify();
  return OkStatus();
}

}  // namespace rezaz
