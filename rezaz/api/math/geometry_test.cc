#include "rezaz/api/math/geometry.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(NormalizedCropTest, MovesIntoAnotherCropAndIntoPixels) {
  const NormalizedCrop reference(0.25f, 0.5f, 0.5f, 0.25f);
  EXPECT_EQ(NormalizedCrop(0.5f, 0.5625f, 0.25f, 0.0625f).RelativeTo(reference),
            NormalizedCrop(0.5f, 0.25f, 0.5f, 0.25f));
  EXPECT_EQ(reference.ToRectF({400, 200}), RectF(100, 100, 300, 150));
  EXPECT_EQ(NormalizedCrop(0.75f, 0.75f, -0.5f, -0.25f).ToRectF({400, 200}), RectF(100, 100, 300, 150));
}

TEST(RegionOfInterestDeathTest, StaysInsideTheImage) {
  EXPECT_EQ(RegionOfInterest({4, 3}, {0, 0, 4, 3}).crop_rect().height(), 3);
  EXPECT_DEATH(RegionOfInterest({4, 3}, {0, 0, 3, 4}), "crop_rect.bottom");
}

}  // namespace
}  // namespace rezaz
