// Moves the crop and the metering regions of a request from pixels of the active array that the camera publishes into
// those of the sensor mode's, which is larger in a mode of maximum resolution. Whatever numbers an application sends,
// the results are finite and have ordered corners.
#pragma once

#include <optional>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

struct RegionMapping {
  Size active_array_size;  // that the camera publishes
  Size sensor_mode_size;   // the active array of the sensor mode
  // With both, the picture shows the first where the sensor has the second, and regions move with it.
  std::optional<RectF> crop_region;  // in pixels of the published active array
  std::optional<RectF> eis_window;   // in pixels of the sensor mode's
};

// None unless the request has its four values.
std::optional<RectF> ReadCropRegion(const CameraMetadata& settings);

RectF ConvertRegionToSensorMode(const RectF& region, const RegionMapping& mapping);

// One for every five values of the tag.
std::vector<MeteringRegion> GetMeteringRegions(Tag<int32_t> tag, const CameraMetadata& settings,
                                               const RegionMapping& mapping);

}  // namespace rezaz
