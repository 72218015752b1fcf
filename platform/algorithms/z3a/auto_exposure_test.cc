#include "platform/algorithms/z3a/auto_exposure.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <tuple>
#include <utility>

#include "platform/algorithms/z3a/exposure_camera_test_util.h"

namespace rezaz::z3a {
namespace {

using Camera = ExposureCamera;

constexpr int kColumns = MeteredFrame::kColumns;

using Scene = std::function<float(int column, int row)>;
const Scene kScenes[] = {
    [](int, int) { return 1; },                                             // a wall
    [](int column, int row) { return 0.3F + (column * 5 + row * 3) % 7; },  // a room
    [](int column, int row) { return column < 2 && row < 4 ? 60 : 1; },     // one with a window
    [](int column, int) { return column % 2 ? 2 : 0.1F; },                  // a fence
    [](int column, int row) { return std::exp2(column + row - 6); },        // with deep shadows
    [](int, int row) { return row == 0 ? 5 : 0.05F; },                      // lamps at night
};

// What exposure rests on: whatever exposure a frame had, it leads to the same. The second kind of scene has specks
// smaller than a cell.
TEST(ExposureMeterTest, EachFrameWantsTheOneExposureThatSuits) {
  // In stops.
  constexpr double kStep = 0.08;
  constexpr double kBoldness = 0.4;  // of a guess at what is washed out
  const RectF part(0.1F, 0.1F, 0.6F, 0.6F);
  for (const Scene& scene : kScenes) {
    for (const float speck : {1, 30}) {
      for (const char* const subject : {"none", "head", "touched"}) {
        SCOPED_TRACE(testing::Message() << &scene - kScenes << ", specks " << speck << ", subject " << subject);
        std::map<double, MeterReading> readings;  // by the exposure, in stops
        for (double exposure = -12; exposure < 20; exposure += kStep) {
          const MeteredFrame frame(scene, static_cast<float>(std::exp2(exposure)), speck);
          if (subject == std::string("head")) frame.input->heads = {.count = 1, .faces = {{{.rect = part}}}};
          if (subject == std::string("touched")) frame.input->touch_roi = {.enabled = true, .roi = part};
          readings[exposure] = *ExposureMeter().Read(*frame.input, {});
        }
        const auto is_too_dark = [](const auto& entry) { return entry.second.most_shortfall > 0; };
        const double right = std::ranges::find_if_not(readings, is_too_dark)->first - kStep / 2;
        for (const auto& [exposure, reading] : readings) {
          const double shortfall = std::max(right - exposure, -8.0);  // the meter looks no further
          const double tolerance = 0.1 + std::abs(shortfall) / 5;
          EXPECT_EQ(reading.least_shortfall > 0, shortfall > 0) << exposure;
          EXPECT_EQ(reading.most_shortfall > 0, shortfall > 0) << exposure;
          EXPECT_LT(reading.least_shortfall, shortfall + tolerance) << exposure;
          if (shortfall < 0) EXPECT_GT(reading.most_shortfall, shortfall - tolerance - kBoldness) << exposure;
        }
      }
    }
  }
}

// By day white balance doubles red. By lamp light it multiplies blue even more, but that only makes grey things grey.
TEST(AutoExposureTest, WhiteBalanceBurnsOutNoRedFlowerAndDarkensNoRoomByLampLight) {
  constexpr double kFullScale = 32768 / 6000.0 * 55;  // in light times exposure
  Camera camera;
  camera.colors = [](float, float) { return MeteredFrame::Color{1, 0.1F, 0.1F}; };
  camera.white_balance = {.r = 2.1F, .b = 1.5F};
  const double total = camera.Run(60).total;
  EXPECT_LT(total * camera.white_balance.r, kFullScale);
  camera.white_balance = {.r = 4.2F, .g_even = 2, .g_odd = 2, .b = 3};  // as an application may, by hand
  EXPECT_NEAR(camera.Run(60).total / total, 1, 0.01);

  camera.colors = [](float, float) { return MeteredFrame::Color{0.8F, 1, 0.28F}; };
  for (const Scene& scene : kScenes) {
    camera.view = scene;
    camera.white_balance = {};
    const double before = camera.Run(60).total;
    camera.white_balance = {.r = 1 / 0.8F, .b = 1 / 0.28F};
    EXPECT_NEAR(std::log2(camera.Run(60).total / before), 0, 0.05) << &scene - kScenes;
  }
}

TEST(AutoExposureTest, EachStepOfTheCompensationCountsInFull) {
  for (const Scene& scene : kScenes) {
    for (const float speck : {1, 30}) {
      SCOPED_TRACE(testing::Message() << &scene - kScenes << ", specks " << speck);
      Camera camera;
      camera.view = scene;
      camera.speck = speck;
      const double usual = camera.Run(60).total;
      for (const int32_t steps : {1, 3, 6, 9, 12, 6, 0, -6, -12, 12, 0}) {
        camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
        for (const int frames : {1, 20})
          EXPECT_NEAR(std::log2(camera.Run(frames).total / usual), steps / 6.0, speck > 1 ? 0.2 : 0.1) << steps;
      }
    }
  }
}

// By the light that falls on the phone, whatever else is in view and whatever compensation is asked for.
TEST(AutoExposureTest, WhiteWallsAreShownWhiteAndGreyOnesGrey) {
  constexpr float kWhite = 1.2F, kGrey = 0.25F;
  for (const float dark : {0.05F, 1.0F}) {
    Camera camera;
    const auto look = [&](float wall, float light) {
      camera.view = [=](int column, int row) { return column < 2 && row < 2 ? dark * wall : wall; };
      camera.ambient_light = light;
      const Camera::Frame frame = camera.Run(60);
      return std::log2(frame.shown_total / frame.total);
    };
    EXPECT_NEAR(look(kWhite, 0), 0, 0.01);
    EXPECT_NEAR(look(kGrey, 1), 0, 0.1);
    EXPECT_GT(look(kWhite, 1), 1);
    const double usual = camera.Run(1).shown_total;
    for (const int32_t steps : {6, 12, -6, -12, 0}) {
      camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
      for (const int frames : {1, 20})
        EXPECT_NEAR(std::log2(camera.Run(frames).shown_total / usual), steps / 6.0, 0.2) << steps;
    }
  }
}

// It would be too dark before a grey one. Whoever leaves is still reported for a while.
TEST(AutoExposureTest, ADarkFaceTellsThatAWallIsWhiteWhereNoSensorDoes) {
  constexpr float kWhite = 1.2F, kGrey = 0.25F;
  constexpr float kDark = 0.1F, kPale = 3;  // compared with the wall
  constexpr int kReportedLonger = 11;       // frames
  Camera camera;
  const auto show = [&](float wall, float face) {
    camera.view = [=](float column, float row) {
      return column >= 3 && column < 5 && row >= 2 && row < 4 ? wall * face : wall;
    };
  };
  const auto look = [&](int frames) {
    const Camera::Frame frame = camera.Run(frames);
    return std::log2(frame.shown_total / frame.total);
  };
  constexpr RectF kFace(0.25F, 0.17F, 0.75F, 0.83F);
  camera.head = kFace;
  show(kGrey, kPale);
  EXPECT_NEAR(look(60), 0, 0.05);
  show(kWhite, kDark);
  const double missing = look(60);
  EXPECT_GT(missing, 0.7);
  camera.touched = RectF(0, 0, 0.2F, 0.2F);
  EXPECT_NEAR(look(60), 0, 0.05) << "touched";
  camera.touched.reset();
  EXPECT_NEAR(look(60), missing, 0.05);
  camera.head.reset();
  EXPECT_NEAR(look(90), missing, 0.3) << "turned away";
  camera.head = kFace;
  look(60);
  show(kWhite, 1);
  EXPECT_NEAR(look(kReportedLonger), missing, 0.3);
  camera.head.reset();
  EXPECT_NEAR(look(90), missing, 0.3) << "gone";

  camera.head = kFace;
  camera.ambient_light = 1;
  show(kGrey, kDark);
  EXPECT_NEAR(look(60), 0, 0.1) << "a sensor tells that it is grey";
}

TEST(AutoExposureTest, AGreyRoadStaysGreyAfterAFaceInADimRoom) {
  constexpr float kGrey = 0.25F;
  Camera camera;
  camera.view = [](float, float) { return kGrey; };
  camera.light = 0.02F;
  camera.head = RectF(0.25F, 0.17F, 0.75F, 0.83F);
  camera.Run(60);
  camera.head.reset();
  camera.Run(10);
  camera.light = 1;
  const Camera::Frame frame = camera.Run(60);
  EXPECT_NEAR(std::log2(frame.shown_total / frame.total), 0, 0.05);
}

TEST(AutoExposureTest, AFaceIsNotWashedOutBeforeADarkRoom) {
  Camera camera;
  const auto is_lit = [](float column, float row) { return column >= 4 && column < 5 && row >= 2 && row < 4; };
  camera.head = RectF(0.25F, 0.17F, 0.75F, 0.83F);
  for (const float skin : {0.1F, 0.5F}) {  // but for the lit part, which shines
    camera.view = [=](float column, float row) {
      return is_lit(column, row) ? 0.6F : column >= 3 && column < 5 && row >= 2 && row < 4 ? skin : 0.005F;
    };
    const double total = camera.Run(60).total;
    EXPECT_NEAR(total * 0.6 * 6000 / 55 / kLightestSkin, 0.8, 0.1) << skin;
    const std::optional<RectF> head = std::exchange(camera.head, std::nullopt);
    EXPECT_NEAR(std::log2(camera.Run(10).total / total), 0, 0.05) << "turned away for a moment";
    EXPECT_GT(std::log2(camera.Run(60).total / total), 0.5) << "gone";
    camera.head = head;
  }
}

// Tone mapping makes up for what exposure takes away, at the same time.
TEST(AutoExposureTest, APageDoesNotTurnGreyForAMoment) {
  const std::pair<const char*, void (*)(Camera&)> kEvents[] = {
      {"the camera opens", [](Camera& camera) { camera.light = camera.ambient_light = 8; }},
      {"light goes on", [](Camera& camera) { camera.light = camera.ambient_light = 32; }},
      {"a tap", [](Camera& camera) { camera.touched = RectF(0.2F, 0.2F, 0.5F, 0.5F); }},
      {"torch", [](Camera& camera) { camera.Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_TORCH}); }},
      {"no torch", [](Camera& camera) { camera.Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_OFF}); }},
  };
  Camera camera;
  camera.led_light = 32;
  camera.view = [](float x, float y) { return static_cast<int>(2 * x + 2 * y) % 7 == 0 ? 0.3F : 1.2F; };
  for (const auto& [name, happen] : kEvents) {
    SCOPED_TRACE(name);
    happen(camera);
    std::vector<double> shown;
    for (int i = 0; i < 60; ++i) shown.push_back(std::log2(camera.Step().shown_total));
    EXPECT_GT(std::ranges::min(shown), shown.back() - 0.3);
    const Camera::Frame last = camera.Step();
    EXPECT_GT(std::log2(last.shown_total / last.total), 1);
  }
}

