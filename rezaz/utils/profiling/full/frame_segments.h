// Cuts the frames of one camera into runs of one mode and role, and sums up their drops.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>

namespace rezaz {

// Consecutive frames with one recording state, one role and an unbroken sensor counter.
struct FrameSegment {
  // Widens the segment to a frame. One that the sensor never took has no shutter time.
  void Include(int64_t frame_number, int64_t shutter_time);

  int64_t first_frame = 0;
  int64_t last_frame = 0;
  int64_t first_shutter_time = -1;  // -1: none yet
  int64_t last_shutter_time = -1;   // -1: none yet
  bool video_recording = false;
  bool is_leader = false;
  bool is_follower = false;
  uint32_t first_request_id = 0;
  uint32_t last_request_id = 0;
  int32_t flushed_frames = 0;
  int32_t dropped_frames = 0;
  int32_t counted_sensor_drops = 0;
  int32_t raw_sensor_drops = 0;
};

// The sum of some segments. Rates without frames to rest on are 0.
struct DropStatistics {
  void Add(const FrameSegment& segment);

  int64_t sensor_frames() const { return request_frames + counted_sensor_drops; }
  float FrameRate() const;
  float DropRateWithSensorDrops() const;
  float DropRateWithoutSensorDrops() const;
  float SensorSkipRate() const;
  std::string SummaryLine() const;

  int64_t segments = 0;
  int64_t duration_ns = 0;
  int64_t request_frames = 0;
  int64_t flushed_frames = 0;
  int64_t dropped_frames = 0;
  int64_t counted_sensor_drops = 0;
  int64_t raw_sensor_drops = 0;
};

struct ScopeDropStatistics {
  void Add(const FrameSegment& segment);

  DropStatistics entire_session;
  DropStatistics video_recording;
  DropStatistics preview_only;
};

// Ordered by first frame. Beyond kMaxSegments the oldest live on in the sums only.
class FrameSegments {
 public:
  static constexpr size_t kMaxSegments = 1024;

  void Start(const FrameSegment& segment);

  // The last that begins at or before the frame, else the first, which is made if need be.
  FrameSegment& Find(int64_t frame_number);

  const std::deque<FrameSegment>& list() const { return segments_; }
  ScopeDropStatistics Sum() const;

 private:
  std::deque<FrameSegment> segments_;
  ScopeDropStatistics retired_;
};

}  // namespace rezaz
