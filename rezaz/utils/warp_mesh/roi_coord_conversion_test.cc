#include "rezaz/utils/warp_mesh/roi_coord_conversion.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::FloatNear;
using ::testing::Pointwise;

WarpMesh UniformMesh(Size size, PointF shift = {}) {
  std::vector<float> values(size.area(), shift.x);
  values.resize(2 * size.area(), shift.y);
  return WarpMesh(size, std::move(values));
}

TEST(WarpMeshTransformTest, CornersSampleWhereTheTurnOrMirrorSendsThem) {
  const WarpMesh mesh = UniformMesh({2, 2});
  EXPECT_THAT((*RotateWarpMesh(mesh, 100, 100, 180, false, false, 1))->mesh(),
              ElementsAre(100, -100, 100, -100, 100, 100, -100, -100));
  EXPECT_THAT((*RotateWarpMesh(mesh, 200, 100, 90, false, false, 1))->mesh(),
              ElementsAre(0, -200, 200, 0, 100, 0, 0, -100));
  EXPECT_THAT((*MirrorWarpMesh(mesh, 100, 60, MirrorType::kMirrorAlongHeight, false))->mesh(),
              ElementsAre(100, -100, 100, -100, 0, 0, 0, 0));
}

TEST(WarpMeshTransformTest, ATransformAndItsInverseGiveEveryPointBack) {
  for (const auto [grid, frame] : {std::pair<Size, Size>{{33, 25}, {1920, 1080}},
                                   {{35, 27}, {4000, 3000}},
                                   {{2, 2}, {640, 480}},
                                   {{9, 9}, {96, 96}}}) {
    const WarpMesh start = UniformMesh(grid, {7, -3});
    // Vertices are taken at whole pixels, which can cost a pixel at each of the two steps.
    const auto is_start = Pointwise(FloatNear(2), start.mesh());
    for (const int degrees : {0, 90, 180, 270}) {
      SCOPED_TRACE(testing::Message() << grid << frame << degrees);
      ASSERT_OK_AND_ASSIGN(auto turned,
                           RotateWarpMesh(start, frame.width, frame.height, degrees, degrees == 0, true, 1));
      ASSERT_OK_AND_ASSIGN(
          auto back, RotateWarpMesh(*turned, frame.width, frame.height, (360 - degrees) % 360, degrees == 0, true, 1));
      EXPECT_THAT(back->mesh(), is_start);
    }
    for (const MirrorType type : {MirrorType::kMirrorAlongWidth, MirrorType::kMirrorAlongHeight}) {
      ASSERT_OK_AND_ASSIGN(auto mirrored, MirrorWarpMesh(start, frame.width, frame.height, type, true));
      ASSERT_OK_AND_ASSIGN(auto back, MirrorWarpMesh(*mirrored, frame.width, frame.height, type, true));
      EXPECT_THAT(back->mesh(), is_start) << grid << frame << type;
      EXPECT_TRUE(back->IsSignaled());
    }
  }
}

TEST(WarpMeshTransformTest, RefusesWhatItCannotTransform) {
  const auto refused = StatusIs(StatusCode::kInvalidArgument);
  EXPECT_THAT(RotateWarpMesh(UniformMesh({3, 3}), 100, 100, 45, true, false, 1), refused);
  EXPECT_THAT(RotateWarpMesh(UniformMesh({3, 3}), 100, 0, 90, false, false, 1), refused);
  EXPECT_THAT(RotateWarpMesh(UniformMesh({1, 3}), 100, 100, 90, true, false, 1), refused);
  EXPECT_THAT(MirrorWarpMesh(WarpMesh({3, 3}), 100, 100, MirrorType::kNoMirror, true), refused);
}

TEST(RoiConversionTest, FollowsARegionThroughCrops) {
  const TrackingRoi roi = {7, RectF(1500, 750, 2500, 1250)};
  const Rect crop(1000, 500, 3000, 1500);
  const Rect target(100, 100, 500, 300);
  const std::pair<TrackingRoi, RectF> kCases[] = {
      {MapRoiIntoScalerCrop(crop, {1000, 500}, roi), {250, 125, 750, 375}},
      {MapRoiIntoScalerCrop({2000, 1000, 3000, 1500}, {1000, 500}, roi), {0, 0, 500, 250}},
      {MapRoiIntoScalerCrop({0, 0, 1500, 750}, {1000, 500}, roi), *roi.roi},
      {MapRoiIntoScalerCrop({2000, 0, 2000, 3000}, {1000, 500}, roi), *roi.roi},
      {MapTrackingRoiBetweenRegions(roi, crop, RectF(100, 100, 500, 300), {}, {}), {200, 150, 400, 250}},
      {MapTrackingRoiBetweenRegions(roi, crop, {}, {400, 200}, {4000, 2000}), {150, 75, 250, 125}},
      {MapRoiThroughEisCrop(roi, target, RectF(1000, 500, 3000, 1500), {4000, 2000}, {}), {200, 150, 400, 250}},
      {MapRoiThroughEisCrop(roi, target, RectF(5, 5, 5, 9), {4000, 2000}, {}), {250, 175, 350, 225}},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(c.first.roi, c.second) << &c - kCases;
    EXPECT_EQ(c.first.id, 7);
  }
}

TEST(RoiConversionTest, ARegionComesBackFromTheStabilizedFrame) {
  const Size frame = {4096, 3072};
  const WarpMesh mesh = UniformMesh({5, 4}, {200, -100});
  for (const RectF roi : {RectF(1024, 768, 1536, 1152), {3800, 2800, 4096, 3072}, {0, 0, 256, 192}}) {
    const RectF shown = *ConvertUnstabilizedRoi(&mesh, {}, frame, {1, roi}, true).roi;
    EXPECT_NEAR(shown.left(), roi.left() - 100, 0.01);
    EXPECT_NEAR(shown.top(), roi.top() + 50, 0.01);

    const PointF center = {(shown.left() + shown.right()) / 2 / frame.width,
                           (shown.top() + shown.bottom()) / 2 / frame.height};
    const Rect back = ConvertStabilizedRoiToInputFrame(frame, {0, 0, 4096, 3072}, frame, frame, center,
                                                       {shown.width(), shown.height()}, &mesh, true, 0.1f, true, true);
    EXPECT_NEAR(back.left(), roi.left(), 1);
    EXPECT_NEAR(back.bottom(), roi.bottom(), 2);
  }
}

TEST(RoiConversionTest, AnUnfilledMeshDisplacesNothing) {
  const WarpMesh unfilled({5, 4});
  const RectF roi(512, 512, 768, 640);
  EXPECT_EQ(ConvertUnstabilizedRoi(&unfilled, {0.25f, 0.25f, 0.5f, 0.5f}, {1024, 1024}, {1, roi}, true).roi, roi);
  // The output shows the inner half of a scaler crop that is half of the sensor's.
  EXPECT_EQ(ConvertStabilizedRoiToInputFrame({800, 800}, {0, 0, 1600, 1600}, {800, 800}, {}, {0, 1}, {100, 100},
                                             &unfilled, true, 0.25f, false, true),
            Rect(275, 475, 325, 525));
}

}  // namespace
}  // namespace rezaz
