/*
 * Works out which of two sensors would deliver its frame first and by how much, and hands the
 * drivers delays that cancel the difference. Two functions are for starting, when at most one
 * sensor streams, and CorrectDrift is for a pair that already runs. They read estimates from the
 * drivers and write the answer back as sync settings, so the state between calls is in the
 * drivers. Joint start and drift correction subtract follower from lead: a positive difference
 * means that the lead is later.
 */
#include "rezaz/drivers/sensors/multisensor/sensor_alignment.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

constexpr Property<bool> kFrameSyncDebug{"vendor.camera.debug.camera.frame_sync_timestamp_diff", false,
                                         "log how the sensors of a logical camera are kept in step; read once"};
constexpr Duration kUsualFrameTime = Milliseconds(33);

bool LogsFrameSync() {
  static const bool enabled = kFrameSyncDebug.Get();
  return enabled;
}

Duration FrameTimeOf(const SensorDriver& driver) { return driver.GetFrameTime(0, /*use_given_frame=*/false); }

Duration TimeToFirstFrame(const SyncedSensor& sensor) {
  return sensor.driver.GetRemainingInitSettleTime() + sensor.driver.GetStreamOnLatency() + sensor.exposure_time;
}

// How far the sensor's next settings lie beyond those of the request.
Duration LeadTime(const SensorDriver& driver, const SettingsApplyTiming& next, uint32_t request_id) {
  // With 33 ms frames, no decimation and next settings for request 12, request 10 gives 3 frames,
  // 99 ms; equal ids give one frame. The early return also keeps the subtraction from running
  // below zero.
  if (next.request_id < request_id) return ZeroDuration();
  return FrameTimeOf(driver) / std::max(driver.GetDecimationFactor(), 1) * (next.request_id - request_id + 1);
}

// Sensors that hardware keeps in step must also get the settings of one request at the same frame start.
void CorrectTriggers(SensorDriver& lead, SettingsApplyTiming lead_next, SensorDriver& follower,
                     SettingsApplyTiming follower_next, Duration difference, Duration frame_time) {
  const Duration unit = frame_time > ZeroDuration() ? frame_time : kUsualFrameTime;
  // Rounds to whole frames: 20 ms of 33 gives 1 and moves the follower's trigger, -20 ms moves the
  // lead's, and 10 ms moves neither. However large the difference, one call moves a trigger by
  // just one frame.
  if (const double frames = std::round(absl::FDivDuration(difference, unit)); frames != 0) {
    SettingsApplyTiming& early = frames >= 1 ? follower_next : lead_next;
    ++early.trigger_frame_count;
    early.start_of_frame += unit;
    early.adjusted = true;
  }
  if (LogsFrameSync()) {
    LOG(INFO) << "[FrameSyncDbg]: " << follower.GetName() << " trigger becomes " << follower_next.trigger_frame_count
              << " " << lead.GetName() << " trigger becomes " << lead_next.trigger_frame_count;
  }
  lead.SetNextTriggerEstimate(lead_next);
  follower.SetNextTriggerEstimate(follower_next);
}

}  // namespace

void AlignJointStart(const SyncedSensor& lead, const SyncedSensor& follower) {
  // A lead that needs 50 ms and a follower that needs 80 ms, with kernel delays of 0 and 5 ms,
  // give -35 ms. The lead then waits 35 ms and the follower its own 5, so both arrive at 85 ms,
  // counted from the same `now`.
  const Duration difference = TimeToFirstFrame(lead) + lead.driver.GetKernelSyncDelay() - TimeToFirstFrame(follower) -
                              follower.driver.GetKernelSyncDelay();
  SensorDriver& delayed = difference <= ZeroDuration() ? lead.driver : follower.driver;
  SensorDriver& other = difference <= ZeroDuration() ? follower.driver : lead.driver;
  const Time now = SensorNow();
  if (const Duration extra = other.GetKernelSyncDelay(); extra > ZeroDuration()) {
    other.SetSyncSettings({.stream_on_delay = extra, .reference_time = now, .joint_stream_on = true});
  }
  delayed.SetSyncSettings({.stream_on_delay = absl::AbsDuration(difference) + delayed.GetKernelSyncDelay(),
                           .reference_time = now,
                           .joint_stream_on = true,
                           .peer_remaining_init_time = other.GetRemainingInitSettleTime()});
}

