/*
 * Runs one camera stream's share of the CSI block: its link, its write DMAs and the blockers that
 * hold its sensor. SetRouting comes first, as it creates the DMA drivers that the other methods
 * loop over. A frame then goes through ProcessCsisWdma or ProcessZslWdma to OnProgrammed, which
 * lets frames pass and the sensor start once the attached DMAs have their first buffers. Events
 * come back through the Handle methods. Standby waits on the barrier until the DMAs are idle, and
 * StopHw clears the flags so that the next start begins anew.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_context.h"

#include <algorithm>
#include <map>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_link.h"

namespace rezaz {
namespace {

using Images = CsiOutputImages::Images;

constexpr Duration kFlushLimit = Milliseconds(300);

// Null when profiling is off, which TickFrameRate checks before each use.
std::unique_ptr<CommonProfilerAdapter> MakeProfiler(const CsiSettings& settings) {
  constexpr int32_t kPrintFrameRates = 8;
  if (!settings.frame_rate_profiling) return nullptr;
  auto profiler = CommonProfilerAdapter::Create(kPrintFrameRates);
  profiler->SetFrameRateInterval(settings.profiling_interval_seconds);
  return profiler;
}

// An image list may hold empty places, so its size does not tell whether there is anything to
// write.
bool HasImage(const Images& images) {
  return std::ranges::any_of(images, [](const auto& image) { return image != nullptr; });
}

// Ends the images' fences with the error, so that whoever waits for a frame that will not be
// written is woken.
void Fail(const Images& images, const Status& error) {
  for (const std::shared_ptr<Image>& image : images) {
    if (image != nullptr) image->SignalFences(error);
  }
}

// For steps that all run, whatever fails.
void KeepFirstError(Status& first, const Status& next) {
  if (first.ok()) first = next;
}

}  // namespace

CsiContext::CsiContext(std::optional<uint32_t> binding_id, CsiDevice* device, CsiSensorBlockers* blockers,
                       DpmBandwidthController* dpm, WatchdogHandler on_hang)
    : binding_id_(binding_id),
      device_(*device),
      blockers_(*blockers),
      dpm_(*dpm),
      profiler_(MakeProfiler(device->settings())),
      frames_(device, &routing_, std::move(on_hang)),
      barrier_("CsiProcessingBarrier", [this] { return IsContextIdle(); }) {}

std::string CsiContext::LogPrefix() const { return "Camera ID(" + routing_.GetCameraText() + ") "; }

void CsiContext::TickFrameRate(std::string_view point) {
  if (profiler_ == nullptr) return;
  profiler_->TickFrameRate(routing_.camera_id ? fmt::format("CSI_{} {}", routing_.GetCameraText(), point)
                                              : fmt::format("CSI {}", point));
}

// Lists the attached DMAs in a fixed order. With none attached the loops over it do nothing, and
// checks such as IsContextIdle hold.
CsiContext::Wdmas CsiContext::wdmas() const {
  Wdmas attached;
  for (CsiWdmaDriver* wdma : {csis_wdma_.get(), pdp_wdma_.get(), zsl_wdma_.get()}) {
    if (wdma != nullptr) attached.push_back(wdma);
  }
  return attached;
}

// A route that is gone destroys its DMA driver, while a route that stays keeps the driver and the
// batches it holds.
void CsiContext::SetRouting(CsiRouting routing) {
  routing_ = std::move(routing);
  const auto attach = [&](std::unique_ptr<CsiWdmaDriver>& wdma, const std::optional<CsiWdmaRoute>& route) {
    if (!route) {
      wdma = nullptr;
    } else if (wdma == nullptr) {
      // This is the address of the optional inside routing_, not of a copy, so a driver that is
      // kept sees the route of a later SetRouting.
      wdma = std::make_unique<CsiWdmaDriver>(&device_, &routing_, &route);
    }
  };
  attach(csis_wdma_, routing_.csis_wdma);
  attach(pdp_wdma_, routing_.pdp_wdma);
  attach(zsl_wdma_, routing_.zsl_wdma);
}

// ---- Start and stop

// All but letting frames pass. A sensor may run already, when a camera takes it over from its twin, and its first frame
// would come before the DMAs have their batches.
Status CsiContext::StartHw() {
  if (started_) return OkStatus();
  QmisClient& client = device_.client();
  RETURN_IF_ERROR(EnableLinkInterrupts(client, routing_, true));
  for (CsiWdmaDriver* wdma : wdmas()) RETURN_IF_ERROR(wdma->EnableDmaEvents(true));
  RETURN_IF_ERROR(ConfigureLink(client, routing_, device_.settings()));
  RETURN_IF_ERROR(device_.ConfigureCommonDma());
  for (CsiWdmaDriver* wdma : wdmas()) RETURN_IF_ERROR(wdma->InitializeDma());
  // Set last: when a step above fails, the next call runs the whole sequence again.
  started_ = true;
  return OkStatus();
}

Status CsiContext::PassFrames() {
  RETURN_IF_ERROR(StartHw());
  // A second call must not enable the link again, as OnProgrammed comes here for every frame once
  // the first buffers are in.
  if (passes_frames_) return OkStatus();
  RETURN_IF_ERROR(SetLinkEnabled(device_.client(), routing_, true));
  passes_frames_ = true;
  return OkStatus();
}

// Runs every step even after an error and returns the first one, so a link that fails to stop does
// not keep the DMAs from being disabled.
Status CsiContext::StopHw(const Status& abort) {
  QmisClient& client = device_.client();
  // Cleared before the hardware is touched, so that even after a failed stop the next StartHw goes
  // through all its steps.
  started_ = passes_frames_ = false;
  frames_.SetWatching(false);
  Status status = EnableLinkInterrupts(client, routing_, false);
  for (CsiWdmaDriver* wdma : wdmas()) KeepFirstError(status, wdma->EnableDmaEvents(false));
  KeepFirstError(status, StopLink(client, routing_, device_.settings()));
  for (CsiWdmaDriver* wdma : wdmas()) wdma->Disable(abort);
  frames_.Reset();
  flush_deadline_ns_ = 0;
  // The batches of the old run no longer count: the next start needs a first buffer for each DMA
  // path again.
  is_first_csi_dma_buffer_programmed_ = is_first_zsl_dma_buffer_programmed_ = false;
  // Disabling the DMAs may have left nothing in flight, and then a waiting standby need not sit
  // out its limit.
  barrier_.OpenIfIdle();
  return status;
}

// A wait for the requests that fails is only logged, since the cleanup goes on regardless. The
// result is that of the link becoming idle, and it is not asked for when the hardware was never
// started.
Status CsiContext::Drain() {
  const PerfTrace trace(0, "CsiContext-WaitUntilInflightRequestDone-at-Cleanup");
  frames_.SetWatching(false);
  if (const Status status = WaitUntilInflightRequestDone(); !status.ok())
    LOG(WARNING) << "Failed to wait until context " << binding_id_.value_or(0) << " done. " << status;
  return started_ ? frames_.WaitUntilCsiIdle() : OkStatus();
}

Status CsiContext::Release() {
  const PerfTrace trace(0, "CsiContext-Release");
  // Nothing is routed, so there is neither a link to stop nor a connection to undo.
  if (routing_.usage == 0) return OkStatus();
  LOG(INFO) << LogPrefix() << "CleanupContextLocked() +++ ";
  // Lifted before the hardware stops, so the sensor is not kept waiting on a context that is going
  // away.
  blockers_.AllowStop(routing_);
  Status status = StopHw(AbortedError("image aborted"));
  KeepFirstError(status, DisconnectPdp(device_.client(), routing_));
  if (routing_.camera_id) dpm_.SetSensorVoteFlag(*routing_.camera_id, true);
  if (recovery_blocker_.IsHeld()) {
    LOG(ERROR) << "[Hang Recovery] Recovery blocker still not release during CleanupContextLocked.";
    // Forced, because StopHw has just cleared the flags that an ordinary release checks, and no
    // further batch would come to set them.
    ReleaseRecoveryBlocker(/*force=*/true);
  }
  LOG(INFO) << LogPrefix() << "CleanupContextLocked() --- ";
  return status;
}

