// What the sensor node tells the data dump about each exposure of a frame.
#pragma once

#include <cstdint>
#include <string_view>

#include "rezaz/api/image/color_filter_arrangement.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/opaque_metadata.h"
#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

struct SensorConfigMetadata : OpaqueMetadata {
  static constexpr std::string_view kName = "SensorConfig";

  ColorFilterArrangement color_filter_arrangement{};
  Size size;
  int32_t bit_depth = 0;
  bool zavav_enable = false;
  rezaz_api::ExposureMode exposure_mode{};
  double analog_gain = 1;
  double digital_gain = 1;
  uint32_t post_process = 0;  // of the sensor mode
};

struct SensorOutputMetadata : OpaqueMetadata {
  static constexpr std::string_view kName = "SensorOutput";

  uint32_t exposure_type = 0;  // 0 short or the only one, 1 medium, 2 long
};

}  // namespace rezaz
