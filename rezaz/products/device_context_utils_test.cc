/*
 * Calls the builders directly with small hand-made options, so no device, driver or context is
 * involved. Apart from the test of the key lists, a test lets a builder write into a local
 * CameraCharacteristics and compares the fields that come out, several of which are computed from
 * the numbers in the options. The process-wide state in play, the log and the system properties,
 * is held by objects local to a test.
 */
#include "rezaz/products/device_context_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::IsSupersetOf;
using ::testing::Not;
using ::testing::Optional;

TEST(AvailableKeysTest, LevelsAndSwitchesAddTheirTags) {
  using enum KeyKind;
  using enum KeySwitch;
  // A higher level may add keys but must not drop one. Level 0 is compared with an empty list, and
  // the check after the inner loop keeps four empty lists from passing.
  for (const KeyKind kind : {kRequest, kResult, kCharacteristics}) {
    std::vector<uint32_t> below;
    for (uint32_t level = 0; level <= 3; ++level) {
      const std::vector<uint32_t> keys = BuildAvailableKeys(kind, level, {});
      EXPECT_THAT(keys, IsSupersetOf(below));
      below = keys;
    }
    EXPECT_THAT(below, Not(IsEmpty()));
  }

  // Cuts off as many leading keys as the list without switches has and returns the rest, which
  // works only while the keys of the switches come after those of the level.
  const auto added = [](KeyKind kind, std::vector<KeySwitch> switches) {
    const std::vector<uint32_t> keys = BuildAvailableKeys(kind, 2, switches);
    return std::vector(keys.begin() + BuildAvailableKeys(kind, 2, {}).size(), keys.end());
  };
  // The ZSL key comes first although its switch is passed second: the result does not follow the
  // order of the switches.
  EXPECT_THAT(added(kRequest, {kDistortionCorrection, kZsl}),
              ElementsAre(ANDROID_CONTROL_ENABLE_ZSL, ANDROID_DISTORTION_CORRECTION_MODE));
  EXPECT_THAT(added(kCharacteristics, {kDistortionCorrection}),
              ElementsAre(ANDROID_DISTORTION_CORRECTION_AVAILABLE_MODES));
  // Without kRanging, kRangingOptions adds nothing to the results; the two together add five keys.
  EXPECT_THAT(added(kResult, {kDistortionCorrection, kRangingOptions}),
              ElementsAre(ANDROID_DISTORTION_CORRECTION_MODE));
  EXPECT_EQ(added(kResult, {kRanging, kRangingOptions}).size(), 5);
}

TEST(CharacteristicsGroupsTest, RecommendsOnlyAvailableStreamsAndMapsInputs) {
  const LogCapture log;
  CameraCharacteristics camera;
  // Use cases are keys here but bits in the record. 1280 x 720 is wanted by 0 and 3, so it gets 1
  // << 0 | 1 << 3 = 0x9; 640 x 480 is wanted by 0 alone and gets 0x1. 4000 x 3000 exceeds the
  // maximum size, so it is only logged, with the bit of use case 4 in hexadecimal: 10.
  const ScalerOptions options = {
      .stream_configurations = {.maximum_size = {1920, 1080}, .add_private_input = true},
      .recommended =
          ScalerOptions::StreamsByUseCase{
              {0, {{{1280, 720}, BLOB}, {{640, 480}, BLOB}}}, {3, {{{1280, 720}, BLOB}}}, {4, {{{4000, 3000}, BLOB}}}},
      .reprocessing = true,
      .stream_use_cases = {false, true, true, false},
  };
  BuildScalerCharacteristics(options, &camera);
  constexpr auto kOutput = rezaz_api::StreamType::kOutput;
  EXPECT_THAT(camera.scaler.available_recommended_stream_configurations,
              Optional(ElementsAre(FieldsAre(Size(640, 480), BLOB, kOutput, 0x1),
                                   FieldsAre(Size(1280, 720), BLOB, kOutput, 0x9))));
  EXPECT_THAT(log.text(), HasSubstr("{size: {4000, 3000}, format: BLOB, type: 1, use_case: 10}"));
  // The input format comes first, then the number of its outputs, then the outputs: 34 has two, 35
  // and 33.
  EXPECT_THAT(camera.scaler.available_input_output_formats_map, ElementsAre(34, 2, 35, 33));
  // 0 to 5 are there without a switch. The second switch adds 0x10001, and the third, cropped raw,
  // adds 6.
  EXPECT_THAT(camera.scaler.available_stream_use_cases, ElementsAre(0, 1, 2, 3, 4, 5, 0x10001, 6));
}

