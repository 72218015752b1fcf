// Samples of the motion sensors, as the motion-sensor controller hands them to stabilisation and
// the 3A algorithms.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

// The axes are in rad/s for the gyroscope, in m/s² for gravity and acceleration.
struct BufferedMotionSample {
  int64_t timestamp_ns = 0;     // sensor event time, boot clock
  int64_t arrival_time_ns = 0;  // boot clock
  double x = 0;
  double y = 0;
  double z = 0;
};

// The samples of one interval, oldest first. `Kind` only keeps the sensors' packets apart.
template <typename Kind>
class MotionSamplePacket {
 public:
  explicit MotionSamplePacket(std::vector<BufferedMotionSample> samples = {}) : samples_(std::move(samples)) {}

  const std::vector<BufferedMotionSample>& samples() const { return samples_; }
  bool empty() const { return samples_.empty(); }

  std::vector<int64_t> GetTimestampsNs() const { return Column<int64_t>(&BufferedMotionSample::timestamp_ns); }

  // Replaces each output with one value per sample. `arrival_times` may be null.
  void Unpack(std::vector<int64_t>* timestamps, std::vector<int64_t>* arrival_times, std::vector<float>* x,
              std::vector<float>* y, std::vector<float>* z) const {
    *timestamps = GetTimestampsNs();
    if (arrival_times != nullptr) {
      *arrival_times = Column<int64_t>(&BufferedMotionSample::arrival_time_ns);
    }
    *x = Column<float>(&BufferedMotionSample::x);
    *y = Column<float>(&BufferedMotionSample::y);
    *z = Column<float>(&BufferedMotionSample::z);
  }

 private:
  template <typename T, typename Member>
  std::vector<T> Column(Member BufferedMotionSample::* member) const {
    std::vector<T> column;
    column.reserve(samples_.size());
    for (const BufferedMotionSample& sample : samples_) {
      column.push_back(static_cast<T>(sample.*member));
    }
    return column;
  }

  std::vector<BufferedMotionSample> samples_;
};

using GyroSamplePacket = MotionSamplePacket<struct GyroKind>;
using GravitySamplePacket = MotionSamplePacket<struct GravityKind>;
using AccelerometerSamplePacket = MotionSamplePacket<struct AccelerometerKind>;

// In motion_sensor_context.h.
template <typename Packet>
class MotionSensorContext;

using GyroContext = MotionSensorContext<GyroSamplePacket>;
using GravityContext = MotionSensorContext<GravitySamplePacket>;
using AccelerometerContext = MotionSensorContext<AccelerometerSamplePacket>;

// The answer to a query for samples that may not all have arrived yet.
template <typename Packet>
class MotionSensorQueryResult : public FencedObject {
 public:
  // Null until signalled. Safe from any thread.
  std::shared_ptr<Packet> packet() const { return has_packet_ ? packet_ : nullptr; }

  // Called once. The fence completes with OK.
  void SetPacketAndSignal(std::shared_ptr<Packet> packet) {
    packet_ = std::move(packet);
    has_packet_ = true;
    fence_.Signal(OkStatus());
  }

  Fence* GetFence() const override { return &fence_; }

 private:
  std::shared_ptr<Packet> packet_;
  // Publishes `packet_`. The fence cannot: a dropped frame signals it while the query still runs.
  std::atomic<bool> has_packet_ = false;
  mutable SoftwareFence fence_;
};

template <typename Packet>
using FencedSamplePacket = MotionSensorQueryResult<Packet>;
using GyroQueryResult = MotionSensorQueryResult<GyroSamplePacket>;
using AccelQueryResult = MotionSensorQueryResult<AccelerometerSamplePacket>;

}  // namespace rezaz
