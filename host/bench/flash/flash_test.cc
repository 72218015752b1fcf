#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <chrono>
#include <functional>
#include <optional>
#include <random>
#include <span>
#include <thread>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

constexpr uint32_t kLogical = 0, kWide = 2;
constexpr char kFlash[] = "flash-bench-rear";
constexpr char kRaw[] = "raw16:1280x960";
constexpr char kAutoFlash[] = "android.control.aeMode=2";
constexpr double kGreenBlackLevel = 65;

std::vector<std::string> GreyWall(const std::string& lux, std::vector<std::string> more = {}) {
  more.insert(more.end(),
              {"vendor.camera.sim.scene=grey", "vendor.camera.sim.texture=0", "vendor.camera.sim.lux=" + lux});
  return more;
}

float Milliamps() { return imaging_driver::Machine::Get().flash_milliamps(); }

// A flush may return before the camera's nodes know of it.
bool GoesOff() {
  for (int i = 0; i < 1000 && Milliamps() != 0; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return Milliamps() == 0;
}
double Level(const Photo& photo) { return MeasurePatch(photo.image(), {0.4, 0.4, 0.2, 0.2}).green - kGreenBlackLevel; }
double Luma(const Photo& photo) { return MeasurePatch(photo.image(), {0.4, 0.4, 0.2, 0.2}).luma; }
double TotalExposure(const Photo& photo) {
  return 1e-9 * photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME) * photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY);
}
uint8_t FlashState(const Photo& photo) { return photo.Get<uint8_t>(ANDROID_FLASH_STATE); }

void ExpectGrey(const Photo& photo) {
  const Patch wall = MeasurePatch(photo.image(), {0.4, 0.4, 0.2, 0.2});
  EXPECT_NEAR(wall.red / wall.green, 1, 0.04) << photo.number;
  EXPECT_NEAR(wall.blue / wall.green, 1, 0.04) << photo.number;
}

auto HasAeState(uint8_t state) {
  return [=](const Photo& photo) { return photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE) == state; };
}

PhotoSession::EditRequest With(uint32_t tag, uint8_t value) {
  return [=](int index, hal::CaptureRequest& request) {
    if (index == 0) request.settings->Set(tag, value);
  };
}
const auto kTrigger = With(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START);
const auto kCancel = With(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL);

const auto kStill = With(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);

// The last of a few requests, since the sensor runs on between calls and a flash is for the frame after the one before.
Photo TakeStill(PhotoSession& session) {
  constexpr int kRequests = 6;
  return std::move(session
                       .TakeSeries(kRequests,
                                   [](int index, hal::CaptureRequest& request) {
                                     const uint8_t intent = ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE;
                                     if (index == kRequests - 1)
                                       request.settings->Set(ANDROID_CONTROL_CAPTURE_INTENT, intent);
                                   })
                       .back());
}

TEST(FlashTest, InTheDarkAStillIsLit) {
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {kRaw});
  session->Set({kAutoFlash});
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
  EXPECT_EQ(Milliamps(), 0);
  EXPECT_EQ(FlashState(session->Skip(1, kTrigger)[0]), ANDROID_FLASH_STATE_FIRED);
  EXPECT_EQ(Milliamps(), 200);
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED), 60));
  EXPECT_EQ(Milliamps(), 0);

  const Photo still = TakeStill(*session);
  EXPECT_EQ(FlashState(still), ANDROID_FLASH_STATE_FIRED);
  EXPECT_LT(Level(still), 500);
  ASSERT_TRUE(session->SkipUntil([](const Photo& photo) { return FlashState(photo) == ANDROID_FLASH_STATE_READY; }));
  session->SetExposure(still.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME),
                       still.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY));
  EXPECT_GT(Level(still), 4 * Level(session->Take()));
}