// Stops the hardware but, unlike Release, leaves the pre-processor connected and the sensor's
// blockers alone, since ReconfigHw starts the same routing again.
Status CsiContext::ResetHw() {
  LOG(INFO) << LogPrefix() << "Reset HW for the recovery.";
  RETURN_IF_ERROR(StopHw(AbortedError("image aborted")));
  LOG(INFO) << LogPrefix() << "Reset HW done.";
  return OkStatus();
}

Status CsiContext::ReconfigHw(PerCameraBarrier& recovery_barrier) {
  LOG(INFO) << LogPrefix() << "Reconfig HW for the recovery.";
  RETURN_IF_ERROR(ConfigureWdmaInput(device_.client(), routing_));
  frames_.SetWatching(power_mode_ != PowerMode::kStandby);
  // The link passes frames before any batch is programmed. The blocker taken below holds the
  // sensor back until OnProgrammed finds the first buffers in place.
  RETURN_IF_ERROR(PassFrames());
  abort_on_timeout_ = false;
  // Without a link there is no sensor of its own to hold back.
  if (!routing_.HasLink()) return OkStatus();
  if (!routing_.camera_id)
    return InvalidArgumentErrorBuilder() << "Csi(" << *binding_id_ << ") Camera id is not specified";
  // Replace and not Acquire: a blocker left from an earlier recovery must give way to one of this
  // recovery's barrier.
  RETURN_IF_ERROR(
      recovery_blocker_.Replace(recovery_barrier, *routing_.camera_id, "CsiRecoveryOnCam" + routing_.GetCameraText()))
      << "Csi(" << *binding_id_ << ") failed to create recovery blocker";
  LOG(INFO) << LogPrefix() << "Reconfig HW done.";
  return OkStatus();
}

