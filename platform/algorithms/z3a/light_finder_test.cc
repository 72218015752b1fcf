#include "platform/algorithms/z3a/light_finder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <random>
#include <span>
#include <utility>

#include "platform/algorithms/z3a/color_camera_test_util.h"
#include "platform/algorithms/z3a/exposure_meter.h"

namespace rezaz::z3a {
namespace {

constexpr Illuminant kDaylight = {.mired = 180};
constexpr Illuminant kLamp = {.mired = 345};
constexpr Illuminant kTube = {.mired = 240, .green = 0.11F};
constexpr Illuminant kCandle = {.mired = 525};

// APEX values.
constexpr float kByACandle = -4;
constexpr float kIndoors = 1;
constexpr float kByALamp = 4.5F;
constexpr float kSunshine = 7.5F;

class LightFinderTest : public ::testing::Test {
 protected:
  // Upright stripes, each 4 cells wide, in turn.
  std::optional<Illuminant> Look(std::span<const Rgb> stripes, const Illuminant& light, float exposure = 1,
                                 float brightness = kIndoors) {
    const WhiteBalanceConfig gains = locus_.GainsUnder(light);
    std::array<Rgb, kGridCells> cells;
    float sum = 0;
    for (int cell = 0; cell < kGridCells; ++cell) {
      const auto& [red, green, blue] = stripes[cell % kGridColumns / 4 % stripes.size()];
      const auto add_noise = [&](float value) { return value * (1 + noise_ * normal_(random_)); };
      cells[cell] = {exposure * add_noise(red / gains.r), exposure * add_noise(green),
                     exposure * add_noise(blue / gains.b)};
      sum += cells[cell][1];
    }
    Measure(cells, *stats_);
    const float level = sum / kGridCells * stats_->saturation[0];
    return finder_.Follow(*stats_, {brightness - std::log2(level / static_cast<float>(kTargetLevel))}, sensed_,
                          /*certainty=*/1, faces_);
  }

  static void ExpectLight(const std::optional<Illuminant>& found, const Illuminant& light) {
    ASSERT_TRUE(found);
    EXPECT_NEAR(found->mired, light.mired, 15);
    EXPECT_NEAR(found->green, light.green, 0.03);
  }

