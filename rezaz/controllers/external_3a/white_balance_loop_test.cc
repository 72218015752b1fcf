// The library's white balance behind its proxy, over the simulated scene.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/external_3a/library_controllers_test_util.h"
#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_layout.h"

namespace rezaz {
namespace {

using Frame = ClosedLoop::Frame;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FloatNear;

// In the place of a grey one; the colours are relative to green.
struct Surface {
  // Even rows visit columns 0, 2, 4 and odd rows 1, 3, 5, so the pixels touched are the red and
  // the blue ones, and the green ones between them keep their value. The cap at full scale makes a
  // strong factor such as 7.8 clip as a sensor would, and keeps the product within what the
  // pixel's type can hold.
  void operator()(BayerImage& image) const {
    for (int y = 0; y < image.size.height; ++y) {
      for (int x = y % 2; x < image.size.width; x += 2) {
        uint16_t& pixel = image.pixels[y * image.size.width + x];
        pixel = std::min<float>(pixel * (y % 2 == 0 ? red : blue), BayerImage::kFullScale);
      }
    }
  }

  float red = 1;
  float blue = 1;
};

// gtest builds the fixture anew for each test, so no test sees the state that another left in
// library_. Loops made within one test do share it.
class WhiteBalanceLoopTest : public ::testing::Test {
 protected:
  WhiteBalanceLoopTest() {
    std::vector<WhiteBalanceCalibration> lights;
    // The tests also use lights of 2800 and 7500 K, which lie outside the calibrated 3100 to 5800
    // K, so the library has to cope beyond its outermost points. The list is deliberately usable
    // out of order: 4000 comes before 3100.
    for (const int32_t kelvin : {4000, 3100, 5800}) {
      const auto [red, green, blue] = imaging_driver::IlluminantResponse(kelvin);
      // Red and blue are stored as ratios without a division, which is right only while the
      // response is normalised to a green of 1.
      lights.push_back({.r_over_g = red, .b_over_g = blue, .cct = kelvin});
    }
    // A constructor cannot use the ASSERT macros, since they return from the function. A failure
    // here is recorded, and the test body runs all the same.
    EXPECT_OK(library_.awb.AwbAuxiliaryOperation({{ModuleSpec(), lights}}));
  }

  // Checks the picture after the gains were applied, not the gains: on a grey patch the ratios
  // must lie between 0.95 and 1.05.
  static void ExpectGreyPatchesAreGrey(const Frame& frame) {
    for (int patch = imaging_driver::kFirstGreyChartPatch; patch < imaging_driver::kNumChartPatches; ++patch)
      EXPECT_THAT(frame.BalancedPatchRatios(patch), Each(FloatNear(1, 0.05F))) << "patch " << patch;
  }

  // Leaves green out, so a test that cares for it has to read the configuration itself. The frame
  // must carry a white balance configuration, as it is dereferenced unchecked.
  static std::array<float, 2> Gains(const Frame& frame) {
    return {frame.awb.white_balance_config->r, frame.awb.white_balance_config->b};
  }