// Also when the application flushes the preview to make room for them, and when the weakest flash is stronger than the
// light by which exposure was metered.
TEST(FlashTest, EveryPictureOfASeriesInTheDarkIsLitAlike) {
  constexpr int kFirst = 5, kCount = 5;
  std::optional<double> level;
  for (const auto& [max_torch_current, flushes] : {std::pair("", false), {"", true}, {"50", false}}) {
    SCOPED_TRACE(fmt::format("torch up to '{}' mA, flushes {}", max_torch_current, flushes));
    LoadedDevice bench(kBench, GreyWall("10", {fmt::format("vendor.camera.max_torch_current={}", max_torch_current)}));
    const auto session = bench.Open(kWide, {kRaw});
    session->Set({kAutoFlash});
    ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
    session->Skip(1, kTrigger);
    ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED), 60));
    if (flushes) {
      // Some of these come through the flush.
      const auto auto_flash = With(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH);
      for (int i = 0; i < 6; ++i) session->watched().Submit(std::bind_front(auto_flash, 0));
      session->watched().Flush();
    }
    const std::vector<Photo> photos =
        session->TakeSeries(kFirst + kCount, [&](int index, hal::CaptureRequest& request) {
          const uint8_t intent = ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE;
          if (flushes || index >= kFirst) request.settings->Set(ANDROID_CONTROL_CAPTURE_INTENT, intent);
        });
    if (!level) level = Level(photos[kFirst]);
    for (const Photo& photo : std::span(photos).subspan(kFirst)) {
      EXPECT_NEAR(Level(photo) / *level, 1, 0.15) << photo.number;
      EXPECT_EQ(FlashState(photo), ANDROID_FLASH_STATE_FIRED) << photo.number;
    }
  }
}

TEST(FlashTest, APictureIsLitThoughTheLensChangesAfterThePrecapture) {
  LoadedDevice bench(kBench, GreyWall("10"));
  bench.warnings().TolerateLostFrames();
  const auto session = bench.Open(kLogical, {"yuv:640x480"});
  for (const char* const zoom : {"1", "0.6", "5", "0.6"}) {
    SCOPED_TRACE(zoom);
    session->Set({kAutoFlash, "android.control.zoomRatio=1"});
    session->Skip(5);
    ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
    const double before = Luma(session->Take());
    session->Skip(1, kTrigger);
    ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED), 60));
    session->Set({std::string("android.control.zoomRatio=") + zoom});
    const Photo still = TakeStill(*session);
    EXPECT_EQ(FlashState(still), ANDROID_FLASH_STATE_FIRED);
    EXPECT_NEAR(Luma(still), before, 30);
  }
}

// Also the picture with which it takes over, and each of two in a row.
TEST(FlashTest, APictureIsLitThoughAnotherLensTakesOver) {
  constexpr int kPicture = 3, kCount = 8;
  LoadedDevice bench(kBench, GreyWall("100"));  // any darker, and the tele rests
  bench.warnings().TolerateLostFrames();
  const auto session = bench.Open(kLogical, {"yuv:640x480"});
  session->SetExposure(10'000'000, 100);
  for (const float zoom : {0.6F, 5.F}) {
    for (const int change : {kPicture, kPicture + 1, kPicture + 2}) {
      SCOPED_TRACE(fmt::format("zoom {} from request {} on", zoom, change));
      session->Skip(5);
      const auto photos = session->TakeSeries(kCount, [&](int index, hal::CaptureRequest& request) {
        const bool is_picture = index == kPicture || index == kPicture + 1;
        if (is_picture) request.settings->Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_SINGLE});
        if (index >= change) request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, zoom);
      });
      for (const int picture : {kPicture, kPicture + 1}) {
        EXPECT_GT(Luma(photos[picture]), 2 * Luma(photos[0]));
        EXPECT_EQ(FlashState(photos[picture]), ANDROID_FLASH_STATE_FIRED);
      }
      EXPECT_EQ(FlashState(photos.back()), ANDROID_FLASH_STATE_READY);
    }
  }
}

TEST(FlashTest, APictureIsWellExposedThoughTheLensChangesWithIt) {
  constexpr int kCount = 6;
  LoadedDevice bench(kBench, GreyWall("10"));
  bench.warnings().TolerateLostFrames();
  const auto session = bench.Open(kLogical, {"yuv:640x480"});
  for (const char* const mode : {"android.control.aeMode=1", kAutoFlash, "android.control.aeMode=3"}) {
    SCOPED_TRACE(mode);
    session->Set({mode});
    session->Skip(20);
    const double before = Luma(session->Take());
    session->Skip(12, kTrigger);
    const auto photos = session->TakeSeries(kCount, [](int index, hal::CaptureRequest& request) {
      if (index < kCount - 1) return;
      request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, 0.6F);
      request.settings->Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_SINGLE});
      kStill(0, request);
    });
    EXPECT_NEAR(Luma(photos.back()), before, 30);
  }
}

