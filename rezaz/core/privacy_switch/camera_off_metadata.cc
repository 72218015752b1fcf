#include "rezaz/core/privacy_switch/camera_off_metadata.h"

#include <algorithm>
#include <vector>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using namespace rezaz_vendor_tags;

struct Row {
  uint32_t tag;
  uint32_t count = 1;
  double value = 0;                    // of all, or the numerator
  int32_t denominator = 1;             // of a rational
  Span<const int32_t> different = {};  // where the values are not all the same
};

constexpr int32_t kFpsRange[] = {15, 30};
constexpr int32_t kIntrinsics[] = {0, 100, 0, 1000, 1000};
constexpr int32_t kCropRegion[] = {0, 0, 3264, 1836};

const Row kRows[] = {
    {ANDROID_BLACK_LEVEL_LOCK},
    {ANDROID_COLOR_CORRECTION_GAINS, 4, 1},
    {ANDROID_COLOR_CORRECTION_MODE, 1, ANDROID_COLOR_CORRECTION_MODE_FAST},
    {ANDROID_COLOR_CORRECTION_TRANSFORM, 9, 1, 256},
    {ANDROID_CONTROL_AE_ANTIBANDING_MODE, 1, ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO},
    {ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION},
    {ANDROID_CONTROL_AE_LOCK},
    {ANDROID_CONTROL_AE_MODE, 1, ANDROID_CONTROL_AE_MODE_ON},
    {ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER},
    {ANDROID_CONTROL_AE_REGIONS, 5},
    {ANDROID_CONTROL_AE_STATE, 1, ANDROID_CONTROL_AE_STATE_SEARCHING},
    {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, 2, 0, 1, kFpsRange},
    {ANDROID_CONTROL_AF_STATE, 1, ANDROID_CONTROL_AF_STATE_INACTIVE},
    {ANDROID_CONTROL_AWB_LOCK},
    {ANDROID_CONTROL_AWB_MODE, 1, ANDROID_CONTROL_AWB_MODE_AUTO},
    {ANDROID_CONTROL_AWB_STATE, 1, ANDROID_CONTROL_AWB_STATE_INACTIVE},
    {ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, 1, 100},
    {ANDROID_EDGE_MODE, 1, ANDROID_EDGE_MODE_FAST},
    {ANDROID_FLASH_STATE, 1, ANDROID_FLASH_STATE_UNAVAILABLE},
    {ANDROID_HOT_PIXEL_MODE, 1, ANDROID_HOT_PIXEL_MODE_FAST},
    {ANDROID_LENS_DISTORTION, 5},
    {ANDROID_LENS_FOCUS_RANGE, 2, 1},
    {ANDROID_LENS_INTRINSIC_CALIBRATION, 5, 0, 1, kIntrinsics},
    {ANDROID_LENS_POSE_ROTATION, 4},
    {ANDROID_LENS_POSE_TRANSLATION, 3},
    {ANDROID_LENS_STATE, 1, ANDROID_LENS_STATE_STATIONARY},
    {ANDROID_NOISE_REDUCTION_MODE, 1, ANDROID_NOISE_REDUCTION_MODE_FAST},
    {ANDROID_REQUEST_PIPELINE_DEPTH, 1, 2},
    {ANDROID_SCALER_CROP_REGION, 4, 0, 1, kCropRegion},
    {ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, 4},
    {ANDROID_SENSOR_DYNAMIC_WHITE_LEVEL, 1, 1023},
    {ANDROID_SENSOR_EXPOSURE_TIME, 1, 1},
    {ANDROID_SENSOR_GREEN_SPLIT},
    {ANDROID_SENSOR_NEUTRAL_COLOR_POINT, 3, 1024, 1024},
    {ANDROID_SENSOR_NOISE_PROFILE, 8, 1},
    {ANDROID_SENSOR_ROLLING_SHUTTER_SKEW, 1, 32'014'136},
    {ANDROID_SENSOR_SENSITIVITY, 1, 80},
    {ANDROID_SHADING_MODE, 1, ANDROID_SHADING_MODE_OFF},
    {ANDROID_STATISTICS_LENS_SHADING_MAP, 3300, 1},
    {ANDROID_STATISTICS_SCENE_FLICKER, 1, ANDROID_STATISTICS_SCENE_FLICKER_NONE},
    {ANDROID_TONEMAP_CURVE_BLUE, 128, 1},
    {ANDROID_TONEMAP_CURVE_GREEN, 128, 1},
    {ANDROID_TONEMAP_CURVE_RED, 128, 1},
    {ANDROID_TONEMAP_MODE, 1, ANDROID_TONEMAP_MODE_FAST},
    {kTag048, 0},
    {kTag0b3},
    {kTag04a},
    {kHistogramBlue, 256},
    {kSensorTemperature},
    {kTag046, 1, 120},
    {kTag045, 1, 120},
    {kExactSensitivity, 1, 80},
    {kTag030, 17, 1},
    {kHistogramGreen, 256},
    {kHistogramLuma, 256},
    {kHistogramRed, 256},
    {kTag036},
    {kVuvadidEnabled},
    {kTag00e},
    {kTag00f},
    {kTag010},
    {kTag0b2},
    {kTag0cb},
    {kTag0d5},
    {kVuzivaz64Request},
    {kTag0e2, 2},
    {kTag0fb},
    {kAeValue0fc},
    {kTag0fd},
    {kTag0fe},
    {kTag0ff},
    {kHalTouchRoiTracking},
    {kTag0d9},
};

template <typename T>
void Write(const Row& row, CameraMetadata* metadata) {
  std::vector<T> values(row.count, static_cast<T>(row.value));
  std::ranges::copy(row.different, values.begin());
  UpdateMetadataOrDie(row.tag, values, metadata);
}

template <>
void Write<camera_metadata_rational>(const Row& row, CameraMetadata* metadata) {
  UpdateMetadataOrDie(
      row.tag, std::vector(row.count, camera_metadata_rational{static_cast<int32_t>(row.value), row.denominator}),
      metadata);
}

std::shared_ptr<const CameraMetadata> MakeMetadata() {
  constexpr void (*kWriters[])(const Row&, CameraMetadata*) = {
      Write<uint8_t>, Write<int32_t>, Write<float>, Write<int64_t>, Write<double>, Write<camera_metadata_rational>};
  const auto metadata = std::make_shared<CameraMetadataImplementation>(std::size(kRows));
  for (const Row& row : kRows) kWriters[metadata->GetTagType(row.tag)](row, metadata.get());
  metadata->Finalize();
  return metadata;
}

}  // namespace

std::shared_ptr<const CameraMetadata> CameraOffMetadataSource::GetMetadata() const {
  static const std::shared_ptr<const CameraMetadata> metadata = MakeMetadata();
  return metadata;
}

}  // namespace rezaz