  const IlluminantLocus locus_{{}};
  LightFinder finder_{locus_};
  std::optional<Illuminant> sensed_;
  FaceRoiSet faces_;
  float noise_ = 0;  // standard deviation of a cell's colours
  std::mt19937 random_;
  std::normal_distribution<float> normal_;
  const std::unique_ptr<ParsedAwbSimpleStatistics> stats_ = std::make_unique<ParsedAwbSimpleStatistics>();
};

TEST_F(LightFinderTest, GreyThingsAmongOthersTellEachLight) {
  constexpr std::array kRoom = {kLawn, kGrey, kWood, kRed, kWhite, kBlue};
  for (const auto& [light, brightness] : {std::pair(kDaylight, kIndoors), std::pair(kLamp, kIndoors),
                                          std::pair(kTube, kIndoors), std::pair(kCandle, kByACandle)}) {
    SCOPED_TRACE(light.mired);
    finder_ = LightFinder(locus_);
    ExpectLight(Look(kRoom, light, /*exposure=*/0.8F, brightness), light);
  }
}

TEST_F(LightFinderTest, WhatTheSpectralSensorSeesDecidesWhereNothingIsGreyAndNotWhereMuchIs) {
  for (const Illuminant& sensed : {kDaylight, kLamp}) {
    SCOPED_TRACE(sensed.mired);
    sensed_ = sensed;
    for (const auto& subject : {std::array{kLawn, kBlue}, std::array{kBlue, kBlue}}) {
      finder_ = LightFinder(locus_);
      EXPECT_NEAR(Look(subject, sensed)->mired, sensed.mired, 20);
    }
    finder_ = LightFinder(locus_);
    ExpectLight(Look(std::array{kWhite, kGrey, kWood, kLawn}, kDaylight), kDaylight);  // through a window
  }
}

TEST_F(LightFinderTest, AChangeOfLightIsFollowedWhereNothingIsGrey) {
  constexpr std::array kGarden = {kLawn, kRed, kLawn, kWood, kBlue};
  Look(std::array{kGrey, kWhite, kWood}, kDaylight);
  ExpectLight(Look(kGarden, kDaylight), kDaylight);
  ExpectLight(Look(kGarden, kLamp), kLamp);
  ExpectLight(Look(kGarden, kTube), kTube);
}

TEST_F(LightFinderTest, ASaturatedCupOnATableTellsTheLamp) {
  for (const float exposure : {1.3F, 1.5F}) {  // without its green; without its red and green
    SCOPED_TRACE(exposure);
    finder_ = LightFinder(locus_);
    ExpectLight(Look(std::array{kWood, kWood, kWhite, kWood, kWood}, kLamp, exposure), kLamp);
  }
}

TEST_F(LightFinderTest, InARoomFullOfThingsNoOldLightIsBelieved) {
  constexpr std::array kRoom = {kWhite, kGrey, kWood, kWhite, kRed};
  for (const Illuminant& before : {kDaylight, kLamp, kTube}) {
    for (const Illuminant& now : {kDaylight, kLamp, kTube}) {
      SCOPED_TRACE(testing::Message() << before.mired << " to " << now.mired);
      finder_ = LightFinder(locus_);
      for (int i = 0; i < 5; ++i) {
        Look(std::array{kWhite, kGrey, kLawn}, before);
        Look(std::array{kLawn, kWood, kBlue, kLawn}, before);
      }
      ExpectLight(Look(kRoom, now), now);
    }
  }
}

TEST_F(LightFinderTest, ALensThatSeesOnlyThingsWithoutGreyKnowsTheLightFromTheOneBefore) {
  constexpr std::array kSubjects = {std::array{kBlue, kRed}, std::array{kLawn, kRed}};
  for (const Illuminant& light : {kDaylight, kLamp, kTube}) {
    for (const auto& subject : kSubjects) {
      SCOPED_TRACE(testing::Message() << light.mired << ", " << &subject - kSubjects.data());
      finder_ = LightFinder(locus_);
      Look(std::array{kWhite, kGrey, kWood}, light);
      const LightFinder::Findings findings = finder_.findings();
      finder_ = LightFinder(locus_);
      finder_.TakeOver(findings);
      ExpectLight(Look(subject, light), light);
    }
  }
}

TEST_F(LightFinderTest, LightsThatAlternateForLongAreFollowedToTheLast) {
  constexpr std::array kGarden = {kLawn, kRed, kLawn, kWood, kBlue};
  for (int i = 0; i < 300; ++i) Look(kGarden, i % 2 == 0 ? kDaylight : kLamp);
  ExpectLight(Look(std::array{kWhite, kGrey, kWood, kRed}, kTube), kTube);
}

TEST_F(LightFinderTest, OddFramesLeaveNoTraceInAViewThatStays) {
  constexpr std::array kPortrait = {kWood, kBlue, kRed, kLawn, kWood};
  for (const float odd_exposure : {5.0F, 20.0F, 0.001F}) {
    SCOPED_TRACE(odd_exposure);
    finder_ = LightFinder(locus_);
    Look(std::array{kGrey, kWhite, kWood}, kLamp);
    const std::optional<Illuminant> before = Look(kPortrait, kLamp);
    ExpectLight(before, kLamp);
    for (int i = 0; i < 8; ++i) Look(kPortrait, kLamp, odd_exposure);
    EXPECT_NEAR(Look(kPortrait, kLamp)->mired, before->mired, 1);
  }
}

TEST_F(LightFinderTest, AtNightNoiseIsNoChangeOfTheLight) {
  constexpr Rgb kBlack = {0, 0, 0};
  constexpr std::array kBench = {kBlack, kBlack, kWood, kBlack, kBlack};
  constexpr int kWaiting = 30;  // for a clearer picture
  noise_ = 0.05F;
  for (int i = 0; i < kWaiting; ++i) Look(kBench, kTube);
  const std::optional<Illuminant> before = Look(kBench, kTube);
  ASSERT_TRUE(before);
  for (int i = 0; i < 100; ++i) {
    const std::optional<Illuminant> light = Look(kBench, kTube);
    ASSERT_TRUE(light);
    EXPECT_NEAR(light->mired, before->mired, 6) << i;
    EXPECT_NEAR(light->green, before->green, 0.02) << i;
  }
}

// As where something dark was touched.
TEST_F(LightFinderTest, AViewThatStaysWashedOutKeepsItsColors) {
  constexpr std::array kRoom = {kWhite, kWood, kWhite, kOrange, kRed};
  const std::optional<Illuminant> before = Look(kRoom, kLamp);
  for (int i = 0; i < 60; ++i) EXPECT_NEAR(Look(kRoom, kLamp, /*exposure=*/2)->mired, before->mired, 1) << i;
}

// No part of it is clear before and after.
TEST_F(LightFinderTest, ABrightPictureInADarkFrameKeepsItsColorsWhenTheFrameIsTouched) {
  constexpr Rgb kFrame = {0.0012F, 0.0008F, 0.0005F};
  constexpr std::array kPicture = {kFrame, kWhite, kFrame, kRed, kFrame, kGrey, kFrame, kLawn};
  for (const Illuminant& light : {kDaylight, kLamp}) {
    SCOPED_TRACE(light.mired);
    finder_ = LightFinder(locus_);
    const std::optional<Illuminant> before = Look(kPicture, light);
    ExpectLight(before, light);
    for (int i = 0; i < 60; ++i) EXPECT_NEAR(Look(kPicture, light, /*exposure=*/250)->mired, before->mired, 3) << i;
  }
}

TEST_F(LightFinderTest, ALampThatChangesWhereMuchIsWashedOutIsFollowedAtOnce) {
  constexpr std::array kRoom = {kWhite, kWood, kWhite, kOrange, kRed};
  Look(kRoom, kLamp);
  for (int i = 0; i < 60; ++i) Look(kRoom, kLamp, /*exposure=*/2);
  ExpectLight(Look(kRoom, kDaylight, /*exposure=*/2), kDaylight);
}

TEST_F(LightFinderTest, ACameraThatOpensTooBrightFindsTheLightAsItSeesMore) {
  constexpr std::array kRoom = {kWhite, kWood, kWhite, kOrange, kRed};
  for (const Illuminant& light : {kDaylight, kLamp}) {
    SCOPED_TRACE(light.mired);
    finder_ = LightFinder(locus_);
    for (const float exposure : {8.0F, 4.0F, 2.5F}) Look(kRoom, light, exposure);
    ExpectLight(Look(kRoom, light, /*exposure=*/1.6F), light);
  }
}

TEST_F(LightFinderTest, APlainViewIsGreyWhereALightCanBeSoWarmAndBright) {
  ExpectLight(Look(std::array{kWhite, kWhite}, kLamp, /*exposure=*/1, kByALamp), kLamp);
  finder_ = LightFinder(locus_);
  ExpectLight(Look(std::array{kOrange, kOrange}, kDaylight, /*exposure=*/1, kSunshine), kDaylight);
}

TEST_F(LightFinderTest, WarmThingsByFlashAreNotTakenForItsLight) {
  Look(std::array{kWood, kRed, kWood, kLawn}, kDaylight);
  const std::optional<Illuminant> found = finder_.Judge(*stats_, {}, kDaylight);
  ASSERT_TRUE(found);
  EXPECT_NEAR(found->mired, kDaylight.mired, 8);  // 4 % of the blue
  EXPECT_NEAR(found->green, kDaylight.green, 0.02);
}

TEST_F(LightFinderTest, TheLightOfLastTimeSoonGivesWay) {
  Look(std::array{kGrey, kWhite, kWood}, kLamp);
  finder_.StartFrom(finder_.findings().belief, /*change=*/0.75F);
  ExpectLight(Look(std::array{kLawn, kWood, kLawn, kGrey, kLawn, kRed}, kDaylight), kDaylight);
}

// Such a wall looks white by a lamp. Whoever leaves is still reported for a while.
TEST_F(LightFinderTest, AFaceTellsTheLightBeforeAnOrangeWallAndItIsRemembered) {
  constexpr int kReportedLonger = 11, kAWhile = 40;  // frames
  constexpr float kWellLit = 2.5F;
  constexpr float kTolerated = 30;  // mireds; the wall alone is wrong by 165
  std::array<Rgb, 16> wall;
  wall.fill(kOrange);
  std::array<Rgb, 16> portrait = wall;
  std::fill_n(portrait.begin() + 5, 5, kFace);
  const FaceRoiSet face = {.count = 1, .faces = {{{.rect = {18, 10, 42, 34}, .id = 1}}}};
  for (const Illuminant& light : {kDaylight, kLamp}) {
    SCOPED_TRACE(light.mired);
    finder_ = LightFinder(locus_);
    const auto expect_right_colors = [&](std::span<const Rgb> view, int frames) {
      for (int i = 0; i < frames; ++i)
        EXPECT_NEAR(Look(view, light, /*exposure=*/1, kWellLit)->mired, light.mired, kTolerated) << i;
    };
    faces_ = face;
    for (int i = 0; i < kAWhile; ++i) Look(portrait, light, /*exposure=*/1, kWellLit);
    faces_ = {};
    expect_right_colors(portrait, kAWhile);  // turned away
    faces_ = face;
    expect_right_colors(portrait, kAWhile);
    expect_right_colors(wall, kReportedLonger);
    faces_ = {};
    expect_right_colors(wall, kAWhile);
    const Illuminant& elsewhere = light.mired == kLamp.mired ? kDaylight : kLamp;
    ExpectLight(Look(std::array{kLawn, kWood, kLawn, kGrey, kLawn, kRed}, elsewhere), elsewhere);
  }
}

// The sky alone would be white in a bluish-green light.
TEST_F(LightFinderTest, TheClearSkyBehindAFaceIsBlue) {
  constexpr Rgb kSky = {0.34F, 0.48F, 0.7F};
  std::array<Rgb, 16> selfie;
  selfie.fill(kSky);
  std::fill_n(selfie.begin() + 5, 4, kFace);
  faces_ = {.count = 1, .faces = {{{.rect = {18, 10, 38, 34}, .id = 1}}}};
  ExpectLight(Look(selfie, kDaylight, /*exposure=*/1, kSunshine), kDaylight);
}

// Most of the view would be white in the shade.
TEST_F(LightFinderTest, AnUnevenlyLitPaleBlueWallBehindAFaceIsBlue) {
  constexpr Illuminant kRoomLight = {.mired = 250};
  std::array<Rgb, 16> selfie;
  for (size_t i = 0; i < selfie.size(); ++i) {
    const float light = 1 - 0.02F * i;
    selfie[i] = {0.29F * light, 0.42F * light, 0.75F * light};
  }
  std::fill_n(selfie.begin() + 6, 4, kFace);
  faces_ = {.count = 1, .faces = {{{.rect = {24, 10, 40, 34}, .id = 1}}}};
  ExpectLight(Look(selfie, kRoomLight), kRoomLight);
  ExpectLight(Look(selfie, kRoomLight, /*exposure=*/4), kRoomLight);  // washed out
}

TEST_F(LightFinderTest, AWhiteWallBehindASmallFaceIsWhite) {
  std::array<Rgb, 16> room;
  room.fill(kWhite);
  room[5] = kFace;
  faces_ = {.count = 1, .faces = {{{.rect = {20, 10, 24, 14}, .id = 1}}}};
  ExpectLight(Look(room, kLamp, /*exposure=*/1, /*brightness=*/2.5F), kLamp);
}

TEST_F(LightFinderTest, APortraitInBlackAndWhiteStaysGreyByALamp) {
  std::array<Rgb, 16> print;
  print.fill(kWhite);
  std::fill_n(print.begin() + 5, 4, kGrey);
  faces_ = {.count = 1, .faces = {{{.rect = {18, 10, 38, 34}, .id = 1}}}};
  ExpectLight(Look(print, kLamp, /*exposure=*/1, kByALamp), kLamp);
}

TEST_F(LightFinderTest, AFaceThatIsFoundNowAndThenMakesNoColorsWaver) {
  std::array<Rgb, 16> portrait;
  portrait.fill(kOrange);
  std::fill_n(portrait.begin() + 5, 5, kFace);
  const auto look = [&](int faces) {
    faces_ = {.count = static_cast<uint8_t>(faces), .faces = {{{.rect = {18, 10, 42, 34}, .id = 1}}}};
    std::optional<Illuminant> light;
    for (int i = 0; i < 11; ++i) light = Look(portrait, kDaylight, /*exposure=*/1, /*brightness=*/2.5F);
    return light->mired;
  };
  look(1);
  const float mired = look(0);
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(look(1), mired, 1);
    EXPECT_NEAR(look(0), mired, 1);
  }
}

// Turquoise water by a lamp is as grey as any daylight could make it.
TEST_F(LightFinderTest, WhatIsRememberedOfTheLightEndsWhereTheSensorSeesAnother) {
  constexpr std::array kPool = {kWater, kWater, kWater, kWood, kWater};
  sensed_ = kLamp;
  const std::optional<Illuminant> without_past = Look(kPool, kLamp);
  ASSERT_TRUE(without_past);
  finder_ = LightFinder(locus_);
  sensed_ = kDaylight;
  Look(std::array{kGrey, kWhite, kWood}, kDaylight);
  finder_.StartFrom(finder_.findings().belief, /*change=*/0.3F);
  sensed_ = kLamp;
  EXPECT_NEAR(Look(kPool, kLamp)->mired, without_past->mired, 10);
}

}  // namespace
}  // namespace rezaz::z3a
