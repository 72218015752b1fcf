/*
 * Matches queued shutter notifications with frame starts and, where there is a vsync reader, with
 * its events. A worker thread opens and closes the reader, whose callback gives vsync times to the
 * notification at the front of the queue. OnStartOfFrame works through that queue from the front:
 * it waits briefly for the vsync, falls back on the reader's closest event, then sets the
 * timestamps and signals. sof_mutex_ is held for that whole path, so cleanup cannot take a
 * notification that is being stamped, while queue_mutex_ is held briefly, so that vsync events get
 * in during the wait.
 */
#include "rezaz/drivers/sensors/common/shutter_notification_manager.h"

#include <cstdlib>
#include <utility>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kShortFrame = Milliseconds(20);
// Spent under sof_mutex_ for each notification, so a longer wait also holds up the setters,
// cleanup and failure of pending shutters.
constexpr Duration kVsyncWait = Milliseconds(2);
constexpr Duration kSlowConnection = Milliseconds(20);
constexpr int64_t kMaxVsyncDriftNs = 10'000'000;
constexpr uint32_t kVsyncQueueSize = 5;

Duration Since(int64_t boot_time_ns) { return Nanoseconds(GetCurrentBootTimeNanos() - boot_time_ns); }

}  // namespace

ShutterNotificationManager::ShutterNotificationManager(SensorVsyncReaderFactory vsync_reader_factory)
    : vsync_reader_factory_(std::move(vsync_reader_factory)) {}

ShutterNotificationManager::~ShutterNotificationManager() {
  {
    // Changed under the lock, so that the worker cannot miss it between testing its condition and
    // starting to wait. The join must come before the reader is touched below, as the worker
    // closes the sensor on its way out.
    MutexLock lock(worker_mutex_);
    worker_running_ = false;
  }
  vsync_request_cv_.SignalAll();
  if (vsync_worker_.joinable()) vsync_worker_.join();
  if (binder_vsync_sensor_ != nullptr) {  // it has refused before, and must not call a manager that is gone
    if (const Status status = GetVsyncReader()->SetEventProcessor(nullptr); !status.ok()) {
      LOG(ERROR) << "Failed to reset event processor for sensor vsync reader, " << status;
    }
  }
  CleanupPendingShutters();
}

void ShutterNotificationManager::SetTimestampOffsets(int64_t timestamp_offset, int64_t short_frame_timestamp_offset,
                                                     bool use_short_frame_timestamp_offset) {
  // OnStartOfFrame holds the same lock, so the three values change together between frame starts,
  // not in the middle of one.
  MutexLock lock(sof_mutex_);
  timestamp_offset_ = timestamp_offset;
  short_frame_timestamp_offset_ = short_frame_timestamp_offset;
  use_short_frame_timestamp_offset_ = use_short_frame_timestamp_offset;
}

void ShutterNotificationManager::SetPerformanceAnalyzer(CpaHandle analyzer) {
  MutexLock lock(sof_mutex_);
  cpa_ = analyzer;
}

void ShutterNotificationManager::RequestVsyncSensor(std::optional<uint32_t> cam_vsync_id) {
  MutexLock lock(worker_mutex_);
  if (!vsync_worker_.joinable()) {
    // Without a worker no sensor has been opened, so there is nothing to close.
    if (!cam_vsync_id) return;
    vsync_worker_ = std::thread([this] { RunVsyncWorker(); });
  }
  // The outer optional says that a request is waiting, the inner one whether it is to open or to
  // close. A close is therefore an engaged outer value that holds nullopt, and a newer request
  // overwrites one not yet picked up.
  pending_vsync_request_.emplace(cam_vsync_id);
  vsync_request_cv_.SignalAll();
}

void ShutterNotificationManager::RunVsyncWorker() {
  ApplyThreadSchedule({.name = "VsyncEnWorker"});
  while (true) {
    std::optional<uint32_t> cam_vsync_id;
    {
      MutexLock lock(worker_mutex_);
      while (!pending_vsync_request_ && worker_running_) vsync_request_cv_.Wait(worker_mutex_);
      // Stopping wins over a request that is still waiting; the sensor is then closed after the
      // loop.
      if (!worker_running_) break;
      cam_vsync_id = *std::exchange(pending_vsync_request_, std::nullopt);
    }
    // Runs without worker_mutex_, so that RequestVsyncSensor does not block while a connection is
    // slow.
    cam_vsync_id ? EnableVsyncSensor(*cam_vsync_id) : DisableVsyncSensor();
  }
  DisableVsyncSensor();
}

