// Streams, metadata and characteristics for the tests of the hardware layer.
#pragma once

#include <initializer_list>
#include <memory>
#include <vector>

#include "platform/camera_framework/vendor_tag_manager.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/vendor_tag_sections.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

using android::ui::PixelFormat;

inline constexpr uint64_t kVideoEncoderUsage = 0x10000;

// Also registers the vendor tags.
inline std::unique_ptr<zch::HalCameraMetadata> MakeZchMetadata() {
  // A static local, so the tags are added once in a process, before the first metadata is created.
  // The status is kept only to have something to initialize.
  [[maybe_unused]] static const status_t registered =
      zch::VendorTagManager::GetInstance().AddTags(rezaz_vendor_tags::GetVendorTagSections(true));
  return zch::HalCameraMetadata::Create(0, 0);
}

// Callers name T themselves, as in Put<float> with {1, 10}, because the literals alone would give
// int. A failed write ends the test program.
template <typename T>
void Put(zch::HalCameraMetadata& metadata, uint32_t tag, std::initializer_list<T> values) {
  CHECK_EQ(metadata.Set<T>(tag, std::span<const T>(values)), OK);
}

template <typename T>
void Put(CameraMetadata& metadata, uint32_t tag, std::initializer_list<T> values) {
  UpdateMetadataOrDie(tag, std::vector<T>(values), &metadata);
}

// Copies the values, so they stay valid when the metadata changes or goes away.
template <typename T>
std::vector<T> ValuesOf(const zch::HalCameraMetadata& metadata, uint32_t tag) {
  const auto values = metadata.Get<T>(tag);
  return {values.begin(), values.end()};
}

// The default size is the one that DescribeSmallCamera publishes, so only tests about sizes need
// to give another.
inline zch::Stream YuvStream(int32_t id, uint32_t width = 64, uint32_t height = 48) {
  return {.id = id, .width = width, .height = height, .format = PixelFormat::YCBCR_420_888};
}

inline zch::Stream JpegStream(int32_t id) {
  return {.id = id,
          .width = 64,
          .height = 48,
          .format = PixelFormat::BLOB,
          .data_space = android::ui::Dataspace::JFIF,
          .buffer_size = 4096};
}

// A back camera with results in two parts. At 64 x 48 it delivers two YUV streams, a JPEG one and a raw one, and takes
// a RAW10 input.
inline void DescribeSmallCamera(CameraMetadata& characteristics) {
  Put<uint8_t>(characteristics, ANDROID_LENS_FACING, {ANDROID_LENS_FACING_BACK});
  // Records of format, width, height and direction, where 0 is an output and 1 an input.
  Put<int32_t>(characteristics, ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS,
               {35, 64, 48, 0, /**/ 33, 64, 48, 0, /**/ 37, 64, 48, 1});
  // Ordered as raw, processed and stalling streams: one raw, two YUV and one JPEG. A third YUV
  // stream on the same camera is one too many.
  Put<int32_t>(characteristics, ANDROID_REQUEST_MAX_NUM_OUTPUT_STREAMS, {1, 2, 1});
  Put<int32_t>(characteristics, ANDROID_REQUEST_PARTIAL_RESULT_COUNT, {2});
  Put<int32_t>(characteristics, ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, {0, 0, 4000, 3000});
  Put<float>(characteristics, ANDROID_CONTROL_ZOOM_RATIO_RANGE, {1, 10});
  Put<float>(characteristics, ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM, {10});
  Put<uint8_t>(characteristics, ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION, {0});
}

}  // namespace rezaz