TEST(AutoExposureTest, CompensationThatTheSensorCannotGiveMakesNothingWhite) {
  Camera camera;
  camera.view = [](float, float) { return 0.25F; };
  camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 12);
  for (const float light : {8.0F, 0.03F}) {
    camera.light = camera.ambient_light = light;
    const Camera::Frame frame = camera.Run(60);
    EXPECT_NEAR(std::log2(frame.shown_total / frame.total), 0, 0.1) << light;
  }
}

// The torch may burn from a session's first frame on, when nothing has told yet what is white there.
TEST(AutoExposureTest, AGreyWallIsGreyByTheTorchAfterAnotherSessionsPage) {
  Camera camera;
  camera.light = camera.ambient_light = 1;
  camera.view = [](float, float) { return 1.2F; };
  camera.Run(60);
  camera.view = [](float, float) { return 0.25F; };
  camera.Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_TORCH});
  camera.Open();
  const Camera::Frame frame = camera.Run(60);
  EXPECT_NEAR(std::log2(frame.shown_total / frame.total), 0, 0.1);
}

// Where the flash lights a face more than the white wall behind it, only as far as the face stays as it is.
TEST(AutoExposureTest, WhatWasWhiteIsWhiteWithFlashToo) {
  const auto is_near = [](float column, float row) { return column >= 3 && column < 5 && row >= 2 && row < 5; };
  const struct {
    const char* name;
    float wall;
    float near_by_flash;
    double least, most;  // stops by which the photo is brightened
  } kThings[] = {{"white", 1.2F, 1, 1, 2}, {"grey", 0.25F, 1, 0, 0.1}, {"white, and a face", 1.2F, 16, 0, 0.1}};
  for (const auto& [name, wall, near_by_flash, least, most] : kThings) {
    SCOPED_TRACE(name);
    Camera camera;
    camera.view = [=](float, float) { return wall; };
    camera.light = camera.ambient_light = 0.03F;
    camera.led_light = 1;
    camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH);
    camera.Run(60);
    camera.view = [=](float column, float row) { return wall * (is_near(column, row) ? near_by_flash : 1); };
    camera.Set<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START);
    camera.Step();
    camera.Set<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, 0);
    while (camera.Step().state == ANDROID_CONTROL_AE_STATE_PRECAPTURE) {
    }
    camera.Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
    const Camera::Frame photo = camera.Step();
    const double missing = std::log2(photo.shown_total / photo.total);
    EXPECT_GE(missing, least - 0.01);
    EXPECT_LE(missing, most);
  }
}

