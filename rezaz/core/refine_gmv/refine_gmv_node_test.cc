// The node over the bench's algorithm and a phone that turns steadily.
#include "rezaz/core/refine_gmv/refine_gmv_node.h"

#include "gtest/gtest.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/products/bench/aligner/bench_global_motion.h"

namespace rezaz {
namespace {

// The time between the starts of two successive shutters. At 1 rad/s the phone turns by 0.033 rad
// in it, and the expected vectors rest on that number.
constexpr int64_t kFrameNs = 33'000'000;

// Samples once a millisecond.
class SteadyGyro : public MotionSensorController {
 public:
  class Context : public GyroContext {
   public:
    explicit Context(const SteadyGyro& sensor) : sensor_(sensor) {}
    // The range is open at its start and closed at its end: from 0 to 33 ms it yields 33 samples,
    // at 1 ms to 33 ms, so two queries that meet share none. While the sensor sleeps the packet is
    // empty, not null.
    std::shared_ptr<GyroSamplePacket> GetSamplePacket(int64_t start_ns, int64_t end_ns) override {
      std::vector<BufferedMotionSample> samples;
      for (int64_t time = start_ns + 1'000'000; sensor_.is_awake && time <= end_ns; time += 1'000'000)
        samples.push_back({.timestamp_ns = time, .x = sensor_.speed, .y = -sensor_.speed});
      return std::make_shared<GyroSamplePacket>(std::move(samples));
    }
    std::shared_ptr<GyroSamplePacket> GetLastSamplePacket(size_t) override { return nullptr; }
    std::shared_ptr<GyroQueryResult> QuerySamplePacket(int64_t, int64_t) override { return nullptr; }
    void SetAsyncQueryTimeout(std::optional<Duration>) override {}
    StatusOr<Duration> GetSamplingPeriod() override { return Milliseconds(1); }

   private:
    // A reference, not a copy, so a test that changes `speed` or `is_awake` changes what a context
    // already handed out returns next. The sensor has to outlive its contexts.
    const SteadyGyro& sensor_;
  };

  std::string GetName() const override { return "SteadyGyro"; }
  StatusOr<std::shared_ptr<GyroContext>> GetGyroContext() override {
    // Tells a phone without a gyroscope from one whose gyroscope sleeps: here there is no context
    // at all, there a context with empty packets.
    if (!is_found) return NotFoundError("no gyroscope");
    return std::shared_ptr<GyroContext>(std::make_shared<Context>(*this));
  }
  StatusOr<std::shared_ptr<GravityContext>> GetGravityContext() override { return UnimplementedError("none"); }
  bool IsAccelerometerSupported() const override { return false; }
  StatusOr<std::shared_ptr<AccelerometerContext>> GetAccelerometerContext() override {
    return UnimplementedError("none");
  }
  StatusOr<std::shared_ptr<DeviceOrientationContext>> GetDeviceOrientationContext() override {
    return UnimplementedError("none");
  }
  bool IsFreefallSupported() const override { return false; }
  StatusOr<std::shared_ptr<FreefallContext>> GetFreefallContext() override { return UnimplementedError("none"); }

  double speed = 1;  // rad/s
  bool is_found = true;
  bool is_awake = true;
};

// Remembers for which calls the node asked it to begin anew.
struct ResettableMotion : bench::BenchGlobalMotion {
  StatusOr<GlobalMotion> ComputeGlobalMotion(const GlobalMotionInput& input, std::span<const BufferedMotionSample> gyro,
                                             std::span<const OisSample> ois) override {
    // Comes before the mark, so a call that is made to fail leaves no character in `resets`.
    RETURN_IF_ERROR(outcome);
    resets += input.reset ? 'x' : '-';
    return BenchGlobalMotion::ComputeGlobalMotion(input, gyro, ois);
  }
  Status outcome;
  std::string resets;
};

std::shared_ptr<TnrAlignStats> Measured() {
  auto stats = std::make_shared<TnrAlignStats>();
  // A value that no refined result in these tests has, so an x of 7 shows that the measurement was
  // passed on as it came.
  stats->gmv_x = 7;
  // No hardware will complete these statistics, so the fence is signalled here and nobody who
  // waits for it is held up.
  stats->fence->Signal(OkStatus());
  return stats;
}

std::shared_ptr<ShutterNotification> Shutter(int64_t frame) {
  auto shutter =
      std::make_shared<ShutterNotification>(0, std::nullopt, Milliseconds(10), SensorFrameTiming(), frame, frame);
  // Frame 0 starts at 3.3 s and frame 1 at 3.333 s. The offset of 100 frames keeps times a little
  // before the first frame above zero.
  const int64_t start = (frame + 100) * kFrameNs;
  shutter->SetTimestampsAndSignal(start, start, true, 0, 0);
  return shutter;
}

std::shared_ptr<SensorProperties> Sensor(double gain = 1) {
  auto sensor = std::make_shared<SensorProperties>();
  // Has to agree with the 10 ms that Shutter() announces. With the skew of 15 ms the last row ends
  // 25 ms after the first one starts.
  sensor->exposure_time = Milliseconds(10);
  sensor->rolling_shutter_skew = Milliseconds(15);
  sensor->analog_gain = gain;
  return sensor;
}

class RefineGmvNodeTest : public testing::Test {
 protected:
  // Calls the constructor and not Make(), so the bench's algorithm and the steady gyroscope can be
  // put in. Nodes made within one test share both, and with them the marks in `resets`.
  std::shared_ptr<RefineGmvNode> MakeNode(int32_t batch_size = 1) const {
    // 3200 pixels of focal length; at level 5 a hundred samples for each rad.
    return std::make_shared<RefineGmvNode>("refine_gmv", motion_, gyro_,
                                           std::make_shared<GenericPowerThrottleController>(),
                                           RefineGmvNodeConfig{.camera_id = CameraId(nullptr, 0, 0),
                                                               .batch_size = batch_size,
                                                               .sensor_width_mm = 4,
                                                               .focal_length_mm = 4,
                                                               .normalized_sensor_crop = {0, 0, 1, 1},
                                                               .sensor_size = {3200, 2400}});
  }

