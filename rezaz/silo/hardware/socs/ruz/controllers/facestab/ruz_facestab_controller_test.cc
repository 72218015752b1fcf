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
                     .face_detect_data = &faces,
                     .crop_region = kArray,
                     .image_crop = kArray,
                     .raw_to_yuv_crop = kArray,
                     .is_stabilized = true},
                    {preview, result});
    EXPECT_EQ(Fence::GetStatus(*preview), OkStatus());
    EXPECT_FLOAT_EQ(result->GetCropRoi()->crop_window.left(), 400);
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
};

TEST_F(RuzFacestabControllerTest, HoldsTheFaceWhereItIsOnTheAverageInAShakingHandWithoutAJump) {
  constexpr uint32_t kGone = 61, kEnd = 76;
  constexpr uint32_t kLookahead = 15;
  constexpr float kMiddle = 2000, kWidth = 4000, kShake = 200;
  const auto shake = [](uint32_t frame) { return kShake * std::sin(static_cast<float>(frame) * 0.42f); };  // 2 Hz
  controller_.SetFov(kCamera, 3, 4, 3);
  EXPECT_FLOAT_EQ(controller_.GetCroppingRatio(kCamera), 0.1f);
  const auto context = *CreateContext(CameraPosition::kFront);
  float last = 0;
  for (uint32_t preview = 1; preview < kEnd + kLookahead; ++preview) {
    const bool is_found = preview < kGone && preview % 3 != 0;
    ProcessPreview(*context, preview, is_found ? std::optional(kMiddle + shake(preview)) : std::nullopt);
    if (preview <= kLookahead) continue;
    const uint32_t video = preview - kLookahead;
    const float shift = ProcessVideo(*context, video);
    if (video > 1 && video < kGone - 1) EXPECT_NEAR(shift, shake(video) / kWidth, 0.4 * kShake / kWidth) << video;
    if (video >= kGone) EXPECT_NEAR(shift, last, 0.01) << video;
    if (video == kEnd - 1) EXPECT_EQ(shift, 0);
    last = shift;
  }
  ProcessPreview(*context, kEnd + kLookahead, 3000);
  EXPECT_EQ(ProcessVideo(*context, kGone - 8), 0) << "out of order: the picture stays as it is";
}

TEST_F(RuzFacestabControllerTest, ServesFrontCamerasWhoseViewIsKnown) {
  EXPECT_THAT(CreateContext(CameraPosition::kFront), StatusIs(StatusCode::kInvalidArgument));
  controller_.SetFov(kCamera, 3, 4, 3);
  EXPECT_THAT(CreateContext(CameraPosition::kRear), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_TRUE(CreateContext(CameraPosition::kFront).ok());
}

}  // namespace
}  // namespace rezaz