TEST(AutoExposureTest, EachPictureOfABracketGetsItsCompensation) {
  for (const Scene& scene : kScenes) {
    SCOPED_TRACE(&scene - kScenes);
    Camera camera;
    camera.view = scene;
    const double usual = camera.Run(100).total;
    camera.Set(ANDROID_CONTROL_CAPTURE_INTENT, static_cast<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE));
    for (const int32_t steps : {-12, -6, 0, 6, 12, -12, 12, 0, 6}) {
      camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
      EXPECT_NEAR(std::log2(camera.Step().total / usual), steps / 6.0, 0.1);
    }
  }
}

// Also where the sensor cannot give all of the compensation.
TEST(AutoExposureTest, WithCompensationASteadyScenePulsatesNowhere) {
  for (const Scene& scene : kScenes) {
    for (const bool is_touched : {false, true}) {
      for (float light = 16; light > 0.001F; light /= 2) {
        SCOPED_TRACE(testing::Message() << &scene - kScenes << " in light " << light << ", touched " << is_touched);
        Camera camera;
        camera.view = scene;
        camera.light = light;
        if (is_touched) camera.touched = RectF(0.1F, 0.1F, 0.6F, 0.6F);
        camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 6);
        const double settled = camera.Run(100).total;
        for (int i = 0; i < 60; ++i) {
          const Camera::Frame frame = camera.Step();
          EXPECT_NEAR(std::log2(frame.total / settled), 0, 0.1);
          EXPECT_EQ(frame.state, ANDROID_CONTROL_AE_STATE_CONVERGED);
        }
      }
    }
  }
}

