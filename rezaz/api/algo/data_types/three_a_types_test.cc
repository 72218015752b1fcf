/*
 * Checks how a colour transform is re-expressed for another output colour space, and that unknown
 * colour space numbers are refused.
 */
#include "rezaz/api/algo/data_types/three_a_types.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace rezaz_api {
namespace {

using ::testing::FloatNear;
using ::testing::Pointwise;

TEST(ConvertColorSpaceTypeTest, AppliesTheConversionAfterTheMatrix) {
  const ColorCorrectionTransformParams doubled_red = {.matrix = {2, 0, 0, 0, 1, 0, 0, 0, 1}, .offsets = {0, 0, 1}};
  const ColorCorrectionTransformParams bt2020 = *ConvertColorSpaceType(doubled_red, 3);
  // Doubling red before the conversion doubles the first column of the result: 0.6274 becomes
  // 1.2548 and 0.0691 becomes 0.1382. In the opposite order the first row would double instead.
  EXPECT_THAT(bt2020.matrix, Pointwise(FloatNear(2e-4F), {1.2548F, 0.3293F, 0.0433F, 0.1382F, 0.9195F, 0.0114F, 0.0328F,
                                                          0.0880F, 0.8956F}));
  // An offset of 1 in blue picks out the conversion's third column.
  EXPECT_THAT(bt2020.offsets, Pointwise(FloatNear(2e-4F), {0.0433F, 0.0114F, 0.8956F}));
  EXPECT_THAT(ConvertColorSpaceType(bt2020, 1)->matrix, Pointwise(FloatNear(1e-5F), doubled_red.matrix));
}

TEST(ConvertColorSpaceTypeTest, RefusesAnUnknownColorSpaceOnEitherSide) {
  EXPECT_EQ(ConvertColorSpaceType({}, 4).status().message(), "Unsupported color space type: 4");
  EXPECT_EQ(ConvertColorSpaceType({.color_space = 9}, 1).status().message(), "Unsupported color space type: 9");
}

}  // namespace
}  // namespace rezaz_api