void ShutterNotificationManager::EnableVsyncSensor(uint32_t cam_vsync_id) {
  // The id is not compared with that of the open sensor, so changing to another one takes a close
  // that the worker has carried out first.
  if (vsync_sensor_enabled_) {
    LOG(VERBOSE) << "enable vsync sensor called, but vsync sensor is already enabled";
    return;
  }
  const PerfTrace trace(0, "ShutterNotificationManager::EnableVsyncSensor");
  const int64_t start = GetCurrentBootTimeNanos();
  // Without a factory this ends like a failed connection: the enabled flag stays false, and a
  // later request tries again.
  const StatusOr<std::shared_ptr<SensorVsyncReader>> reader =
      vsync_reader_factory_ ? vsync_reader_factory_(cam_vsync_id, kVsyncQueueSize)
                            : UnavailableError("the driver has no way to the sensor service");
  if (!reader.ok()) {
    LOG(WARNING) << "Failed to create sensor vsync reader " << reader.status();
    return;
  }
  if (const Duration spent = Since(start); spent > Stretched(kSlowConnection)) {
    LOG(WARNING) << "Sensor with vsync id : " << cam_vsync_id << " creating vsync sensor connection spent " << spent;
  }
  CHECK(*reader != nullptr) << "sensor vsync reader shouldn't be nullptr";
  // Events may arrive from here on, before the reader is published. ProcessVsyncEvent does not
  // need it, as it works on the queue and the counter offset.
  const Status status =
      (*reader)->SetEventProcessor([this](const SensorVsyncEvent& event) { ProcessVsyncEvent(event); });
  if (!status.ok()) {
    LOG(WARNING) << "Failed to set event processor for sensor vsync reader " << status;
    return;
  }
  vsync_sensor_enabled_ = true;
  ReplaceVsyncReader(*reader);
}

void ShutterNotificationManager::ReplaceVsyncReader(std::shared_ptr<SensorVsyncReader> reader) {
  MutexLock lock(vsync_reader_mutex_);
  // The swap leaves the old reader in the parameter, which outlives the local lock.
  reader.swap(binder_vsync_sensor_);  // the old one is closed after the lock
}

std::shared_ptr<SensorVsyncReader> ShutterNotificationManager::GetVsyncReader() {
  MutexLock lock(vsync_reader_mutex_);
  return binder_vsync_sensor_;
}

void ShutterNotificationManager::DisableVsyncSensor() {
  if (!std::exchange(vsync_sensor_enabled_, false)) {
    LOG(VERBOSE) << "disable vsync sensor called, but vsync sensor already disable";
    return;
  }
  const PerfTrace trace(0, "ShutterNotificationManager::DisableVsyncSensor");
  const int64_t start = GetCurrentBootTimeNanos();
  if (const Status status = GetVsyncReader()->SetEventProcessor(nullptr); !status.ok()) {
    LOG(ERROR) << "Failed to disable vsync sensor, reset event processor failed. " << status;
    // The reader stays published, so FindVsyncTime can still use it and the destructor tries again
    // to detach it.
    return;
  }
  ReplaceVsyncReader(nullptr);
  if (const Duration spent = Since(start); spent > Stretched(kSlowConnection)) {
    LOG(INFO) << "Destroying vsync sensor connection spent " << spent;
  }
}

void ShutterNotificationManager::AddPendingShutters(std::span<const std::shared_ptr<ShutterNotification>> shutters) {
  MutexLock lock(queue_mutex_);
  for (const auto& shutter : shutters) {
    if (shutter != nullptr) inflight_shutter_notification_queue_.push_back(shutter);
  }
}

