#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// Answers queries for the samples of one motion sensor; the motion-sensor controller hands these out. Times are ns of
// the boot clock, and an interval leaves out its start. While the sensor is not ready, for an interval that ends before
// it starts, and on failure, a query answers null or leaves its outputs alone. Thread-safe.
template <typename Packet>
class MotionSensorContext {
 public:
  virtual ~MotionSensorContext() = default;

  // What has arrived so far.
  virtual std::shared_ptr<Packet> GetSamplePacket(int64_t start_ns, int64_t end_ns) = 0;
  virtual std::shared_ptr<Packet> GetLastSamplePacket(size_t count) = 0;

  // Signalled once the whole interval has arrived, or the timeout has passed after its end.
  virtual std::shared_ptr<FencedSamplePacket<Packet>> QuerySamplePacket(int64_t start_ns, int64_t end_ns) = 0;
  virtual void SetAsyncQueryTimeout(std::optional<Duration> timeout) = 0;

  virtual StatusOr<Duration> GetSamplingPeriod() = 0;

  // The packets as columns, for algorithms that want them so; none does yet.
  void GetSamples(int64_t start_ns, int64_t end_ns, std::vector<int64_t>* timestamps, std::vector<float>* x,
                  std::vector<float>* y, std::vector<float>* z, std::vector<int64_t>* arrival_times = nullptr) {
    if (const auto packet = GetSamplePacket(start_ns, end_ns)) packet->Unpack(timestamps, arrival_times, x, y, z);
  }
  void GetLastSamples(size_t count, std::vector<int64_t>* timestamps, std::vector<float>* x, std::vector<float>* y,
                      std::vector<float>* z) {
    if (const auto packet = GetLastSamplePacket(count)) packet->Unpack(timestamps, nullptr, x, y, z);
  }
};

}  // namespace rezaz
