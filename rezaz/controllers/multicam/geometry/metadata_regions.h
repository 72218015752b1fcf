// Reads and moves the crop, the metering regions and the rectangles of requests and results.
#pragma once

#include <cstdint>

#include "absl/functional/function_ref.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/multicam/geometry/camera_model.h"

namespace rezaz {

using RectMap = absl::FunctionRef<Rect(const Rect&)>;

// Coordinates are cut to what no sum or difference of two overflows.
StatusOr<Rect> GetCropRegion(const CameraMetadata& metadata);
void SetCropRegion(const Rect& crop, CameraMetadata& metadata);

// Of a crop of that size; the edge that leaves less of the array out decides.
float ComputeZoomRatio(Size active_array, Size crop);
Status UpdateZoomRatioFromCropRegion(Size active_array, CameraMetadata& metadata);

// Replace every rectangle, handed over with ordered corners, by its image. Values after the last whole group go.
void TransformMeteringRegions(Tag<int32_t> tag, RectMap map, CameraMetadata& metadata);
void TransformAllMeteringRegions(RectMap map, CameraMetadata& metadata);  // of focus, exposure and white balance
void TransformSubjectRectangles(RectMap map, CameraMetadata& metadata);   // of faces, pets and parts of subjects

// Moves them into the array, and cuts what still sticks out.
Status ClampCropAndRegionsToActiveArray(Size active_array, CameraMetadata& metadata);

// Where the middle of a result's warp mesh lies from the middle of the array.
StatusOr<PointF> GetMeshWarpOffset(const CameraMetadata& result, const CameraModel& model);

// Unless the mode asks for the mesh.
void RemoveMeshWarpTags(CameraMetadata& result);

}  // namespace rezaz