TEST(AutoExposureTest, WithCompensationItHasConvergedWhereNoExposureIsShortEnough) {
  Camera camera;
  camera.view = kScenes[2];
  camera.light = 3000;
  camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 6);
  EXPECT_EQ(camera.Run(100).state, ANDROID_CONTROL_AE_STATE_CONVERGED);
}

TEST(AutoExposureTest, WithCompensationSomebodyWhoPassesHardlyDarkensAPictureThatIsALittleWashedOut) {
  constexpr int kWidth = 4;
  for (const int32_t steps : {3, 6}) {
    SCOPED_TRACE(steps);
    Camera camera;
    camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
    int place = -kWidth;
    camera.view = [&](int column, int row) {
      const bool is_hidden = place <= column && column < place + kWidth && row > 0;
      return is_hidden ? 0.05F : kScenes[4](column, row);
    };
    const double before = camera.Run(80).total;
    for (; place < 2 * kColumns; ++place) {  // beyond the picture, too
      for (int i = 0; i < 3; ++i) EXPECT_GT(std::log2(camera.Step().total / before), -0.4) << place;
    }
  }
}

// Though washed-out parts hide how bright they are, no picture is darkened to find out.
TEST(AutoExposureTest, WithCompensationTheLightIsFollowedWithoutADetour) {
  for (const Scene& scene : kScenes) {
    for (const int32_t steps : {3, 6, 12}) {
      Camera camera;
      camera.view = scene;
      camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
      double before = std::log2(camera.Run(60).total);
      for (const float change : {1.5F, 0.4F, 3.0F, 0.7F}) {
        SCOPED_TRACE(testing::Message() << &scene - kScenes << ", " << steps << " steps, light by " << change);
        camera.light *= change;
        const double after = before - std::log2(change);
        const auto [low, high] = std::minmax(before, after);
        for (int i = 0; i < 100; ++i) {
          const double exposure = std::log2(camera.Step().total);
          EXPECT_GT(exposure, low - 0.35) << i;
          EXPECT_LT(exposure, high + 0.35) << i;
          if (i > 10) EXPECT_NEAR(exposure, after, 0.35) << i;  // little of the picture tells
        }
        before = after;
      }
    }
  }
}

