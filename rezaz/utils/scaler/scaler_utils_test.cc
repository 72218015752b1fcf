/*
 * Checks the scaler arithmetic with worked numbers, then FindValidRoi on whole crops. The first
 * group passes plain values and specs to one function at a time. The FindValidRoi tests hand it a
 * centre and limits, either written out or taken from GetRoiCenter and ComputeCropLimits, so a
 * change in those two can fail them as well. One test sweeps a range of widths instead of listing
 * cases.
 */
#include "rezaz/utils/scaler/scaler_utils.h"

#include <cmath>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
// Shrinks to a quarter at most and doesn't enlarge; crop edges fall on multiples of 2, sizes on
// multiples of 4.
constexpr ScalerSpec kDownscaler = {{0.25f, 1}, {2, 4}};

TEST(ScalerUtilsTest, AlignsValues) {
  EXPECT_EQ(RoundToAlignment(4, 6.0f), 8);
  EXPECT_EQ(RoundToAlignment(4, 5.9f), 4);
  EXPECT_EQ(GetOffsetToGuaranteeAlign(6, 4, 8), 2);
  EXPECT_EQ(GetOffsetToGuaranteeAlign(5, 4, 8), -1);

  using enum AlignDirection;
  const struct {
    int32_t alignment;
    AlignDirection direction;
    int32_t step;
    float value;
    std::optional<int32_t> expected;
  } kCases[] = {
      {4, kUp, 1, 8, 12},    {4, kDown, 1, 8, 4}, {4, kUp, 1, 9, 12},   {4, kDown, 1, 9, 8}, {4, kExact, 1, 7.5f, 8},
      {4, kExact, 1, 9, {}}, {4, kUp, 2, 9, {}},  {1, kDown, 1, 0, -1}, {2, kUp, 4, 6, 10},  {1, kUp, 1, 1e20f, {}},
  };
  for (const auto& c : kCases) {
    // The pointer difference is the row's index, which tells the failing case apart.
    EXPECT_EQ(AlignToWithStep(c.alignment, c.direction, c.step, c.value), c.expected) << &c - kCases;
  }
}

