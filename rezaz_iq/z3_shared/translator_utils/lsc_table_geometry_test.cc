/*
 * Exercises cropping, regridding, downsampling and the refusals on small tables whose red and blue
 * gains equal their own column and row. An interpolated gain therefore reads directly as a
 * position in the old grid, and expected values can be worked out by hand.
 */
#include "rezaz_iq/z3_shared/translator_utils/lsc_table_geometry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using zeruzeve::LscTables;

constexpr Size kImage = {4032, 3024};
constexpr Rect kWhole(0, 0, 4032, 3024);

// Red is the column and blue the row.
LscTables Ramps(int width, int height) {
  LscTables tables;
  tables.set_width(width);
  tables.set_height(height);
  for (int node = 0; node < width * height; ++node) {
    tables.add_lsc_grid_gain_r(node % width);
    tables.add_lsc_grid_gain_gr(1);
    tables.add_lsc_grid_gain_gb(2);
    tables.add_lsc_grid_gain_b(node / width);
  }
  return tables;
}

// The crop is the middle half of each axis. Column 0 lands at 1008 * 16 / 4032 = 4 and row 0 at
// 756 * 12 / 3024 = 3, both with steps of 0.5, which floats hold exactly, so EXPECT_EQ is enough.
TEST(LscTableGeometryTest, CropsInPlace) {
  LscTables tables = Ramps(17, 13);
  ASSERT_OK(LscCrop({kImage, Rect(1008, 756, 3024, 2268)}, tables, &tables));
  ASSERT_EQ(tables.lsc_grid_gain_r_size(), 17 * 13);
  for (int node = 0; node < 17 * 13; ++node) {
    EXPECT_EQ(tables.lsc_grid_gain_r(node), 4 + node % 17 * 0.5f);
    EXPECT_EQ(tables.lsc_grid_gain_b(node), 3 + node / 17 * 0.5f);
  }
  EXPECT_THAT(tables.lsc_grid_gain_gb(), Each(2));
}

TEST(LscTableGeometryTest, ChangesTheGrid) {
  LscTables out;
  // A single row has no second row to blend with, so this also covers an axis of one node.
  ASSERT_OK(LscCrop({kImage, kWhole}, /*out_height=*/1, /*out_width=*/5, Ramps(3, 1), &out));
  EXPECT_THAT(out.lsc_grid_gain_r(), ElementsAre(0, 0.5, 1, 1.5, 2));
  ASSERT_OK(LscDownsample2x(Ramps(5, 3), &out));
  EXPECT_EQ((Size{out.width(), out.height()}), (Size{3, 2}));
  EXPECT_THAT(out.lsc_grid_gain_r(), ElementsAre(0, 2, 4, 0, 2, 4));
  EXPECT_THAT(out.lsc_grid_gain_b(), ElementsAre(0, 0, 0, 2, 2, 2));
}

TEST(LscTableGeometryTest, RefusesWhatItCannotRead) {
  const auto refused = [](const char* text) { return StatusIs(StatusCode::kInvalidArgument, HasSubstr(text)); };
  LscTables out;
  LscTables one_short = Ramps(5, 3);
  // One short channel is enough to refuse the table: 14 values for 15 nodes.
  one_short.mutable_lsc_grid_gain_gb()->RemoveLast();
  EXPECT_THAT(LscCrop({kImage, kWhole}, one_short, &out), refused("5 x 3 has only 14 values"));
  EXPECT_THAT(LscDownsample2x(one_short, &out), refused("5 x 3 has only 14 values"));
  EXPECT_THAT(LscDownsample2x(Ramps(4, 3), &out), refused("must be odd"));
  EXPECT_THAT(LscCrop({kImage, kWhole}, LscTables(), &out), refused("Input width or height <= 0."));
  EXPECT_THAT(LscCrop({kImage, Rect(8, 8, 8, 16)}, Ramps(5, 3), &out), refused("Crop margins are wrong."));
  EXPECT_THAT(MakeRegionOfInterest(kImage, Rect(4032, 0, 5000, 10)), refused("misses the image"));
  // Top and bottom come reversed and are put in order, while left and right are cut to the image.
  EXPECT_THAT(MakeRegionOfInterest(kImage, Rect(-5, 20, 5000, 10)),
              IsOkAndHolds(RegionOfInterest(kImage, Rect(0, 10, 4032, 20))));
}

}  // namespace
}  // namespace rezaz
