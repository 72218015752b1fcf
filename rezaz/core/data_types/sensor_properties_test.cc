#include "rezaz/core/data_types/sensor_properties.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using testing::ElementsAre;

TEST(SensorPropertiesTest, PublishesWhatTheSensorDid) {
  SensorProperties properties;
  properties.analog_gain = 1.25;
  properties.digital_gain = 1.125;
  properties.temperature = -3.7f;
  properties.raw_crop_region = Rect(10, 20, 4010, 3020);
  properties.hot_pixel_map = {{5, 6}};
  properties.noise_profile = {1, 2};
  properties.publish_flash = properties.publish_capabilities = true;
  properties.SetCalibration(
      {.radial_distortion = {1, 2, 3, 99}, .radial_den_distortion = {4, 5, 6, 99}, .prism_y = {11, 12}});

  const auto metadata = properties.GetMetadata();
  EXPECT_EQ(metadata->GetEntryCount(), 21);
  EXPECT_THAT(metadata->GetEntryData<int32_t>(ANDROID_SENSOR_SENSITIVITY), ElementsAre(113));
  EXPECT_THAT(metadata->GetEntryData<int32_t>(rezaz_vendor_tags::kSensorTemperature), ElementsAre(-3));
  EXPECT_THAT(metadata->GetEntryData<int32_t>(ANDROID_SCALER_RAW_CROP_REGION), ElementsAre(10, 20, 4000, 3000));
  EXPECT_EQ(metadata->GetEntryData<float>(rezaz_vendor_tags::kCalibrationVector).size(), 12);
  for (const uint32_t tag : properties.GetMetadataTags()) EXPECT_NE(metadata->GetTagType(tag), kNoMetadataType) << tag;
}

}  // namespace
}  // namespace rezaz