// As out of a tunnel into red light. Little of the other colours shows, and does not tell how bright the red is.
TEST(AutoExposureTest, WithCompensationABrightWallOfAPureColorDoesNotStayWashedOut) {
  Camera camera;
  camera.colors = [](float, float) { return MeteredFrame::Color{1, 0.05F, 0.05F}; };
  camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 6);
  float size = 0;
  camera.view = [&](float column, float row) {
    return std::max(std::abs(column - 4), std::abs(row - 3)) < size ? 30.0F : 0.1F;
  };
  camera.Run(60);
  for (int i = 0; i < 60; ++i) {
    size = 4 * std::pow(i / 30.0F, 3.0F);
    camera.Step();
  }
  EXPECT_NEAR(std::log2(camera.Run(20).total / camera.FindRightTotal()), 0, 0.3);
}

TEST(AutoExposureTest, WithCompensationAHeadCountsAsSoonAsItAppears) {
  for (const Scene& scene : kScenes) {
    SCOPED_TRACE(&scene - kScenes);
    Camera camera;
    camera.view = scene;
    camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 6);
    camera.Run(60);
    camera.head = RectF(0.5F, 0.3F, 0.8F, 0.9F);
    EXPECT_NEAR(std::log2(camera.Run(20).total / camera.FindRightTotal()), 0, 0.2);
  }
}

// It begins as the last session ended. A white frame only tells that it was far too bright.
TEST(AutoExposureTest, OpenedByDayAfterANightItIsSoonRightWithoutADetourAndTheOtherWayRound) {
  for (const auto& [before, now, frames] : {std::tuple(0.005F, 20.0F, 12), std::tuple(20.0F, 0.005F, 7)}) {
    SCOPED_TRACE(now);
    Camera camera;
    camera.light = before;
    const double first = std::log2(camera.Run(60).total);
    camera.light = now;
    camera.Open();
    const double right = std::log2(camera.FindRightTotal());
    const auto [low, high] = std::minmax(first, right);
    for (int i = 0; i < 20; ++i) {
      const double exposure = std::log2(camera.Step().total);
      EXPECT_GT(exposure, low - 1) << i;
      EXPECT_LT(exposure, high + 1) << i;
      if (i >= frames) EXPECT_NEAR(exposure, right, 0.5) << i;
    }
  }
}

// The phone's back may be in a shadow, or in the sun while the scene is not.
TEST(AutoExposureTest, OpenedByDayAfterANightItBeginsNearlyRightWhereASensorSeesTheLight) {
  constexpr float kNight = 0.005F, kDay = 20;
  for (const float doubt : {0.5F, 1.0F, 2.0F}) {
    Camera camera;
    camera.light = camera.ambient_light = kNight;
    const double by_night = camera.Run(60).total;
    camera.ambient_light = kNight / 100;  // below a hand
    camera.Run(10);
    camera.ambient_light = kNight * doubt;
    camera.Open();
    EXPECT_EQ(camera.Step().total, by_night) << "what hardly changes is left alone";
    camera.light = kDay;
    camera.ambient_light = kDay * doubt;
    camera.Open();
    const double right = camera.FindRightTotal();
    for (int i = 0; i < 20; ++i) EXPECT_NEAR(std::log2(camera.Step().total / right), 0, i < 6 ? 5 : 0.5) << i;
  }
}

TEST(AutoExposureTest, LightOnThePhonesBackCountsNeitherForASelfieNorAfterFramesExposedByHand) {
  constexpr float kDark = 0.01F, kWindow = 100;
  Camera selfie;
  selfie.Open(CameraPosition::kFront);
  selfie.ambient_light = kDark;
  const double right = selfie.Run(60).total;
  selfie.ambient_light = kWindow;
  selfie.Open(CameraPosition::kFront);
  EXPECT_EQ(selfie.Step().total, right);

  Camera camera;
  camera.ambient_light = kDark;
  camera.Run(60);
  camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
  camera.Run(20);
  camera.ambient_light = kWindow;
  camera.Step();
  camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON);
  EXPECT_NEAR(camera.Step().total, right, 0.05 * right);
}