TEST(CharacteristicsGroupsTest, DescribesTheSensor) {
  const rezaz_api::SensorStaticProperties properties = {.pixel_array_size = {400, 300},
                                                        .max_resolution_pixel_array_size = Size(800, 600),
                                                        .black_levels = {1.9, 2, 3, 4}};
  const auto describe = [&](ColorFilterArrangement arrangement, bool unbinned) {
    CameraCharacteristics camera;
    // SensorOptions refers to the properties and the description instead of copying them, so it is
    // built within the call, for whose length the temporary description lives.
    BuildSensorCharacteristics({.properties = properties,
                                .description = {.color_filter_arrangement = arrangement},
                                .has_maximum_resolution_mode = unbinned},
                               &camera);
    return camera.sensor;
  };
  const auto bayer = describe(ColorFilterArrangement::kBggr, false);
  // The levels are reordered for the arrangement and cut to whole numbers: 1.9 becomes 1, where
  // rounding would give 2.
  EXPECT_THAT(bayer.black_level_pattern, ElementsAre(3, 4, 2, 1));
  EXPECT_EQ(bayer.info.active_array_size_maximum_resolution, std::nullopt);
  const auto mono = describe(ColorFilterArrangement::kMono, true);
  // A mono sensor gets 64 throughout, although its properties give other levels.
  EXPECT_THAT(mono.black_level_pattern, ElementsAre(64, 64, 64, 64));
  EXPECT_EQ(mono.info.pre_correction_active_array_size_maximum_resolution, Rect(0, 0, 800, 600));
  EXPECT_EQ(mono.info.binning_factor, Size(2, 2));
  EXPECT_DEATH(GetDescriptorModuleSpec({.color_filter_arrangement = ColorFilterArrangement::kNir}), "kInfrared");
}

TEST(CharacteristicsGroupsTest, CountsFlashLevels) {
  RangeDescription flash = {.count = 1,
                            .minimum1 = 1,
                            .minimum2 = 100,
                            .step1 = 0.5f,
                            .step2 = 10,
                            .maximum2 = 2,
                            .maximum3 = 8,
                            .maximum4 = 4,
                            .maximum5 = 3,
                            .maximum6 = 200,
                            .maximum7 = 146,
                            .valid = true};
  CameraCharacteristics camera;
  BuildFlashInfoCharacteristics(flash, &camera);
  // A count of levels is (maximum - minimum) / step + 1. With the first minimum and step, 8 gives
  // 7 / 0.5 + 1 = 15, and 2, 3 and 4 give 3, 5 and 7. With the second, 200 gives 100 / 10 + 1 =
  // 11, and 146 gives 5.6, which is reported as 6.
  EXPECT_THAT(camera.flash, FieldsAre(FieldsAre(true, 15, 3), 6, 11, 5, 7));
  // A count of 0 means no flash unit even though valid is still true. The record is used again on
  // purpose: the builder has to overwrite the old numbers with zeros.
  flash.count = 0;
  BuildFlashInfoCharacteristics(flash, &camera);
  EXPECT_THAT(camera.flash, FieldsAre(FieldsAre(false, 0, 0), 0, 0, 0, 0));
}

TEST(CharacteristicsGroupsTest, PropertiesSwitchOnlyFeaturesThatTheCameraHas) {
  const platform::ScopedProperty denoise("vendor.camera.debug.enable_sw_denoise", "true");
  const platform::ScopedProperty video_denoise("vendor.camera.debug.enable_video_sw_denoise", "true");
  const platform::ScopedProperty tracking("vendor.camera.debug.enable_hal_touch_roi_tracking", "false");
  CameraCharacteristics camera;
  // The video property is true but the option is not set, so the feature stays off. Tracking is
  // the reverse case: the camera has it, so the entry is present, but the property sets it to
  // false.
  BuildVendorCharacteristics({.sw_denoise = true, .hal_touch_roi_tracking = true}, &camera);
  EXPECT_TRUE(camera.vendor.sw_denoise_enabled);
  EXPECT_FALSE(camera.vendor.video_sw_denoise_enabled);
  EXPECT_THAT(camera.vendor.hal_touch_roi_tracking, Optional(false));
}

}  // namespace
}  // namespace rezaz
