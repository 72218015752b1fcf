#include "rezaz/metadata/camera_characteristics_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/characteristics_3a.h"
#include "rezaz/metadata/default_request_metadata.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using enum RequestTemplate;
using enum rezaz_api::StreamType;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

std::vector<uint32_t> AllPlatformTags() {
  std::vector<uint32_t> all;
  for (uint32_t section = 0; section < 0x40; ++section) {
    for (uint32_t tag = section << 16; (tag & 0xffff) < 0x80; ++tag) {
      if (get_camera_metadata_tag_type(tag) != kNoMetadataType) all.push_back(tag);
    }
  }
  return all;
}

TEST(StaticCameraMetadataTest, WritesListedTagsAndTheVendorTagsThatNeedNoKey) {
  CameraCharacteristics camera = {.module_spec = {CameraPosition::kRemote}, .lens_infos = {{.aperture = 1.7}}};
  camera.request.available_characteristics_keys = {ANDROID_LENS_INFO_AVAILABLE_APERTURES,
                                                   ANDROID_FLASH_INFO_STRENGTH_MAXIMUM_LEVEL, tags::kRaw10Sizes2};
  camera.vendor.raw10_configurations1 = camera.vendor.raw10_configurations2 = {{HalPixelFormat::RAW10, {8, 6}}};
  ASSERT_OK_AND_ASSIGN(const auto metadata, BuildStaticCameraMetadata(camera));
  EXPECT_THAT(GetTagsFromMetadata(*metadata),
              UnorderedElementsAre(ANDROID_LENS_INFO_AVAILABLE_APERTURES, ANDROID_INFO_REMOTE_CAMERA,
                                   tags::kRaw10Sizes2, tags::kMaxVendorFlashLevel, tags::kTag028,
                                   tags::kWhiteBalanceEntryCount, tags::kWhiteBalanceGain3, tags::kSensitivityLimits,
                                   tags::kSensitivityValue, tags::kBaseIso));
  EXPECT_THAT(metadata->GetEntryData<float>(ANDROID_LENS_INFO_AVAILABLE_APERTURES), ElementsAre(1.7f));
  EXPECT_THAT(metadata->GetEntryData<uint8_t>(ANDROID_INFO_REMOTE_CAMERA), ElementsAre(1));
  EXPECT_THAT(metadata->GetEntryData<int32_t>(tags::kRaw10Sizes2), ElementsAre(8, 6));

  camera.control.ae_available_ae_modes = {ANDROID_CONTROL_AE_MODE_ON_LOW_LIGHT_BOOST_BRIGHTNESS_PRIORITY};
  EXPECT_DEATH((void)BuildStaticCameraMetadata(camera), "luminance_range must present");
  EXPECT_THAT(BuildStaticCameraMetadata({}), StatusIs(StatusCode::kInvalidArgument));
}