// ---- Batches

StatusOr<std::vector<CsiDmaBatch>> CsiContext::MakeBatches(const CsiOutputImages& outputs) const {
  // One row for each kind of output, with the DMA channel that carries it in this routing. A row
  // without images is skipped, so its channel does not matter.
  struct Output {
    const Images* images;
    CsiStream stream;
    int32_t channel;  // -1: the sensor does not send that stream
    std::string_view error;
  };
  // Phase detection data and image statistics can both claim channel 3. Phase detection wins, and
  // statistics images that come along anyway are failed below.
  const bool pd_on_channel_3 = routing_.FindPdStreamOnChannel(3) != nullptr;
  absl::InlinedVector<Output, 6> rows = {
      {&outputs.images, kImageStream, 0, "Error processing DMA bayer image vector"},
      {&outputs.embedded_data_images, kEmbeddedStream, routing_.sensor_output.embedded_data ? 2 : -1,
       "Error processing DMA embedded data vector"},
      {&outputs.image_stats_images, kImageStatsStream, routing_.csi_info.image_stats && !pd_on_channel_3 ? 3 : -1,
       "Error processing DMA image stats data vector"},
      {&outputs.secondary_images, kImageStream, -1, ""}};
  for (const auto& [type, images] : outputs.pd_images) {
    const CsiRouting::PdStream* const stream = routing_.FindPdStream(type);
    rows.push_back(
        {&images, kPdStream, stream != nullptr ? stream->channel : -1, "Error processing DMA Sparse PD image vector"});
  }

  std::vector<CsiDmaBatch> batches;
  for (const auto& [images, stream, channel, error] : rows) {
    if (!HasImage(*images)) continue;
    // Fails just the images of this row; the others still get their batches and the frame goes on.
    if (channel < 0) {
      Fail(*images, UnimplementedError("No channel of the CSI write DMA carries this stream"));
      continue;
    }
    ASSIGN_OR_RETURN(batches.emplace_back(), CsiDmaBatch::Make(device_.client(), stream, channel, *images), error);
  }
  return batches;
}

StatusOr<int64_t> CsiContext::ProcessCsisWdma(int64_t num_frames, int64_t target_frame, Duration target_frame_time,
                                              const CsiOutputImages& outputs) {
  // Frames are still programmed while the blocker is held, as their first buffers are what
  // releases it.
  if (recovery_blocker_.IsHeld()) {
    LOG(INFO) << "[Hang Recovery] Recovery blocker still not released for cam" << routing_.GetCameraText()
              << ", target frame: " << target_frame;
  }
  // Comes before anything that can fail, and also for a frame without images: the watch needs the
  // frame time to tell a long exposure from a hang.
  frames_.OnFrameProgrammed(target_frame_time);
  RETURN_IF_ERROR(StartHw());
  // The link's own DMA comes first, and that of the pre-processor is used when there is no other.
  // With neither, no batches are made.
  CsiWdmaDriver* const wdma = csis_wdma_ != nullptr ? csis_wdma_.get() : pdp_wdma_.get();
  std::vector<CsiDmaBatch> batches;
  if (wdma != nullptr) {
    ASSIGN_OR_RETURN(batches, MakeBatches(outputs));
  }

  // Stays 0 when there is nothing to write. Such a frame still reaches OnProgrammed and counts as
  // the first buffer, so a request without images does not hold up the sensor.
  StatusOr<int64_t> frame = 0;
  if (!batches.empty()) {
    RETURN_IF_ERROR(wdma->CheckNotEnqueued(batches));
    frame = wdma->ConfigureDma(std::move(batches), num_frames, target_frame, target_frame_time);
  }
  // The caller's images must not be left with open fences. secondary_images is not in the list,
  // because MakeBatches has failed those already.
  if (!frame.ok()) {
    const Status late = InternalError("Transaction submited too late to program target frame");
    for (const Images* images : {&outputs.images, &outputs.embedded_data_images, &outputs.image_stats_images})
      Fail(*images, late);
    for (const auto& [type, images] : outputs.pd_images) Fail(images, late);
    return frame;
  }
  RETURN_IF_ERROR(OnProgrammed(is_first_csi_dma_buffer_programmed_));
  return frame;
}