TEST(FlashTest, WithoutAPreflashAPictureIsAsBrightAsThePreview) {
  LoadedDevice bench(kBench, GreyWall("10"));
  for (const char* const prevents_it : {"android.control.aeLock=1", "android.control.captureIntent=2"}) {
    SCOPED_TRACE(prevents_it);
    const auto session = bench.Open(kWide, {kRaw});
    session->Set({kAutoFlash});
    ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
    const double before = Level(session->Take());
    session->Set({prevents_it});
    session->Skip(10, kTrigger);
    EXPECT_NEAR(Level(TakeStill(*session)) / before, 1, 0.2);
  }
}

constexpr double kGreyLuma = 125;  // of a well-exposed wall, with and without flash

// Nor does it leave a preview that is black or white.
TEST(FlashTest, APictureIsWellExposedHoweverSoonItFollowsTheTrigger) {
  constexpr int kPeriod = 13, kTriggerAt = 2, kMostFrames = 7;
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  for (const auto& [mode, frame_rates] : {std::pair(kAutoFlash, "15,30"), {"android.control.aeMode=3", "30,30"}}) {
    SCOPED_TRACE(mode);
    session->Set({mode, std::string("android.control.aeTargetFpsRange=") + frame_rates});
    session->Skip(25);
    const std::vector<Photo> photos =
        session->TakeSeries(kMostFrames * kPeriod, [&](int index, hal::CaptureRequest& request) {
          if (index % kPeriod == kTriggerAt) kTrigger(0, request);
          if (index % kPeriod == kTriggerAt + index / kPeriod) kStill(0, request);
        });
    for (int index = 0; const Photo& photo : photos) {
      EXPECT_NEAR(Luma(photo), kGreyLuma, 30) << index % kPeriod << " of " << index / kPeriod;
      ++index;
    }
  }
}

TEST(FlashTest, ExposureFollowsTheTorchAtOneStroke) {
  constexpr int kPeriod = 12, kDelay = 3;
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  session->Skip(25);
  const std::vector<Photo> photos = session->TakeSeries(4 * kPeriod, [](int index, hal::CaptureRequest& request) {
    const bool is_on = index / kPeriod % 2 == 0;
    request.settings->Set(ANDROID_FLASH_MODE, uint8_t{is_on ? ANDROID_FLASH_MODE_TORCH : ANDROID_FLASH_MODE_OFF});
  });
  for (int index = 0; const Photo& photo : photos) {
    const bool is_lit_anew = index / kPeriod % 2 == 0 && index % kPeriod < kDelay;  // by how much, nobody knows yet
    EXPECT_LT(Luma(photo), kGreyLuma + 30) << index;
    if (!is_lit_anew) EXPECT_GT(Luma(photo), kGreyLuma - 30) << index;
    ++index;
  }

  // Nor is its light taken for that of the scene, where a photo follows.
  session->Set({"android.flash.mode=2"});
  session->Skip(kPeriod);
  session->Set({"android.flash.mode=0", kAutoFlash});
  session->Skip(1, kTrigger);
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED), 60));
  EXPECT_EQ(FlashState(TakeStill(*session)), ANDROID_FLASH_STATE_FIRED);
}

TEST(FlashTest, ThePictureOfAnApplicationThatFlashesByItselfIsWellExposed) {
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  session->Skip(25);
  const auto flashes = session->TakeSeries(24, [](int index, hal::CaptureRequest& request) {
    constexpr int32_t kStrengths[] = {1, 10, 20};
    if (index % 8 != 4) return;
    request.settings->Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_SINGLE});
    request.settings->Set(ANDROID_FLASH_STRENGTH_LEVEL, kStrengths[index / 8]);
  });
  for (const int index : {4, 12, 20}) EXPECT_NEAR(Luma(flashes[index]), kGreyLuma, 30) << index;
}