TEST(ScalerUtilsTest, MergedSpecsKeepWhatAllScalersCanDo) {
  const auto merge = [](std::vector<ScalerSpec> specs) { return MergeScalerSpecs(specs); };
  ASSERT_OK_AND_ASSIGN(const ScalerSpec merged, merge({kDownscaler, {{0.5f, 2}, {4, 2}}}));
  EXPECT_EQ(merged.supported_scale_ratio, (rezaz_api::Range<float>{0.5f, 1}));
  EXPECT_EQ(merged.alignment, (PixelAlignment{4, 4}));

  EXPECT_THAT(merge({}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(merge({{{1, 1}, {3, 4}}}), StatusIs(StatusCode::kInvalidArgument, HasSubstr("crop_start = 3")));
  EXPECT_THAT(merge({kDownscaler, {{1.5f, 2}}}),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("[0.25, 1], [1.5, 2]")));
}

TEST(ScalerUtilsTest, ChangesAspectRatios) {
  EXPECT_EQ(ExpandToAspectRatio({4000, 2000}, {4, 3}), (Size{4000, 3000}));
  EXPECT_EQ(ExpandToAspectRatio({3000, 3000}, {4, 3}), (Size{4000, 3000}));
  EXPECT_THAT(CropToAspectRatio({4000, 3000}, {1920, 1080}, {2, 4}), IsOkAndHolds(Rect(0, 376, 4000, 2624)));
  EXPECT_THAT(CropToAspectRatio({4000, 3000}, {500, 500}, {2, 4}), IsOkAndHolds(Rect(500, 0, 3500, 3000)));
  EXPECT_THAT(CropToAspectRatio({4000, 3000}, {0, 500}, {2, 4}), StatusIs(StatusCode::kInvalidArgument));
}

TEST(ScalerUtilsTest, OutputSizeIsWithinReachOfEveryInput) {
  const Size inputs[] = {{4000, 3000}, {2000, 1500}};
  // Once cropped to 16:9, the two inputs together allow heights from 564 to 1124, so 1080 passes
  // unchanged.
  EXPECT_THAT(SelectScalerOutputSize(inputs, {1920, 1080}, kDownscaler), IsOkAndHolds(Size{1920, 1080}));
  EXPECT_THAT(SelectScalerOutputSize(inputs, {320, 240}, kDownscaler), IsOkAndHolds(Size{1000, 752}));
  // The smaller input sets the cap, since a ratio of at most 1 can't enlarge it.
  EXPECT_THAT(SelectScalerOutputSize(inputs, {4000, 3000}, kDownscaler), IsOkAndHolds(Size{2000, 1500}));
  EXPECT_THAT(SelectScalerOutputSize(inputs, {1920, 1080}, kDownscaler, 16), IsOkAndHolds(Size{1936, 1088}));
  const Size odd[] = {{4002, 3000}};
  EXPECT_THAT(SelectScalerOutputSize(odd, {640, 480}, kDownscaler), StatusIs(StatusCode::kInvalidArgument));
}

TEST(ScalerUtilsTest, CenterSnapsToTheMiddleAndStaysInTheImage) {
  EXPECT_EQ(GetRoiCenter(Rect(1009, 741, 3009, 2241), {4000, 3000}, {2, 4}), (Point{2000, 1500}));
  // The centre (2011, 1491) is 11 pixels off in x, so y doesn't snap either, though it is only 9
  // off. Both then round up to even numbers.
  EXPECT_EQ(GetRoiCenter(Rect(1011, 741, 3011, 2241), {4000, 3000}, {2, 4}), (Point{2012, 1492}));
  // x is clamped from -500, and the NaN in y ends up as 0.
  EXPECT_EQ(GetRoiCenter(RectF(-900, NAN, -100, 5), {4000, 3000}, {2, 4}), (Point{0, 0}));
}

TEST(FindValidRoiTest, KeepsAValidRegionAndMovesOrShrinksOthers) {
  // For the 512x512 output used below, these sizes stand for ratios from 2 down to 0.25.
  const CropLimits limits = {{256, 256}, {2048, 2048}, {0, 0, 2048, 2048}};
  const auto find = [&](Rect roi, std::optional<Rect> containing = std::nullopt) {
    return FindValidRoi(roi, GetRoiCenter(roi, {2048, 2048}, {2, 4}), {512, 512}, {2, 4}, limits, containing);
  };
  EXPECT_THAT(find({0, 0, 1024, 1024}), IsOkAndHolds(Rect(0, 0, 1024, 1024)));
  // The 40-pixel region has to grow to the minimum of 256. Around its centre of 2020 that would
  // pass the edge at 2048, so the crop moves back.
  EXPECT_THAT(find({2000, 2000, 2040, 2040}), IsOkAndHolds(Rect(1792, 1792, 2048, 2048)));
  EXPECT_THAT(find({100, 100, 900, 500}), IsOkAndHolds(Rect(300, 100, 700, 500)));
  EXPECT_THAT(find({100, 100, 500, 500}, Rect(102, 102, 498, 498)), IsOkAndHolds(Rect(102, 102, 498, 498)));
  EXPECT_THAT(find({100, 100, 120, 120}, Rect(0, 0, 8, 8)), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(find({100, 100, 100, 500}), StatusIs(StatusCode::kInvalidArgument));
}

TEST(FindValidRoiTest, AnOutputOfTheWholeImagesShapeShowsAllOfIt) {
  constexpr Size kImage = {3280, 2464};  // not quite 4:3
  // The 820x616 output needs a ratio of 0.25, the scaler's very limit, to show the whole image, so
  // a small rounding error in the limits could cut it. Both image sides are multiples of 16, so
  // the whole is aligned in each case.
  for (const Size output : {Size{1640, 1232}, {820, 616}}) {
    for (const PixelAlignment alignment : {PixelAlignment{2, 4}, {8, 16}}) {
      const Rect whole(0, 0, kImage.width, kImage.height);
      EXPECT_THAT(FindValidRoi(whole, GetRoiCenter(whole, kImage, alignment), output, alignment,
                               ComputeCropLimits(kImage, output, {0.25f, 1})),
                  IsOkAndHolds(whole));
    }
  }
}

// A slow zoom must not rest on the crops that have exactly the shape.
TEST(FindValidRoiTest, FollowsARegionThatShrinksSlowly) {
  constexpr Size kImage = {640, 480};
  const CropLimits limits = ComputeCropLimits(kImage, kImage, {0.1f, 10});
  // Aligned crops of exactly 4:3 have widths in multiples of 16 here, up to 8 pixels from the
  // region's. The tolerance of 3 below fails a search that settles for those.
  for (int32_t width = 130; width < 600; ++width) {
    const float half_width = width * 0.5f, half_height = width * 0.375f;
    const RectF roi(320 - half_width, 240 - half_height, 320 + half_width, 240 + half_height);
    ASSERT_OK_AND_ASSIGN(const Rect crop, FindValidRoi(roi, {320, 240}, kImage, {2, 4}, limits));
    EXPECT_NEAR(crop.width(), width, 3);
    EXPECT_NEAR(crop.height(), 0.75 * width, 3);
  }
}

TEST(FindValidRoiTest, RefusesLimitsThatTheScalerCannotMeet) {
  // The scaler needs shares of 0.5 to 2 of the input, and the target allows 0.1 to 0.2. The
  // minimum width thus comes out as 2000 and the maximum as 800.
  const CropLimits limits = ComputeCropLimits({4000, 3000}, {2000, 1500}, {0.25f, 1}, {{0.1f, 0.2f}});
  EXPECT_THAT(FindValidRoi(Rect(0, 0, 4000, 3000), {2000, 1500}, {2000, 1500}, {2, 4}, limits),
              StatusIs(StatusCode::kInvalidArgument, "The crop limits are infeasible."));
}

}  // namespace
}  // namespace rezaz
