// Moves the crop and the metering regions of a request, which are in pixels of the camera's active array, into those of
// the sensor mode. Whatever numbers an application sends, the results are finite and have ordered corners.
#pragma once

#include <optional>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

struct RegionMapping {
  Size active_array_size;
  Size sensor_mode_size;
  // With both, the picture shows the first where the sensor has the second, and regions move with it.
  std::optional<RectF> crop_region;  // active-array pixels
  std::optional<RectF> eis_window;   // sensor-mode pixels
};

// None unless the request has its four values.
std::optional<RectF> ReadCropRegion(const CameraMetadata& settings);

RectF ConvertRegionToSensorMode(const RectF& region, const RegionMapping& mapping);

// One for every five values of the tag.
std::vector<MeteringRegion> GetMeteringRegions(Tag<int32_t> tag, const CameraMetadata& settings,
                                               const RegionMapping& mapping);

}  // namespace rezaz
