// Says when a frame was exposed. It is sent as soon as the frame is asked of the sensor, and stamped when the frame
// starts; some twenty-five nodes wait for that.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// How the exposures of a frame lie around its timestamp. The defaults are for producers without a sensor.
struct SensorFrameTiming {
  rezaz_api::SensorExposureOrder exposure_order = rezaz_api::SensorExposureOrder::kUnset;
  Duration first_exposure_start_offset = {};  // from the timestamp; for two exposures without readout delays
  Duration exposure_end_offset = {};          // from the end of an exposure to the timestamp
  Duration frame_duration = Milliseconds(33);
  Duration exposure_end_shift = {};
  Duration last_exposure_readout_delay = {};   // when the short exposure comes first
  Duration first_exposure_readout_delay = {};  // otherwise
};

// Times are nanoseconds of the boot clock. Thread-safe. Every notification that was sent must be stamped in the end.
class ShutterNotification : public MetadataSource {
 public:
  // `frame_number` and `sensor_frame_count` are -1 when the producer has none.
  ShutterNotification(uint32_t request_id, std::optional<CameraId> camera_id, ExposureSet<Duration> exposure_set,
                      const SensorFrameTiming& timing, int64_t frame_number, int64_t sensor_frame_count);
  ShutterNotification(uint32_t request_id, std::optional<CameraId> camera_id, Duration exposure_time,
                      const SensorFrameTiming& timing, int64_t frame_number, int64_t sensor_frame_count);

  // Stamps the frame with its vsync time or, without one, with what that would be by the frame before. The first stamp
  // counts.
  void SetTimestampsAndSignal(int64_t sof_time, int64_t vsync_time, bool vsync_valid, int64_t adjustment,
                              int64_t previous_vsync_sof_offset);

  // For a frame that will never start.
  void SignalWithCurrentTimeIfPending();

  void SetVsyncTimestampAndSignal(int64_t vsync_time);
  const Fence& vsync_fence() const { return vsync_fence_; }
  int64_t vsync_timestamp() const { return vsync_timestamp_; }  // 0 until vsync_fence() is done

  // Done once the frame is stamped.
  Fence* GetFence() const { return fence_.GetFence(); }

  // When the front end has taken another frame than the one that was aimed at.
  void SetSensorFrameCount(int64_t sensor_frame_count) { sensor_frame_count_ = sensor_frame_count; }

  // When the frame stands for a whole batch.
  void SetFrameDuration(Duration duration) { frame_duration_ns_ = ToInt64Nanoseconds(duration); }

  // These do not wait: Unavailable before the stamp. The starts of exposure also are for three exposures, and for two
  // without readout delays unless the long one comes first.
  StatusOr<int64_t> GetTimestamp() const;
  StatusOr<int64_t> GetStartOfExposureTimestamp()
      const;  // of the last exposure if the long one is first, else the first
  StatusOr<ExposureSet<int64_t>> GetStartOfExposureTimestamps() const;
  StatusOr<int64_t> GetShiftedExposureEndTimestamp() const;

  // From the start of frame to the timestamp; 0 before the stamp.
  int64_t GetOptionalTimeOrZero() const { return vsync_time_offset_; }
  bool timestamp_from_vsync() const { return timestamp_from_vsync_; }  // nobody asks yet

  uint32_t request_id() const { return request_id_; }
  int64_t frame_number() const { return frame_number_; }
  int64_t sensor_frame_count() const { return sensor_frame_count_; }  // whose start of frame stamps this
  const std::optional<CameraId>& camera_id() const { return camera_id_; }
  const ExposureSet<Duration>& exposure_set() const { return exposure_set_; }
  rezaz_api::SensorExposureOrder exposure_order() const { return timing_.exposure_order; }
  Duration frame_duration() const { return Nanoseconds(frame_duration_ns_.load()); }

  // The sensor timestamp and the frame duration of the result. Waits for the stamp; empty when the fence fails.
  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

 private:
  StatusOr<ExposureSet<int64_t>> CalculateSoeTimestamps() const;

  const uint32_t request_id_;
  const int64_t frame_number_;
  std::atomic<int64_t> sensor_frame_count_;
  const std::optional<CameraId> camera_id_;
  const ExposureSet<Duration> exposure_set_;
  const SensorFrameTiming timing_;
  std::atomic<int64_t> frame_duration_ns_ = ToInt64Nanoseconds(timing_.frame_duration);

  // Atomic, since a flush may fail the fence, and so let readers in, while the stamp is written.
  std::atomic<bool> stamped_ = false;
  std::atomic<int64_t> timestamp_ = 0;
  std::atomic<int64_t> vsync_time_offset_ = 0;
  std::atomic<bool> timestamp_from_vsync_ = false;
  SoftwareFence fence_;

  std::atomic<int64_t> vsync_timestamp_ = 0;
  SoftwareFence vsync_fence_;
};

}  // namespace rezaz