TEST(FlashTest, WhoAlwaysWantsAFlashNeedNotAnnounceThePicture) {
  LoadedDevice bench(kBench, GreyWall("300", {"vendor.camera.sim.color_temperature=2850"}));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  session->Set({"android.control.aeMode=3"});
  session->Skip(20);
  for (const bool is_first : {true, false}) {
    const Photo still = TakeStill(*session);
    EXPECT_EQ(FlashState(still), ANDROID_FLASH_STATE_FIRED);
    EXPECT_NEAR(Luma(still), kGreyLuma, 30);
    if (!is_first) ExpectGrey(still);  // now it is known how much of the light is the flash's
    EXPECT_EQ(FlashState(session->Skip(5).back()), ANDROID_FLASH_STATE_READY);
  }
}

// The lens that takes over behind the first picture was running already, but its frame was not lit.
TEST(FlashTest, APictureIsWellExposedAfterOneRightBeforeTheLensChanged) {
  constexpr int kChange = 8, kCount = 20;
  LoadedDevice bench(kBench, GreyWall("5"));
  bench.warnings().TolerateLostFrames();
  const auto session = bench.Open(kLogical, {"yuv:640x480"});
  session->Set({"android.control.aeMode=3"});
  session->Skip(25);
  for (const int picture : {kChange - 1, kChange + 2}) {
    const auto photos = session->TakeSeries(kCount, [&](int index, hal::CaptureRequest& request) {
      request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, 1 + 0.05F * static_cast<float>(index - kChange));
      if (index == picture) kStill(0, request);
    });
    EXPECT_NEAR(Luma(photos[picture]), kGreyLuma, 30);
  }
}

TEST(FlashTest, ALensThatReturnsDoesNotGoOnWithAPreflashThatHasEnded) {
  LoadedDevice bench(kBench, GreyWall("10"));
  bench.warnings().TolerateLostFrames();
  const auto session = bench.Open(kLogical, {"yuv:640x480"});
  session->Set({kAutoFlash, "android.control.zoomRatio=0.6"});
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
  session->Skip(1, kTrigger);
  session->Set({"android.control.zoomRatio=1"});
  session->Skip(5, kCancel);
  session->Set({"android.control.zoomRatio=0.6"});
  for (const Photo& photo : session->Skip(12)) EXPECT_EQ(FlashState(photo), ANDROID_FLASH_STATE_READY) << photo.number;
}

TEST(FlashTest, WhateverCameBeforeThePreviewSettlesAndPicturesAreWellExposed) {
  constexpr int kSettling = 16, kEvents = 3, kRounds = 4;
  LoadedDevice bench(kBench, GreyWall("10"));
  bench.warnings().TolerateLostFrames();
  std::minstd_rand random;
  const auto pick = [&](int count) { return static_cast<int>(random() / 7 % count); };
  for (const uint32_t camera : {kLogical, kWide}) {
    const auto session = bench.Open(camera, {"yuv:640x480"});
    const auto hold = [&](std::initializer_list<const char*> begin, std::initializer_list<const char*> end) {
      session->Set({begin.begin(), begin.end()});
      session->Skip(1 + pick(8));
      session->Set({end.begin(), end.end()});
    };
    const std::pair<const char*, std::function<void()>> events[] = {
        {"dim", [&] { bench.SetProperty("vendor.camera.sim.lux", "60"); }},
        {"dark", [&] { bench.SetProperty("vendor.camera.sim.lux", "5"); }},
        {"wide", [&] { session->Set({"android.control.zoomRatio=1"}); }},
        {"near", [&] { session->Set({"android.control.zoomRatio=5"}); }},
        {"flush", [&] { session->watched().Flush(); }},
        {"reopen", [&] { session->watched().Reopen(); }},
        {"trigger", [&] { session->Skip(1 + pick(12), kTrigger); }},
        {"cancel", [&] { session->Skip(1, kCancel); }},
        {"lock", [&] { hold({"android.control.aeLock=1"}, {"android.control.aeLock=0"}); }},
        {"torch", [&] { hold({"android.control.aeMode=1", "android.flash.mode=2"}, {"android.flash.mode=0"}); }},
        {"brighter",
         [&] { hold({"android.control.aeExposureCompensation=9"}, {"android.control.aeExposureCompensation=0"}); }},
        {"manual", [&] {
           hold({"android.control.aeMode=0", "android.sensor.exposureTime=1000000"}, {"android.control.aeMode=1"});
         }}};
    std::string history;
    for (int round = 0; round < kRounds; ++round) {
      for (int i = 0; i < kEvents; ++i) {
        const auto& [name, happen] = events[pick(std::size(events))];
        history += std::string(name) + " ";
        happen();
      }
      const int mode = 1 + pick(3), trigger = kSettling + 1, first = trigger + pick(16), last = first + pick(3);
      history += fmt::format("photos in mode {}, {} to {} after the trigger; ", mode, first - trigger, last - trigger);
      SCOPED_TRACE(history);
      session->Set({fmt::format("android.control.aeMode={}", mode)});
      const std::vector<Photo> photos =
          session->TakeSeries(last + kSettling + 2, [&](int index, hal::CaptureRequest& request) {
            if (index == trigger) kTrigger(0, request);
            if (first <= index && index <= last) kStill(0, request);
          });
      for (int index = 0; const Photo& photo : photos) {
        const bool is_still = first <= index && index <= last;
        const bool has_settled = (kSettling <= index && index < trigger) || index > last + kSettling;
        if (is_still || has_settled) EXPECT_NEAR(Luma(photo), kGreyLuma, 30) << index;
        ++index;
      }
    }
  }
}