StatusOr<int64_t> CsiContext::ProcessZslWdma(int64_t num_frames, int64_t target_frame, Duration target_frame_time,
                                             const Images& images) {
  // Unlike ProcessCsisWdma, which accepts a frame without outputs, this path has a single output
  // and nothing to do without it.
  if (!HasImage(images)) return InvalidArgumentError("processed_raw_output_image buffer cannot be empty");
  if (recovery_blocker_.IsHeld()) {
    LOG(INFO) << "[Hang Recovery] Recovery blocker still not release in ProcessZslWdma for cam"
              << routing_.GetCameraText() << ", target_frame : " << target_frame;
  }
  frames_.OnFrameProgrammed(target_frame_time);
  RETURN_IF_ERROR(StartHw());
  if (zsl_wdma_ == nullptr) return InvalidArgumentError("Zsl wdma not acquired.");

  std::vector<CsiDmaBatch> batches(1);
  ASSIGN_OR_RETURN(batches[0], CsiDmaBatch::Make(device_.client(), kImageStream, 0, images),
                   "Error processing DMA ZSL image vector");
  RETURN_IF_ERROR(zsl_wdma_->CheckNotEnqueued(batches));
  const StatusOr<int64_t> frame =
      zsl_wdma_->ConfigureDma(std::move(batches), num_frames, target_frame, target_frame_time);
  if (!frame.ok()) {
    Fail(images, InternalError("ZSL Transaction submited too late to program target frame"));
    return frame;
  }
  TickFrameRate("ProcessZslWdma");
  RETURN_IF_ERROR(OnProgrammed(is_first_zsl_dma_buffer_programmed_));
  return frame;
}

// ---- The sensor's start

bool CsiContext::AreFirstBuffersProgrammed() const {
  // A path without a DMA counts as ready. With both a link DMA and a ZSL DMA routed, the first
  // link batch alone gives false, and the first ZSL batch then makes it true.
  const bool csi_ready = is_first_csi_dma_buffer_programmed_ || (csis_wdma_ == nullptr && pdp_wdma_ == nullptr);
  return csi_ready && (is_first_zsl_dma_buffer_programmed_ || zsl_wdma_ == nullptr);
}

Status CsiContext::OnProgrammed(std::atomic<bool>& is_first_buffer_programmed) {
  // Set before the check, since this batch may be the one that completes the set.
  is_first_buffer_programmed = true;
  if (AreFirstBuffersProgrammed()) {
    // The link is opened before the sensor may start; the other way round, its first frames could
    // be lost.
    Status status = PassFrames();
    if (status.ok()) status = ReleaseSensorStartBlocker();
    if (!status.ok()) {  // and their memory is given back
      for (CsiWdmaDriver* wdma : wdmas()) wdma->AbortPendingBuffers(status);
      return status;
    }
  }
  ReleaseRecoveryBlocker(/*force=*/false);
  return OkStatus();
}

// Trades the hold on the sensor's start for one on its stop. Later calls return at once, until
// SetPowerMode leaves standby and clears the flag.
Status CsiContext::ReleaseSensorStartBlocker() {
  if (start_blocker_released_ || !routing_.camera_id) return OkStatus();
  dpm_.SetSensorVoteFlag(*routing_.camera_id, false);
  blockers_.AllowStart(routing_);
  RETURN_IF_ERROR(blockers_.BlockStop(routing_));
  // Set after BlockStop has succeeded, so that a failure lets the next call try again.
  start_blocker_released_ = true;
  LOG(INFO) << LogPrefix() << "released sensor start blocker";
  return OkStatus();
}

