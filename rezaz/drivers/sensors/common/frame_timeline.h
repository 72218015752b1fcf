// Where a stream stands: which frame runs, which frames have their settings already, and how long they take.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

inline constexpr Duration kDefaultFrameDuration = Milliseconds(33);

// Settings that are written at the start of a frame, their trigger, shape the one that comes `settings_latency` later.
struct FrameTimeline {
  // The duration of that frame, as far as the last two settings tell.
  Duration GetFrameTime(int64_t frame_count) const;
  Time PredictStartOfFrame(int64_t frame_count, Time now) const;
  // For settings that are to follow the last ones after `period` frames, or a multiple of that when they are late.
  SettingsApplyTiming EstimateSettingsApplyTiming(int32_t period, Time now) const;

  // Of the sensor and its mode.
  int32_t frame_delay = 1;  // until a frame length counts
  bool is_high_speed = false;

  // From the start of the stream, until its first frame.
  std::optional<Time> stream_on_time;
  Duration time_to_first_frame;

  // From the frame starts.
  int64_t current_frame_count = 0;
  std::optional<Time> last_sof_time;

  // From the settings.
  int64_t last_exposure_trigger_frame_count = 0;
  int64_t last_setting_effective_count = 0;
  int32_t settings_latency = 2;
  int32_t batch_size = 1;
  int32_t decimation_factor = 1;
  uint32_t current_request_id = 0;
  Duration exposure_time;
  Duration current_frame_time = kDefaultFrameDuration;
  Duration previous_frame_time = kDefaultFrameDuration;
  std::optional<Time> frame_time_reference;

  // From the coordinator, for the next settings or the start.
  SensorSyncAdjustment sync;
  std::optional<SettingsApplyTiming> next_trigger_estimate;
};

// The timeline as the event thread, the writer of settings and the coordinator share it.
class SharedFrameTimeline {
 public:
  FrameTimeline Get() const {
    MutexLock lock(mutex_);
    return timeline_;
  }

  // `change` must not call anything that locks.
  template <typename Change>
  auto Update(Change change) {
    MutexLock lock(mutex_);
    return change(timeline_);
  }

  // Keeps the larger of what is pending and what is asked for.
  void SetSyncSettings(const SensorSyncAdjustment& adjustment);

  // For a stream that starts from frame 1.
  void Restart();
  // The same for a sensor that keeps its registers, and so its frame time.
  void RestartCounting();

 private:
  mutable Mutex mutex_;
  FrameTimeline timeline_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