// As applications take it that stop the preview first: the sensor has run on, and the next frame that it can still set
// up begins later than a pulse lasts.
TEST(FlashTest, AStillLongAfterTheLastRequestIsLit) {
  LoadedDevice bench(kBench, GreyWall("20"));
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure(66'666'666);
  session->Skip(4);
  const double unlit = Level(session->Take());
  for (int i = 0; i < 3; ++i) {
    const Photo still = session->Take(With(ANDROID_FLASH_MODE, ANDROID_FLASH_MODE_SINGLE));
    EXPECT_EQ(FlashState(still), ANDROID_FLASH_STATE_FIRED);
    EXPECT_GT(Level(still), 4 * unlit);
    session->Skip(4);
  }
}

TEST(FlashTest, ThePreviewIsAsBeforeBetweenThePreflashAndThePictureAndAfterIt) {
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {kRaw});
  session->Set({kAutoFlash});
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
  const double before = TotalExposure(session->Skip(5).back());
  session->Skip(1, kTrigger);
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED), 60));
  for (const Photo& photo : session->Skip(8)) EXPECT_NEAR(TotalExposure(photo) / before, 1, 0.2) << photo.number;
  EXPECT_LT(TotalExposure(TakeStill(*session)), before / 4);
  for (const Photo& photo : session->Skip(25)) {
    EXPECT_NEAR(TotalExposure(photo) / before, 1, 0.2) << photo.number;
    EXPECT_EQ(photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE), ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED) << photo.number;
  }
}

TEST(FlashTest, EachPictureHasTheColorsOfItsOwnLight) {
  constexpr int kPeriod = 10;
  LoadedDevice bench(kBench, GreyWall("10", {"vendor.camera.sim.color_temperature=2850"}));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  session->Set({kAutoFlash});
  ASSERT_TRUE(session->Settle());
  ExpectGrey(session->Take());
  for (const Photo& photo : session->TakeSeries(20, kTrigger)) ExpectGrey(photo);
  ExpectGrey(TakeStill(*session));
  ASSERT_TRUE(session->SkipUntil([](const Photo& photo) { return FlashState(photo) == ANDROID_FLASH_STATE_READY; }));
  for (const Photo& photo : session->TakeSeries(20)) ExpectGrey(photo);

  session->Set({"android.control.aeMode=1"});
  const std::vector<Photo> photos = session->TakeSeries(3 * kPeriod, [](int index, hal::CaptureRequest& request) {
    constexpr uint8_t kModes[] = {ANDROID_FLASH_MODE_TORCH, ANDROID_FLASH_MODE_OFF, ANDROID_FLASH_MODE_OFF};
    const bool is_last = index == 3 * kPeriod - 1;
    request.settings->Set(ANDROID_FLASH_MODE, is_last ? uint8_t{ANDROID_FLASH_MODE_SINGLE} : kModes[index / kPeriod]);
  });
  for (const Photo& photo : photos) ExpectGrey(photo);
}

