// Settings of a snapshot request, and the metadata of a frame that fits them.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz_hwl/test_support/framework_records.h"

namespace rezaz {

// 20 ms, which Exif shows as 1/50 s.
inline constexpr int64_t kFrameExposureNs = 20'000'000;

// Holds the crop region and exposure lock without which SelectZslFrame() refuses a request.
inline std::unique_ptr<zch::HalCameraMetadata> MakeSnapshotSettings() {
  auto settings = MakeZchMetadata();
  Put<int32_t>(*settings, ANDROID_SCALER_CROP_REGION, {0, 0, 4000, 3000});
  Put<uint8_t>(*settings, ANDROID_CONTROL_AE_LOCK, {0});
  return settings;
}

// Starts from the request's own settings, so crop and lock agree until a test changes one side.
inline std::unique_ptr<zch::HalCameraMetadata> MakeFrameMetadata(int64_t timestamp) {
  auto metadata = MakeSnapshotSettings();
  Put<int64_t>(*metadata, ANDROID_SENSOR_TIMESTAMP, {timestamp});
  Put<int64_t>(*metadata, ANDROID_SENSOR_EXPOSURE_TIME, {kFrameExposureNs});
  Put<uint8_t>(*metadata, ANDROID_FLASH_STATE, {ANDROID_FLASH_STATE_UNAVAILABLE});
  return metadata;
}

}  // namespace rezaz
