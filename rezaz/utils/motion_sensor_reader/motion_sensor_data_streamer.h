// Brings the samples of one motion sensor from the platform's sensor service to its reader.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/android/services/sensors.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/time_triggered_task_pool.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

enum class MotionSensorDataStreamerType : uint8_t {
  kBinder = 0,         // pushed, with one call for each event
  kDirectChannel = 1,  // written into shared memory, and polled
};

struct MotionSensorDataStreamerOptions {
  MotionSensorDataStreamerType streamer_type = MotionSensorDataStreamerType::kBinder;
  std::shared_ptr<TimeTriggeredTaskPool> task_pool;  // where a reader polls for queries that wait; may be null
  Duration sampling_period;                          // at least 2.5 ms
  Duration async_query_timeout;                      // from the end of a query until it is answered with what there is
  uint64_t event_queue_size = 0;
  std::optional<SchedulerPolicy> scheduling;  // the least for the threads that deliver
};

// The sensor is on for as long as its streamer lives. Thread-safe.
class MotionSensorDataStreamer {
 public:
  using SensorType = aidl::android::hardware::sensors::SensorType;
  // Gets samples in the order of their times, one call at a time. It must not call the streamer.
  using Callback = std::function<void(std::vector<BufferedMotionSample> samples)>;

  virtual ~MotionSensorDataStreamer() = default;

  // Whether samples are pushed. Stopping waits for a delivery that runs.
  virtual Status StartStreaming() = 0;
  virtual Status StopStreaming() = 0;

  // Delivers on this thread what has come and is not pushed.
  virtual void Poll() = 0;

  static std::string_view GetTypeName(SensorType type);  // "gyroscope"

 protected:
  // What takes longer than this to connect or disconnect is reported.
  static bool IsSlow(Duration spent);
};

StatusOr<std::shared_ptr<MotionSensorDataStreamer>> CreateMotionSensorDataStreamer(
    const MotionSensorDataStreamerOptions& options, MotionSensorDataStreamer::SensorType type,
    MotionSensorDataStreamer::Callback callback);

}  // namespace rezaz