// A value of another type than its tag's is fatal, so this camera has every feature.
CameraCharacteristics CameraWithEverything() {
  const std::vector<StreamConfiguration> streams = {
      {HalPixelFormat::IMPLEMENTATION_DEFINED, {640, 480}, kInput, 30, 40},
      {HalPixelFormat::BLOB, {320, 240}, kOutput, 50, 60}};
  CameraCharacteristics camera = {.lens_infos = {{}}, .depth = {{streams}}, .jpegr = {{streams, streams}}};
  camera.request.available_characteristics_keys = AllPlatformTags();
  camera.request.available_characteristics_keys.push_back(tags::kRaw16VerticalPdConfigurations);
  camera.request.available_capabilities = {ANDROID_REQUEST_AVAILABLE_CAPABILITIES_LOGICAL_MULTI_CAMERA};
  camera.control.ae_available_ae_modes = {ANDROID_CONTROL_AE_MODE_ON_LOW_LIGHT_BOOST_BRIGHTNESS_PRIORITY};
  camera.control.low_light_boost_info_luminance_range = {1, 2};
  camera.control.available_high_speed_video_configurations = {{{1280, 720}, 30, 120, 4}};
  camera.flash.info.available = true;
  camera.sensor.info.active_array_size_maximum_resolution =
      camera.sensor.info.pre_correction_active_array_size_maximum_resolution = Rect(8, 8, 4008, 3008);
  camera.sensor.info.pixel_array_size_maximum_resolution = Size(4016, 3016);
  camera.automotive.lens.facing = {1};
  camera.scaler = {
      .available_stream_configurations = streams,
      .available_recommended_stream_configurations = {{{{320, 240}, HalPixelFormat::BLOB, kOutput, 9}}},
      .tag1c = {1},
      .default_secure_image_size = {1, 1},
      .multi_resolution_stream_supported = true,
      .reprocessing_stream_configurations = streams,
      .physical_camera_multi_resolution_stream_configurations = streams,
      .available_input_output_formats_map = {1},
  };
  auto& vendor = camera.vendor;
  vendor.available_pet_kinds = vendor.available_subject_classes = vendor.available_subject_parts =
      vendor.available_linked_classes = vendor.available_zoom_curve_types = vendor.tag0bb = {1};
  vendor.calibration_vector = vendor.calibration_optical_center = vendor.calibration_normalization =
      vendor.ae_values = {1};
  vendor.calibration_active_rectangle = vendor.calibration_valid_rectangle = vendor.nibbe_values = {1};
  vendor.tag15d = vendor.raw16_vertical_pd_configurations = streams;
  vendor.tag149 = vendor.tag112 = std::vector<uint8_t>();
  vendor.tag0b0.emplace();
  vendor.ae_value = 1;
  vendor.tag141 = true;
  return camera;
}

TEST(StaticCameraMetadataTest, PublishesEachShapeInThePlatformsForm) {
  CameraCharacteristics camera = CameraWithEverything();
  const CameraId physical[] = {CameraId(&camera, 2, 0), CameraId(&camera, 13, 1)};
  ASSERT_OK_AND_ASSIGN(auto metadata, BuildStaticCameraMetadata(camera, physical));
  const auto integers = [&](uint32_t tag) { return metadata->GetEntryData<int32_t>(tag); };
  EXPECT_THAT(integers(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS), ElementsAre(34, 640, 480, 1, 33, 320, 240, 0));
  EXPECT_THAT(metadata->GetEntryData<int64_t>(ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS),
              ElementsAre(34, 640, 480, 30, 33, 320, 240, 50));
  EXPECT_THAT(metadata->GetEntryData<int64_t>(ANDROID_DEPTH_AVAILABLE_DEPTH_STALL_DURATIONS),
              ElementsAre(34, 640, 480, 40, 33, 320, 240, 60));
  EXPECT_THAT(integers(ANDROID_SCALER_AVAILABLE_RECOMMENDED_STREAM_CONFIGURATIONS), ElementsAre(320, 240, 33, 0, 9));
  EXPECT_THAT(integers(ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS), ElementsAre(1280, 720, 30, 120, 4));
  EXPECT_THAT(integers(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION), ElementsAre(8, 8, 4000, 3000));
  EXPECT_THAT(metadata->GetEntryData<uint8_t>(ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS),
              ElementsAre('2', 0, '1', '3', 0));
  EXPECT_TRUE(metadata->Exists(tags::kTag149));
  EXPECT_THAT(integers(tags::kReprocessingConfigurations), ElementsAre(34, 640, 480, 1, 33, 320, 240, 0));

  const size_t key_count = integers(ANDROID_REQUEST_AVAILABLE_CHARACTERISTICS_KEYS).size();
  camera.depth.reset();
  metadata = *BuildStaticCameraMetadata(camera);
  EXPECT_EQ(integers(ANDROID_REQUEST_AVAILABLE_CHARACTERISTICS_KEYS).size(), key_count - 1);
  EXPECT_THAT(integers(tags::kReprocessingConfigurations), ElementsAre(33, 320, 240, 0)) << "no input when alone";
}