TEST(AutoExposureTest, WhenTheTorchGoesOffElsewhereThePreviewIsSoonRightAndNeverWhite) {
  constexpr float kDark = 0.002F, kRoom = 0.5F, kDay = 30;
  for (const auto& [before, now] : {std::pair(kDark, kDark), {kDark, kRoom}, {kDark, kDay}, {kRoom, kDark}}) {
    SCOPED_TRACE(testing::Message() << "from light " << before << " to " << now);
    Camera camera;
    camera.light = before;
    camera.Run(60);
    camera.Set<uint8_t>(ANDROID_FLASH_MODE, ANDROID_FLASH_MODE_TORCH);
    camera.Run(60);
    camera.light = now;
    camera.Run(60);
    camera.Set<uint8_t>(ANDROID_FLASH_MODE, ANDROID_FLASH_MODE_OFF);
    const double right = camera.FindRightTotal();
    for (int i = 0; i < 20; ++i) {
      const double error = std::log2(camera.Step().total / right);
      EXPECT_LT(error, 0.3) << i;
      EXPECT_GT(error, i < 4 ? -4 : -0.3) << i;
    }
  }
}

// As one does that can't be ended with it: its event may have passed, or stand for a batch.
TEST(AutoExposureTest, AFlashThatOutlastsItsFrameDarkensNoPreview) {
  for (const int frames : {1, 2, 4}) {
    SCOPED_TRACE(frames);
    Camera camera;
    camera.light = 0.05F;
    camera.pulse_outlasts = frames;
    camera.Set(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH});
    camera.Run(60);
    camera.Set(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, uint8_t{ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START});
    camera.Step();
    camera.Set(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, uint8_t{ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_IDLE});
    const double before = camera.Run(40).total;
    camera.Set(ANDROID_CONTROL_CAPTURE_INTENT, uint8_t{ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE});
    EXPECT_TRUE(camera.Step().fires);
    camera.Set(ANDROID_CONTROL_CAPTURE_INTENT, uint8_t{ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW});
    for (int i = 0; i < 20; ++i) EXPECT_NEAR(camera.Step().total / before, 1, 0.05) << i;
  }
}

// Which lights what is near, and may wash out most of a frame or two.
TEST(AutoExposureTest, SomebodyElsesFlashDarkensThePreviewForAMomentOnly) {
  for (const Scene& scene : kScenes) {
    for (const int32_t steps : {0, 6, 12}) {
      for (const int frames : {1, 2}) {
        SCOPED_TRACE(testing::Message() << &scene - kScenes << " with " << steps << ", lit for " << frames);
        Camera camera;
        camera.view = scene;
        camera.light = 0.1F;
        camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
        const double before = camera.Run(80).total;
        for (const char* const flash : {"first flash", "second flash"}) {
          SCOPED_TRACE(flash);
          camera.view = [&](int column, int row) { return scene(column, row) * (row < 3 ? 30 : 1); };
          camera.Run(frames);
          camera.view = scene;
          camera.Run(6);
          for (int i = 0; i < 20; ++i) EXPECT_NEAR(std::log2(camera.Step().total / before), 0, 0.2) << i;
        }
      }
    }
  }
}

TEST(AutoExposureTest, AFlashPhotoGetsItsCompensationInFull) {
  for (const Scene& scene : kScenes) {
    double usual = 0;
    for (const int32_t steps : {0, -6, 6, 12}) {
      SCOPED_TRACE(testing::Message() << &scene - kScenes << " with " << steps);
      Camera camera;
      camera.view = scene;
      camera.light = 0.03F;
      camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
      camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH);
      camera.Run(60);
      camera.Set<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START);
      camera.Step();
      camera.Set<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, 0);
      while (camera.Step().state == ANDROID_CONTROL_AE_STATE_PRECAPTURE) {
      }
      camera.Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
      const double photo = camera.Step().total;
      if (steps == 0) usual = photo;
      EXPECT_NEAR(std::log2(photo / usual), steps / 6.0, 0.1);

      // No pulse lights its picture here, as when it comes too late. What the preflash has shown still holds.
      camera.Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW);
      camera.Run(10);
      camera.Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
      EXPECT_NEAR(std::log2(camera.Step().total / photo), 0, 0.1);
    }
  }
}

// By it white balance tells lamps from daylight.
TEST(AutoExposureTest, ATouchedWindowDoesNotChangeHowBrightTheSceneIs) {
  Camera camera;
  camera.view = kScenes[2];
  const float before = camera.Run(60).brightness;
  camera.touched = RectF(0, 0, 0.2F, 0.6F);
  EXPECT_NEAR(camera.Run(60).brightness, before, 0.2);
}

