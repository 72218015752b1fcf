/*
 * Runs alignment batches from several contexts on one shared hardware block, one at a time, and
 * signals the fences of their maps. Process builds a batch and submits it at once only if the
 * queue is empty; otherwise it waits until the batches before it have ended or failed, which the
 * event thread learns from the block's events. The front of the queue is the batch in the block,
 * and mutex_ guards the queue, the reset state and the contexts' counters. A batch that is stopped
 * in the block has its fences signalled only after a reset has been attempted.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "absl/cleanup/cleanup.h"
#include "absl/container/flat_hash_map.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_registers.h"

namespace rezaz {
namespace {

using namespace ztnr_align;

constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_ztnr_align_debug_logging", false,
                                       "logs every event of the align block"};
constexpr Property<bool> kTracing{"vendor.camera.debug.enable_ztnr_align_tracing", false,
                                  "traces the align block's batches from submission to interrupt"};
// Read once when the driver is constructed, like the two above, so a later change does not reach
// an existing driver.
constexpr Property<bool> kFlushInFlight{"vendor.camera.tnr_align.flush_in_flight", false,
                                        "true: a flush stops the batch that the align block is working on"};
constexpr Property<int32_t> kFilterProfilerMode{"persist.vendor.camera.profiler.mvlpf", 0,
                                                "mode of the profiler of the filter of motion vectors; 0: none"};

constexpr Duration kDrainTimeout = Milliseconds(500);
constexpr Duration kBatchTimeout = Milliseconds(110);  // from its start; longer than that the block hangs
constexpr Duration kResetTimeout = Milliseconds(5);
constexpr Duration kIdleTimeout = Milliseconds(1);
constexpr char kTracedBatch[] = "Ztnr Align Frame (IRQ)";
constexpr char kProfiledFilter[] = "mvlpf";

// Shared by ResetBlock and the cleanup transaction. The reset bit is written as 1 and polled until
// it reads 0, for 5 ms at most; the two enables are cleared after that.
void WriteSwReset(IoEntryBuilder& io) {
  io.Write(kBlock, kSwReset, 1)
      .Poll(kBlock, kSwReset, 0, 1, kResetTimeout)
      .Write(kBlock, kGlobalEnable, 0)
      .Write(kBlock, kQactiveEnable, 0);
}

std::string DumpHistory(const QmisEventHistory& history) {
  static const absl::flat_hash_map<EventId, std::string> names = {
      {kStartSuccessEvent, "StartSuccess"},
      {kStartErrorEvent, "StartError"},
      {kFroDone, "FroDone"},
  };
  std::ostringstream out;
  history.Dump(names, out);
  return out.str();
}

}  // namespace

RuzZtnrAlignDriverContext::RuzZtnrAlignDriverContext(RuzZtnrAlignDriver& driver,
                                                     const ZtnrAlignProcessingRequirements& requirements)
    : driver_(driver),
      requirements_(requirements),
      performance_(requirements.performance_analyzer,
                   requirements.camera_id ? requirements.camera_id->GetVorivuCameraHalIdDeprecated() : 0, "tnr_align") {
}

// The lock ends with the body, before power_ is destroyed as a member; PowerDown takes mutex_
// itself and would deadlock otherwise. The context leaves contexts_ before the vote, so its share
// no longer counts.
RuzZtnrAlignDriverContext::~RuzZtnrAlignDriverContext() {
  if (const Status flushed = Flush(); !flushed.ok()) LOG(ERROR) << "Flushing a TNR align context: " << flushed;
  const MutexLock lock(driver_.mutex_);
  std::erase(driver_.contexts_, this);
  if (!driver_.requests_.empty()) return;  // its end votes
  if (const Status voted = driver_.UpdateClockAndBandwidth(); !voted.ok()) LOG(ERROR) << voted;
}

Status RuzZtnrAlignDriverContext::Process(const ZtnrAlignControllerInput& input,
                                          std::span<const ZtnrAlignTuningInputs> tuning,
                                          ZtnrAlignControllerOutput& output, Allocator& allocator) {
  return driver_.Process(*this, input, tuning, output, allocator);
}

Status RuzZtnrAlignDriverContext::Flush() { return driver_.Flush(*this); }

Status RuzZtnrAlignDriverContext::UpdatePowerMode(PowerMode mode, int64_t frame_number) {
  return driver_.UpdatePowerMode(*this, mode, frame_number);
}

RuzZtnrAlignDriver::RuzZtnrAlignDriver(std::unique_ptr<QmisClientWithEventThread> client,
                                       std::shared_ptr<DpmBandwidthController> dpm, ChipRevision chip_revision)
    : io_(std::move(client)),
      debug_logging_(kDebugLogging.Get()),
      tracing_(kTracing.Get()),
      flush_in_flight_(kFlushInFlight.Get()),
      power_(
          GetName(), [this] { return PowerUp(); }, [this] { return PowerDown(); }),
      builder_(*io_, chip_revision),
      voter_(std::move(dpm), io_.get(), ClockFamily::kTnr) {
  // Comes last, since OnEvent uses the members set up above.
  event_thread_ = io_->AcquireEventThread([this](const QmisEvent& event) { return OnEvent(event); });
}

RuzZtnrAlignDriver::~RuzZtnrAlignDriver() {
  // Dropped without holding mutex_, since a callback in progress may be waiting for it.
  event_thread_.reset();
  const MutexLock lock(mutex_);
  CHECK(contexts_.empty()) << "ZTNR Align Driver is being destroyed with: " << contexts_.size() << " active contexts";
}

// Called through power_, whose lock is already held, so mutex_ comes second. An error after
// DeviceEnable switches the device off again through the cleanup, which is cancelled only at the
// end.
Status RuzZtnrAlignDriver::PowerUp() {
  const PerfTrace trace(0, "ZtnrAlignDriver-PowerUp");
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(io_->DeviceEnable()) << "Failed to enable TNR align device.";
  absl::Cleanup disable = [this] { io_->DeviceDisable(); };
  RETURN_IF_ERROR(ResetBlock()) << "Failed to reset TNR align device synchronously with defaults.";
  RETURN_IF_ERROR(SetEventsEnabled(true));
  if (!std::exchange(cleanup_armed_, true)) ArmCleanup();
  if (const int32_t mode = kFilterProfilerMode.Get(); mode != 0) {
    LOG(INFO) << "mvlpf profiler mode = " << mode;
    profiler_ = CommonProfilerAdapter::Create(mode);
    profiler_->SetDumpPrefix("/data/vendor/camera/profiler/rezaz");
    profiler_->SetProfileName("MVLPF algorithm profiling");
    profiled_filters_ = 0;
  }
  std::move(disable).Cancel();
  return OkStatus();
}

// Takes every step even after an error, so that the device is disabled in any case, and returns
// the first error.
Status RuzZtnrAlignDriver::PowerDown() {
  const PerfTrace trace(0, "ZtnrAlignDriver-PowerDown");
  const MutexLock lock(mutex_);
  Status status = SetEventsEnabled(false);
  if (const Status reset = ResetBlock(); status.ok()) status = reset;
  io_->DeviceDisable();
  profiler_.reset();
  return Annotate(status, "Failed to power TNR align down");
}

Status RuzZtnrAlignDriver::SetEventsEnabled(bool enabled) {
  const uint32_t queued = enabled ? kEventQueueEnable : 0;
  RETURN_IF_ERROR(io_->UpdateEventControls(io_->GetDeviceId(), kSoftwareEvents, queued))
      << "Failed to " << (enabled ? "enable" : "disable") << " TNR align software events";
  return Annotate(io_->UpdateEventControls(io_->GetDeviceId(), kIrqEvents, enabled ? kEventIrqEnable | queued : 0),
                  enabled ? "Failed to enable TNR align IRQ events" : "Failed to disable TNR align IRQ events");
}

// For a process that dies.
void RuzZtnrAlignDriver::ArmCleanup() {
  // Does not run now: it waits for kClientCleanupEvent. A failure to submit it is only logged, and
  // power-up goes on.
  TransactionBuilder cleanup(io_.get());
  cleanup.SetTriggerEventId(kClientCleanupEvent)
      .SetEmitSuccessEventId(kCleanupSuccessEvent)
      .SetEmitErrorEventId(kCleanupErrorEvent)
      .SetRunInEventContext(true);
  WriteSwReset(cleanup);
  if (const Status status = cleanup.BuildAndSubmit(io_.get()).status(); !status.ok())
    LOG(ERROR) << "Failed to submit TNR align clean up transaction for reset: " << status;
}

// One that fails is tried again before the next batch.
Status RuzZtnrAlignDriver::ResetBlock() {
  // Set first and cleared at the very end, so an early return leaves it true and Start recovers
  // the block before submitting.
  needs_reset_ = true;
  IoEntryBuilder reset(io_.get());
  WriteSwReset(reset);
  const Status status = io_->DeviceReset(reset.Take()).status();
  // Taken after the reset, even a failed one. OnExposureDone drops interrupts stamped earlier;
  // without that, a late one from a stopped batch would count as an exposure of the next batch.
  last_reset_ns_ = GetCurrentBootTimeNanos();
  RETURN_IF_ERROR(status) << "Failed to reset TNR align";

  IoEntryBuilder settings(io_.get());
  settings.Poll(kBlock, kBusy, 0, 3, kIdleTimeout).Write(kBlock, kFrameSeqCounterReset, 1);
  builder_.WriteFixedSettings(settings);
  RETURN_IF_ERROR(settings.Submit().status()) << "Failed to reset TNR align.";
  needs_reset_ = false;
  return OkStatus();
}

// While it is in use. The reset may have switched its events off.
Status RuzZtnrAlignDriver::RecoverBlock() {
  RETURN_IF_ERROR(ResetBlock());
  const Status enabled = SetEventsEnabled(true);
  // ResetBlock has cleared the flag, so it is set again if the events stay off: without interrupts
  // the end of a batch would go unnoticed.
  needs_reset_ = !enabled.ok();
  return enabled;
}

StatusOr<std::unique_ptr<RuzZtnrAlignDriverContext>> RuzZtnrAlignDriver::AcquireProcessingContext(
    const ZtnrAlignProcessingRequirements& requirements) {
  const Size size = requirements.max_input_size;
  if (!requirements.power_up_only && (requirements.fps < 1 || size.width < 1 || size.height < 1)) {
    return InvalidArgumentErrorBuilder() << "ZTNR align got invalid requirement, fps: " << requirements.fps
                                         << " max input width " << size.width << " max input height " << size.height;
  }
  auto context = std::make_unique<RuzZtnrAlignDriverContext>(*this, requirements);
  ASSIGN_OR_RETURN(context->power_, power_.Hold(),
                   "Failed to acquire TNR align processing context due to a failure in power up.");
  // Declared after context, so an error return releases the lock before the context's destructor
  // takes it again.
  const MutexLock lock(mutex_);
  contexts_.push_back(context.get());
  if (!requests_.empty()) return context;  // its end votes
  if (const Status voted = UpdateClockAndBandwidth(); !voted.ok()) {
    contexts_.pop_back();
    return voted;
  }
  return context;
}

// Adds up what the active contexts need. At 4 pixels per clock, 4000 x 3000 pixels at 30 fps ask
// for a clock of 90,000,000, and two such contexts for 180,000,000. Bandwidth is the bytes of a
// context's latest batch times its fps, hence 0 before the first one.
Status RuzZtnrAlignDriver::UpdateClockAndBandwidth() {
  constexpr int64_t kPixelsPerClock = 4;
  BlockVote vote;
  for (const RuzZtnrAlignDriverContext* const context : contexts_) {
    const ZtnrAlignProcessingRequirements& requirements = context->requirements_;
    if (requirements.power_up_only || context->dpm_mode_ == PowerMode::kStandby) continue;
    const int64_t fps = requirements.fps;
    vote.clock += fps * requirements.max_input_size.width * requirements.max_input_size.height / kPixelsPerClock;
    vote.read += context->read_bytes_ * fps;
    vote.write += context->write_bytes_ * fps;
  }
  return Annotate(voter_.Vote(vote), "Failed to update clock and bandwidth for TNR align.");
}

Status RuzZtnrAlignDriver::UpdatePowerMode(RuzZtnrAlignDriverContext& context, PowerMode mode, int64_t frame_number) {
  const MutexLock lock(mutex_);
  if (context.dpm_mode_ == mode) return OkStatus();
  if (debug_logging_) {
    LOG(INFO) << "Update context " << &context << " power mode to " << PowerModeToString(mode) << " on frame "
              << frame_number;
  }
  // The wait gives up mutex_, which the event thread needs to finish the batches.
  if (mode == PowerMode::kStandby &&
      !batch_ended_.WaitFor(mutex_, Stretched(kDrainTimeout), [&] { return context.unfinished_batches_ == 0; })) {
    return DeadlineExceededErrorBuilder()
           << "Failed to wait until pending requests done, remaining " << context.unfinished_batches_ << " requests";
  }
  context.dpm_mode_ = mode;
  // With a batch in the block the vote is put off; the next Start, or StartNext when the queue
  // runs empty, includes the new mode.
  return requests_.empty() ? UpdateClockAndBandwidth() : OkStatus();
}

Status RuzZtnrAlignDriver::Process(RuzZtnrAlignDriverContext& context, const ZtnrAlignControllerInput& input,
                                   std::span<const ZtnrAlignTuningInputs> tuning, ZtnrAlignControllerOutput& output,
                                   Allocator& allocator) {
  const PerfTrace trace(5, "ZtnrAlignDriverContext-Process");
  context.performance_.RecordEvent(input.frame_number, "TnrAlign_Prepare::start");
  const MutexLock lock(mutex_);
  if (context.requirements_.power_up_only) return InvalidArgumentError("The TNR align context only powers the block");
  if (context.dpm_mode_ == PowerMode::kStandby) return FailedPreconditionError("The TNR align context is in standby");

  // Runs on each error return below, before the lock is released. A batch that fails here never
  // reaches the block, so the next one must not be compared with its tuning.
  absl::Cleanup forget_tuning = [this] {
    mutex_.AssertHeld();
    builder_.ForgetTuning();
  };
  ASSIGN_OR_RETURN(std::optional<ZtnrAlignBatch> batch, builder_.Build(input, tuning, output, allocator));
  if (batch) {
    context.read_bytes_ = batch->read_bytes;
    context.write_bytes_ = batch->write_bytes;
    Request request{&context, *std::move(batch)};
    // A batch that finds the queue empty starts here, and its failure goes to the caller with
    // nothing queued. One that has to wait is accepted, and a later failure to start reaches it
    // through its fences.
    if (requests_.empty()) RETURN_IF_ERROR(Start(request));
    output.exposure_noise_maps = request.batch.exposure_noise_maps;
    // The block may be done already, but the interrupt is handled only once mutex_ is free, so
    // OnExposureDone finds the request in the queue.
    requests_.push_back(std::move(request));
    ++context.unfinished_batches_;
  }
  std::move(forget_tuning).Cancel();
  return OkStatus();
}

// The exposures are submitted from the last to the first, since each waits for the end of the one before it.
Status RuzZtnrAlignDriver::Start(Request& request) {
  if (needs_reset_) RETURN_IF_ERROR(RecoverBlock());
  RETURN_IF_ERROR(UpdateClockAndBandwidth());
  const IspPerformanceAnalyzer& performance = request.context->performance_;
  performance.RecordEvent(request.batch.frame_number, "TnrAlign_Prepare::end");
  performance.RecordEvent(request.batch.frame_number, "TnrAlign_Process::start");
  if (tracing_) BeginAsyncTrace(kTracedBatch, static_cast<int32_t>(request.batch.frame_number));
  ++started_batches_;
  request.start_ns = GetCurrentBootTimeNanos();
  auto& transactions = request.batch.transactions;
  for (auto transaction = transactions.rbegin(); transaction != transactions.rend(); ++transaction) {
    const StatusOr<int64_t> id = transaction->BuildAndSubmit(io_.get());
    if (!id.ok()) {
      // Those already submitted are later exposures, still waiting for the one that failed. If the
      // second of three cannot be submitted, the third is cancelled and none has begun.
      for (const int64_t submitted : request.transaction_ids) io_->TransactionCancel(submitted).IgnoreError();
      return Annotate(id.status(), "Failed to submit TNR align start transaction.");
    }
    request.transaction_ids.push_back(*id);
  }
  return OkStatus();
}

// A batch that cannot be started fails, and the next is tried.
void RuzZtnrAlignDriver::StartNext() {
  // The ended batch must have been popped already. Each failure removes the front, so the loop
  // ends with a batch in the block or an empty queue.
  while (!requests_.empty()) {
    const Status status = Start(requests_.front());
    if (status.ok()) return;
    LOG(ERROR) << "Failed to start the next TNR align frame: " << status;
    Request failed = std::move(requests_.front());
    requests_.pop_front();
    Finish(std::move(failed), status);
  }
  // Catches up with contexts that came, left or changed their mode while batches ran.
  if (const Status voted = UpdateClockAndBandwidth(); !voted.ok()) LOG(ERROR) << voted;
}

Status RuzZtnrAlignDriver::OnEvent(const QmisEvent& event) {
  event_history_.Record(event);
  if (debug_logging_) LOG(INFO) << "TNR align driver received " << event.id;
  if (event.id == kStartSuccessEvent || event.id == kCleanupSuccessEvent) return OkStatus();
  if (event.id == kCleanupErrorEvent) {
    LOG(WARNING) << "Failed to configure the cleanup sequence for tnr align.";
    return OkStatus();
  }
  const MutexLock lock(mutex_);
  if (event.id == kStartErrorEvent) return OnStartError(event);
  if (event.id == kFroDone) return OnExposureDone(event);
  return InternalErrorBuilder() << "unknown event with id " << event.id;
}

Status RuzZtnrAlignDriver::OnStartError(const QmisEvent& event) {
  const StatusOr<TransactionResponse> response = QmisClient::ParseTransactionResponse(event);
  if (requests_.empty()) return response.status();
  const auto& running = requests_.front().transaction_ids;
  // An error whose response cannot be parsed names no transaction and is charged to the running
  // batch.
  if (response.ok() && std::ranges::find(running, response->transaction_id) == running.end()) {
    return OkStatus();  // of a batch that was given up
  }
  LOG(ERROR) << "Failed to start processing a frame/batch in TNR align.";
  FailRunning(InternalError("Failed to start processing a frame/batch."));
  return OkStatus();
}

// The block gets its next batch before anybody hears of this one.
Status RuzZtnrAlignDriver::OnExposureDone(const QmisEvent& event) {
  if (event.timestamp_ns < last_reset_ns_) return OkStatus();
  if (requests_.empty()) return InternalError("TNR align gets frame done but there is no inflight frame objects.");
  // One interrupt comes for each exposure: with two, the first leaves 1 and returns, the second
  // leaves 0 and ends the batch.
  if (--requests_.front().exposures_left > 0) return OkStatus();

  Request done = std::move(requests_.front());
  requests_.pop_front();
  if (tracing_) EndAsyncTrace(kTracedBatch, static_cast<int32_t>(done.batch.frame_number));
  done.context->performance_.RecordEvent(done.batch.frame_number, "TnrAlign_Process::end");
  StartNext();
  // The block already works on the next batch meanwhile. mutex_ stays held until Finish is
  // through, so a waiting Flush does not return before these fences are signalled.
  const Status status = CompleteMaps(done.batch);
  Finish(std::move(done), status);
  return status;
}

Status RuzZtnrAlignDriver::CompleteMaps(const ZtnrAlignBatch& batch) {
  RETURN_IF_ERROR(MergeExposureNoiseMaps(batch)) << "Failed to merge noise maps";
  if (profiler_ != nullptr) profiler_->BeginInterval(kProfiledFilter, profiled_filters_);
  const Status filtered = FilterAlignmentMaps(batch);
  if (profiler_ != nullptr) profiler_->EndInterval(kProfiledFilter, profiled_filters_++);
  return Annotate(filtered, "Failed to apply mvlpf");
}

// The block forgets it, and goes on with the next.
void RuzZtnrAlignDriver::FailRunning(const Status& status) {
  Request failed = std::move(requests_.front());
  requests_.pop_front();
  // With two exposures and neither done the count is 2, and the second transaction still waits for
  // an end that will not come. At 1 no later one is left.
  if (failed.exposures_left > 1) {  // the others still wait
    for (const int64_t id : failed.transaction_ids) io_->TransactionCancel(id).IgnoreError();
  }
  // Comes before Finish, since whoever waits for the fences may reuse the buffers. If it fails,
  // needs_reset_ stays set and Start tries again.
  if (const Status reset = RecoverBlock(); !reset.ok()) LOG(ERROR) << reset;
  Finish(std::move(failed), status);
  StartNext();
}

// The request must be out of the queue already. Waiters are woken after the count has dropped, but
// go on only when the caller releases mutex_.
void RuzZtnrAlignDriver::Finish(Request request, const Status& status) {
  SignalOutputs(request.batch, status);
  --request.context->unfinished_batches_;
  batch_ended_.SignalAll();
}

Status RuzZtnrAlignDriver::Flush(RuzZtnrAlignDriverContext& context) {
  const Status flushed = InternalError("Frame requested to be flushed.");
  const MutexLock lock(mutex_);
  if (context.unfinished_batches_ == 0) return OkStatus();
  // The count above was not 0, so the queue holds at least one request, and front() and begin() +
  // 1 are valid.
  const bool runs = requests_.front().context == &context;
  size_t unprocessed = 0;
  for (auto request = requests_.begin() + 1; request != requests_.end();) {
    if (request->context != &context) {
      ++request;
      continue;
    }
    Request waiting = std::move(*request);
    request = requests_.erase(request);
    Finish(std::move(waiting), flushed);
    ++unprocessed;
  }
  LOG(INFO) << "Flushed " << unprocessed << " un-processed frames from processing context " << &context;
  if (!runs) return OkStatus();

  if (!flush_in_flight_) {
    // Either a later batch has been started or none is left. The front's context would not tell,
    // since another thread may have queued a new batch for the same one.
    const auto has_ended = [this, running = started_batches_] {
      mutex_.AssertHeld();
      return started_batches_ != running || requests_.empty();
    };
    // The limit counts from the batch's start: without stretching, one that began 40 ms ago gets
    // 70 ms more.
    const Duration elapsed = Nanoseconds(GetCurrentBootTimeNanos() - requests_.front().start_ns);
    if (batch_ended_.WaitFor(mutex_, Stretched(kBatchTimeout) - elapsed, has_ended)) return OkStatus();
    LOG(WARNING) << "TNR align hangs\n" << DumpHistory(event_history_);
  }
  // The front is still this context's batch: either the wait ended without a successor, or mutex_
  // was never given up.
  FailRunning(flushed);
  LOG(INFO) << "Flushed one in-process frame from processing context " << &context;
  // FailRunning may have repeated a failed reset while starting the next batch, so the flag holds
  // the final result.
  return needs_reset_ ? InternalError("TNR align could not be reset by the flush") : OkStatus();
}

}  // namespace rezaz
