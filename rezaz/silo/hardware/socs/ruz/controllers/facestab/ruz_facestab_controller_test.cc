#include "rezaz/silo/hardware/socs/ruz/controllers/facestab/ruz_facestab_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

constexpr Rect kArray(0, 0, 4000, 3000);
constexpr uint32_t kCamera = 1;
constexpr int64_t kFrameTime = 33'333'333;
constexpr float kShakePerFrame = 0.42f;  // 2 Hz

class RuzFacestabControllerTest : public testing::Test {
 protected:
  RuzFacestabControllerTest() { picture_->SignalFences(OkStatus()); }

  StatusOr<std::unique_ptr<FacestabContext>> CreateContext(CameraPosition position) {
    characteristics_.module_spec = {position, LensType::kNormal};
    return controller_.CreateContext({.camera_id = CameraId(&characteristics_, kCamera, kCamera),
                                      .input_frame_size = {640, 480},
                                      .active_array_size = {4000, 3000},
                                      .sensor_mode_crop = kArray,
                                      .focal_length_mm = 3,
                                      .sensor_width_mm = 4});
  }

  // How far the hand has moved the picture by the middle of that frame, in pixels.
  static constexpr float kShake = 200;
  static float GetShake(float frame) { return kShake * std::sin(frame * kShakePerFrame); }

  // The rates until the end of that frame.
  std::shared_ptr<const GyroSamplePacket> GetGyroSamples(uint32_t frame) const {
    constexpr int kSamples = 10;
    constexpr double kPixelsPerRadian = 3000;
    std::vector<BufferedMotionSample> samples(kSamples);
    for (int i = 0; i < kSamples; ++i) {
      const double time = frame - 0.5 + (i + 1.0) / kSamples;  // in frames
      samples[i] = {.timestamp_ns = pause_ + static_cast<int64_t>(time * kFrameTime),
                    .x = turning_rate_ + kShake / kPixelsPerRadian * kShakePerFrame * std::cos(time * kShakePerFrame) *
                                             1e9 / kFrameTime};
    }
    return std::make_shared<GyroSamplePacket>(std::move(samples));
  }

  // With a face that has its middle at `x`, if any.
  void ProcessPreview(FacestabContext& context, uint32_t request_id, std::optional<float> x) {
    FaceDetectDataImpl faces(ANDROID_STATISTICS_FACE_DETECT_MODE_FULL);
    std::vector<rezaz_api::DetectedFace> found;
    if (x) found.push_back({.id = 1, .rectangle = RectF(*x - 200, 1000, *x + 200, 1600)});
    faces.Complete({.faces = std::move(found)});
    const auto result = std::make_shared<EisResult>();
    const auto preview = std::make_shared<WarpMesh>(Size{33, 33});
    context.Process({.request_id = request_id,
                     .image = picture_.get(),
                     .timing = {.start_of_exposure = pause_ + request_id * kFrameTime, .exposure_time = Duration()},
                     .face_detect_data = &faces,
                     .crop_region = kArray,
                     .image_crop = kArray,
                     .raw_to_yuv_crop = sensor_crop_,
                     .is_stabilized = true,
                     .gyro_samples = is_silent_ ? nullptr : GetGyroSamples(request_id)},
                    {preview, result});
    EXPECT_EQ(Fence::GetStatus(*preview), OkStatus());
    EXPECT_FLOAT_EQ(result->GetCropRoi()->crop_window.left(), 0.1 * sensor_crop_.width());
  }

  // The displacement of the mesh's middle, as a fraction of the picture.
  static float ProcessVideo(FacestabContext& context, uint32_t request_id) {
    const auto video = std::make_shared<WarpMesh>(Size{33, 33});
    context.Process({.request_id = request_id, .stream_kind = FacestabFrameKind::kVideo}, {video, nullptr});
    EXPECT_EQ(Fence::GetStatus(*video), OkStatus());
    return video->mesh()[16 * 33 + 16] / 8192;
  }

  HeapAllocator heap_{"heap"};
  const std::shared_ptr<Image> picture_ = *AllocateImage(
      heap_, GetSoftwareFenceFactory(), {},
      AllocationSpec(*ImageFormat::Make({64, 48}, HalPixelFormat::YCBCR_420_888), kAllocHeap), {"picture"});
  CameraCharacteristics characteristics_;
  RuzFacestabController controller_;
  bool is_silent_ = false;   // the gyroscope
  double turning_rate_ = 0;  // rad/s, beside the hand's shake
  int64_t pause_ = 0;        // ns, before this frame
  Rect sensor_crop_ = kArray;
};