TEST(FlashTest, SoHasOneThatTheApplicationExposesAndLightsByItself) {
  LoadedDevice bench(kBench, GreyWall("10", {"vendor.camera.sim.color_temperature=2850"}));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  session->SetExposure(20'000'000, 100);
  session->Skip(5);
  ExpectGrey(session->Take(With(ANDROID_FLASH_MODE, ANDROID_FLASH_MODE_SINGLE)));
}

TEST(FlashTest, MoreLightIsNotTakenForThatOfATorchThatDoesNotBurn) {
  LoadedDevice bench(kBench, GreyWall("100", {"vendor.camera.sim.color_temperature=2850"}));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  ASSERT_TRUE(session->Settle());
  imaging_driver::Machine::Get().FailCommand(kFlash, QMIS_CMD_ID_REGISTER_IO, -EIO, 100);
  session->Set({"android.flash.mode=2"});
  session->Skip(4);
  ExpectGrey(session->Take());
  bench.SetProperty("vendor.camera.sim.lux", "1600");
  ASSERT_TRUE(session->Settle());
  ExpectGrey(session->Take());
  EXPECT_FALSE(bench.warnings().Take().empty());
}

// Nor does a preflash for which no picture follows make it dark, whether it is cancelled or its session ends.
TEST(FlashTest, ThePreviewGoesOnAsBeforeAPreflashWithoutAPicture) {
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {kRaw});
  session->Set({kAutoFlash});
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
  const double before = TotalExposure(session->Skip(5).back());
  for (const bool is_cancelled : {true, false}) {
    SCOPED_TRACE(is_cancelled);
    session->Skip(1, kTrigger);
    EXPECT_LT(TotalExposure(session->Skip(2).back()), before / 2);
    if (is_cancelled) {
      session->Skip(1, kCancel);
    } else {
      session->watched().Reopen();
    }
    for (const Photo& photo : session->Skip(20)) EXPECT_NEAR(TotalExposure(photo) / before, 1, 0.2) << photo.number;
  }
}

// What it lights is not what the preview shows.
TEST(FlashTest, ThePreviewStaysAsItIsWhenTheApplicationFlashes) {
  LoadedDevice bench(kBench, GreyWall("20"));
  const auto session = bench.Open(kWide, {kRaw});
  ASSERT_TRUE(session->Settle());
  session->Skip(10);
  const double before = Level(session->Take());
  const auto photos = session->TakeSeries(20, [](int index, hal::CaptureRequest& request) {
    if (index == 3) request.settings->Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_SINGLE});
  });
  for (size_t index = 0; index < photos.size(); ++index) {
    EXPECT_EQ(FlashState(photos[index]), index == 3 ? ANDROID_FLASH_STATE_FIRED : ANDROID_FLASH_STATE_READY) << index;
    if (index != 3) EXPECT_NEAR(Level(photos[index]) / before, 1, 0.1) << index;
  }
}

TEST(FlashTest, InBrightLightItDoesNotFire) {
  LoadedDevice bench(kBench, GreyWall("1600"));
  const auto session = bench.Open(kWide, {kRaw});
  session->Set({kAutoFlash});
  ASSERT_TRUE(session->Settle());
  for (const Photo& photo : session->Skip(5, kTrigger)) EXPECT_EQ(FlashState(photo), ANDROID_FLASH_STATE_READY);
  EXPECT_EQ(FlashState(TakeStill(*session)), ANDROID_FLASH_STATE_READY);
}

// However long it was dark before the application chose the exposure.
TEST(FlashTest, AfterAManualExposureTheLightDecidesThatThereIsNow) {
  LoadedDevice bench(kBench, GreyWall("5"));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  session->Set({kAutoFlash});
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
  session->SetExposure();
  session->Skip(5);
  bench.SetProperty("vendor.camera.sim.lux", "1600");
  session->Skip(20);
  session->Set({kAutoFlash});
  for (const Photo& photo : session->TakeSeries(12, kTrigger)) {
    EXPECT_EQ(FlashState(photo), ANDROID_FLASH_STATE_READY) << photo.number;
    EXPECT_NEAR(Luma(photo), kGreyLuma, 40) << photo.number;
  }
}

