#include "rezaz/core/data_types/shutter_notification.h"

#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;
using rezaz_api::SensorExposureOrder;

Status NotStampedError() { return UnavailableError("timestamp unavailable because start of frame is not received"); }

Status IncalculableError() { return UnavailableError("unable to calculate start of exposure timestamps"); }

void Insert(uint32_t tag, int64_t value, CameraMetadata& metadata) {
  metadata.InsertOrUpdate(tag, CameraMetadata::Entry<int64_t>(1, &value), TYPE_INT64);
}

}  // namespace

ShutterNotification::ShutterNotification(uint32_t request_id, std::optional<CameraId> camera_id,
                                         ExposureSet<Duration> exposure_set, const SensorFrameTiming& timing,
                                         int64_t frame_number, int64_t sensor_frame_count)
    : request_id_(request_id),
      frame_number_(frame_number),
      sensor_frame_count_(sensor_frame_count),
      camera_id_(camera_id),
      exposure_set_(std::move(exposure_set)),
      timing_(timing) {}

ShutterNotification::ShutterNotification(uint32_t request_id, std::optional<CameraId> camera_id, Duration exposure_time,
                                         const SensorFrameTiming& timing, int64_t frame_number,
                                         int64_t sensor_frame_count)
    : ShutterNotification(request_id, camera_id,
                          ExposureSet<Duration>({ExposureMode::kSingleExposure, {exposure_time}}), timing, frame_number,
                          sensor_frame_count) {}

void ShutterNotification::SetTimestampsAndSignal(int64_t sof_time, int64_t vsync_time, bool vsync_valid,
                                                 int64_t adjustment, int64_t previous_vsync_sof_offset) {
  if (stamped_.exchange(true)) return;
  const int64_t timestamp = (vsync_valid ? vsync_time : sof_time + previous_vsync_sof_offset) + adjustment;
  timestamp_ = timestamp;
  vsync_time_offset_ = timestamp - sof_time;
  timestamp_from_vsync_ = vsync_valid;
  fence_.Signal(OkStatus());
}

void ShutterNotification::SignalWithCurrentTimeIfPending() {
  if (!fence_.IsSignaled()) SetTimestampsAndSignal(GetCurrentBootTimeNanos(), 0, /*vsync_valid=*/false, 0, 0);
}

void ShutterNotification::SetVsyncTimestampAndSignal(int64_t vsync_time) {
  vsync_timestamp_ = vsync_time;
  vsync_fence_.Signal(OkStatus());
}

StatusOr<int64_t> ShutterNotification::GetTimestamp() const {
  if (!fence_.IsSignaled()) return UnavailableError("timestamp unavailable because SOF is not received");
  return timestamp_.load();
}

StatusOr<int64_t> ShutterNotification::GetStartOfExposureTimestamp() const {
  if (!fence_.IsSignaled()) return NotStampedError();
  ASSIGN_OR_RETURN(const ExposureSet<int64_t> starts, CalculateSoeTimestamps());
  const bool by_last = starts.size() > 1 && timing_.exposure_order == SensorExposureOrder::kLongFirst;
  return by_last ? starts.GetLastExposure() : starts.GetFirstExposure();
}

StatusOr<ExposureSet<int64_t>> ShutterNotification::GetStartOfExposureTimestamps() const {
  if (!fence_.IsSignaled()) return UnavailableError("timestamps unavailable because start of frame is not received");
  return CalculateSoeTimestamps();
}

StatusOr<int64_t> ShutterNotification::GetShiftedExposureEndTimestamp() const {
  if (!fence_.IsSignaled()) return NotStampedError();
  return timestamp_ + ToInt64Nanoseconds(timing_.exposure_end_shift - timing_.exposure_end_offset);
}

StatusOr<ExposureSet<int64_t>> ShutterNotification::CalculateSoeTimestamps() const {
  const auto after_end = [&](Duration time) {
    return timestamp_ + ToInt64Nanoseconds(time - timing_.exposure_end_offset);
  };
  const ExposureMode mode = exposure_set_.GetMode();
  const Duration first = exposure_set_.GetFirstExposure();
  if (mode == ExposureMode::kSingleExposure) return ExposureSet<int64_t>({mode, {after_end(-first)}});
  if (mode != ExposureMode::kDualExposure) {
    LOG(ERROR) << " not supported exposure mode : " << mode << ", cannot calculate SOE timestamps.";
    return IncalculableError();
  }

  Duration first_start = -first;
  Duration last_start = -exposure_set_.GetLastExposure();
  if (timing_.last_exposure_readout_delay <= ZeroDuration() || timing_.first_exposure_readout_delay <= ZeroDuration()) {
    if (timing_.exposure_order != SensorExposureOrder::kLongFirst) {
      LOG(ERROR) << "Only long-first dual exposure mode currently supported.";
      return IncalculableError();
    }
    first_start = timing_.first_exposure_start_offset;
  } else if (timing_.exposure_order == SensorExposureOrder::kShortFirst) {
    last_start += timing_.last_exposure_readout_delay;
  } else {
    first_start += timing_.first_exposure_readout_delay;
  }
  return ExposureSet<int64_t>({mode, {after_end(first_start), after_end(last_start)}});
}

std::shared_ptr<const CameraMetadata> ShutterNotification::GetMetadata() const {
  auto metadata = std::make_shared<CameraMetadataImplementation>(/*expected_entries=*/2);
  if (!Fence::WaitWithTimeout(&fence_, InfiniteDuration()).ok()) {
    LOG_EVERY_N_SEC(WARNING, 5) << "ANDROID_SENSOR_TIMESTAMP unavailable, request id " << request_id_;
    return metadata;
  }
  if (const StatusOr<int64_t> start = GetStartOfExposureTimestamp(); start.ok()) {
    Insert(ANDROID_SENSOR_TIMESTAMP, *start, *metadata);
  } else {
    LOG(WARNING) << "Error converting ShutterNotification to metadata for framework request ID: " << request_id_
                 << " : soe timestamps are not available.";
  }
  Insert(ANDROID_SENSOR_FRAME_DURATION, ToInt64Nanoseconds(frame_duration()), *metadata);
  return metadata;
}

absl::flat_hash_set<uint32_t> ShutterNotification::GetMetadataTags() const {
  return {ANDROID_SENSOR_TIMESTAMP, ANDROID_SENSOR_FRAME_DURATION};
}

}  // namespace rezaz