TEST(DefaultRequestTest, ChoosesTheFrameRateAndFocusModeOfEachTemplate) {
  const struct {
    RequestTemplate request_template;
    std::vector<Range<int32_t>> fps_ranges;
    Range<int32_t> fps_range;
    std::vector<uint8_t> af_modes;
    uint8_t af_mode;
  } kCases[] = {
      {kPreview, {{7, 30}, {15, 30}}, {15, 30}, {0, 1, 3, 4}, ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE},
      {kStillCapture, {{30, 30}, {7, 30}}, {7, 30}, {0, 1}, ANDROID_CONTROL_AF_MODE_AUTO},
      {kVideoRecord, {{7, 30}, {30, 30}}, {30, 30}, {0, 1, 3, 4}, ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO},
      {kVideoSnapshot, {{10, 24}}, {10, 24}, {0}, ANDROID_CONTROL_AF_MODE_OFF},
      {kManual, {}, {0, 0}, {0, 1, 4}, ANDROID_CONTROL_AF_MODE_OFF},
  };
  for (const auto& test : kCases) {
    const CameraCharacteristics camera = {.control = {.ae_available_ae_modes = {0, 1},
                                                      .ae_available_target_fps_ranges = test.fps_ranges,
                                                      .af_available_af_modes = test.af_modes}};
    const auto settings = BuildDefaultRequestSettings(camera, test.request_template);
    EXPECT_EQ(settings->control.ae_target_fps_range, test.fps_range);
    EXPECT_EQ(settings->control.af_mode, test.af_mode);
    EXPECT_EQ(settings->control.ae_mode, test.request_template == kManual ? 0 : 1);
    EXPECT_EQ(settings->control.capture_intent, static_cast<uint32_t>(test.request_template));
  }
}

TEST(DefaultRequestTest, ATemplateOutsideTheSixKeeps3AOn) {
  const CameraCharacteristics camera = {
      .control = {.ae_available_ae_modes = {0, 1}, .af_available_af_modes = {0, 1, 4}}};
  const auto below = BuildDefaultRequestSettings(camera, RequestTemplate{0})->control;
  const auto above = BuildDefaultRequestSettings(camera, RequestTemplate{9})->control;
  EXPECT_THAT((std::array{below.capture_intent, below.ae_mode, below.af_mode}), ElementsAre(3, 1, 4));
  EXPECT_THAT((std::array{above.capture_intent, above.ae_mode, above.af_mode}), ElementsAre(6, 1, 1));
}

TEST(DefaultRequestTest, AsksOnlyForProcessingThatTheCameraHas) {
  CameraCharacteristics camera;
  camera.request.available_capabilities = {ANDROID_REQUEST_AVAILABLE_CAPABILITIES_RAW};
  EXPECT_EQ(BuildDefaultRequestSettings(camera, kStillCapture)->edge.mode, ANDROID_EDGE_MODE_OFF);
  camera.info.supported_hardware_level = ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_FULL;
  EXPECT_EQ(BuildDefaultRequestSettings(camera, kZeroShutterLag)->edge.mode, ANDROID_EDGE_MODE_FAST);
  camera.edge.available_edge_modes = GetEdgeModes(/*zsl=*/true);
  EXPECT_EQ(BuildDefaultRequestSettings(camera, kZeroShutterLag)->edge.mode, ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG);

  const std::vector<uint32_t> all = AllPlatformTags();
  absl::flat_hash_set<uint32_t> allowed(all.begin(), all.end());
  allowed.erase(ANDROID_SHADING_MODE);
  CameraMetadataImplementation still;
  ASSERT_OK(BuildDefaultRequestMetadata(*BuildDefaultRequestSettings(camera, kStillCapture), allowed, &still));
  EXPECT_THAT(still.GetEntryData<uint8_t>(ANDROID_TONEMAP_MODE), ElementsAre(ANDROID_TONEMAP_MODE_HIGH_QUALITY));
  EXPECT_THAT(still.GetEntryData<uint8_t>(ANDROID_STATISTICS_LENS_SHADING_MAP_MODE), ElementsAre(1));
  EXPECT_FALSE(still.Exists(ANDROID_SHADING_MODE));
}

