// Stamps the shutter notifications of a sensor's frames as those frames start. Where the module has a vsync sensor its
// time is preferred over the kernel's, since the motion sensors run on its clock. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <thread>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/utils/sensor_listener/sensor_vsync_reader.h"

namespace rezaz {

class ShutterNotificationManager {
 public:
  explicit ShutterNotificationManager(SensorVsyncReaderFactory vsync_reader_factory = nullptr);
  ~ShutterNotificationManager();  // stamps what is left

  // Nanoseconds that are added to every timestamp; the second, if it is used, to those of frames under 20 ms.
  void SetTimestampOffsets(int64_t timestamp_offset, int64_t short_frame_timestamp_offset,
                           bool use_short_frame_timestamp_offset);
  void SetPerformanceAnalyzer(CpaHandle analyzer);

  // Opens the vsync sensor, or closes it without an id. That is slow, so a worker does it; the latest request counts.
  void RequestVsyncSensor(std::optional<uint32_t> cam_vsync_id);

  // In the order of their frames.
  void AddPendingShutters(std::span<const std::shared_ptr<ShutterNotification>> shutters);

  // Stamps the frame's notification, after any whose own start has been missed, with the time at which that must have
  // been. Waits for the vsync of each for 2 ms at most.
  void OnStartOfFrame(int64_t frame_count, int64_t sof_time);

  // Stamps with the present time: all notifications, or those up to and including a request.
  void CleanupPendingShutters(std::optional<uint32_t> request_id = std::nullopt);

  // For frames that are lost: ends all notifications with that error.
  void FailPendingShutters(const Status& failure);

 private:
  void RunVsyncWorker();
  void EnableVsyncSensor(uint32_t cam_vsync_id);
  void DisableVsyncSensor();
  void ReplaceVsyncReader(std::shared_ptr<SensorVsyncReader> reader);
  std::shared_ptr<SensorVsyncReader> GetVsyncReader();  // null: none
  void ProcessVsyncEvent(const SensorVsyncEvent& event);
  std::shared_ptr<ShutterNotification> GetOldest();  // null: none
  void Stamp(ShutterNotification& shutter, int64_t frame_count, int64_t sof_time)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(sof_mutex_);
  std::optional<int64_t> FindVsyncTime(const ShutterNotification& shutter, int64_t frame_count, int64_t sof_time);
  Status RecordStartOfFrame(const ShutterNotification& shutter) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(sof_mutex_);

  const SensorVsyncReaderFactory vsync_reader_factory_;
  std::atomic<uint32_t> vsync_counter_offset_ = 0;  // frame count minus vsync counter
  bool vsync_sensor_enabled_ = false;  // of the worker; a reader that could not be detached stays without it

  // Held by whoever takes notifications out. Taken before the other three.
  Mutex sof_mutex_;
  int64_t timestamp_offset_ ABSL_GUARDED_BY(sof_mutex_) = 0;
  int64_t short_frame_timestamp_offset_ ABSL_GUARDED_BY(sof_mutex_) = 0;
  bool use_short_frame_timestamp_offset_ ABSL_GUARDED_BY(sof_mutex_) = false;
  int64_t vsync_sof_offset_ ABSL_GUARDED_BY(sof_mutex_) = 0;  // of the last frame that had a vsync
  CpaHandle cpa_ ABSL_GUARDED_BY(sof_mutex_);

  Mutex queue_mutex_;
  std::deque<std::shared_ptr<ShutterNotification>> inflight_shutter_notification_queue_ ABSL_GUARDED_BY(queue_mutex_);

  Mutex vsync_reader_mutex_;  // not held for calls
  std::shared_ptr<SensorVsyncReader> binder_vsync_sensor_ ABSL_GUARDED_BY(vsync_reader_mutex_);

  Mutex worker_mutex_;
  CondVar vsync_request_cv_;
  bool worker_running_ ABSL_GUARDED_BY(worker_mutex_) = true;
  std::optional<std::optional<uint32_t>> pending_vsync_request_ ABSL_GUARDED_BY(worker_mutex_);
  std::thread vsync_worker_;  // started by the first request for a sensor
};

}  // namespace rezaz