void CsiContext::ReleaseRecoveryBlocker(bool force) {
  if (!recovery_blocker_.IsHeld()) return;
  // The first buffers of all attached paths are needed; otherwise the restarted sensor would send
  // frames that one DMA has no place for. Force skips this when no more batches are expected.
  if (!force && !AreFirstBuffersProgrammed()) {
    LOG(INFO) << "[Hang Recovery] Csi have pending configurations for cam " << routing_.GetCameraText()
              << " is zsl ready? " << is_first_zsl_dma_buffer_programmed_ << " is csi wdma ready? "
              << is_first_csi_dma_buffer_programmed_;
    return;
  }
  LOG(INFO) << "[Hang Recovery] Csi first configuration completed, release recovery blocker for cam "
            << routing_.GetCameraText() << ", force release = " << force;
  recovery_blocker_.Release();
}

bool CsiContext::HasRecoveryBlocker() const {
  if (!recovery_blocker_.IsHeld()) return false;
  LOG(INFO) << "[Hang Recovery] cam(" << routing_.GetCameraText() << "), Recovery blocker still not release, "
            << " is zsl ready? " << is_first_zsl_dma_buffer_programmed_ << " is csi wdma ready? "
            << is_first_csi_dma_buffer_programmed_;
  return true;
}

// ---- Standby and flush

Status CsiContext::SetPowerMode(PowerMode mode, int64_t frame_number, bool incomplete_request) {
  // The exchange yields the old mode in the same step, which the check for leaving standby needs
  // below. The event thread reads the new mode while the wait for standby is still running.
  const PowerMode before = power_mode_.exchange(mode);
  frames_.SetWatching(mode != PowerMode::kStandby);
  if (mode == PowerMode::kStandby) {
    RETURN_IF_ERROR(WaitUntilInflightRequestDone());
    // After standby no batch is due that would release it in the ordinary way.
    ReleaseRecoveryBlocker(/*force=*/true);
    return OkStatus();
  }
  if (before == PowerMode::kStandby) {  // which has blocked the sensor's start again
    start_blocker_released_ = is_first_csi_dma_buffer_programmed_ = is_first_zsl_dma_buffer_programmed_ = false;
  }
  RETURN_IF_ERROR(blockers_.BlockStop(routing_));
  // The first buffers may never all come for such a request, so the sensor's start cannot wait for
  // OnProgrammed.
  if (incomplete_request) {
    LOG(INFO) << "incomplete_request detected on frame " << frame_number
              << " this request will be flush, release sensor start blocker now";
    blockers_.AllowStart(routing_);
  }
  return OkStatus();
}

// Also the barrier's idle check, where it runs under the barrier's lock, so it must not call the
// barrier itself.
bool CsiContext::IsContextIdle() const { return std::ranges::all_of(wdmas(), &CsiWdmaDriver::IsIdle); }

Status CsiContext::WaitUntilInflightRequestDone() {
  // Done before the idle check, so that a first batch that has failed does not make the context
  // wait for it.
  for (CsiWdmaDriver* wdma : wdmas()) wdma->DropFailedFirstBatch();
  if (!IsContextIdle()) {
    const Duration limit = GetDrainLimit();
    LOG(INFO) << "CSI context " << *binding_id_ << " start to wait [" << PendingBuffersToString() << "] for " << limit;
    // At most 2 s of the limit are stretched, and the result is never below the limit itself: 5 s
    // becomes the larger of 5 s and the stretched 2 s.
    const Duration stretched = std::max(limit, Stretched(std::min(limit, Seconds(2))));
    // If the pending buffers could be dropped, the context counts as done and the sensor may stop.
    // On an error the method returns here, with the stop still blocked.
    if (!barrier_.Wait(stretched)) RETURN_IF_ERROR(AbortAfterTimeout(limit));
  }
  blockers_.AllowStop(routing_);
  return OkStatus();
}

