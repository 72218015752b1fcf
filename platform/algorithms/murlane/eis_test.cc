#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

#include "platform/algorithms/murlane/murlane.h"

namespace rezaz {
namespace {

constexpr size_t kVertices = 33 * 33;
constexpr float kAmplitude = 0.02f;  // rad
constexpr float kPixelsPerRadian = 3000;
constexpr int64_t kFrameInterval = 150'000'000;  // ns; longer than the samples of a frame cover

float AngleAt(int64_t time) {
  return kAmplitude * std::sin(2 * std::numbers::pi_v<float> * 2 * static_cast<float>(time) * 1e-9f);
}
float RateAt(int64_t time) {
  constexpr float kOmega = 2 * std::numbers::pi_v<float> * 2;
  return kAmplitude * kOmega * std::cos(kOmega * static_cast<float>(time) * 1e-9f);
}

// A stabilised lens holds the picture still as far as it reaches.
float LensShiftAt(int64_t time) {
  constexpr float kReach = 16;
  return std::clamp(-AngleAt(time) * kPixelsPerRadian, -kReach, kReach);
}

class StabilizingNodeTest : public testing::Test {
 protected:
  StabilizingNodeTest() {
    const uint32_t delay = 22;
    EXPECT_TRUE(MurNodeSetProperty(node_, "vendor.debug.camera.eis.framedelay", MetadataType::Uint32, 1, 0, &delay));
  }
  ~StabilizingNodeTest() override { MurNodeDestroy(node_); }

  template <typename T, size_t n>
  void Send(int64_t frame, CameraMetadataTagId tag, MetadataType type, const std::array<T, n>& values) {
    ASSERT_TRUE(SendDataToMurNode(node_, tag, type, n, 0, frame, values.data()));
  }

  static int64_t GetMiddleOfExposure(int64_t frame) { return (frame + 1) * kFrameInterval - 20'000'000; }

  // A frame brings the lens's movement from its own exposure until the next.
  void SendLensSamples(int64_t frame) {
    constexpr int64_t kPeriod = kFrameInterval / 20;
    std::array<int64_t, 20> timestamps;
    std::array<float, 20> shifts;
    for (int i = 0; i < 20; ++i) {
      timestamps[i] = GetMiddleOfExposure(frame) + kPeriod / 2 + i * kPeriod;
      shifts[i] = LensShiftAt(timestamps[i]);
    }
    using enum MetadataType;
    Send(frame, 39, Int64, timestamps);
    Send(frame, 37, Float, shifts);
    Send(frame, 38, Float, std::array<float, 20>{});
  }

  // As for a frame whose exposure is in the middle of the samples' time.
  void ProcessPreview(int64_t frame, bool stabilize) {
    const int64_t end = (frame + 1) * kFrameInterval;
    std::array<int64_t, 20> timestamps;
    std::array<float, 20> rates;
    for (int i = 0; i < 20; ++i) {
      timestamps[i] = end - (19 - i) * int64_t{5'000'000};
      rates[i] = RateAt(timestamps[i]) + turning_rate_;
    }
    using enum MetadataType;
    Send(frame, 34, Int64, timestamps);
    Send(frame, 31, Float, rates);
    Send(frame, 32, Float, std::array<float, 20>{});
    Send(frame, 7, Uint32, std::array<uint32_t, 1>{stabilize});
    Send(frame, 54, Int64, std::array{end - 30'000'000});
    Send(frame, 4, Uint32, std::array<uint32_t, 1>{20'000'000});
    Send(frame, 21, Float, std::array{6.0f});
    Send(frame, 23, Float, std::array{8.0f});
    Send(frame, 24, Int32, std::array<int32_t, 2>{4000, 3000});
    Send(frame, 1, Int32, std::array<int32_t, 4>{0, 0, 4000, 3000});
    MurNodeHALCallProcessData(node_, kMurEndOfInputMetadata, frame);
  }

  // The displacement of the first vertex, in pixels of the sensor.
  float ReceiveShift(int64_t frame, CameraMetadataTagId tag) {
    std::vector<float> mesh(2 * kVertices);
    EXPECT_TRUE(ReceiveDataFromMurNode(node_, tag, MetadataType::Float, 2 * kVertices, 0, frame, mesh.data()));
    return mesh[0] / 8192 * 4000;
  }

  float turning_rate_ = 0;  // rad/s, beside the hand's shake
  void* const node_ = MurNodeCreate(MurNodeType::kEisNode);
};

TEST_F(StabilizingNodeTest, TheVideosMeshFollowsTheHandAndThePreviewsHalfOfIt) {
  const auto exposed_angle = [](int64_t frame) { return AngleAt(GetMiddleOfExposure(frame)); };
  for (int64_t frame = 0; frame < 40; ++frame) {
    ProcessPreview(frame, true);
    const float shift = (exposed_angle(frame) - exposed_angle(0)) * kPixelsPerRadian;
    EXPECT_NEAR(ReceiveShift(frame, 15), shift, 3) << frame;
    EXPECT_NEAR(ReceiveShift(frame, 14), shift / 2, 2) << frame;
  }
}

TEST_F(StabilizingNodeTest, APhoneThatHasTurnedIsSteadiedAgain) {
  float last_shift = 0;
  for (int64_t frame = 0; frame < 60; ++frame) {
    turning_rate_ = frame < 10 ? 0.3f : 0;
    ProcessPreview(frame, true);
    const float shift = ReceiveShift(frame, 15);
    const float moved = AngleAt(GetMiddleOfExposure(frame)) - AngleAt(GetMiddleOfExposure(frame - 1));
    if (frame >= 40) EXPECT_NEAR(shift - last_shift, moved * kPixelsPerRadian, 5) << frame;
    last_shift = shift;
  }
}

TEST_F(StabilizingNodeTest, TheMeshLeavesOutWhatTheLensHasCorrectedDuringTheExposure) {
  for (int64_t frame = 0; frame < 40; ++frame) {
    SendLensSamples(frame);
    ProcessPreview(frame, true);
    const int64_t time = GetMiddleOfExposure(frame);
    const float turned = (AngleAt(time) - AngleAt(GetMiddleOfExposure(0))) * kPixelsPerRadian;
    EXPECT_NEAR(ReceiveShift(frame, 15), turned + LensShiftAt(time), 3) << frame;
  }
}

TEST_F(StabilizingNodeTest, AVideoFrameWithoutAPreviewGoesLikeTheOneBefore) {
  for (int64_t frame = 0; frame < 60; ++frame) {
    if (frame != 3) ProcessPreview(frame, true);
  }
  MurNodeHALCallProcessFrame(node_, 2);
  MurNodeHALCallProcessFrame(node_, 3);
  EXPECT_NE(ReceiveShift(2, 15), 0);
  EXPECT_EQ(ReceiveShift(3, 15), ReceiveShift(2, 15));
}

TEST_F(StabilizingNodeTest, WithoutStabilizationTheMeshUndoesTheCrop) {
  float margin = 0;
  ASSERT_TRUE(ReceiveDataFromMurNode(node_, 36, MetadataType::Float, 1, 0, 0, &margin));
  ProcessPreview(0, false);
  const float half = 4000 / 2;
  EXPECT_NEAR(ReceiveShift(0, 15), half - half / (1 - 2 * margin), 0.1f);
}

}  // namespace
}  // namespace rezaz
