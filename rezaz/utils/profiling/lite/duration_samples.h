#pragma once

#include <cstdint>
#include <utility>

#include "rezaz/api/profiling/node_input_group_key.h"
#include "rezaz/api/profiling/session_stats.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/reservoir_sampler.h"
#include "rezaz/utils/profiling/threadsafe_write_once_array.h"

namespace rezaz {

// A few durations of one camera, picked at random from all of a session: two for each metric (the processing time of
// one input group) and one of the sensor driver. Not thread-safe.
class DurationSamples {
 public:
  // Fatal for a metric of 10 or more, and for one that came with another key before.
  void AddMetric(const NodeInputGroupKeyView& node_group_key_ref, uint8_t metric, Duration duration);
  void AddSensorDuration(int64_t frame_number, int64_t duration_ns);

  void Fill(CameraSessionStats& stats);  // fatal when metric 0 was used, which has no place there
  void Clear();

 private:
  static constexpr uint8_t kMetricCount = 10;
  static constexpr int32_t kSamplesPerMetric = 2;
  static constexpr int32_t kSensorSamples = 1;

  struct MetricSampler {
    explicit MetricSampler(const NodeInputGroupKeyView& view) : key(view) {}

    NodeInputGroupKey key;
    ReservoirSampler<Duration> durations{kSamplesPerMetric};
  };
  using SensorSampler = ReservoirSampler<std::pair<uint32_t, uint32_t>>;  // nanoseconds, frame number

  ThreadSafeWriteOnceArray<MetricSampler> metrics_{kMetricCount};
  SensorSampler sensor_{kSensorSamples};
};

}  // namespace rezaz
