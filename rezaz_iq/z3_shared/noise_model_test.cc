/*
 * Builds a noise tuning piece by piece and checks that each incomplete stage is refused with its
 * own reason, then compares the coefficients of the complete one with values worked out by hand.
 */
#include "rezaz_iq/z3_shared/noise_model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/protos/hyper/noise_profile_param.pb.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

auto IsRefusedFor(const char* reason) { return StatusIs(StatusCode::kInvalidArgument, HasSubstr(reason)); }

TEST(NoiseModelTest, NeedsACompleteTuningAndScalesItWithTheGains) {
  EXPECT_THAT(ComputeNoiseModel(IspTuningBlock<zeruzeve::NoiseProfileMrgTuning>(), {}), IsRefusedFor("TuningBlock"));
  IspTuningBlock<zeruzeve::NoiseProfileTuning> block;
  EXPECT_THAT(ComputeNoiseModel(block, {}), IsRefusedFor("dynamic info"));
  // Asking for the mutable model makes dynamic_param present, so the next refusal is about
  // static_param, whose mere presence is enough in turn.
  zeruzeve::NoiseModel& model = *block.message().mutable_dynamic_param()->mutable_noise_model();
  EXPECT_THAT(ComputeNoiseModel(block, {}), IsRefusedFor("static info"));
  block.message().mutable_static_param();
  EXPECT_THAT(ComputeNoiseModel(block, {}), IsRefusedFor("not enabled"));
  block.message().set_enable(true);
  for (int channel = 1; channel <= 4; ++channel) {
    // Runs before each addition, so lists of 0, 1, 2 and 3 values are all refused.
    EXPECT_THAT(ComputeNoiseModel(block, {}), IsRefusedFor("four channels"));
    model.add_gradient_slope(0.5 * channel);
    model.add_offset_slope(0.25);
    model.add_gradient_intercept(0.1);
    model.add_offset_intercept(0.01 * channel);
  }

  // Analog gain 2 and digital gain 1.5 * 2 = 3 make a total of 6. Channel 0 has slope 0.5 * 6 +
  // 0.25 * 3 = 3.75 and intercept (0.1 * 4 + 0.01) * 9 = 3.69. Using a clone shows that it carries
  // the message along.
  ASSERT_OK_AND_ASSIGN(const NoiseModelCoefficients noise, ComputeNoiseModel(*block.Clone(), {2, 1.5, 2}));
  EXPECT_FLOAT_EQ(noise.slope[0], 3.75);
  EXPECT_FLOAT_EQ(noise.intercept[0], 3.69);
  EXPECT_FLOAT_EQ(noise.slope[3], 12.75);
  EXPECT_FLOAT_EQ(noise.intercept[3], 3.96);
}

}  // namespace
}  // namespace rezaz