// Allows six batches of average length plus a fixed 200 ms. Target frames of 30 ms and 50 ms
// average 40 ms, which with a batch size of 1 gives 40 * 6 + 200 = 440 ms.
Duration CsiContext::GetDrainLimit() const {
  constexpr int kBatchesToWait = 6;
  std::map<int64_t, Duration> frame_times;  // by target frame
  for (const CsiWdmaDriver* wdma : wdmas())
    wdma->ForEachBatch(
        [&](const CsiDmaBatch& batch) { frame_times.emplace(batch.target_frame, batch.target_frame_time); });
  Duration average;
  for (const auto& [frame, time] : frame_times) average += time / frame_times.size();
  return average * routing_.batch_size * kBatchesToWait + Milliseconds(200);
}

Status CsiContext::AbortAfterTimeout(Duration limit) {
  const std::string text = fmt::format("Time out ({})  wait for CSI context {} done.{}", FormatDuration(limit),
                                       *binding_id_, PendingBuffersToString());
  LOG(ERROR) << text;
  // A channel that is still enabled may yet write to its buffers, so they are not given back
  // unless abort_on_timeout_ asks for it. All DMAs are looked at before any buffer is aborted.
  for (const CsiWdmaDriver* wdma : wdmas()) {
    const std::optional<int32_t> channel = wdma->FindActiveChannel();
    if (!channel) continue;
    LOG(WARNING) << wdma->name() << " logical channel " << *channel
                 << " still enabled, not able to drop pending request.";
    if (!abort_on_timeout_) return DeadlineExceededError(text);
  }
  for (CsiWdmaDriver* wdma : wdmas()) wdma->AbortPendingBuffers(AbortedError("abort pending request due to timeout"));
  LOG(INFO) << "Context " << *binding_id_ << " successful drop all pending buffers";
  return OkStatus();
}

std::string CsiContext::PendingBuffersToString() const {
  int count = 0;
  std::string text;
  for (const CsiWdmaDriver* wdma : wdmas()) {
    wdma->ForEachBatch([&](const CsiDmaBatch& batch) {
      // Counts buffers, not batches, so the number can be larger than that of the entries listed
      // after it.
      count += batch.size();
      text += fmt::format(" Pending dma_to_buffer dma_addr: (0x{:x}) target frame count {} target frame time: {}",
                          batch.first_address(), batch.target_frame, FormatDuration(batch.target_frame_time));
    });
  }
  return fmt::format("Number of pending buffers:{}.{}", count, text);
}

Status CsiContext::Flush(bool long_exposure) {
  const Status outcome =
      long_exposure ? InternalError("This frame need to be abort for long exposure flush.") : OkStatus();
  // The outcome tells a long exposure flush, whose frames count as failed, from an ordinary one.
  for (CsiWdmaDriver* wdma : wdmas()) wdma->Flush(outcome);
  barrier_.OpenIfIdle();
  if (!IsContextIdle()) {
    LOG(INFO) << "Starting FlushMonitor for CSI" << routing_.csis_link << ": " << PendingBuffersToString();
    // In boot time nanoseconds, the clock that FlushMonitor compares with. Zero is kept for no
    // flush running.
    flush_deadline_ns_ = GetCurrentBootTimeNanos() + ToInt64Nanoseconds(Stretched(kFlushLimit));
  }
  // A sensor that still waits to start sends no frames, and without frames nothing would move on,
  // so its blocker is released even though the first buffers are not all in.
  const bool sensor_waits = routing_.camera_id && routing_.sensor_start_barrier != nullptr &&
                            routing_.sensor_start_barrier->IsWaiting(*routing_.camera_id);
  if (!sensor_waits) return OkStatus();
  if (started_) RETURN_IF_ERROR(PassFrames());
  return ReleaseSensorStartBlocker();
}

void CsiContext::FlushMonitor() {
  // One copy serves all the checks and the exchange at the end, because another thread may set a
  // new deadline in the meantime.
  int64_t deadline = flush_deadline_ns_;
  if (deadline == 0) return;
  if (std::ranges::none_of(wdmas(), &CsiWdmaDriver::HasFlushedBatches)) {
    LOG(INFO) << LogPrefix() << "All WDMA is IDLE now";
  } else if (GetCurrentBootTimeNanos() > deadline) {
    for (CsiWdmaDriver* wdma : wdmas()) wdma->SignalOnFlushTimeout();
  } else {
    return;
  }
  flush_deadline_ns_.compare_exchange_strong(deadline, 0);  // unless another flush has come meanwhile
}

// ---- Events

