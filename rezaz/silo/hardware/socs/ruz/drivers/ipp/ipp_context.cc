#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_context.h"

#include <cerrno>
#include <utility>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"

namespace rezaz {
namespace {

using namespace ipp;

constexpr Duration kFrameStartLimit = Seconds(5);
constexpr size_t kRawEntries = 2304;  // a first batch with all tables

bool DumpsRegisters() {
  constexpr int32_t kChecksumBit = 1 << 4;
  return (kForceCamDataDump.GetWithPersistFallback() & kChecksumBit) != 0;
}

Status CheckFroBatchSize(bool fro, int32_t batch_size) {
  if (fro ? batch_size > 1 : batch_size == 1) return OkStatus();
  return InvalidArgumentErrorBuilder() << (fro ? "FRO mode enabled" : "FRO mode disabled")
                                       << " but batch_size: " << batch_size;
}

std::optional<int64_t> CountBatchesBefore(std::optional<int64_t> target_frame, int32_t batch_size) {
  if (!target_frame) return std::nullopt;
  return std::max<int64_t>(*target_frame - 1, 0) / batch_size;
}

}  // namespace

RuzIppProcessingContext::RuzIppProcessingContext(QmisClientWithEventThread* client, int32_t index,
                                                 ChipRevision chip_revision, WatchdogHandler on_hang)
    : client_(*client),
      chip_revision_(chip_revision),
      on_hang_(std::move(on_hang)),
      hang_detection_(kEnableHangDetection.Get()),
      dumps_registers_(DumpsRegisters()),
      core_(client, index, chip_revision, dumps_registers_),
      prefix_(fmt::format("IPP({})", index)),
      pyramids_(&core_),
      barrier_("IppProcessingBarrier", [this] { return pyramids_.size() == 0; }),
      blocks_(index, chip_revision) {}

RuzIppProcessingContext::Owner RuzIppProcessingContext::GetOwner() const {
  const MutexLock lock(mutex_);
  return owner_;
}

// ---- Start and stop

Status RuzIppProcessingContext::Start(const IppRequirements& requirements) {
  {
    const MutexLock lock(mutex_);
    owner_ = {.source_id = requirements.binding_id,
              .camera_id = requirements.camera_id,
              .input = {requirements.bayer_input_size, requirements.batch_size},
              .fro_enabled = requirements.fro_enabled,
              .start_barrier = requirements.sensor_start_barrier,
              .stop_barrier = requirements.sensor_stop_barrier};
    last_raw_input_.reset();
    RETURN_IF_ERROR(StartContext()) << prefix_ << " Start failed";
  }
  RETURN_IF_ERROR(Block(start_blocker_, requirements.sensor_start_barrier.get(), "Start"))
      << prefix_ << " acquire sensor start blocker failed";
  return OkStatus();
}

// The next batch writes every block in full.
Status RuzIppProcessingContext::StartContext() {
  blocks_ = IppRawBlocks(index(), chip_revision_);
  pyramids_.Start(owner_.input.size, owner_.fro_enabled);
  raw_counter_ = 0;
  last_start_ = {};
  miscounts_.Reset();
  enabled_ = false;
  started_ = watching_ = true;
  start_ns_ = GetCurrentBootTimeNanos();
  return core_.Start(owner_.fro_enabled);
}

Status RuzIppProcessingContext::EnableWithoutBatch() {
  IoEntryBuilder io(&client_);
  core_.AppendGeometry(io, *last_raw_input_);
  core_.AppendEnable(io, owner_.fro_enabled);
  RETURN_IF_ERROR(io.Submit().status());
  enabled_ = true;
  return OkStatus();
}

Status RuzIppProcessingContext::Stop() {
  const Status status = core_.Stop(GetOwner().fro_enabled);
  CancelWork("releasing processing context");
  start_blocker_.Release();
  recovery_blocker_.Release();
  {
    const MutexLock lock(mutex_);
    owner_ = {};
  }
  RETURN_IF_ERROR(status) << prefix_ << " Stop failed";
  return OkStatus();
}

void RuzIppProcessingContext::CancelWork(std::string_view reason) {
  SetWatching(false);
  std::map<int64_t, std::shared_ptr<FencedText>> dumps;
  {
    const MutexLock lock(mutex_);
    started_ = false;
    for (const int64_t id : std::exchange(pending_raw_transactions_, {})) client_.TransactionCancel(id).IgnoreError();
    dumps.swap(register_dump_requests_);
  }
  for (const auto& [batch, dump] : dumps) dump->fence.Signal(CancelledError(prefix_ + " cancelled register dump"));
  pyramids_.Stop(reason);
  stop_blocker_.Release();
  barrier_.Open();
}

Status RuzIppProcessingContext::ResetHw() {
  const Status status = core_.DisableHwEvents(GetOwner().fro_enabled);
  CancelWork("resetting");
  return status;
}

Status RuzIppProcessingContext::ReconfigHw(PerCameraBarrier& recovery_barrier) {
  {
    const MutexLock lock(mutex_);
    RETURN_IF_ERROR(StartContext()) << prefix_ << " start failed";
    if (last_raw_input_) RETURN_IF_ERROR(EnableWithoutBatch()) << prefix_ << " reconfig submit failed";
  }
  const CameraId camera = *GetOwner().camera_id;  // no context starts without one
  RETURN_IF_ERROR(recovery_blocker_.Replace(recovery_barrier, camera,
                                            fmt::format("IppRecoveryOnCam{}", camera.GetVorivuCameraHalIdDeprecated())))
      << prefix_ << " failed to create recovery blocker";
  return OkStatus();
}

// ---- Batches

// The first batch is written at once. After its start that would spoil the second.
Status RuzIppProcessingContext::CheckNotRunning(std::optional<int64_t> batches_before) const {
  if (batches_before != 0 || last_start_.counter == 0) return OkStatus();
  return NotFoundErrorBuilder() << prefix_ << " has started already, SoF counter: " << last_start_.counter;
}

StatusOr<int64_t> RuzIppProcessingContext::ProcessRaw(std::optional<int64_t> target_frame, const Image& raw_image,
                                                      const IppRawConfig& config, int32_t batch_size,
                                                      IppRawOutput& output) {
  const std::optional<ColorFilterArrangement> arrangement = raw_image.GetSideband().color_filter_arrangement;
  if (!arrangement) return InvalidArgumentError("CFA value not specified in the input image sideband");

  const MutexLock lock(mutex_);
  if (!started_) return AbortedErrorBuilder() << prefix_ << " is stopped";
  RETURN_IF_ERROR(CheckFroBatchSize(owner_.fro_enabled, batch_size));
  RETURN_IF_ERROR(CheckNotRunning(CountBatchesBefore(target_frame, batch_size)));
  last_raw_input_ = IppCore::Geometry{raw_image.GetSize(), batch_size};
  frame_durations_.Add(config.frame_duration);
  int64_t batches_before = CountBatchesBefore(target_frame, batch_size).value_or(raw_counter_);

  IppRawBlocks blocks = blocks_;
  TransactionBuilder transaction(&client_);
  transaction.Reserve(kRawEntries).SetBaseOffset(batches_before == 0 ? 0 : kShadowOffset);
  core_.AppendGeometry(transaction, *last_raw_input_);
  RETURN_IF_ERROR(blocks.Configure(transaction, raw_image.GetSize(), *arrangement, config, batches_before, output));
  RETURN_IF_ERROR(SubmitRaw(transaction, target_frame.has_value(), batches_before));
  blocks_ = blocks;
  raw_counter_ = batches_before + 1;

  if (dumps_registers_ && output.dump_data != nullptr) {
    const auto dump = std::make_shared<FencedText>();
    output.dump_data->string_dumps.push_back({"ruz-ipp", ".txt", dump});
    register_dump_requests_[raw_counter_] = dump;
  }
  return raw_counter_.load();
}

Status RuzIppProcessingContext::SubmitRaw(TransactionBuilder& transaction, bool exact, int64_t& batches_before) {
  if (batches_before == 0) {
    core_.AppendEnable(transaction, owner_.fro_enabled);
    RETURN_IF_ERROR(client_.RegisterIoSubmit(transaction.Take()).status())
        << prefix_ << " raw submit first frame failed";
    enabled_ = true;
    return OkStatus();
  }
  // Without frames passing, the batch's trigger would never come.
  if (!enabled_) {
    LOG(INFO) << prefix_ << " skipped raw first frame processing, batches before: " << batches_before;
    RETURN_IF_ERROR(EnableWithoutBatch()) << prefix_ << " raw submit first frame failed";
  }

  core_.SetTrigger(transaction.SetRunInEventContext(false), kRawConfig, batches_before);
  const TransactionSubmitResult result = exact ? transaction.Submit(&client_) : transaction.SubmitWithRetry(&client_);
  Status status = result.status;
  if (status.code() == StatusCode::kNotFound) {
    status =
        NotFoundError(fmt::format("IPP SoF counter: {}, trigger counter: {}, diff: {}", result.event_count,
                                  result.trigger_event_counter, result.event_count - result.trigger_event_counter));
  }
  RETURN_IF_ERROR(status) << prefix_ << " submit for raw preprocess failed";
  batches_before = result.trigger_event_counter;
  pending_raw_transactions_.push_back(result.transaction_id);
  return OkStatus();
}

StatusOr<int64_t> RuzIppProcessingContext::ProcessGp(std::optional<int64_t> target_frame, int32_t batch_size,
                                                     const IppGpInput& input, const TnrAlignData& outputs,
                                                     CamDataDump* dump_data) {
  const std::optional<int64_t> batches_before = CountBatchesBefore(target_frame, batch_size);
  {
    const MutexLock lock(mutex_);  // not for longer: the raw path of the same frame is programmed meanwhile
    if (!started_) return AbortedErrorBuilder() << prefix_ << " is stopped";
    RETURN_IF_ERROR(CheckFroBatchSize(owner_.fro_enabled, batch_size));
    RETURN_IF_ERROR(CheckNotRunning(batches_before));
  }
  ASSIGN_OR_RETURN(const int64_t number, pyramids_.ConfigureGp(batches_before, input, outputs, dump_data),
                   prefix_ << " process GP failed at counter: " << pyramids_.gp_counter());
  return number;
}

void RuzIppProcessingContext::Flush() {
  pyramids_.Flush();
  barrier_.OpenIfIdle();
}

// ---- The sensor

Status RuzIppProcessingContext::Block(SensorBlocker& blocker, PerCameraBarrier* barrier, std::string_view step) {
  const std::optional<CameraId> camera = GetOwner().camera_id;
  if (!camera) return InvalidArgumentErrorBuilder() << prefix_ << " Camera id is not specified";
  if (barrier != nullptr)
    return blocker.Acquire(*barrier, *camera,
                           fmt::format("IppBlockCam{}To{}", camera->GetVorivuCameraHalIdDeprecated(), step));
  LOG(WARNING) << prefix_
               << (&blocker == &start_blocker_
                       ? ": Sensor start barrier is null: sensor may start before necessary configuration complete."
                       : ": Sensor stop barrier is null: sensor may stop before  pending processing complete.");
  return OkStatus();
}

std::string RuzIppProcessingContext::DescribeReadiness() const {
  return fmt::format(
      "{} block sensor since ipp configurations is not ready is_raw_config_ready? {:d} is_gp_config_ready? {:d}",
      prefix_, raw_counter_ != 0, IsGpReady());
}

Status RuzIppProcessingContext::ReleaseSensorStartBlocker() {
  if (!start_blocker_.IsHeld() && !recovery_blocker_.IsHeld()) return OkStatus();
  if (raw_counter_ == 0 || !IsGpReady()) {
    LOG(INFO) << DescribeReadiness();
    return OkStatus();
  }
  const Status blocked = Block(stop_blocker_, GetOwner().stop_barrier.get(), "Stop");
  if (start_blocker_.Release()) LOG(INFO) << prefix_ << " release sensor start blocker";
  if (recovery_blocker_.Release()) LOG(INFO) << "[Hang Recovery] " << prefix_ << " release recovery blocker";
  RETURN_IF_ERROR(blocked) << prefix_ << " acquire sensor stop blocker failed";
  return OkStatus();
}

bool RuzIppProcessingContext::HasRecoveryBlocker() const {
  if (!recovery_blocker_.IsHeld()) return false;
  LOG(INFO) << "[Hang Recovery] Recovery blocker still not released, " << DescribeReadiness();
  return true;
}

void RuzIppProcessingContext::ReleaseRecoveryBlockerInStandby() {
  if (recovery_blocker_.Release())
    LOG(INFO) << "[Hang Recovery] " << prefix_ << " release recovery blocker in standby mode.";
}

void RuzIppProcessingContext::HandleIncompleteRequest(int64_t frame_number) {
  if (!start_blocker_.IsHeld()) return;
  LOG(INFO) << prefix_ << " incomplete_request detected on frame " << frame_number << " this request will be flush";
  pyramids_.ClearGpData("handle incomplete_request");
  if (const Status status = PassFrames(); !status.ok()) LOG(ERROR) << prefix_ << " passes no frames: " << status;
  // A pyramid may be asked for from now on, and its frame comes only from a sensor that runs.
  if (const Status status = Block(stop_blocker_, GetOwner().stop_barrier.get(), "Stop"); !status.ok())
    LOG(ERROR) << prefix_ << " does not keep the sensor running: " << status;
  start_blocker_.Release(
      OkStatus());  // other blocks may have taken the request, and would wait for a sensor that stays off
}

// Batches are counted from the sensor's first frame, also when nobody programs that one. And its pyramid may still be
// asked for, which only a frame ends.
Status RuzIppProcessingContext::PassFrames() {
  const MutexLock lock(mutex_);
  if (!started_ || enabled_) return OkStatus();
  last_raw_input_ = owner_.input;
  return EnableWithoutBatch();
}

bool RuzIppProcessingContext::HasSeenFrame() const {
  const MutexLock lock(mutex_);
  return last_start_.counter != 0;
}

Status RuzIppProcessingContext::WaitForProcessingDone(Duration limit, const std::atomic<bool>& front_end_hang) {
  // A sensor that is kept from starting delivers nothing, and one whose first requests were flushed may never start.
  if (start_blocker_.IsHeld() || (!HasSeenFrame() && pyramids_.AreAllFlushed()))
    pyramids_.ClearGpData("the sensor has not started");
  const bool done = barrier_.Wait(front_end_hang ? ZeroDuration() : Stretched(limit));
  stop_blocker_.Release();
  if (done) return OkStatus();
  if (front_end_hang) {
    LOG(INFO) << prefix_ << ": Timeout during front end hang detected, signal and return.";
    pyramids_.ClearGpData("recovering from hang detected.");
    return OkStatus();
  }
  LOG(ERROR) << "Failed to wait for context done. Number of pending GP buffer:" << pyramids_.size();
  return DeadlineExceededErrorBuilder() << "Time out wait for IPP context " << GetOwner().source_id << " done.";
}

// ---- Events

void RuzIppProcessingContext::SetWatching(bool watching) {
  const MutexLock lock(mutex_);
  watching_ = watching;
  if (!watching && hang_detection_) client_.UnwatchEvent(FrameStartEvent(index())).IgnoreError();
}

bool RuzIppProcessingContext::HandleInterrupt(const QmisEvent& event, const DriverEventInfo& info) {
  const bool is_start = event.id == FrameStartEvent(index());
  if (!is_start && event.id != FrameEndEvent(index(), false) && event.id != FrameEndEvent(index(), true)) {
    LOG(WARNING) << prefix_ << " " << info.name << " counter: " << event.counter;
    return false;
  }
  if (event.counter == 1)
    LOG(INFO) << "Ipp context(" << index() << "), " << (is_start ? "SOF" : "EOF") << " 1 timestamp "
              << event.timestamp_ns;
  if (!is_start) return HandleFrameEnd(event);
  HandleFrameStart(event);
  return false;
}

// On a busy phone, events that were queued before the last stop may come after the start.
bool RuzIppProcessingContext::IsCurrent(const QmisEvent& event) const {
  return started_ && event.timestamp_ns >= start_ns_;
}

void RuzIppProcessingContext::HandleFrameStart(const QmisEvent& event) {
  const MutexLock lock(mutex_);
  if (!IsCurrent(event)) return;
  last_start_ = {event.counter, event.timestamp_ns};
  if (hang_detection_ && watching_ && kIspFeEventWatchdog.Get()) {
    const Duration limit = kFrameStartLimit + frame_durations_.GetLongest();
    if (const Status status = client_.WatchEvent(FrameStartEvent(index()), limit, on_hang_); !status.ok())
      LOG_EVERY_N_SEC(ERROR, 3) << prefix_ << " cannot watch its frames: " << status;
  }
  // A sensor finishes the frame that it has begun, but not a batch.
  if (!owner_.fro_enabled && event.counter == pyramids_.gp_counter() && barrier_.HasWaiter()) stop_blocker_.Release();
}

// A start comes a little later here than at the link. One that came before the link's latest says nothing of that
// frame.
bool RuzIppProcessingContext::IsBehind(const FrameEvent& link_start) {
  const MutexLock lock(mutex_);
  if (!enabled_ || link_start.counter == 0 || last_start_.timestamp_ns < link_start.timestamp_ns) return false;
  const int64_t batch_size = owner_.input.batch_size;
  return last_start_.counter < (link_start.counter + batch_size - 1) / batch_size;
}

bool RuzIppProcessingContext::HandleFrameEnd(const QmisEvent& event) {
  decltype(register_dump_requests_)::node_type dump;
  bool is_miscounting = false;
  {
    const MutexLock lock(mutex_);
    if (!IsCurrent(event)) return false;
    const FrameEvent end = {event.counter, event.timestamp_ns};
    if (miscounts_.IsMiscount(last_start_, end)) {
      LOG_EVERY_N_SEC(WARNING, 3) << prefix_ << " unexpected event counts! frame_end: " << end
                                  << ", frame_start: " << last_start_ << ", (frame_end-frame_start): "
                                  << Nanoseconds(end.timestamp_ns - last_start_.timestamp_ns)
                                  << ", count of continuous_errors: " << miscounts_.frames();
      is_miscounting = miscounts_.IsLasting();
    }
    dump = register_dump_requests_.extract(event.counter);
  }
  if (!dump.empty()) {
    dump.mapped()->text = core_.DumpChecksums(event.counter);
    dump.mapped()->fence.Signal(OkStatus());
  }
  return is_miscounting;
}

Status RuzIppProcessingContext::HandleAnswer(const QmisEvent& event, const DriverEventInfo& info) {
  ASSIGN_OR_RETURN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event),
                   prefix_ << " get event response failed. event: " << info.name << ", counter: " << event.counter);
  const bool failed = event.id.Has(QMIS_EVENT_ERROR) && response.error_code != -ECANCELED;
  if (event.id == kRawConfig.Success(index()) || event.id == kRawConfig.Error(index())) {
    const MutexLock lock(mutex_);
    std::erase(pending_raw_transactions_, response.transaction_id);
    if (failed) blocks_ = IppRawBlocks(index(), chip_revision_);  // it may have carried the fixed registers
  } else {
    pyramids_.HandleAnswer(event, response);
    barrier_.OpenIfIdle();
  }
  if (failed)
    return InternalErrorBuilder() << prefix_ << " transaction failed: " << event.id << "(" << event.counter << ")";
  return OkStatus();
}

}  // namespace rezaz