TEST(FlashTest, TurnedOffAfterThePrecaptureItDoesNotFire) {
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {kRaw});
  session->Set({kAutoFlash});
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED)));
  session->Skip(1, kTrigger);
  ASSERT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED), 60));
  session->Set({"android.control.aeMode=1", "android.flash.mode=0"});
  EXPECT_EQ(FlashState(TakeStill(*session)), ANDROID_FLASH_STATE_READY);
}

// The precapture was for a picture with flash, which the user no longer wants.
TEST(FlashTest, WhoeverChangesHisMindAfterAPrecaptureGetsTheLightThatHeAsksFor) {
  constexpr int kTriggerAt = 3, kChange = 20, kDelay = 3;
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {"yuv:640x480"});
  session->Skip(25);
  for (const uint8_t flash_mode : {ANDROID_FLASH_MODE_OFF, ANDROID_FLASH_MODE_TORCH}) {
    SCOPED_TRACE(+flash_mode);
    const bool is_torch = flash_mode == ANDROID_FLASH_MODE_TORCH;
    const auto photos = session->TakeSeries(kChange + 10, [&](int index, hal::CaptureRequest& request) {
      request.settings->Set(ANDROID_FLASH_MODE, index < kChange ? uint8_t{ANDROID_FLASH_MODE_OFF} : flash_mode);
      if (index == kTriggerAt) {
        request.settings->Set(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_SINGLE});
        kTrigger(0, request);
      }
      if (index == kChange && !is_torch) kStill(0, request);
    });
    for (int index = kChange; index < std::ssize(photos); ++index) {
      if (!is_torch || index >= kChange + kDelay) EXPECT_NEAR(Luma(photos[index]), kGreyLuma, 30) << index;
      EXPECT_EQ(FlashState(photos[index]) == ANDROID_FLASH_STATE_FIRED, is_torch) << index;
    }
  }
}

TEST(FlashTest, ACancelAFlushOrACloseAnywhereInTheSequenceLeavesItOff) {
  LoadedDevice bench(kBench, GreyWall("10"));
  const auto session = bench.Open(kWide, {kRaw});
  session->Set({"android.control.aeMode=3"});
  for (const int frames : {1, 6, 20}) {
    SCOPED_TRACE(frames);
    session->Skip(frames, kTrigger);
    if (frames == 1) EXPECT_GT(Milliamps(), 0);
    session->Skip(1, kCancel);
    EXPECT_EQ(Milliamps(), 0);

    session->Skip(frames, kTrigger);
    session->watched().Flush();
    EXPECT_TRUE(GoesOff());

    session->Skip(frames, kTrigger);
    if (frames == 20) TakeStill(*session);
    session->watched().Reopen();
    EXPECT_EQ(Milliamps(), 0);
  }
}

TEST(FlashTest, TheTorchHasTheStrengthOfItsRequest) {
  for (const std::string simple : {"false", "true"}) {
    LoadedDevice bench(kBench, GreyWall("100", {"vendor.camera.debug.force_simple_ae=" + simple}));
    const auto session = bench.Open(kWide, {kRaw});
    session->SetExposure();
    const double unlit = Level(session->Take());
    session->Set({"android.flash.mode=2", "android.flash.strengthLevel=5"});
    const Photo lit = session->Take();
    EXPECT_EQ(FlashState(lit), ANDROID_FLASH_STATE_FIRED);
    EXPECT_EQ(lit.Get<int32_t>(ANDROID_FLASH_STRENGTH_LEVEL), 5);
    EXPECT_NEAR(Milliamps(), 50, 0.01);
    EXPECT_NEAR(Level(lit) / unlit, 2, 0.2);
    session->Set({"android.flash.mode=200"});
    EXPECT_EQ(FlashState(session->Take()), ANDROID_FLASH_STATE_READY);
    bench.warnings().Take();
  }
}

TEST(FlashTest, EveryPictureOfASeriesThatAsksForItIsLit) {
  LoadedDevice bench(kBench, GreyWall("20"));
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure();
  const double unlit = Level(session->Take());
  session->Set({"android.flash.mode=1"});
  session->Take();
  for (const Photo& photo : session->TakeSeries(9)) EXPECT_GT(Level(photo), 4 * unlit) << photo.number;

  session->Set({"android.control.aeMode=1"});
  EXPECT_TRUE(session->SkipUntil(HasAeState(ANDROID_CONTROL_AE_STATE_CONVERGED)));
}

