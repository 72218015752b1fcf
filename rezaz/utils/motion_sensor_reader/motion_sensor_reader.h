// Keeps the latest samples of one motion sensor and answers queries by time. The sensor is on for as long as its reader
// lives. Times are ns of the boot clock; an interval leaves out its start, unless it is a single instant. Missing
// samples are no error. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/duration_statistics/duration_statistics.h"
#include "rezaz/utils/motion_sensor_reader/motion_sensor_data_streamer.h"

namespace rezaz {

class MotionSensorReader {
 public:
  using Samples = std::vector<BufferedMotionSample>;  // oldest first
  using SensorType = MotionSensorDataStreamer::SensorType;

  // Five seconds at 200 Hz: on a busy computer a frame's query can come seconds after the frame. The motion-sensor
  // controller gives the ring into which the sensor service writes the same size.
  static constexpr uint32_t kBufferSize = 1000;

  static StatusOr<std::shared_ptr<MotionSensorReader>> Make(SensorType type,
                                                            const MotionSensorDataStreamerOptions& options);

  MotionSensorReader(SensorType type, const MotionSensorDataStreamerOptions& options);
  // Answers the queries that still wait with what there is.
  ~MotionSensorReader();

  // What has arrived. The start is not after the end.
  Samples FetchSamples(int64_t start_ns, int64_t end_ns);
  Samples FetchLastSamples(size_t count);

  // Calls `done` when no further sample is due in the interval: at once, or later on another thread, where it must not
  // call the reader. On a direct channel it is also called when the time-out has passed after the end. The end must be
  // less than five minutes ahead.
  Status QuerySamples(int64_t start_ns, int64_t end_ns, std::function<void(Samples)> done);
  void SetAsyncQueryTimeout(Duration timeout);

  const MotionSensorDataStreamerOptions& options() const { return options_; }

 private:
  void OnSamples(Samples samples);
  void ServeWaitingQueries();
  int64_t LastTimestamp();  // 0 before the first sample
  Duration AsyncQueryTimeout();

  const std::string_view name_;
  const MotionSensorDataStreamerOptions options_;
  SampleRingBuffer<BufferedMotionSample, kBufferSize> samples_;
  std::atomic<int> waiting_queries_ = 0;

  Mutex mutex_;  // nothing is locked under it
  Duration async_query_timeout_ ABSL_GUARDED_BY(mutex_);
  std::optional<int64_t> last_timestamp_ ABSL_GUARDED_BY(mutex_);
  DurationStatistics intervals_ ABSL_GUARDED_BY(mutex_);

  std::shared_ptr<MotionSensorDataStreamer> streamer_;
  std::shared_ptr<TimeTriggeredTaskPool::Task> sampling_task_;  // of a direct channel
};

}  // namespace rezaz