void AlignLateStart(uint32_t request_id, const SyncedSensor& lead, const SyncedSensor& follower) {
  const bool lead_streams = lead.driver.IsStreaming();
  SensorDriver& streaming = lead_streams ? lead.driver : follower.driver;
  const SyncedSensor& idle = lead_streams ? follower : lead;
  const SettingsApplyTiming next = streaming.EstimateSettingsApplyTiming(/*period=*/1);
  const Duration frame_time = FrameTimeOf(streaming);
  const Time now = SensorNow();
  // If request 10 starts in 20 ms and request 12 is wanted at 33 ms a frame, the target is 20 + 3
  // * 33 = 119 ms from now. The cast makes the count negative again when the running sensor is
  // already well past the request.
  const Duration target =
      next.start_of_frame - now + frame_time * static_cast<int32_t>(request_id - next.request_id + 1);
  const Duration margin = lead_streams ? ZeroDuration() : idle.driver.GetLeadStartMargin();
  const Duration delay = target - TimeToFirstFrame(idle) - margin;
  if (LogsFrameSync()) {
    LOG(INFO) << " SW sync: " << streaming.GetName() << " last request id " << next.request_id << " current request id "
              << request_id << " target sof time is " << target << " for request " << request_id << " stream on delay "
              << delay;
  }
  // For a target of 119 ms and no margin, an idle sensor that needs 80 ms waits 39. One that needs
  // 150 ms is 31 ms late: a late lead has the running follower pushed back by that, a late
  // follower changes nothing.
  if (delay >= ZeroDuration()) {
    idle.driver.SetSyncSettings({.stream_on_delay = delay, .reference_time = now});
  } else if (!lead_streams) {
    // The division truncates, so 31 ms of 33 gives 0 and 70 ms gives 2.
    const int32_t whole_frames = frame_time > ZeroDuration() ? -delay / frame_time : 0;
    streaming.SetSyncSettings({.sync_offset = -delay, .reference_time = now, .offset_frames = whole_frames});
  }
}

Duration CorrectDrift(uint32_t request_id, SensorDriver& lead, SensorDriver& follower, Duration frame_time) {
  const SettingsApplyTiming lead_next = lead.EstimateSettingsApplyTiming(/*period=*/1);
  const SettingsApplyTiming follower_next = follower.EstimateSettingsApplyTiming(/*period=*/1);
  const Time now = SensorNow();
  const Duration last_sof_difference = lead.GetLastSofTime().value_or(now) - follower.GetLastSofTime().value_or(now);
  const Duration next_trigger_difference = lead_next.start_of_frame - follower_next.start_of_frame;
  // Allows for next settings that belong to different requests. With 33 ms frames and request 12,
  // a lead due at 133 ms for request 13 and a follower due at 100 ms for request 12 give 33 - 66 +
  // 33 = 0: they are in step.
  const Duration after_offset =
      next_trigger_difference - LeadTime(lead, lead_next, request_id) + LeadTime(follower, follower_next, request_id);
  if (LogsFrameSync()) {
    LOG(INFO) << "[FrameSyncDbg] " << lead.GetName() << " setting trigger frame " << lead_next.trigger_frame_count
              << " last request " << lead_next.request_id << " " << follower.GetName() << " setting trigger frame "
              << follower_next.trigger_frame_count << " last request " << follower_next.request_id
              << " last frame time diff " << last_sof_difference << " current req " << request_id
              << " next_trigger_timestamp_diff " << next_trigger_difference
              << " next_trigger_timestamp_diff_after_offset " << after_offset;
  }
  if (lead.GetSyncMode() != rezaz_api::CameraSyncMode::kNoSync &&
      follower.GetSyncMode() != rezaz_api::CameraSyncMode::kNoSync) {
    CorrectTriggers(lead, lead_next, follower, follower_next, after_offset, frame_time);
  }

  // Settings that take more frames to work show later, so a sensor's latency counts as lateness.
  const Duration lead_is_later = after_offset + FrameTimeOf(lead) * lead.GetSettingsLatency() -
                                 FrameTimeOf(follower) * follower.GetSettingsLatency();
  if (LogsFrameSync()) {
    LOG(INFO) << " reported sync diff " << absl::AbsDuration(lead_is_later) << " prev lead req " << lead_next.request_id
              << " prev follower req " << follower_next.request_id << " current req " << request_id;
  }
  // At most one offset is above zero, that of the sensor that is ahead: at 20 ms the follower gets
  // 20 and the lead 0.
  lead.SetSyncSettings(
      {.sync_offset = std::max(-lead_is_later, ZeroDuration()), .last_sof_difference = last_sof_difference});
  follower.SetSyncSettings(
      {.sync_offset = std::max(lead_is_later, ZeroDuration()), .last_sof_difference = last_sof_difference});
  return absl::AbsDuration(lead_is_later);
}

}  // namespace rezaz