void ShutterNotificationManager::ProcessVsyncEvent(const SensorVsyncEvent& event) {
  MutexLock lock(queue_mutex_);
  if (inflight_shutter_notification_queue_.empty()) return;
  ShutterNotification& oldest = *inflight_shutter_notification_queue_.front();
  // The sum wraps modulo 2^32 and the cast restores the sign: for frame 3 at counter 10 the offset
  // is -7, stored as 4294967289, and counter 11 then gives frame 4.
  const auto frame_count = static_cast<int32_t>(vsync_counter_offset_ + event.counter);
  // An event for a frame before the oldest pending one is ignored, as nobody waits for its time.
  if (oldest.sensor_frame_count() <= frame_count) oldest.SetVsyncTimestampAndSignal(event.timestamp_ns);
}

std::optional<int64_t> ShutterNotificationManager::FindVsyncTime(const ShutterNotification& shutter,
                                                                 int64_t frame_count, int64_t sof_time) {
  const std::shared_ptr<SensorVsyncReader> reader = GetVsyncReader();
  if (reader == nullptr) return std::nullopt;

  // The caller must not hold queue_mutex_ here: ProcessVsyncEvent needs it to signal this fence.
  const bool arrived = shutter.vsync_fence().WaitForDone(Stretched(kVsyncWait)).has_value();
  if (arrived) {
    const int64_t vsync_time = shutter.vsync_timestamp();
    const int64_t drift = std::abs(vsync_time - sof_time);
    // A vsync further from the frame start than this was probably matched by a stale counter
    // offset, so the search below goes by time instead.
    if (drift <= kMaxVsyncDriftNs) return vsync_time;
    LOG_EVERY_N_SEC(WARNING, 5) << "vsync time has larger than expected drift: " << drift
                                << " ns. Max drift: " << kMaxVsyncDriftNs << " ns.";
  }
  const std::optional<SensorVsyncEvent> event = reader->FindClosestEvent(sof_time);
  if (!event) {
    LOG_EVERY_N_SEC(WARNING, 5) << (arrived ? "vsync unavailable for frame " : "vsync timeout for frame ")
                                << frame_count;
    return std::nullopt;
  }
  // Ties the counters together again for the events that follow: frame 100 with counter 40 gives
  // 60, so counter 41 is taken for frame 101.
  vsync_counter_offset_ = static_cast<uint32_t>(frame_count - event->counter);
  LOG_EVERY_N_SEC(WARNING, 5) << "re-sync SOF and vsync events. counter offset: "
                              << static_cast<int32_t>(vsync_counter_offset_)
                              << " timestamp drift: " << event->timestamp_ns - sof_time
                              << "ns at frame count: " << frame_count;
  return event->timestamp_ns;
}

std::shared_ptr<ShutterNotification> ShutterNotificationManager::GetOldest() {
  MutexLock lock(queue_mutex_);
  // The returned copy shares ownership, so the notification stays alive after the lock is
  // released.
  return inflight_shutter_notification_queue_.empty() ? nullptr : inflight_shutter_notification_queue_.front();
}

void ShutterNotificationManager::OnStartOfFrame(int64_t frame_count, int64_t sof_time) {
  MutexLock sof_lock(sof_mutex_);
  std::shared_ptr<ShutterNotification> shutter = GetOldest();
  if (shutter == nullptr) {
    LOG(DEBUG) << "sensor is streaming but the image frame is not requested, frame count: " << frame_count;
  }
  for (; shutter != nullptr && shutter->sensor_frame_count() <= frame_count; shutter = GetOldest()) {
    const int64_t own_count = shutter->sensor_frame_count();
    if (own_count < frame_count) {
      LOG(WARNING) << "Timestamp misaligned: timestamp requested for frame " << own_count
                   << ", but actually reported on frame " << frame_count;
    }
    // Missed starts are worked out backwards from this one. With 7, 8 and 9 queued at 33 ms each
    // and frame 9 starting at T, they get T - 66 ms, T - 33 ms and T; a notification for frame 10
    // stays queued.
    Stamp(*shutter, own_count, sof_time - (frame_count - own_count) * ToInt64Nanoseconds(shutter->frame_duration()));
    MutexLock lock(queue_mutex_);
    // Removed only after stamping, because ProcessVsyncEvent gives its time to the front
    // notification. It is still the same one: sof_mutex_ keeps others from removing it, and
    // additions go to the back.
    inflight_shutter_notification_queue_.pop_front();
  }
}

