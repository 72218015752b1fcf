/*
 * Checks how a frame's sensor, stream and use case turn into a tuning key, from the single
 * conversions to the complete resolution with overrides and defaults, and which clones of a tuning
 * point may share its fence. Much of it is tables of inputs and expected values. Use cases are
 * written as records that convert themselves, so a row names only what differs from a plain
 * preview. Modes and use cases are compared by name, so that a failure prints words rather than
 * numbers.
 */
#include "rezaz_iq/tuning_controller_util.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz_iq/common_tuning_point.h"
#include "rezaz_iq/tuning_usecase_resolution.h"
#include "rezaz_iq/z3_shared/provider/usecase_key.h"

namespace rezaz {
namespace {

using enum ProductId;
using enum rezaz_api::StreamMode;
using enum zeruzeve::CameraUsecase;
using enum zeruzeve::SensorMode;
using Standard = rezaz_api::ColorSpace::Standard;

// Gives names and defaults to the long row of positional arguments that UseCase takes.
struct Purpose {
  operator UseCase() const {
    using enum rezaz_api::DynamicRangeProfile;
    // The profile follows the standard because ToCameraUsecase wants both before it picks HLG.
    return UseCase(mode, torch, false, night, first_party, {standard},
                   standard == Standard::kBt2020 ? kHlg10 : kStandard, FaceAuthSessionType::kNone, project_64, false,
                   devoza, reprocessing, false);
  }

