/*
 * Checks the curve transforms against numbers that can be worked out by hand. Two tests start from
 * an identity tone mapping of 3 by 2 cells and 8 bins, edit single entries through a reference
 * into the grid's buffer, transform in place and read the entries back; the third passes gain maps
 * to the resampler.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/utils.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/curves/luma_lsc_grid.h"
#include "rezaz_iq/z3_shared/curves/scaled_down_dezori.h"

namespace rezaz {
namespace {

std::unique_ptr<LocalToneMappingDataV1> MakeIdentity() {
  auto data = *HeapAllocateLocalToneMappingDataV1({XylGridSizes{3, 2, 8}, /*allocate_post_global_tone_curve=*/true});
  data->SetIdentity();
  return data;
}

// The strides count 16-bit entries, not bytes. Component 0 is a bin's slope, component 1 its bias.
android::half& Entry(LocalToneMappingDataV1& data, int x, int y, int bin, int component) {
  const auto& strides = data.grid().GetDesc().strides;
  return static_cast<android::half*>(
      data.grid().GetData())[x * strides[0] + y * strides[1] + bin * strides[2] + component];
}

TEST(ScaleDownDezoriTest, TheCurveOfAnEighthIsAnEighthOfTheCurve) {
  const auto data = MakeIdentity();
  float* const curve = static_cast<float*>(data->post_global_tone_curve().GetData());
  for (int i = 0; i <= 128; ++i) curve[i] = std::sqrt(i / 128.0f);
  Entry(*data, 2, 1, 7, 1) = -2;
  ScaleDownDezori(*data);
  EXPECT_EQ(float{Entry(*data, 0, 0, 0, 0)}, 0.125f);
  EXPECT_EQ(float{Entry(*data, 2, 1, 7, 1)}, -0.25f);
  // Takes old entry 32, sqrt(32/128) = 0.5, over 8. Entry 64 lies beyond the first eighth and
  // becomes 64/128.
  EXPECT_FLOAT_EQ(curve[4], 0.5f / 8);
  EXPECT_FLOAT_EQ(curve[64], 0.5f);
}

TEST(LumaLscGridTest, ABinTakesTheMappingOfItsBrightenedLuma) {
  const auto data = MakeIdentity();
  for (int bin = 0; bin < 8; ++bin) Entry(*data, 2, 1, bin, 1) = Entry(*data, 0, 0, bin, 1) = bin;
  GainMap gains = GainMap::Ones(2, 3);
  gains(1, 2) = 2;
  ASSERT_OK(ApplyLumaLscToLtmGrid(gains, data->guide_curve(), data->grid(), data->grid()));
  for (int bin = 0; bin < 8; ++bin) {
    EXPECT_NEAR(Entry(*data, 0, 0, bin, 1), bin, 0.01);
    EXPECT_NEAR(Entry(*data, 2, 1, bin, 0), 2, 0.01);
    // The centre of bin b is (b + 0.5) / 8; twice that is bin position 2b + 0.5, and beyond the
    // last bin the bias stays at 7.
    EXPECT_NEAR(Entry(*data, 2, 1, bin, 1), std::min(2 * bin + 0.5, 7.0), 0.04);
  }
  EXPECT_THAT(ApplyLumaLscToLtmGrid(gains.transpose(), data->guide_curve(), data->grid(), data->grid()),
              StatusIs(StatusCode::kInvalidArgument, testing::HasSubstr("Luma_lsc dimensions")));
  // HasSubstr heeds case, so it is the first check, on the sampling type, that has to refuse this
  // curve.
  EXPECT_THAT(ApplyLumaLscToLtmGrid(gains, data->post_global_tone_curve(), data->grid(), data->grid()),
              StatusIs(StatusCode::kInvalidArgument, testing::HasSubstr("guide curve")));
}

TEST(GainMapTest, InterpolatesInsideAndExtrapolatesBeyond) {
  const GainMap input{{0, 10, 30}, {100, 110, 130}};
  GainMap output;
  ASSERT_OK(ResampleGainMap({20, 8, -10, 2, 15, 8}, {2, 2}, input, &output));
  // The columns lie at input positions -1 and 1.5, which give -10 and 20 in the top row; the rows
  // lie at 0.25 and 1, which add 25 and 100.
  EXPECT_EQ(output, (GainMap{{15, 45}, {90, 120}}));
  EXPECT_FALSE(ResampleGainMap({20, 8, 0, 0, 0.5f, 8}, {2, 2}, input, &output).ok());
  EXPECT_FALSE(ResampleGainMap({20, 8, 0, 0, 20, 8}, {1, 2}, input, &output).ok());
  EXPECT_FALSE(ResampleGainMap({20, 8, 0, 0, 20, 8}, {2, 2}, input.row(0), &output).ok());
}

}  // namespace
}  // namespace rezaz
