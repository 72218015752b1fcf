// What a tuning point keeps of its frame's sensor, lens and stream. The tuning node fills these records.
#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/sensor_mode.h"

namespace rezaz {

struct TuningSensorModeInfo {
  std::string DebugStr() const;

  Size output_image_size;
  rezaz_api::Range<float> frame_rate_range;  // of the sensor mode
  rezaz_api::Range<float> requested_fps_range;
  rezaz_api::BinningFactor binning_factor;
  NormalizedCrop sensor_crop;  // what the mode reads of the active array
  uint32_t post_process = rezaz_api::kPostProcessNone;
};

struct TuningSensorState {
  TuningSensorModeInfo sensor_mode;
  Size stream_size;  // of the stream that the frame is tuned for
  ModuleSpec module_spec;
  LensDescription lens;
};

struct TuningStreamInfo {
  int64_t hal_pixel_format = 0;
  Size size;
  uint32_t usage = 0;
};

}  // namespace rezaz
