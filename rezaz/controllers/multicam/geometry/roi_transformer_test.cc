/*
 * Checks the mapping by numbers worked out by hand, on a 4000x3000 source and a destination of
 * half that size or of another shape: truncation against rounding, a mirrored axis, clamping,
 * saturation, and the way there and back through an adjusted region.
 */
#include "rezaz/controllers/multicam/geometry/roi_transformer.h"

#include <gtest/gtest.h>

#include "rezaz/api/camera/camera_characteristics.h"

namespace rezaz {
namespace {

using enum RoiTransformationType;

class RoiTransformerTest : public testing::Test {
 protected:
  static CameraModel Model(const CameraCharacteristics& record, uint32_t number, const Rect& array) {
    CameraModel model;
    model.camera_id = CameraId(&record, number, number);
    model.active_array_size = array;
    return model;
  }

  // Declared before the models, whose initialisers take the addresses of these records.
  const CameraCharacteristics records_[2];
  CameraModel from_ = Model(records_[0], 2, {0, 0, 4000, 3000});
  CameraModel to_ = Model(records_[1], 4, {0, 0, 2000, 1500});
};

TEST_F(RoiTransformerTest, FollowsTheSceneOrTheArray) {
  from_.camera_fov_mapping_to_others[to_.camera_id] = {.scale = {1.5f, -1.5f}, .offset = {-100, 0}};
  const RoiTransformer to_scene(kFov, from_, to_);
  // The left edge is 9 * 1.5 - 100 = -86.5, cut to -86. The negative y scale turns 11 and 30 into
  // -16 and -45, which then change places.
  EXPECT_EQ(to_scene.TransformRect({9, 11, 101, 30}), Rect(-86, -45, 51, -16)) << "towards 0, corners in order";
  EXPECT_EQ(to_scene.Shifted({1, 0}).TransformPoint({101, 0}), Point(53, 0));

  const RoiTransformer to_array(kProportional, from_, to_);
  // At half scale -3 gives -1.5 and 3 gives 1.5; both round away from 0.
  EXPECT_EQ(to_array.TransformRect({-3, 0, 3, 8}), Rect(-2, 0, 2, 4)) << "to the nearest";
  EXPECT_EQ(to_array.Clamped().TransformRect({-9, 0, 9000, 3000}), Rect(0, 0, 2000, 1500));
  EXPECT_EQ(to_array.Clamped().TransformPoint({9000, -1}), Point(1999, 0));
  EXPECT_EQ(to_array.Clamped().TransformRect({INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}), Rect(0, 0, 2000, 1500));
}

TEST_F(RoiTransformerTest, CoordinatesThatNoCameraHasAreCut) {
  from_.camera_fov_mapping_to_others[to_.camera_id] = {.scale = {4, 4}};
  // Four times either limit is beyond int32_t, so the result stops at the limit.
  EXPECT_EQ(RoiTransformer(kFov, from_, to_).TransformPoint({INT32_MAX, INT32_MIN}), Point(INT32_MAX, INT32_MIN));
}

TEST_F(RoiTransformerTest, ArraysOfDifferentShapesShareACrop) {
  to_.active_array_size = {0, 0, 2000, 2000};
  to_.adjusted_active_region = RegionOfInterest({2000, 2000}, {0, 250, 2000, 1750});
  EXPECT_EQ(RoiTransformer(kAdjustedRegion, from_, to_).TransformRect({0, 0, 4000, 3000}), Rect(0, 250, 2000, 1750));
  // 9000 gives 4500 + 250 = 4750, cut to the last row of the crop, not of the array.
  EXPECT_EQ(RoiTransformer(kAdjustedRegion, from_, to_).Clamped().TransformPoint({0, 9000}), Point(0, 1749));
  EXPECT_EQ(RoiTransformer(kAdjustedRegion, to_, from_).TransformRect({0, 250, 2000, 1750}), Rect(0, 0, 4000, 3000));
}

TEST(IsAspectCloserTo4x3, ComparesWith16x9) {
  for (const Size size : {Size{4000, 3000}, {1920, 1440}}) EXPECT_TRUE(IsAspectCloserTo4x3(size));
  for (const Size size : {Size{1920, 1080}, {4000, 2250}}) EXPECT_FALSE(IsAspectCloserTo4x3(size));
}

}  // namespace
}  // namespace rezaz
