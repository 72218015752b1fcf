/*
 * Predicts when a frame starts and which frame new settings can still reach, from the last frame
 * start and the last settings. EstimateSettingsApplyTiming picks the trigger frame and has
 * PredictStartOfFrame tell its time. SharedFrameTimeline alters the same state under its mutex
 * when sync requests arrive or counting starts over.
 */
#include "rezaz/drivers/sensors/common/frame_timeline.h"

#include <algorithm>

#include "rezaz/drivers/sensors/held_since.h"

namespace rezaz {

// With the last trigger at frame 10 and a delay of 1, frame 10 still has the previous time and
// frame 11 the current one.
Duration FrameTimeline::GetFrameTime(int64_t frame_count) const {
  return frame_count < last_exposure_trigger_frame_count + frame_delay ? previous_frame_time : current_frame_time;
}

Time FrameTimeline::PredictStartOfFrame(int64_t frame_count, Time now) const {
  const int64_t frames = std::max<int64_t>(frame_count - current_frame_count, 0);
  // The frames on the way that still last the previous frame time. From frame 10 to 14, with
  // trigger 10 and delay 1, that is one, and three have the current time.
  const int64_t as_before =
      std::clamp<int64_t>(last_exposure_trigger_frame_count + frame_delay - current_frame_count, 0, frames);
  Time running_since = now;
  if (last_sof_time) {
    running_since = *last_sof_time + HeldSince(*last_sof_time);
  } else if (stream_on_time) {  // as if a frame came before the first
    running_since = std::max(
        now, *stream_on_time + HeldSince(*stream_on_time) + time_to_first_frame - GetFrameTime(current_frame_count));
  }
  return running_since + previous_frame_time * as_before + current_frame_time * (frames - as_before);
}

SettingsApplyTiming FrameTimeline::EstimateSettingsApplyTiming(int32_t period, Time now) const {
  const int64_t running = current_frame_count;
  const int64_t effective = last_setting_effective_count;
  const int64_t wanted = effective + period;
  int64_t target = wanted;
  if (wanted - settings_latency < running || effective <= running) {
    // Too late for the wanted frame, so the target is the first multiple of `period` at least
    // `lead` frames after the running one. With effective 10, running 10, period 3 and latency 2,
    // lead is 4 and the target 16 instead of 13: 3 skipped frames. Period 0 must not reach the
    // division.
    const int64_t lead = std::max(settings_latency, period + 1);
    target = effective + (period == 0 ? 0 : (period + running - effective + lead - 1) / period * period);
  }
  SettingsApplyTiming timing = {.trigger_frame_count = std::max<int64_t>(target - settings_latency, 1),
                                .skipped_frames = static_cast<int32_t>(target - wanted),
                                .request_id = current_request_id};
  timing.start_of_frame = PredictStartOfFrame(timing.trigger_frame_count, now);
  timing.start_of_exposure = timing.start_of_frame - exposure_time;
  if (last_sof_time) {
    timing.time_to_next_sof = (is_high_speed ? kDefaultFrameDuration : GetFrameTime(running)) - (now - *last_sof_time);
  }
  return timing;
}

void SharedFrameTimeline::SetSyncSettings(const SensorSyncAdjustment& adjustment) {
  MutexLock lock(mutex_);
  SensorSyncAdjustment& sync = timeline_.sync;
  // The pending delay is moved to the new reference before the two are compared: 10 ms from a
  // reference 4 ms earlier leave 6 ms, HeldSince aside. A delay and its reference are replaced
  // together or not at all.
  Duration pending = sync.stream_on_delay;
  if (sync.reference_time && adjustment.reference_time) {
    pending -= *adjustment.reference_time - *sync.reference_time - HeldSince(*sync.reference_time);
  }
  if (adjustment.stream_on_delay >= pending) {
    sync.stream_on_delay = adjustment.stream_on_delay;
    sync.reference_time = adjustment.reference_time;
  }
  sync.sync_offset = std::max(sync.sync_offset, adjustment.sync_offset);
  sync.offset_frames = std::max(sync.offset_frames, adjustment.offset_frames);
  sync.last_sof_difference = adjustment.last_sof_difference;
  sync.joint_stream_on = adjustment.joint_stream_on;
  sync.peer_remaining_init_time = adjustment.peer_remaining_init_time;
}

void SharedFrameTimeline::Restart() {
  MutexLock lock(mutex_);
  // Members not named here return to their defaults, a pending sync adjustment included.
  timeline_ = {.frame_delay = timeline_.frame_delay, .is_high_speed = timeline_.is_high_speed};
}

void SharedFrameTimeline::RestartCounting() {
  MutexLock lock(mutex_);
  FrameTimeline& t = timeline_;
  t.current_frame_count = t.last_exposure_trigger_frame_count = 0;
  // Batch size 1 gives 2, so with period 1 and latency 2 the next settings aim at frame 3 and
  // trigger at frame 1.
  t.last_setting_effective_count = 1 + t.batch_size;  // the front end programs its first two batches itself
  t.previous_frame_time = t.current_frame_time;
  t.last_sof_time = t.frame_time_reference = t.stream_on_time = std::nullopt;
  t.sync = {};
  t.next_trigger_estimate.reset();
}

}  // namespace rezaz
