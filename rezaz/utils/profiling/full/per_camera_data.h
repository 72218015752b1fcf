// What the full analyzer keeps of one camera over a whole session, beside its frames.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/utils/profiling/full/drop_detector.h"
#include "rezaz/utils/profiling/full/frame_record.h"
#include "rezaz/utils/profiling/moment_stats.h"

namespace rezaz {

// Counts durations from 0 to 100 ms in steps of 1 ms.
class SensorDurationHistogram {
 public:
  void Add(int64_t duration_ns);
  float MedianMs() const;  // interpolated within its step; 0 without samples

 private:
  std::array<uint32_t, 100> buckets_ = {};
  uint32_t samples_ = 0;
  uint32_t below_range_ = 0;
};

// Not thread-safe.
struct PerCameraData {
  struct SensorStreamEvent {
    uint32_t state;
    uint64_t time;
  };
  static constexpr size_t kMaxSensorStreamEvents = 1024;  // the newest

  explicit PerCameraData(uint32_t camera) : drops(camera) {}

  void AddResponse(const FrameRecord& frame);  // to the latencies and metadata sizes
  void AddSensorStreamEvent(SensorStreamEvent event);
  uint32_t GetIspEntity(std::string_view name);  // its index in isp_entities

  // The latest request of each 128 has this entry.
  std::optional<int64_t>& FrameOfRequest(uint32_t id) { return frame_by_request[id % frame_by_request.size()]; }

  DropDetector drops;
  MomentStats<int64_t> response_latency;              // ns
  MomentStats<int64_t> accepted_to_response_latency;  // ns
  MomentStats<int64_t> request_to_preview_latency;    // ns
  MomentStats<int64_t> shutter_to_preview_latency;    // ns
  MomentStats<int32_t> settings_size;                 // bytes
  MomentStats<int32_t> early_metadata_size;           // bytes
  MomentStats<int32_t> final_metadata_size;           // bytes
  SensorDurationHistogram sensor_durations;
  std::deque<SensorStreamEvent> sensor_stream_events;
  std::map<uint64_t, MomentStats<int64_t>> input_port_slack;  // by port id
  std::vector<std::string> isp_entities;
  std::array<std::optional<int64_t>, 128> frame_by_request;
};

}  // namespace rezaz