  const std::shared_ptr<ResettableMotion> motion_ = std::make_shared<ResettableMotion>();
  const std::shared_ptr<SteadyGyro> gyro_ = std::make_shared<SteadyGyro>();
};

// One long sequence on one node: what a frame is expected to give depends on the frames before it,
// so a step can't be moved or left out without changing later ones.
TEST_F(RefineGmvNodeTest, TheVectorFollowsTheGyroscope) {
  const auto node = MakeNode();
  gyro_->is_found = false;
  FedNode fed(node);
  int64_t frame = 0;
  // The vector, and whether it was refined.
  const auto send = [&](double gain = 1, PowerMode mode = PowerMode::kUndefined, bool has_shutter = true) {
    if (has_shutter) fed.Put(node->shutter_notification(), Shutter(frame));
    // Counts also a frame that got no shutter, so the next shutter keeps its place in time.
    ++frame;
    fed.Put(node->align_stats_input(), Measured()).Put(node->sensor_properties(), Sensor(gain)).Advance(1, mode);
    const auto* const stats = fed.Last<TnrAlignStats>(node->align_stats_output());
    // No output is turned into a vector of -99, which keeps a lost frame apart from one that
    // passed through unrefined.
    return stats != nullptr ? std::pair(stats->GetGlobalMotionVector(), stats->gmv_refined)
                            : std::pair(Point(-99, -99), false);
  };
  const std::pair measured(Point(7, 0), false), lost(Point(-99, -99), false);
  // A turn by 33 mrad between two frames.
  const std::pair refined(Point(-3, 3), true);
  EXPECT_EQ(send(1, PowerMode::kNormal), measured);  // the first
  EXPECT_EQ(send(), measured);
  gyro_->is_found = true;
  // The gyroscope appears while the node is running, and the very next frame is refined.
  EXPECT_EQ(send(), refined);
  EXPECT_EQ(send(1.5), refined);
  // The exposure time is the same throughout, so gain alone makes the step: 1.5 to 2.4 is a factor
  // of 1.6, while 1 to 1.5 still passed above. The controller is called all the same, which is why
  // this frame has a mark in `resets`.
  EXPECT_EQ(send(2.4), std::pair(Point(0, 0), true));  // brightnesses cannot be compared
  EXPECT_EQ(send(2.4), refined);
  EXPECT_EQ(send(2.4, PowerMode::kUndefined, /*has_shutter=*/false), measured);
  // 25 ms make 2.5, which is also expected as 3.
  EXPECT_EQ(send(), std::pair(Point(-3, 3), true));  // over its own exposure alone, which is 25 ms
  gyro_->is_awake = false;
  EXPECT_EQ(send(), measured);
  gyro_->is_awake = true;
  EXPECT_EQ(send(), refined);
  motion_->outcome = InternalError("broken");
  EXPECT_EQ(send(), measured);
  motion_->outcome = OkStatus();
  EXPECT_EQ(send(), refined);
  // Seven marks for the seven refined frames. Those without a shutter or samples, and the call
  // that failed, left none.
  EXPECT_EQ(motion_->resets, "x------");
  EXPECT_EQ(send(1, PowerMode::kStandby), lost);
  gyro_->is_awake = false;
  // With no samples the controller isn't called, so the reset that the pause made due must outlast
  // this frame.
  EXPECT_EQ(send(1, PowerMode::kNormal), measured);
  gyro_->is_awake = true;
  EXPECT_EQ(send(), refined);
  EXPECT_EQ(send(), refined);
  EXPECT_EQ(motion_->resets, "x------x-") << "the first that it saw after the pause";
  gyro_->speed = 100;
  // 100 rad/s over 33 ms would be 330 samples; the vector is expected to stop at 127 on either
  // side.
  EXPECT_EQ(send(), std::pair(Point(-127, 127), true));
}

TEST_F(RefineGmvNodeTest, EveryOutputGetsEachFrameOnce) {
  // With a batch of 3 one measurement stands for three frames, and still each frame must be
  // answered.
  for (const int32_t batch_size : {1, 3}) {
    const auto node = MakeNode(batch_size);
    ExpectAnswersEveryFrame(node, {Feed(node->align_stats_input(), [](int64_t) { return Measured(); }),
                                   Feed(node->shutter_notification(), Shutter),
                                   Feed(node->sensor_properties(), [](int64_t) { return Sensor(); })});
  }
}

}  // namespace
}  // namespace rezaz
