// The geometry of each physical camera of a logical camera, and how its pixels map to those of the others.
#pragma once

#include <map>
#include <optional>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {

struct CameraModel {
  Size size() const { return {active_array_size.width(), active_array_size.height()}; }

  Rect active_array_size;
  std::optional<Rect> active_array_size_max_resolution;    // only in sessions with such a stream
  std::optional<RegionOfInterest> adjusted_active_region;  // cut to the logical camera's shape, where that differs
  float focal_length = 0;                                  // mm
  float sensor_width_over_focal_length = 0;
  SizeF physical_size;  // mm
  PointF pixel_pitch;   // mm
  bool af_supported = false;
  CameraId camera_id;
  std::map<CameraId, FovMappingParams> camera_fov_mapping_to_others;  // and to itself
};

struct CameraModelMap : std::map<CameraId, CameraModel> {};

struct MaxResolutionUse {
  bool has_stream = false;
  bool whole_session = false;  // coordinates are those of the full-resolution arrays
};

// Fatal when a camera lacks the full-resolution array that the session needs.
CameraModelMap BuildCameraModelMap(Span<const CameraId> cameras, const CameraCharacteristics& logical,
                                   const CameraId& default_camera, MaxResolutionUse max_resolution = {});

}  // namespace rezaz
