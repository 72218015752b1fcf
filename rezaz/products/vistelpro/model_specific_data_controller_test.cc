/*
 * Checks the product's model data from the camera list down to the metadata that the framework
 * reads. Sensors are described by invented properties with round numbers, so that the published
 * values can be worked out by hand. Some tests look at the characteristics, others serialize them
 * first and examine the entries and the key lists. The consistency checker that several of them
 * rely on is itself tested at the end, with data damaged on purpose.
 */
#include "rezaz/products/vistelpro/model_specific_data_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/model_specific_data/test_support/consistency_checker.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/native_camera_metadata.h"
#include "rezaz/metadata/vendor_tag_sections.h"
#include "rezaz/products/common/fyrax_module.h"
#include "rezaz/products/vistelpro/camera_characteristics.h"

namespace rezaz {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::FloatNear;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;
using ::testing::UnorderedElementsAreArray;

// A pixel measures 0.001 mm, so the default array is 3.28 mm by 2.464 mm, and a focal length in mm
// becomes one in pixels when multiplied by 1000.
rezaz_api::SensorStaticProperties Sensor(Size size = {3280, 2464}) {
  return {
      .pixel_array_size = size,
      .settings_range = {.analog_gain = {1, 16}, .digital_gain = {1, 2}, .exposure_time_ns = {20'000, 500'000'000}},
      .physical_size_mm = {size.width * 0.001f, size.height * 0.001f},
      .black_levels = {64, 64, 64, 64},
  };
}

// The front sensor has another size than the rear one, so that mixing up the two shows. All
// controllers are null and the calibration is empty, which the model data has to accept.
VistelProModelSpecificDataController MakeModelData() {
  return {{{kFyraxRear, Sensor()}, {kFyraxFront, Sensor({1920, 1080})}}, nullptr, nullptr, nullptr, {}};
}

TEST(VistelProModelDataTest, HasTwoSingleCamerasThatAgreeWithThemselves) {
  const auto model_data = MakeModelData();
  // The two lookups take different routes, by the framework's number and by module, and both have
  // to lead to the entries of the same list.
  ASSERT_OK_AND_ASSIGN(const CameraId rear, model_data.GetCameraIdFromZchCameraId(0));
  ASSERT_OK_AND_ASSIGN(const CameraId front, model_data.GetCameraIdFromModuleSpec(kFyraxFront));
  EXPECT_THAT(model_data.GetCameraIds(), ElementsAre(rear, front));
  EXPECT_FALSE(model_data.HasRearLogicalCamera());
  EXPECT_EQ((*model_data.GetResourceCost(front))->resource_cost, 51);
  EXPECT_EQ(rear.GetCameraCharacteristics()->sensor.orientation, 270);
  EXPECT_EQ(front.GetCameraCharacteristics()->sensor.orientation, 90);
  EXPECT_EQ(front.GetCameraCharacteristics()->sensor.info.pixel_array_size, Size(1920, 1080));
  EXPECT_THAT(FindInconsistencies(model_data), IsEmpty());

  // The constructor ends the process when a sensor is missing, so this runs in a child process and
  // matches its last words.
  EXPECT_DEATH(VistelProModelSpecificDataController({{kFyraxRear, Sensor()}}, nullptr, nullptr, nullptr, {}),
               "Couldn't find the sensor properties for front camera!");
}

TEST(VistelProModelDataTest, PublishesWhatTheSensorCalibrationAndAlgorithmsSay) {
  // The values differ from what the camera would say by itself, which shows whose word counts: the
  // frame rates follow the exposure algorithm, while the focus modes are overruled by the lens.
  const Characteristics3A algorithms = {
      .ae = AeCharacteristics{.physical_camera = AeCharacteristics::PhysicalCamera{50}, .target_fps_ranges = {{7, 30}}},
      .af = AfCharacteristics{.modes = {0, 1, 4}, .max_regions = 1},  // which the fixed lens can't follow
      .awb = AwbCharacteristics{.modes = {0, 1, 5}, .max_regions = 2},
  };
  // Both entries have the same colour temperature and differ in type and ratio, so the results
  // below tell which of them was used.
  const WhiteBalanceCalibration white_balance[] = {
      {.r_over_g = 0.52f, .cct = 5800}, {.r_over_g = 0.5f, .cct = 5800, .type = WhiteBalanceDataType::kLightPanel}};
  ASSERT_OK_AND_ASSIGN(const auto built,
                       BuildStaticCameraMetadata(*BuildRearCameraCharacteristics(Sensor(), algorithms, white_balance)));

  // As the framework of a user build gets it.
  ASSERT_EQ(android::vorivu_camera_hal::VendorTagManager::GetInstance().AddTags(
                rezaz_vendor_tags::GetVendorTagSections(/*with_debug_tags=*/false)),
            android::OK);
  const NativeCameraMetadata camera(*built);
  EXPECT_THAT(FindCharacteristicsInconsistencies(camera), IsEmpty());
  // The exposure data gives a sensitivity of 50 at gain 1. The highest analog gain of 16 makes
  // 800, and the digital gain of 2 on top makes 1600.
  EXPECT_THAT(camera.GetEntryData<int32_t>(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE), ElementsAre(50, 1600));
  EXPECT_THAT(camera.GetEntryData<int32_t>(ANDROID_SENSOR_MAX_ANALOG_SENSITIVITY), ElementsAre(800));
  EXPECT_THAT(camera.GetEntryData<int32_t>(ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES), ElementsAre(7, 30));
  EXPECT_THAT(camera.GetEntryData<uint8_t>(ANDROID_CONTROL_AF_AVAILABLE_MODES),
              ElementsAre(ANDROID_CONTROL_AF_MODE_OFF));
  // The order is exposure, white balance, focus. Focus gets 0 although its algorithm offers one
  // region, because the lens is fixed.
  EXPECT_THAT(camera.GetEntryData<int32_t>(ANDROID_CONTROL_MAX_REGIONS), ElementsAre(1, 2, 0));
  EXPECT_THAT(camera.GetEntryData<float>(ANDROID_CONTROL_ZOOM_RATIO_RANGE), ElementsAre(1, 5));
  // The focal length of 2.51 mm is 2510 pixels of 0.001 mm. The principal point is the middle of
  // the array, 3280 / 2 and 2464 / 2, and the skew is 0.
  EXPECT_THAT(camera.GetEntryData<float>(ANDROID_LENS_INTRINSIC_CALIBRATION),
              ElementsAre(FloatNear(2510, 0.01), FloatNear(2510, 0.01), 1640, 1232, 0));
  EXPECT_THAT(camera.GetEntryData<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT),
              ElementsAre(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_BGGR));
  // This is 0.52 times 10,000, from the first entry; the light panel's 0.5 would have given 5000.
  EXPECT_EQ(camera.GetEntryData<Rational>(ANDROID_SENSOR_CALIBRATION_TRANSFORM2)[0].numerator, 5200);
  EXPECT_THAT(camera.GetEntryData<float>(rezaz_vendor_tags::kWhiteBalanceGains1), ElementsAre(0.52f));
  EXPECT_THAT(camera.GetEntryData<uint8_t>(uint32_t{android::vorivu_camera_hal::kSwDenoiseEnabled}), ElementsAre(1));
}

// The key list is that of the hardware level, whatever the camera has, and most vendor tags need no key.
TEST(VistelProModelDataTest, KeyListAndTagsDifferInExactlyTheKnownKeys) {
  namespace tags = rezaz_vendor_tags;
  ASSERT_OK_AND_ASSIGN(const auto camera, BuildStaticCameraMetadata(*BuildRearCameraCharacteristics(Sensor(), {}, {})));
  // Starts with every tag that the camera has. The loop strikes out the listed ones, so what
  // remains is present but not listed.
  absl::flat_hash_set<uint32_t> unlisted = GetTagsFromMetadata(*camera);
  std::vector<uint32_t> missing;
  // The entry holds keys as signed numbers. Vendor tags have the top bit set and are negative
  // there; the conversion back to unsigned restores the tag.
  for (const uint32_t key : camera->GetEntryData<int32_t>(ANDROID_REQUEST_AVAILABLE_CHARACTERISTICS_KEYS)) {
    if (!camera->Exists(key)) missing.push_back(key);
    unlisted.erase(key);
  }
  // Both comparisons are exact: a key that newly gets a value, or a tag that is newly published,
  // fails the test until its list is adapted.
  EXPECT_THAT(missing, UnorderedElementsAreArray<uint32_t>(
                           {ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS,
                            ANDROID_CONTROL_LOW_LIGHT_BOOST_INFO_LUMINANCE_RANGE,
                            ANDROID_DEPTH_AVAILABLE_DEPTH_STREAM_CONFIGURATIONS,
                            ANDROID_DEPTH_AVAILABLE_DEPTH_MIN_FRAME_DURATIONS,
                            ANDROID_DEPTH_AVAILABLE_DEPTH_STALL_DURATIONS,
                            ANDROID_FLASH_INFO_STRENGTH_MAXIMUM_LEVEL,
                            ANDROID_FLASH_INFO_STRENGTH_DEFAULT_LEVEL,
                            ANDROID_FLASH_SINGLE_STRENGTH_DEFAULT_LEVEL,
                            ANDROID_FLASH_SINGLE_STRENGTH_MAX_LEVEL,
                            ANDROID_FLASH_TORCH_STRENGTH_DEFAULT_LEVEL,
                            ANDROID_FLASH_TORCH_STRENGTH_MAX_LEVEL,
                            ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS,
                            ANDROID_LOGICAL_MULTI_CAMERA_SENSOR_SYNC_TYPE,
                            ANDROID_REQUEST_AVAILABLE_PHYSICAL_CAMERA_REQUEST_KEYS,
                            ANDROID_SCALER_AVAILABLE_INPUT_OUTPUT_FORMATS_MAP,
                            ANDROID_SCALER_AVAILABLE_RECOMMENDED_STREAM_CONFIGURATIONS,
                            ANDROID_SCALER_MULTI_RESOLUTION_STREAM_SUPPORTED,
                            ANDROID_SCALER_PHYSICAL_CAMERA_MULTI_RESOLUTION_STREAM_CONFIGURATIONS,
                            ANDROID_SCALER_TAG1C,
                            ANDROID_SENSOR_INFO_BINNING_FACTOR}));
  EXPECT_THAT(unlisted,
              UnorderedElementsAreArray<uint32_t>(
                  {android::vorivu_camera_hal::kSwDenoiseEnabled, android::vorivu_camera_hal::kVideoSwDenoiseEnabled,
                   tags::kMaxVendorFlashLevel, tags::kTag028, tags::kWhiteBalanceEntryCount, tags::kWhiteBalanceGain3,
                   tags::kSensitivityLimits, tags::kSensitivityValue, tags::kBaseIso, tags::kFrontEndYuvSizes,
                   tags::kHalTouchRoiTracking}));
  EXPECT_THAT(camera->GetEntryData<float>(tags::kWhiteBalanceGain3), ElementsAre(0)) << "there is no calibration";
}

// Must run before anything in the process has read these properties, because their values are kept
// from the first use on. It returns one bool, as the caller can pass on nothing but an exit code.
bool DescribesACarProduct() {
  platform::ForceProperty("ro.product.name", "vistelpro_car");
  platform::ForceProperty("vendor.camera.debug.rear_camera_max_digital_zoom", "0.5");
  platform::ForceProperty("vendor.camera.debug.settings_override_support", "true");
  const auto model_data = MakeModelData();
  const CameraCharacteristics& rear = *model_data.GetCameraIds()[0].GetCameraCharacteristics();
  // A zoom limit of 0.5 lies below 1 and therefore becomes the lower end of the range, with 1 as
  // the upper.
  return FindInconsistencies(model_data).empty() && rear.sensor.orientation == 0 &&
         rear.automotive.lens.facing.size() == 1 && rear.control.zoom_ratio_range == Range<float>{0.5f, 1.0f} &&
         rear.control.available_settings_overrides.size() == 2;
}

// In a process of its own, because the properties are read once.
TEST(VistelProModelDataTest, FollowsTheProductProperties) {
  EXPECT_EXIT(std::exit(DescribesACarProduct() ? 0 : 1), ::testing::ExitedWithCode(0), "");
}

// Each case starts from sound characteristics, breaks one thing and expects the checker to name
// it. The lambdas capture nothing, so they convert to the plain function pointers of the table.
TEST(ConsistencyCheckerTest, FindsEachKindOfFault) {
  const struct {
    void (*damage)(CameraCharacteristics&);
    const char* fault;
  } kCases[] = {
      {[](auto& camera) {
         camera.request.available_characteristics_keys.push_back(ANDROID_SCALER_DEFAULT_SECURE_IMAGE_SIZE);
       },
       "defaultSecureImageSize is listed but missing"},
      {[](auto& camera) { std::erase(camera.request.available_characteristics_keys, ANDROID_INFO_REMOTE_CAMERA); },
       "is not listed"},
      {[](auto& camera) { camera.request.available_session_keys.push_back(ANDROID_SENSOR_TIMESTAMP); },
       "no request key"},
      {[](auto& camera) { camera.scaler.available_stream_configurations[0].size.width += 2; },
       "does not fit the sensor"},
      {[](auto& camera) { camera.scaler.available_stream_configurations[0].min_frame_duration = 0; },
       "MinFrameDurations lacks"},
      {[](auto& camera) { camera.sensor.calibration_transform2[0].denominator = 0; }, "is not finite"},
  };
  for (const auto& [damage, fault] : kCases) {
    const auto camera = BuildFrontCameraCharacteristics(Sensor(), {}, {});
    // The damage is done before the metadata is built, so it passes through the same serialization
    // as real data.
    damage(*camera);
    // One damage may cause further findings, so the expected text only has to be among them.
    EXPECT_THAT(FindCharacteristicsInconsistencies(**BuildStaticCameraMetadata(*camera)), Contains(HasSubstr(fault)));
  }

  // Four entries with one fault each, and the checker has to report exactly four. The timestamp
  // belongs to results and cannot be requested.
  CameraMetadataImplementation request;
  UpdateMetadataOrDie(ANDROID_SENSOR_TIMESTAMP, int64_t{1}, &request);
  // The front camera offers 15 to 24; here the ends are swapped.
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::pair(24, 15), &request);
  // Only the rear camera gets its zoom range from the property, so a ratio of 2 is too much for
  // the front one.
  UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, 2.0f, &request);
  // Starts at column 1 and reaches beyond the last of the 3280 columns.
  UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, Rect(1, 0, 3281, 100), &request);
  EXPECT_THAT(FindRequestInconsistencies(
                  request, **BuildStaticCameraMetadata(*BuildFrontCameraCharacteristics(Sensor(), {}, {}))),
              UnorderedElementsAre(HasSubstr("no request key"), HasSubstr("not offered"), HasSubstr("out of range"),
                                   HasSubstr("not inside")));
}

}  // namespace
}  // namespace rezaz
