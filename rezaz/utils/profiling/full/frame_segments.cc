#include "rezaz/utils/profiling/full/frame_segments.h"

#include <algorithm>
#include <iterator>

#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

float ShareLost(int64_t kept, int64_t total) { return total < 1 ? 0 : static_cast<double>(total - kept) / total; }

}  // namespace

void FrameSegment::Include(int64_t frame_number, int64_t shutter_time) {
  first_frame = std::min(first_frame, frame_number);
  last_frame = std::max(last_frame, frame_number);
  if (shutter_time <= 0) return;
  first_shutter_time = first_shutter_time == -1 ? shutter_time : std::min(first_shutter_time, shutter_time);
  last_shutter_time = std::max(last_shutter_time, shutter_time);
}

void DropStatistics::Add(const FrameSegment& segment) {
  ++segments;
  duration_ns += segment.last_shutter_time - segment.first_shutter_time;
  request_frames += segment.last_frame - segment.first_frame + 1;
  flushed_frames += segment.flushed_frames;
  dropped_frames += segment.dropped_frames;
  counted_sensor_drops += segment.counted_sensor_drops;
  raw_sensor_drops += segment.raw_sensor_drops;
}

float DropStatistics::FrameRate() const {
  // A segment has one interval less than it has frames.
  const int64_t intervals = std::max<int64_t>(request_frames - dropped_frames - segments, 0);
  return duration_ns < 1 ? 0 : intervals * 1e9 / duration_ns;
}

float DropStatistics::DropRateWithSensorDrops() const {
  return ShareLost(request_frames - dropped_frames, sensor_frames());
}

float DropStatistics::DropRateWithoutSensorDrops() const {
  return ShareLost(request_frames - dropped_frames, request_frames);
}

float DropStatistics::SensorSkipRate() const { return ShareLost(request_frames, sensor_frames()); }

std::string DropStatistics::SummaryLine() const {
  return StrCat("num request frames = ", request_frames, "; num sensor frames = ", sensor_frames(),
                "; num frames dropped = ", dropped_frames + counted_sensor_drops, " (", counted_sensor_drops,
                " skipped by sensor); num frames flushed = ", flushed_frames,
                "; frame drop rate = ", DropRateWithSensorDrops() * 100, "%; average fps = ", FrameRate());
}

void ScopeDropStatistics::Add(const FrameSegment& segment) {
  entire_session.Add(segment);
  (segment.video_recording ? video_recording : preview_only).Add(segment);
}

void FrameSegments::Start(const FrameSegment& segment) {
  segments_.insert(std::ranges::upper_bound(segments_, segment.first_frame, {}, &FrameSegment::first_frame), segment);
  if (segments_.size() <= kMaxSegments) return;
  retired_.Add(segments_.front());
  segments_.pop_front();
}

FrameSegment& FrameSegments::Find(int64_t frame_number) {
  if (segments_.empty()) segments_.push_back({.first_frame = frame_number, .last_frame = frame_number});
  const auto later = std::ranges::upper_bound(segments_, frame_number, {}, &FrameSegment::first_frame);
  return later == segments_.begin() ? *later : *std::prev(later);
}

ScopeDropStatistics FrameSegments::Sum() const {
  ScopeDropStatistics sum = retired_;
  for (const FrameSegment& segment : segments_) sum.Add(segment);
  return sum;
}

}  // namespace rezaz
