/*
 * Checks the calibration and compensation functions on tiny one-row tables whose results can be
 * worked out by hand. Row builds such a table, Near compares gains with a tolerance, and Refused
 * expects InvalidArgument with a certain text. Several tests go on to damage their valid input
 * step by step to reach the error cases.
 */
#include "rezaz_iq/z3_shared/lens_shading/lsc_calibration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using zeruzeve::LscTables;

// One row, alike in all channels.
LscTables Row(const std::vector<float>& values) {
  LscTables tables;
  tables.set_width(values.size());
  tables.set_height(1);
  for (LscChannel* channel : MutableChannelsOf(tables)) channel->Add(values.begin(), values.end());
  return tables;
}

// Pointwise also requires equal lengths, so a missing or extra gain fails.
auto Near(const std::vector<float>& values) { return testing::Pointwise(testing::FloatNear(1e-4), values); }
auto Refused(std::string_view text) { return StatusIs(StatusCode::kInvalidArgument, HasSubstr(text)); }

// The corner has 1/2 of the brightest value on the golden module but 1/4 on the device, so its
// gain doubles from 1.6 to 3.2. Dividing by the smallest gain, 0.8, then gives {1, 4}.
TEST(LscCalibrationTest, ADarkerCornerGetsMoreGainWhateverTheLevel) {
  LscTables tuning = Row({0.8f, 1.6f});
  ASSERT_OK(CalibrateLscTables(Row({400, 100}), Row({800, 400}), &tuning));
  EXPECT_THAT(tuning.lsc_grid_gain_gb(), Near({1, 4}));

  EXPECT_THAT(CalibrateLscTables(Row({400, 0.05f}), Row({800, 400}), &tuning), Refused("smaller than 0.1"));
  EXPECT_THAT(CalibrateLscTables(Row({400}), Row({800, 400}), &tuning), Refused("size mismatch"));
}

TEST(LscCalibrationTest, FollowsTheFocus) {
  zeruzeve::LscAfCompensation focus;
  *focus.mutable_macro_lsc() = Row({1, 2});
  *focus.mutable_tele_lsc() = Row({1, 4});
  // The macro position stays at its default 0, so the positions run from 0 to 1. At the tuned 0.5
  // the second place has a shading of 3, at macro 2, and 6 * 2 / 3 = 4.
  focus.set_tele_lens_position(1);
  focus.set_tuning_lens_position(0.5f);
  LscTables tables = Row({1, 6});
  ASSERT_OK(ApplyLscAfCompensation(focus, &tables, 0));
  EXPECT_THAT(tables.lsc_grid_gain_b(), Near({1, 4}));

  // One gain missing in a single channel is enough for a refusal.
  focus.mutable_tele_lsc()->mutable_lsc_grid_gain_b()->RemoveLast();
  EXPECT_THAT(ApplyLscAfCompensation(focus, &tables, 0), Refused("incompatible"));
  // The table is still damaged, but the spread of 0.05 is checked first and decides the message.
  focus.set_tele_lens_position(0.05f);
  EXPECT_THAT(ApplyLscAfCompensation(focus, &tables, 0), Refused("Not enough focus variation"));
}

TEST(LscCalibrationTest, FollowsTheDiameterOfTheAperture) {
  zeruzeve::LscAmberlynCompensation aperture;
  for (const auto& [f_number, gain] : {std::pair(1.7f, 4.0f), {2.0f, 3.0f}, {4.0f, 1.0f}}) {
    aperture.add_amberlyn_values(f_number);
    *aperture.add_lsc_tables() = Row({gain});
  }
  aperture.set_tuning_amberlyn_value(1.7f);
  // 1.7 is the tuned value and changes nothing, and 2 is listed. 8/3 lies halfway between 2 and 4
  // in terms of 1/f, which gives a gain of 2; interpolating in the f-number itself would give
  // about 2.33.
  for (const auto& [f_number, gain] : {std::pair(1.7f, 4.0f), {2.0f, 3.0f}, {8.0f / 3, 2.0f}}) {
    LscTables tables = Row({4});
    ASSERT_OK(ApplyLscAmberlynCompensation(aperture, &tables, f_number));
    EXPECT_THAT(tables.lsc_grid_gain_r(), Near({gain}));
  }
  LscTables tables = Row({4});
  // Apertures outside the listed values are refused, not extrapolated.
  for (const float beyond : {1.5f, 5.0f}) {
    EXPECT_THAT(ApplyLscAmberlynCompensation(aperture, &tables, beyond), Refused("out of values range"));
  }
  aperture.mutable_lsc_tables()->RemoveLast();
  EXPECT_THAT(ApplyLscAmberlynCompensation(aperture, &tables, 4), Refused("fewer lsc_tables"));
}

// Only the first place has a gain below 1, so its channels are doubled, while the second place
// keeps its 2s.
TEST(LscCalibrationTest, RaisesEachNodeByItself) {
  LscTables tables = Row({2, 2});
  tables.set_lsc_grid_gain_r(0, 0.5f);
  ASSERT_OK(NormalizeLscTablesPerCell(&tables));
  EXPECT_THAT(tables.lsc_grid_gain_r(), Near({1, 2}));
  EXPECT_THAT(tables.lsc_grid_gain_b(), Near({4, 2}));
}

}  // namespace
}  // namespace rezaz