TEST(Characteristics3ATest, ExposureKeepsWhatItDoesNotKnowAndFocusReplacesAll) {
  CameraCharacteristics camera = {
      .control = {.ae_available_antibanding_modes = {3},
                  .ae_available_ae_modes = {0, 1},
                  .ae_compensation_step = {1, 6},
                  .af_available_af_modes = {0},
                  .awb_available_awb_modes = {1}},
      .vendor = {.ae_value = 1.0f},
  };
  const LogCapture log(android::base::VERBOSE);
  UpdateCharacteristics3A(
      {.ae = AeCharacteristics{.modes = {1, 2}, .compensation_range = {{-2, 2}}}, .af = AfCharacteristics{}}, &camera);
  EXPECT_THAT(camera.control.ae_available_antibanding_modes, ElementsAre(3));
  EXPECT_THAT(camera.control.ae_available_ae_modes, ElementsAre(1, 2));
  EXPECT_EQ(camera.control.ae_compensation_range, (Range<int32_t>{-2, 2}));
  EXPECT_THAT(camera.control.af_available_af_modes, IsEmpty());
  EXPECT_THAT(camera.control.awb_available_awb_modes, ElementsAre(1));
  EXPECT_EQ(camera.vendor.ae_value, std::nullopt);
  EXPECT_THAT(log.text(), HasSubstr("\nSetting ae_available_ae_modes 0,1-->1,2\n"));
  EXPECT_THAT(log.text(), HasSubstr("ae_compensation_step [1/6]-->nullopt"));
}

TEST(CharacteristicsQueriesTest, ReprocessingNeedsARawInputOrTheCapability) {
  CameraCharacteristics camera = {
      .scaler = {.reprocessing_stream_configurations = {{HalPixelFormat::RAW10, {}, kOutput},
                                                        {HalPixelFormat::RAW12, {}, kInput}}}};
  EXPECT_FALSE(SupportsReprocessing(camera));
  camera.scaler.reprocessing_stream_configurations[0].direction = kInput;
  EXPECT_TRUE(SupportsReprocessing(camera));
  EXPECT_TRUE(SupportsReprocessing(
      {.request = {.available_capabilities = {ANDROID_REQUEST_AVAILABLE_CAPABILITIES_PRIVATE_REPROCESSING}}}));
}

TEST(CharacteristicsQueriesTest, ResultsComeInOnePartOrTwo) {
  const LogCapture log;
  const std::pair<const char*, int32_t> cases[] = {{"1", 1}, {"2", 2}, {"0", 2}, {"3", 2}, {"-1", 2}};
  for (const auto& [value, expected] : cases) {
    const platform::ScopedProperty property("persist.vendor.camera.partial_result_count", value);
    EXPECT_EQ(GetPartialResultCount(), expected) << value;
  }
  EXPECT_THAT(log.text(), HasSubstr("Ignoring a partial result count of 3"));
}

TEST(CharacteristicsQueriesTest, ARemoteCameraIsExactlyOneNumber) {
  CameraMetadataImplementation params;
  EXPECT_EQ(GetGlimwickTagValue(nullptr), std::nullopt);
  UpdateMetadataOrDie(tags::kGlimwickCameraId, std::pair(4, 5), &params);
  EXPECT_EQ(GetGlimwickTagValue(&params), std::nullopt);
  UpdateMetadataOrDie(tags::kGlimwickCameraId, 4, &params);
  EXPECT_EQ(GetGlimwickTagValue(&params), 4);
}

}  // namespace
}  // namespace rezaz