TEST_F(RuzFacestabControllerTest, HoldsTheFaceInAShakingHandAndTheRoomWhereItIsMissed) {
  constexpr uint32_t kFirstFound = 31, kGone = 91, kEnd = 151;
  constexpr uint32_t kLookahead = 15;
  constexpr float kMiddle = 2000, kWidth = 4000;
  controller_.SetFov(kCamera, 3, 4, 3);
  EXPECT_FLOAT_EQ(controller_.GetCroppingRatio(kCamera), 0.1f);
  const auto context = *CreateContext(CameraPosition::kFront);
  float last_shift = 0, last_hand = 0;
  for (uint32_t preview = 1; preview < kEnd + kLookahead; ++preview) {
    const bool is_found = preview >= kFirstFound && preview < kGone && preview % 3 != 0;
    ProcessPreview(*context, preview, is_found ? std::optional(kMiddle + GetShake(preview)) : std::nullopt);
    if (preview <= kLookahead) continue;
    const uint32_t video = preview - kLookahead;
    const float shift = ProcessVideo(*context, video);
    const float hand = GetShake(video) / kWidth;
    if (video > 1) EXPECT_NEAR(shift - last_shift, hand - last_hand, 5e-3) << video;  // a quarter of the shake
    if (video == kGone - 1) EXPECT_NEAR(shift, hand, 5e-3);
    last_shift = shift;
    last_hand = hand;
  }
  ProcessPreview(*context, kEnd + kLookahead, 3000);
  EXPECT_EQ(ProcessVideo(*context, kGone - 8), 0) << "out of order: the picture stays as it is";
}

TEST_F(RuzFacestabControllerTest, HoldsAFaceThatTurnsWithThePhone) {
  constexpr uint32_t kLookahead = 15;
  controller_.SetFov(kCamera, 3, 4, 3);
  const auto context = *CreateContext(CameraPosition::kFront);
  for (uint32_t preview = 1; preview < 60; ++preview) {
    ProcessPreview(*context, preview, 2000);
    if (preview > kLookahead)
      EXPECT_NEAR(ProcessVideo(*context, preview - kLookahead), 0, kShake / 4000 / 2) << preview;
  }
}

TEST_F(RuzFacestabControllerTest, HoldsAFaceThatHasMovedDuringAPause) {
  constexpr uint32_t kPaused = 40;
  constexpr float kMoved = 200;
  controller_.SetFov(kCamera, 3, 4, 3);
  const auto context = *CreateContext(CameraPosition::kFront);
  for (uint32_t preview = 1; preview < kPaused + 15; ++preview) {
    pause_ = preview < kPaused ? 0 : 500'000'000;
    ProcessPreview(*context, preview, 2000 + GetShake(preview) + (preview < kPaused ? 0 : kMoved));
  }
  EXPECT_NEAR(ProcessVideo(*context, kPaused), (GetShake(kPaused) + kMoved) / 4000, 0.01);
}

TEST_F(RuzFacestabControllerTest, HoldsAFaceThatHasLongBeenElsewhere) {
  constexpr uint32_t kGone = 1800, kHeld = 1880;
  controller_.SetFov(kCamera, 3, 4, 3);
  const auto context = *CreateContext(CameraPosition::kFront);
  float last_shift = 0;
  for (uint32_t preview = 1; preview < kHeld + 40; ++preview) {
    ProcessPreview(*context, preview, (preview < kGone ? 1600 : 2400) + GetShake(preview));
    if (preview < kHeld) continue;
    const uint32_t video = preview - 15;
    const float shift = ProcessVideo(*context, video);
    if (preview > kHeld) EXPECT_NEAR(shift - last_shift, (GetShake(video) - GetShake(video - 1)) / 4000, 2e-3) << video;
    last_shift = shift;
  }
}

TEST_F(RuzFacestabControllerTest, AnotherCropAfterATurnMovesNothing) {
  constexpr uint32_t kTurned = 30, kZoomed = 100;
  controller_.SetFov(kCamera, 3, 4, 3);
  const auto context = *CreateContext(CameraPosition::kFront);
  for (uint32_t preview = 1; preview < kZoomed + 15; ++preview) {
    turning_rate_ = preview < kTurned ? 1.5 : 0;
    sensor_crop_ = preview < kZoomed ? Rect(0, 0, 3000, 3000) : kArray;
    ProcessPreview(*context, preview, std::nullopt);
  }
  const float shift = ProcessVideo(*context, kZoomed - 1);
  EXPECT_NEAR(ProcessVideo(*context, kZoomed), shift, 0.03);
}

TEST_F(RuzFacestabControllerTest, AGyroscopeThatFallsSilentLeavesThePictureWhereItIs) {
  constexpr uint32_t kSilent = 45, kSettled = kSilent + 10;
  controller_.SetFov(kCamera, 3, 4, 3);
  const auto context = *CreateContext(CameraPosition::kFront);
  for (uint32_t preview = 1; preview < kSettled + 15; ++preview) {
    is_silent_ = preview >= kSilent;
    ProcessPreview(*context, preview, std::nullopt);
  }
  EXPECT_LE(std::abs(ProcessVideo(*context, kSettled)), kShake / 4000);
}

TEST_F(RuzFacestabControllerTest, ServesFrontCamerasWhoseViewIsKnown) {
  EXPECT_THAT(CreateContext(CameraPosition::kFront), StatusIs(StatusCode::kInvalidArgument));
  controller_.SetFov(kCamera, 3, 4, 3);
  EXPECT_THAT(CreateContext(CameraPosition::kRear), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_TRUE(CreateContext(CameraPosition::kFront).ok());
}

}  // namespace
}  // namespace rezaz