  // With all defaults the use case is VIEWFINDER.
  rezaz_api::StreamMode mode = kStillPreview;
  bool torch = false;
  bool night = false;
  bool first_party = true;
  Standard standard = Standard::kBt709;
  bool project_64 = false;
  bool devoza = false;
  bool reprocessing = false;
};

// The stills show the feature suffixes, including a 4_3 mode that falls back to a 16_9 one for the
// value 80. A request for 15 to 30 gives a fixed 30 once the slowest rate is 20. Requests for 0 to
// 10 fit no tuned range: the still gets 30_60FPS, and the recording is invalid. The preview of
// 1000x1000 has no video size and gets a still mode.
TEST(TuningKeysTest, SensorModes) {
  const struct {
    zeruzeve::SensorMode expected;
    rezaz_api::StreamMode mode;
    Size stream;
    rezaz_api::Range<float> requested;
    uint32_t post_process = 0;
    // Used for both axes.
    int32_t binning = 1;
    // The sensor mode's lowest rate; the highest is 240 in every row.
    float slowest = 1;
  } cases[] = {
      {FULL_4_3_FULL_15_30FPS, kStillPreview, {4032, 3024}, {15, 30}},
      {FULL_4_3_FULL_15_30FPS_DODUD, kStillPreview, {4032, 3024}, {15, 30}, 16},
      {FULL_4_3_FULL_15_30FPS_PORRICKVAVUZAD, kStillPreview, {4032, 3024}, {15, 30}, 36},
      {FULL_16_9_1080P_30FPS_TAVELMERUN, kStillPreview, {4032, 3024}, {15, 30}, 80},
      {CALBRIM_4_3_FULL_15_30FPS, kStillSnapshot, {4032, 3024}, {15, 30}, 4},
      {BINNING2X2_16_9_FULL_15_30FPS, kStillPreview, {1920, 1080}, {7, 30}, 0, 2},
      {FULL_16_9_FULL_30FPS, kStillPreview, {1920, 1080}, {15, 30}, 0, 1, 20},
      {FULL_16_9_FULL_30_60FPS, kStillPreview, {1920, 1080}, {0, 10}},
      {FULL_16_9_1080P_30FPS, kVideoRecording, {1920, 1080}, {30, 30}},
      {FULL_16_9_1080P_30FPS, kVideoRecording, {1920, 1080}, {15, 15}},
      {FULL_16_9_720P_15FPS, kVideoRecording, {1280, 720}, {15, 15}},
      {FULL_16_9_2160P_15_60FPS, kVideoRecording, {3840, 2160}, {15, 60}},
      {FULL_16_9_1080P_30_60FPS, kVideoRecording, {3840, 2160}, {30, 60}},
      {FULL_16_9_720P_30FPS, kVideoPreview, {640, 480}, {15, 30}},
      {BINNING2X2_16_9_1080P_240FPS, kVideoRecording, {1280, 720}, {240, 240}, 0, 2},
      {FULL_4_3_FULL_15_30FPS, kVideoPreview, {1000, 1000}, {30, 30}},
      {INVALID_SENSOR_MODE, kVideoRecording, {1920, 1080}, {0, 10}},
      {INVALID_SENSOR_MODE, kStillPreview, {1920, 1080}, {15, 30}, 0, 3},
      {INVALID_SENSOR_MODE, kStillPreview, {1920, 0}, {15, 30}},
  };
  const LogCapture quiet;
  for (const auto& c : cases) {
    const TuningSensorModeInfo sensor = {{4032, 3024}, {c.slowest, 240}, c.requested, {c.binning, c.binning},
                                         {},           c.post_process};
    EXPECT_EQ(SensorMode_Name(ToTuningSensorMode(PRODUCT_09, sensor, c.stream, Purpose{c.mode})),
              SensorMode_Name(c.expected));
  }
}

// The rows combine settings to show which one wins: devoza over torch, PROJECT_64 over devoza, and
// Display P3 turning a snapshot into a viewfinder value. The night preview with torch gains only
// the 3P suffix, as the torch table has no row for it.
TEST(TuningKeysTest, CameraUsecases) {
  const std::pair<zeruzeve::CameraUsecase, Purpose> cases[] = {
      {SNAPSHOT_TORCH_3P, {.mode = kStillSnapshot, .torch = true, .first_party = false}},
      {VIEWFINDER_DISPLAY_P3, {.mode = kStillSnapshot, .first_party = false, .standard = Standard::kDciP3}},
      {VIEWFINDER_DUSKVISION_3P, {.torch = true, .night = true, .first_party = false}},
      {VIDEO_RECORDING_BT2020_HLG_3P, {.mode = kVideoRecording, .first_party = false, .standard = Standard::kBt2020}},
      {VIEWFINDER_DEVOZA, {.torch = true, .devoza = true}},
      {VIDEO_RECORDING_PROJECT_64, {.mode = kVideoRecording, .project_64 = true, .devoza = true}},
      {REPROCESSING_DISPLAY_P3, {.standard = Standard::kDciP3, .reprocessing = true}},
  };
  // Captures from WARNING up, so the INFO line about a missing suffix, which some of these rows
  // cause, does not count.
  const LogCapture warnings(android::base::WARNING);
  for (const auto& [expected, purpose] : cases)
    EXPECT_EQ(CameraUsecase_Name(ToCameraUsecase(purpose)), CameraUsecase_Name(expected));
  EXPECT_EQ(warnings.text(), "");
}

// Sensors are compared by number. Fields left out of a spec keep their defaults, so each line sets
// only what matters to it.
TEST(TuningKeysTest, CameraSensors) {
  constexpr auto kVirtual = SensorInstance::kVirtual;
  const LogCapture quiet;
  EXPECT_EQ(ToCameraSensor(PRODUCT_02, {.position = CameraPosition::kFront, .instance = kVirtual}), 13);
  EXPECT_EQ(ToCameraSensor(PRODUCT_02, {.lens_type = LensType::kWide, .instance = kVirtual}), 8);
  EXPECT_EQ(ToCameraSensor(PRODUCT_31, {.lens_type = LensType::kWide, .instance = kVirtual}), 0);
  EXPECT_EQ(ToCameraSensor(PRODUCT_07, {.position = CameraPosition::kRemote}), 38);
  EXPECT_EQ(ToCameraSensor(PRODUCT_07, {.spectrum = LightSpectrum::kInfrared}), 0);
  EXPECT_EQ(GetBringupCameraSensor(PRODUCT_25), 70);
  EXPECT_EQ(GetBringupCameraSensor(PRODUCT_09), 14);
}

TEST(TuningKeysTest, OverridesAndDefaults) {
  TuningSensorState state = {{{4032, 3024}, {15, 30}, {15, 30}}, {4032, 3024}};
  // Captures the state by reference, so later changes to it count in the calls that follow.
  const auto resolve = [&](ProductId product, const zeruzeve::TuningUsecase& forced = {}) {
    const auto [overridden, usecase] = ResolveTuningUsecase(Purpose{}, state, forced, product);
    return MakeUsecaseKey(usecase) + (overridden ? " overridden" : "");
  };
  const LogCapture quiet;
  // Without apertures in the state, this product takes its sensor from the module specification
  // like any other.
  EXPECT_EQ(resolve(PRODUCT_18), "SENSOR78,FULL_4_3_FULL_15_30FPS,VIEWFINDER");
  EXPECT_EQ(resolve(PRODUCT_38), "SENSOR142,FULL_4_3_FULL_15_30FPS,VIEWFINDER");
  EXPECT_EQ(resolve(PRODUCT_18, MakeTuningUsecase(5, FULL_16_9_720P_30FPS, SNAPSHOT)),
            "SENSOR5,FULL_16_9_720P_30FPS,SNAPSHOT overridden");
  // Binning by 3x3 has no tuned mode, so the product's default mode is used and the result counts
  // as overridden.
  state.sensor_mode.binning_factor = {3, 3};
  EXPECT_EQ(resolve(PRODUCT_09), "SENSOR40,FULL_4_3_FULL_15_30FPS,VIEWFINDER overridden");

  // Two apertures are the least that switches PRODUCT_18 to its aperture sensors.
  static constexpr float kApertures[] = {1.7f, 4};
  state.lens.apertures = kApertures;
  // The limits are inclusive: 1.51 is still in the first row and 1.52 falls into the second. 9
  // exceeds them all and takes the last.
  for (const auto& [f_number, sensor] :
       {std::pair("1.51", "132"), {"1.52", "133"}, {"2.81", "135"}, {"9", "136"}, {"", "133"}}) {
    const platform::ScopedProperty aperture("vendor.camera.debug.amberlyn_value", f_number);
    // The forced sensor 5 loses to the aperture's. Only the start is compared, as the aperture
    // decides nothing else.
    EXPECT_THAT(resolve(PRODUCT_18, MakeTuningUsecase(5)), testing::StartsWith(std::string("SENSOR") + sensor));
  }
}

TEST(CommonTuningPointTest, OnlyAnUnchangedCloneSharesFenceAndKey) {
  // Each point gets a tuning use case of its own, so that a clone without one can be told apart.
  const auto make = [](Standard standard) {
    return CommonTuningPoint(Purpose{.standard = standard}, {}, {}, {}, 1, std::make_shared<zeruzeve::TuningUsecase>());
  };
  const CommonTuningPoint standard = make(Standard::kBt709);
  // The source is already standard, so the clone changes nothing and may share the fence.
  EXPECT_EQ(standard.CloneAsStandardDynamicRange()->GetFence(), standard.GetFence());

  const CommonTuningPoint hlg = make(Standard::kBt2020);
  // Each of these clones differs from its source in range, reprocessing or stream mode.
  const std::pair<std::unique_ptr<TuningPoint>, zeruzeve::CameraUsecase> clones[] = {
      {hlg.CloneAsStandardDynamicRange(), VIEWFINDER},
      {hlg.CloneForReprocessing(), REPROCESSING},
      {hlg.CloneWithStreamMode(kStillSnapshot), SNAPSHOT_BT2020_HLG},
  };
  for (const auto& [clone, usecase] : clones) {
    EXPECT_EQ(ToCameraUsecase(CommonTuningPoint::From(*clone).use_case()), usecase);
    EXPECT_NE(clone->GetFence(), hlg.GetFence());
    // The stored tuning use case belongs to the source's settings, so a changed clone must not
    // carry it.
    EXPECT_EQ(clone->GetTuningUsecase(), nullptr);
  }
}

}  // namespace
}  // namespace rezaz