Status CsiContext::HandleFrameStart(const QmisEvent& event) {
  const PerfTrace trace(0, "CsiContext_HandleFrameStart");
  RETURN_IF_ERROR(frames_.HandleFrameStart(event));
  TickFrameRate("SOF");
  const bool is_flushing = flush_deadline_ns_ != 0;
  // Most frames end here. The state is read and logged for the first frame, during a flush, while
  // someone waits for the context, or with debug logging on.
  if (!device_.settings().debug_logging && !is_flushing && !barrier_.HasWaiter() && event.counter != 1)
    return OkStatus();

  FlushMonitor();
  ASSIGN_OR_RETURN(const int64_t frame, frames_.ReadFrameCount());
  LOG(INFO) << LogPrefix() << "Csi Link(" << routing_.csis_link << "), SOF " << event.counter
            << ", frame seq count:" << frame << ", timestamp " << event.timestamp_ns;
  if (event.counter == 1) dpm_.LogCurrentClocks();
  for (const CsiWdmaDriver* wdma : wdmas()) RETURN_IF_ERROR(wdma->DumpDmaState());
  return OkStatus();
}

// A DMA's start is raised long before the link's end, so by now it is known which have run.
bool CsiContext::HandleFrameEnd(const QmisEvent& event) {
  const PerfTrace trace(0, "CsiContext_HandleFrameEnd");
  const bool is_miscounting = frames_.HandleFrameEnd(event);
  // Comes before the DMAs handle this end, so that frames with the wrong settings are flushed
  // first.
  if (is_miscounting) FailFramesOutOfStep();
  if (routing_.IsImmediate()) return is_miscounting;
  // The smaller count is the last frame that has both started and ended. If the next start has
  // overtaken this end, 8 starts and 7 ends give frame 7.
  const int64_t frame = std::min(frames_.GetEofCount(), frames_.GetSofCount());
  for (CsiWdmaDriver* wdma : wdmas()) {
    wdma->HandleLinkFrameEnd(frame);
    if (device_.settings().wdma_detect) wdma->CheckEnabledAtSof(frame);
  }
  return is_miscounting;
}

Status CsiContext::HandleWdmaFrameEvent(CsiWdmaDriver& wdma, const QmisEvent& event) {
  using Kind = csi::WdmaEventInfo::Kind;
  const auto [kind, channel] = csi::LookupWdmaEvent(event.id);
  // Without a link, or in immediate mode, the link's counts say nothing about the DMA's frames,
  // and the DMA driver gets no frame number.
  const bool follows_link = routing_.HasLink() && !routing_.IsImmediate();
  if (kind == Kind::kFrameEnd) {
    wdma.HandleFrameEnd(channel, follows_link ? std::optional(GetSofCount()) : std::nullopt, frames_.GetEofCount());
  }
  if (kind != Kind::kFrameStart) return OkStatus();

  std::optional<int64_t> link_frame;
  if (follows_link) {
    // Read from the block and not taken from the counted interrupts, so that the two can be
    // compared below.
    ASSIGN_OR_RETURN(link_frame, frames_.ReadFrameCount());
  }
  RETURN_IF_ERROR(wdma.HandleFrameStart(channel, link_frame));
  if (link_frame && GetSofCount() > *link_frame) FailFramesOutOfStep();  // the link's end reports it
  // In standby no further batch is expected. Once each DMA has started its last one, the sensor
  // may stop without waiting for the barrier, which still covers the end of that frame.
  if (power_mode_ == PowerMode::kStandby && std::ranges::all_of(wdmas(), &CsiWdmaDriver::IsLastInflightBatchStarted)) {
    LOG(INFO) << "CSI context " << *binding_id_
              << " is processing the last inflight request, release sensor blocker now";
    blockers_.AllowStop(routing_);
  }
  return OkStatus();
}

// A miscount gives frames their neighbours' settings, and some still come before the sensor is stopped for it.
void CsiContext::FailFramesOutOfStep() {
  // Uses Flush, not AbortPendingBuffers, as the DMAs are still running and more frames may arrive.
  for (CsiWdmaDriver* wdma : wdmas()) wdma->Flush(AbortedError("This frame is out of step with its settings."));
}

// The id does not tell which DMA sent the transaction, so each of them is asked to look for it.
void CsiContext::HandleTransactionError(int64_t transaction_id, const Status& error) {
  for (CsiWdmaDriver* wdma : wdmas()) wdma->HandleTransactionError(transaction_id, error);
}

}  // namespace rezaz