TEST(FlashTest, WithoutASessionTheTorchShinesUntilTheCameraOpens) {
  using enum hal::TorchModeStatus;
  LoadedDevice bench(kBench, GreyWall("100"));
  std::vector<hal::TorchModeStatus> statuses;
  bench.service().provider().SetCallback({.torch_status = [&](uint32_t camera, hal::TorchModeStatus status) {
    EXPECT_EQ(camera, kWide);
    statuses.push_back(status);
  }});
  hal::CameraDeviceHwl& device = bench.camera(kWide).device();
  const auto level = [&] {
    int32_t strength = -1;
    EXPECT_EQ(device.GetTorchStrengthLevel(&strength), android::OK);
    return strength;
  };
  const int32_t default_level = level();
  EXPECT_EQ(device.TurnOnTorchWithStrengthLevel(20), android::OK);
  EXPECT_NEAR(Milliamps(), 200, 0.01);
  EXPECT_EQ(level(), 20);
  EXPECT_EQ(device.TurnOnTorchWithStrengthLevel(21), -EINVAL);
  EXPECT_THAT(bench.warnings().Take(), testing::ElementsAre(testing::HasSubstr("level(21) is not supported")));
  EXPECT_EQ(device.SetTorchMode(hal::TorchMode::kOff), android::OK);
  EXPECT_EQ(Milliamps(), 0);
  EXPECT_EQ(device.SetTorchMode(hal::TorchMode::kOn), android::OK);
  EXPECT_NEAR(Milliamps(), default_level * 10, 0.01);

  auto session = bench.Open(kWide, {kRaw});
  EXPECT_EQ(Milliamps(), 0);
  EXPECT_EQ(device.TurnOnTorchWithStrengthLevel(5), -EBADMSG);
  EXPECT_EQ(device.SetTorchMode(hal::TorchMode::kOn), -ENOSYS);
  EXPECT_THAT(bench.warnings().Take(), testing::ElementsAre(testing::HasSubstr("currently not available")));
  EXPECT_EQ(FlashState(session->Take()), ANDROID_FLASH_STATE_READY);
  session.reset();

  EXPECT_EQ(device.SetTorchMode(hal::TorchMode::kOff), android::OK);
  EXPECT_THAT(statuses, testing::ElementsAre(kAvailableOn, kAvailableOff, kAvailableOn, kNotAvailable, kAvailableOff));
}

TEST(FlashTest, AFlashThatRefusesCostsNoRequestAndIsOffAfterTheClose) {
  LoadedDevice bench(kBench, GreyWall("100"));
  const auto refuse = [](int times) {
    imaging_driver::Machine::Get().FailCommand(kFlash, QMIS_CMD_ID_REGISTER_IO, -EIO, times);
  };
  auto session = bench.Open(kWide, {kRaw});
  for (const auto& [mode, lit] : {std::pair("2", true), {"0", false}, {"1", true}, {"0", false}, {"2", true}}) {
    refuse(2);
    session->Set({std::string("android.flash.mode=") + mode});
    EXPECT_EQ(FlashState(session->Skip(6).back()) == ANDROID_FLASH_STATE_FIRED, lit) << mode;
  }
  refuse(100);
  session.reset();
  EXPECT_EQ(Milliamps(), 0);
  EXPECT_FALSE(bench.warnings().Take().empty());
}

TEST(FlashTest, AFlashThatDoesNotStartCostsItsSessionAlone) {
  LoadedDevice bench(kBench, GreyWall("100"));
  const auto session = bench.Open(kWide, {"yuv:640x480"}, {.may_be_refused = true});
  session->watched().Close();
  imaging_driver::Machine::Get().FailCommand(kFlash, QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
  session->watched().Reopen();
  EXPECT_NE(session->watched().Submit(), android::OK);
  EXPECT_THAT(bench.warnings().Take(), testing::Contains(testing::HasSubstr(kFlash)));

  session->watched().Reopen();
  EXPECT_TRUE(session->Settle());
  session->Set({"android.flash.mode=2"});
  EXPECT_EQ(FlashState(session->Skip(6).back()), ANDROID_FLASH_STATE_FIRED);
}

}  // namespace
}  // namespace host