void ShutterNotificationManager::Stamp(ShutterNotification& shutter, int64_t frame_count, int64_t sof_time) {
  const std::optional<int64_t> vsync_time = FindVsyncTime(shutter, frame_count, sof_time);
  if (vsync_time) {
    // Kept for later frames without a vsync, which are passed this offset along with a vsync time
    // of 0 and a false flag. Cleanup does not reset it.
    vsync_sof_offset_ = *vsync_time - sof_time;
  } else if (vsync_sof_offset_ != 0) {
    LOG_EVERY_N_SEC(INFO, 20) << "vsync_timestamp unavailable. Apply previous vsync_sof_offset " << vsync_sof_offset_;
  }
  // The comparison is strict: a frame of exactly 20 ms gets the ordinary offset.
  const bool is_short = use_short_frame_timestamp_offset_ && shutter.frame_duration() < kShortFrame;
  const int64_t adjustment = is_short ? short_frame_timestamp_offset_ : timestamp_offset_;
  shutter.SetTimestampsAndSignal(sof_time, vsync_time.value_or(0), vsync_time.has_value(), adjustment,
                                 vsync_sof_offset_);
  // Comes after the timestamps are set, since it reads them back. A failure costs no more than the
  // record, as the notification is already signalled.
  if (const Status status = RecordStartOfFrame(shutter); !status.ok()) {
    LOG(WARNING) << "StartOfFrame not recorded in CPA: " << status;
  }
}

Status ShutterNotificationManager::RecordStartOfFrame(const ShutterNotification& shutter) const {
  if (!cpa_) return OkStatus();
  ASSIGN_OR_RETURN(const int64_t start_of_exposure, shutter.GetStartOfExposureTimestamp());
  ASSIGN_OR_RETURN(const int64_t timestamp, shutter.GetTimestamp());
  ASSIGN_OR_RETURN(const int64_t end_of_exposure, shutter.GetShiftedExposureEndTimestamp());
  if (!shutter.camera_id()) return FailedPreconditionError("No CameraID for shutter notification");
  cpa_.RecordStartOfFrame(shutter.camera_id()->GetVorivuCameraHalIdDeprecated(), shutter.frame_number(),
                          shutter.sensor_frame_count(), start_of_exposure, end_of_exposure, timestamp);
  return OkStatus();
}

void ShutterNotificationManager::FailPendingShutters(const Status& failure) {
  std::deque<std::shared_ptr<ShutterNotification>> lost;
  {
    // Waits for a frame start in progress to finish. The order, sof_mutex_ before queue_mutex_, is
    // that of OnStartOfFrame; the reverse could deadlock.
    MutexLock sof_lock(sof_mutex_);
    MutexLock lock(queue_mutex_);
    lost.swap(inflight_shutter_notification_queue_);
    vsync_counter_offset_ = 0;
  }
  // Signalled after both locks are released, so that whatever this wakes does not run into them.
  for (const auto& shutter : lost) shutter->GetFence()->Signal(failure);
}

void ShutterNotificationManager::CleanupPendingShutters(std::optional<uint32_t> request_id) {
  std::deque<std::shared_ptr<ShutterNotification>> dropped;
  size_t left = 0;
  {
    MutexLock sof_lock(sof_mutex_);
    MutexLock lock(queue_mutex_);
    auto& queue = inflight_shutter_notification_queue_;
    // Stops at the first later request, so it relies on the queue being in request order. With
    // requests 4, 5 and 6 queued, an id of 5 drops two and leaves the last; without an id the
    // queue is emptied.
    for (; !queue.empty() && (!request_id || queue.front()->request_id() <= *request_id); queue.pop_front()) {
      dropped.push_back(std::move(queue.front()));
    }
    left = queue.size();
    // Reset even if notifications are left. Until FindVsyncTime sets a new offset, a vsync counter
    // is taken as the frame count itself.
    vsync_counter_offset_ = 0;
  }
  for (const auto& shutter : dropped) shutter->SignalWithCurrentTimeIfPending();
  if (request_id && dropped.size() + left > 0) {
    LOG(INFO) << "Cleanup pending shutters on and before request id: " << *request_id << " leaving " << left
              << " pending shutters";
  }
}

}  // namespace rezaz