  LibraryControllers library_;
};

TEST_F(WhiteBalanceLoopTest, GreyComesOutGreyAndTheTemperatureIsTold) {
  // Only the first entry spells out the pair; it fixes the element type for the braced ones after
  // it.
  for (const auto [kelvin, chip] :
       {std::pair(2800.0F, ChipRevision::kRuzProA0), {4500, ChipRevision::kRuzB0}, {7500, ChipRevision::kRuzProA0}}) {
    SCOPED_TRACE(kelvin);
    ClosedLoop loop({.ae = &library_.ae, .awb = &library_.awb, .chip = chip});
    loop.SetLight(400, kelvin);
    const Frame& frame = loop.Run(25);
    ExpectGreyPatchesAreGrey(frame);
    // The margin grows with the temperature: 140 K at 2800 K, 375 K at 7500 K.
    EXPECT_NEAR(frame.awb.frame_data->GetCct(), kelvin, 0.05 * kelvin);
    EXPECT_EQ(frame.Get(ANDROID_CONTROL_AWB_STATE), ANDROID_CONTROL_AWB_STATE_CONVERGED);
    // The tag lists red first, then the two greens, then blue, so the single value read here
    // belongs to red.
    EXPECT_EQ(frame.Get<float>(ANDROID_COLOR_CORRECTION_GAINS), frame.awb.white_balance_config->r);
  }
}

TEST_F(WhiteBalanceLoopTest, AMeadowStaysGreenBesideALittleGrey) {
  ClosedLoop loop({.awb = &library_.awb});
  const std::array<float, 2> grey = Gains(loop.Run(30));
  // Halving red and blue makes the left three quarters of the picture greenish and leaves the last
  // quarter as it was. With a width of 8, columns 0 to 5 are altered. The light does not change,
  // so the gains found before remain the right answer.
  loop.alter_image = [](BayerImage& image) {
    for (int y = 0; y < image.size.height; ++y) {
      for (int x = y % 2; x < image.size.width * 3 / 4; x += 2) image.pixels[y * image.size.width + x] /= 2;
    }
  };
  EXPECT_THAT(Gains(loop.Run(30)), ElementsAre(FloatNear(grey[0], 0.1), FloatNear(grey[1], 0.1)));
}

TEST_F(WhiteBalanceLoopTest, ASurfaceThatFillsTheViewKeepsItsColor) {
  constexpr Surface kLawn = {0.46F, 0.14F};
  constexpr Surface kRedWall = {7.8F, 0.7F};
  constexpr Surface kBlueJersey = {0.34F, 5};
  for (const Surface& surface : {kLawn, kRedWall, kBlueJersey}) {
    SCOPED_TRACE(surface.red);
    ClosedLoop loop({.awb = &library_.awb, .scene = "grey"});
    loop.SetLight(400, 4000);
    // The reference is taken from the plain grey scene under the same light, before the surface
    // comes into view.
    const auto [red, blue] = Gains(loop.Run(30));
    loop.alter_image = surface;
    // Ninety frames give a slow drift towards the surface's colour the time to exceed the margin
    // of 0.02.
    EXPECT_THAT(Gains(loop.Run(90)), ElementsAre(FloatNear(red, 0.02F), FloatNear(blue, 0.02F)));
  }
}

// Indoors it would pass for a white one in lamp light.
TEST_F(WhiteBalanceLoopTest, AYellowSurfaceInDaylightIsYellowFromTheFirstPicture) {
  ClosedLoop grey({.ae = &library_.ae, .awb = &library_.awb, .scene = "grey"});
  grey.SetLight(20'000, 5500);
  const auto [red, blue] = Gains(grey.Run(30));
  // A second loop, because the first one has already seen grey. The surface is set before the
  // first Step, so this loop has no neutral picture to fall back on.
  ClosedLoop yellow({.ae = &library_.ae, .awb = &library_.awb, .scene = "grey"});
  yellow.SetLight(20'000, 5500);
  yellow.alter_image = Surface{1.5F, 0.25F};
  // Steps singly to check all 60 frames, the first included, where Run would show just the last.
  // The margin is a tenth of the gain itself, so a gain of 2 may be off by 0.2.
  for (int i = 0; i < 60; ++i)
    EXPECT_THAT(Gains(yellow.Step()), ElementsAre(FloatNear(red, 0.1F * red), FloatNear(blue, 0.1F * blue))) << i;
}

// It looks a little like a white one in lamp light, which must not add up.
TEST_F(WhiteBalanceLoopTest, AYellowFlowerStaysYellowHoweverLongItIsLookedAt) {
  ClosedLoop loop({.ae = &library_.ae, .awb = &library_.awb, .scene = "grey"});
  loop.SetLight(1000, 5500);
  const auto [red, blue] = Gains(loop.Run(30));
  loop.alter_image = Surface{1.4F, 0.41F};
  // Here grey was seen first, and 300 frames follow. A tiny pull in each frame would add up to
  // more than 0.02 by then.
  EXPECT_THAT(Gains(loop.Run(300)), ElementsAre(FloatNear(red, 0.02F), FloatNear(blue, 0.02F)));
}

// They may be nearly white or black.
TEST_F(WhiteBalanceLoopTest, FramesExposedByHandCountOnlyWhenAllAre) {
  ClosedLoop loop({.ae = &library_.ae, .awb = &library_.awb});
  const std::array<float, 2> held = Gains(loop.Run(30));
  loop.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
  // The light changes together with the exposure mode, so gains that took in the first manual
  // frames would move away from the held ones.
  loop.SetLight(400, 2800);
  EXPECT_EQ(Gains(loop.Run(10)), held);
  // By now 130 frames in a row were exposed by hand, and the balance must have followed the new
  // light.
  ExpectGreyPatchesAreGrey(loop.Run(120));
}

TEST_F(WhiteBalanceLoopTest, ALockHoldsAndAfterItTheGainsGlideToTheNewLight) {
  ClosedLoop loop({.awb = &library_.awb});
  loop.SetLight(300, 7500);
  const std::array<float, 2> held = Gains(loop.Run(3));
  loop.Set<uint8_t>(ANDROID_CONTROL_AWB_LOCK, ANDROID_CONTROL_AWB_LOCK_ON);
  loop.SetLight(300, 2800);
  // Compared for equality, not nearness: a lock allows no drift at all, although the light has
  // changed.
  EXPECT_EQ(Gains(loop.Run(5)), held);
  EXPECT_EQ(loop.Step().Get(ANDROID_CONTROL_AWB_STATE), ANDROID_CONTROL_AWB_STATE_LOCKED);

  loop.Set<uint8_t>(ANDROID_CONTROL_AWB_LOCK, ANDROID_CONTROL_AWB_LOCK_OFF);
  const Frame& first = loop.Step();
  EXPECT_EQ(first.Get(ANDROID_CONTROL_AWB_STATE), ANDROID_CONTROL_AWB_STATE_SEARCHING);
  // Light of 2800 K has less blue than that of 7500 K, so the blue gain has to rise. A first step
  // of 0.15 to 0.25 shows a glide; a jump to the final gain would miss this range.
  EXPECT_NEAR(Gains(first)[1], held[1] + 0.2, 0.05);
  ExpectGreyPatchesAreGrey(loop.Run(45));
}

TEST_F(WhiteBalanceLoopTest, PresetsSuitTheirLightWhateverTheScene) {
  ClosedLoop loop({.awb = &library_.awb});
  loop.Set<uint8_t>(ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_INCANDESCENT);
  loop.SetLight(300, 2850);
  // One frame is enough, because a preset does not wait for measurements to settle.
  const Frame& frame = loop.Step();
  ExpectGreyPatchesAreGrey(frame);
  EXPECT_EQ(frame.Get(ANDROID_CONTROL_AWB_STATE), ANDROID_CONTROL_AWB_STATE_INACTIVE);
  const std::array<float, 2> preset = Gains(frame);
  loop.SetLight(300, 6500);
  // The light is now far from the preset's own, and the gains must still be exactly the same.
  EXPECT_EQ(Gains(loop.Run(3)), preset);
}

TEST_F(WhiteBalanceLoopTest, ManualValuesAreTakenUnlessTheyAreUnusable) {
  ClosedLoop loop({.awb = &library_.awb});
  loop.Set<uint8_t>(ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_OFF);
  loop.Set<uint8_t>(ANDROID_COLOR_CORRECTION_MODE, ANDROID_COLOR_CORRECTION_MODE_TRANSFORM_MATRIX);
  // In the tag's order of red, two greens and blue, this asks for a red gain of 1.5 and a blue one
  // of 3.
  loop.Set(ANDROID_COLOR_CORRECTION_GAINS, std::array{1.5F, 1.0F, 1.0F, 3.0F});
  std::array<Rational, 9> transform;
  transform.fill({1, 4});
  loop.Set(ANDROID_COLOR_CORRECTION_TRANSFORM, transform);
  EXPECT_THAT(Gains(loop.Step()), ElementsAre(1.5, 3));
  EXPECT_THAT(loop.Step().awb.frame_data->GetColorCorrectionTransform().matrix, Each(0.25));

  // One zero denominator among nine entries is enough to make the transform unusable.
  transform[4].denominator = 0;
  loop.Set(ANDROID_COLOR_CORRECTION_TRANSFORM, transform);
  loop.Set(ANDROID_COLOR_CORRECTION_GAINS, std::array{NAN, 1.0F, 0.0F, -1.0F});
  // With a NaN for red and a negative blue, the last usable gains stay in force.
  EXPECT_THAT(Gains(loop.Step()), ElementsAre(1.5, 3));
  // The wide margin asks just for sane numbers: a NaN or an infinity, as a division by zero would
  // give, fails it.
  EXPECT_THAT(loop.Step().awb.frame_data->GetColorCorrectionTransform().matrix, Each(FloatNear(0, 2)));
}

TEST_F(WhiteBalanceLoopTest, NoManualGreenStaysWhenTheOthersSuitTheScene) {
  ClosedLoop loop({.awb = &library_.awb});
  const auto [red, blue] = Gains(loop.Run(30));
  loop.Set<uint8_t>(ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_OFF);
  loop.Set<uint8_t>(ANDROID_COLOR_CORRECTION_MODE, ANDROID_COLOR_CORRECTION_MODE_TRANSFORM_MATRIX);
  // Red and blue repeat what the automatic mode had found, so green is the one gain that must
  // change on the way back. A controller that looked at red and blue alone would leave it at 1.5.
  loop.Set(ANDROID_COLOR_CORRECTION_GAINS, std::array{red, 1.5F, 1.5F, blue});
  EXPECT_EQ(loop.Step().awb.white_balance_config->g_even, 1.5);
  loop.Set<uint8_t>(ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_AUTO);
  EXPECT_EQ(loop.Step().awb.white_balance_config->g_even, 1);
}

TEST_F(WhiteBalanceLoopTest, FramesWithoutColourHoldTheGains) {
  ClosedLoop loop({.awb = &library_.awb});
  const std::array<float, 2> held = Gains(loop.Run(3));
  // The new light makes the test tell: gains that were worked out from these frames would leave
  // the held ones.
  loop.SetLight(400, 2800);
  for (const int level : {0, BayerImage::kFullScale}) {
    // The lambda refers to the loop's own variable, so it must be replaced before the loop is run
    // again after the for statement.
    loop.alter_image = [&](BayerImage& image) { std::ranges::fill(image.pixels, level); };
    EXPECT_EQ(Gains(loop.Run(2)), held) << level;
  }
  loop.alter_image = nullptr;
  loop.alter_statistics = [](MeasuredExposure& stats) {
    // Overwrites the grid size inside the statistics with 65535 and 0. The picture is normal
    // again, so here it is the damaged statistics that must be turned down.
    stats.awb.memory.Store(GetZ3aaStatsLayout().grid_size, std::array<uint16_t, 2>{65535, 0});
  };
  EXPECT_EQ(Gains(loop.Run(2)), held);
}

// As in a pocket. All that it sees is the sensor's noise.
TEST_F(WhiteBalanceLoopTest, ACoveredLensLeavesTheGainsAsTheyAre) {
  ClosedLoop loop({.ae = &library_.ae, .awb = &library_.awb});
  loop.SetLight(100, 2800);
  const auto [red, blue] = Gains(loop.Run(60));
  // Just the amount of light drops to 0; the temperature stays, so there is no reason for the
  // gains to move.
  loop.SetLight(0, 2800);
  EXPECT_THAT(Gains(loop.Run(60)), ElementsAre(FloatNear(red, 0.01F), FloatNear(blue, 0.01F)));
}

}  // namespace
}  // namespace rezaz
