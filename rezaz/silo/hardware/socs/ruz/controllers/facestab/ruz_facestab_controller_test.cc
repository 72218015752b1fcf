#include "rezaz/silo/hardware/socs/ruz/controllers/facestab/ruz_facestab_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"

namespace rezaz {
namespace {

constexpr Rect kArray(0, 0, 4000, 3000);
constexpr uint32_t kCamera = 1;

class RuzFacestabControllerTest : public testing::Test {
 protected:
  StatusOr<std::unique_ptr<FacestabContext>> CreateContext(CameraPosition position) {
    characteristics_.module_spec = {position, LensType::kNormal};
    return controller_.CreateContext({.camera_id = CameraId(&characteristics_, kCamera, kCamera),
                                      .input_frame_size = {640, 480},
                                      .active_array_size = {4000, 3000},
                                      .sensor_mode_crop = kArray,
                                      .focal_length_mm = 3,
                                      .sensor_width_mm = 4});
  }

  // The displacement of the mesh's middle, as a fraction of the picture, for a face with its middle at `x`.
  static float Process(FacestabContext& context, uint32_t request_id, float x, bool is_stabilized = true) {
    FaceDetectDataImpl faces(ANDROID_STATISTICS_FACE_DETECT_MODE_FULL);
    faces.Complete({.faces = {{.id = 1, .rectangle = RectF(x - 200, 1000, x + 200, 1600)}}});
    const auto result = std::make_shared<EisResult>();
    const auto preview = std::make_shared<WarpMesh>(Size{33, 33});
    context.Process({.request_id = request_id,
                     .face_detect_data = &faces,
                     .crop_region = kArray,
                     .image_crop = kArray,
                     .raw_to_yuv_crop = kArray,
                     .is_stabilized = is_stabilized},
                    {preview, result});
    EXPECT_EQ(Fence::GetStatus(*preview), OkStatus());
    EXPECT_FLOAT_EQ(result->GetCropRoi()->crop_window.left(), is_stabilized ? 400 : 0);
    const auto video = std::make_shared<WarpMesh>(Size{33, 33});
    context.Process({.request_id = request_id, .stream_kind = FacestabFrameKind::kVideo}, {video, nullptr});
    EXPECT_EQ(Fence::GetStatus(*video), OkStatus());
    return video->mesh()[16 * 33 + 16] / 8192;
  }

  CameraCharacteristics characteristics_;
  RuzFacestabController controller_;
};

TEST_F(RuzFacestabControllerTest, HoldsTheFaceWhereItIsOnTheAverage) {
  controller_.SetFov(kCamera, 3, 4, 3);
  EXPECT_FLOAT_EQ(controller_.GetCroppingRatio(kCamera), 0.1f);
  const auto context = *CreateContext(CameraPosition::kFront);
  EXPECT_NEAR(Process(*context, 5, 2000), 0, 1e-3);
  EXPECT_NEAR(Process(*context, 6, 2200), 0.025, 1e-3) << "half of the way that it has gone";
  EXPECT_NEAR(Process(*context, 6, 2200), 0, 1e-3) << "out of order: the picture stays as it is";
  EXPECT_NEAR(Process(*context, 7, 2100), 0, 1e-3);
}

TEST_F(RuzFacestabControllerTest, ServesFrontCamerasWhoseViewIsKnown) {
  EXPECT_THAT(CreateContext(CameraPosition::kFront), StatusIs(StatusCode::kInvalidArgument));
  controller_.SetFov(kCamera, 3, 4, 3);
  EXPECT_THAT(CreateContext(CameraPosition::kRear), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_TRUE(CreateContext(CameraPosition::kFront).ok());
}

}  // namespace
}  // namespace rezaz