// Which gets no brighter, so that the rest needs all the more.
TEST(AutoExposureTest, ATouchedRegionMayHoldALamp) {
  Camera camera;
  camera.view = [](int column, int row) { return column == 2 && (row == 2 || row == 3) ? 100 : 0.1F; };
  camera.light = 8;
  camera.Run(60);
  camera.light = 1;
  camera.touched = RectF(0.125F, 0.167F, 0.5F, 0.833F);  // three by four cells
  const double right = camera.FindRightTotal();
  camera.Run(15);
  for (int i = 0; i < 10; ++i) EXPECT_NEAR(std::log2(camera.Step().total / right), 0, 0.2) << i;
}

TEST(AutoExposureTest, WithCompensationATouchedRegionMayFollowWhatMoves) {
  for (const Scene& scene : kScenes) {
    SCOPED_TRACE(&scene - kScenes);
    Camera camera;
    camera.view = scene;
    camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 12);
    camera.touched = RectF(0.5F, 0.2F, 0.9F, 0.6F);
    const double before = camera.Run(100).total;
    for (int i = 0; i < 30; ++i) {
      const float way = i % 2 == 0 ? 0.01F : 0;
      camera.touched = RectF(0.5F + way, 0.2F, 0.9F + way, 0.6F);
      EXPECT_NEAR(std::log2(camera.Step().total / before), 0, 0.1) << i;
    }
  }
}

TEST(AutoExposureTest, EachTouchedRegionIsExposedForItself) {
  const RectF regions[] = {{0, 0, 0.2F, 0.6F}, {0.7F, 0.4F, 1, 1}};
  for (const Scene& scene : kScenes) {
    for (const int32_t steps : {0, 12}) {
      Camera camera;
      camera.view = scene;
      camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
      for (const RectF& region : {regions[0], regions[1], regions[0]}) {
        SCOPED_TRACE(testing::Message() << &scene - kScenes << " with " << steps << " at " << region);
        Camera opened;
        opened.view = scene;
        opened.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
        opened.touched = camera.touched = region;
        EXPECT_NEAR(std::log2(camera.Run(40).total / opened.Run(100).total), 0, 0.5);  // nearly all white tells little
      }
    }
  }
}

// Whatever happens before, exposure ends where it does when the camera opens on the same scene.
TEST(AutoExposureTest, NoSequenceOfEventsLeadsItAstray) {
  for (int seed = 0; seed < 60; ++seed) {
    SCOPED_TRACE(seed);
    std::minstd_rand random(seed + 1);
    const auto pick = [&](int count) { return static_cast<int>(random() / 7 % count); };
    Camera camera;
    int32_t compensation = 0;
    for (int event = 0; event < 8; ++event) {
      switch (pick(8)) {
        case 0: camera.view = kScenes[pick(std::size(kScenes))]; break;
        case 1: camera.light = std::exp2(pick(10) - 5.0F); break;
        case 2: camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, compensation = pick(25) - 12); break;
        case 3:
          camera.Set<uint8_t>(ANDROID_CONTROL_AE_LOCK, 1);
          camera.Run(1 + pick(8));
          camera.Set<uint8_t>(ANDROID_CONTROL_AE_LOCK, 0);
          break;
        case 4:  // every second frame by hand
          for (int i = pick(10); i >= 0; --i) {
            camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, i % 2);
            camera.Step();
          }
          camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON);
          break;
        case 5: camera.Open(); break;
        case 6:  // a photo, perhaps with flash
          camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH);
          camera.Set<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START);
          camera.Step();
          camera.Set<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, 0);
          camera.Run(1 + pick(30));
          camera.Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
          camera.Step();
          camera.Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW);
          camera.Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON);
          break;
        default: break;
      }
      camera.Run(1 + pick(12));
    }
    Camera opened;
    opened.view = camera.view;
    opened.light = camera.light;
    opened.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, compensation);
    const double expected = opened.Run(300).total;
    camera.Run(40);
    for (int i = 0; i < 15; ++i) {
      const Camera::Frame frame = camera.Step();
      // What is washed out may have been judged by what is likely.
      EXPECT_NEAR(std::log2(frame.total / expected), 0, compensation > 0 ? 0.35 : 0.15) << i;
      EXPECT_EQ(frame.state, ANDROID_CONTROL_AE_STATE_CONVERGED);
    }
  }
}

}  // namespace
}  // namespace rezaz::z3a
