/*
 * Gathers the figures of one camera: sensor durations in buckets of 1 ms, latencies and metadata
 * sizes of answered frames, recent stream events and the names of ISP entities. None of these
 * functions takes a lock.
 */
#include "rezaz/utils/profiling/full/per_camera_data.h"

#include <algorithm>

namespace rezaz {

void SensorDurationHistogram::Add(int64_t duration_ns) {
  const double ms = duration_ns / 1e6;
  ++samples_;
  if (ms < 0) {
    ++below_range_;
  } else if (ms <= buckets_.size()) {
    // The minimum puts a duration of exactly the upper limit into the last bucket. Longer ones
    // count only as samples, yet still pull the median up.
    ++buckets_[std::min(static_cast<size_t>(ms), buckets_.size() - 1)];
  }
}

float SensorDurationHistogram::MedianMs() const {
  const uint32_t target = std::max(samples_ / 2, 1u);
  if (samples_ == 0 || below_range_ >= target) return 0;
  uint32_t passed = below_range_;
  for (size_t ms = 0; ms < buckets_.size(); passed += buckets_[ms++]) {
    // Interpolates within the bucket: if three of four samples lie in bucket 2, the target is 2
    // and the result 2 + 2/3. Passed is still below the target here, so the bucket is not empty
    // and the division is valid.
    if (passed + buckets_[ms] >= target) return ms + static_cast<float>(target - passed) / buckets_[ms];
  }
  return buckets_.size();
}

void PerCameraData::AddResponse(const FrameRecord& frame) {
  const auto add_span = [](MomentStats<int64_t>& series, int64_t from, int64_t to) {
    // A time of 0 means that the moment was not recorded.
    if (from > 0 && to > 0) series.Add(to - from);
  };
  add_span(response_latency, frame.request_received_time, frame.framework_response_time);
  add_span(accepted_to_response_latency, frame.request_accepted_time, frame.framework_response_time);
  if (frame.drop_reason == DropReason::kNone) {
    add_span(request_to_preview_latency, frame.request_received_time, frame.preview_update_time);
    add_span(shutter_to_preview_latency, frame.shutter_time, frame.preview_update_time);
  }

  const MetadataSizes& sizes = frame.metadata_sizes;
  if (sizes.settings > 0) settings_size.Add(sizes.settings);
  if (sizes.early_metadata > 0) early_metadata_size.Add(sizes.early_metadata);
  if (sizes.final_metadata > 0) final_metadata_size.Add(sizes.final_metadata);
}

void PerCameraData::AddSensorStreamEvent(SensorStreamEvent event) {
  if (sensor_stream_events.size() == kMaxSensorStreamEvents) sensor_stream_events.pop_front();
  sensor_stream_events.push_back(event);
}

uint32_t PerCameraData::GetIspEntity(std::string_view name) {
  const size_t index = std::ranges::find(isp_entities, name) - isp_entities.begin();
  // The index was taken before the append and is already that of the new name.
  if (index == isp_entities.size()) isp_entities.emplace_back(name);
  return index;
}

}  // namespace rezaz
