// Derives warp meshes that rotate or mirror, for the mesh-warp node, and follows regions of interest through crops and
// meshes, for tracking and 3A.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/roi_tracking_types.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/warp_mesh.h"

namespace rezaz {

// New meshes of the size and crop of `mesh`, with displacements in units of the frame size given. `compose`: on top of
// what `mesh` does. Without `keep_scale` the picture is stretched so that a quarter turn fills the frame, vertically
// also by the square of `scale_factor`.
// InvalidArgument for an angle that is no quarter turn, an empty frame, and a mesh that is unfilled or under 2 by 2.
StatusOr<std::shared_ptr<WarpMesh>> RotateWarpMesh(const WarpMesh& mesh, uint64_t frame_width, uint64_t frame_height,
                                                   int32_t degrees, bool keep_scale, bool compose, float scale_factor);
StatusOr<std::shared_ptr<WarpMesh>> MirrorWarpMesh(const WarpMesh& mesh, uint64_t frame_width, uint64_t frame_height,
                                                   MirrorType type, bool compose);

// The conversions below keep a region's id and take a missing rectangle for one of zeros. They read displacements in
// units of a frame of 8192 by 6144; a mesh that is unfilled or too small displaces nothing.

// From the active array into the output of a scaler, clipped. Unchanged when it lies outside the crop.
TrackingRoi MapRoiIntoScalerCrop(const Rect& scaler_crop_region, Size output_size, const TrackingRoi& roi);

// Puts the part inside the source region at the same place of the target region. Unless both are given, scales from
// the input size to the output size.
RectF MapRoiBetweenRegions(const RectF& roi, const std::optional<Rect>& source_region,
                           const std::optional<RectF>& target_region, Size output_size, Size input_size);
TrackingRoi MapTrackingRoiBetweenRegions(const TrackingRoi& roi, const std::optional<Rect>& source_region,
                                         const std::optional<RectF>& target_region, Size output_size, Size input_size);

// From the stabilisation crop into the target region, not clipped. Unless both are given, scales to the output size.
TrackingRoi MapRoiThroughEisCrop(const TrackingRoi& roi, const std::optional<Rect>& target_region,
                                 const std::optional<RectF>& eis_crop, Size roi_frame_size, Size output_size);

// Where a region of the active array appears once `mesh`, which may be null, has warped the window.
TrackingRoi ConvertUnstabilizedRoi(const WarpMesh* mesh, const NormalizedCrop& window_crop, Size full_frame_size,
                                   const TrackingRoi& roi, bool quiet);

// The way back. `roi_center`: fractions of the stabilised output; `eis_crop_ratio`: what stabilisation cuts off on each
// side. The active array and `use_delta_mesh` are logged only. A null mesh is fatal.
Rect ConvertStabilizedRoiToInputFrame(Size input_frame_size, const Rect& sensor_crop_region, Size scaler_crop_size,
                                      Size active_array_size, PointF roi_center, SizeF roi_size,
                                      const WarpMesh* warp_mesh, bool use_delta_mesh, float eis_crop_ratio,
                                      bool digital_zoom_only, bool quiet);

// Bilinear, and extrapolating. Corners in the order top left, top right, bottom left, bottom right; fatal unless the
// source is an upright rectangle.
PointF InterpolateInQuad(const std::array<PointF, 4>& src_vertices, const std::array<PointF, 4>& dst_vertices,
                         PointF point);

}  // namespace rezaz
