#include "rezaz/utils/warp_mesh/roi_coord_conversion.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;
constexpr SizeF kReferenceFrame = {8192, 6144};

bool HasCells(const WarpMesh& mesh) {
  return mesh.size().width >= 2 && mesh.size().height >= 2 &&
         mesh.mesh().size() == WarpMesh::ExpectedMeshVectorSize(mesh.size());
}

PointF Displacement(const WarpMesh& mesh, int32_t column, int32_t row) {
  const int64_t index = int64_t{row} * mesh.size().width + column;
  return {mesh.mesh()[index], mesh.mesh()[mesh.vertex_count() + index]};
}

PointF Blend(PointF a, PointF b, float share) {
  return {(1 - share) * a.x + share * b.x, (1 - share) * a.y + share * b.y};
}

// Nothing is displaced outside the grid.
PointF SampleBilinear(const WarpMesh& mesh, double column, double row) {
  const int32_t last_column = mesh.size().width - 1;
  const int32_t last_row = mesh.size().height - 1;
  if (!(column >= 0 && column <= last_column && row >= 0 && row <= last_row)) return {};
  const auto left = static_cast<int32_t>(column);
  const auto top = static_cast<int32_t>(row);
  const auto along_row = [&](int32_t y) {
    return Blend(Displacement(mesh, left, y), Displacement(mesh, std::min(left + 1, last_column), y), column - left);
  };
  return Blend(along_row(top), along_row(std::min(top + 1, last_row)), row - top);
}

PointF NearestDisplacement(const WarpMesh* mesh, Size frame_size, PointF point) {
  if (mesh == nullptr || !HasCells(*mesh)) return {};
  const Rect covered = NormalizedRect::ToPixelRect(mesh->crop(), frame_size);
  const auto nearest = [](float offset, int32_t extent, int32_t vertices) {
    return std::clamp(SaturatingRound<int32_t>(offset / extent * vertices), 0, vertices - 1);
  };
  return Displacement(*mesh, nearest(point.x - covered.left(), covered.width(), mesh->size().width),
                      nearest(point.y - covered.top(), covered.height(), mesh->size().height));
}

// Both points are fractions of the frame.
PointF DisplaceThroughCell(const WarpMesh& mesh, PointF point) {
  if (!HasCells(mesh)) return point;
  const auto [columns, rows] = mesh.size();
  const int32_t left = std::clamp(SaturatingCast<int32_t>(point.x * columns), 0, columns - 2);
  const int32_t top = std::clamp(SaturatingCast<int32_t>(point.y * rows), 0, rows - 2);
  std::array<PointF, 4> sources, destinations;
  for (int corner = 0; corner < 4; ++corner) {
    const int32_t column = left + corner % 2;
    const int32_t row = top + corner / 2;
    const PointF shift = Displacement(mesh, column, row);
    sources[corner] = {static_cast<float>(column) / (columns - 1), static_cast<float>(row) / (rows - 1)};
    destinations[corner] = {sources[corner].x + shift.x / kReferenceFrame.width,
                            sources[corner].y + shift.y / kReferenceFrame.height};
  }
  return InterpolateInQuad(sources, destinations, point);
}

// Sends an offset from the frame's centre to the offset at which it samples.
struct LinearMap {
  PointF operator()(PointF p) const {
    if (degrees == 90) p = {p.y, -p.x};
    if (degrees == 180) p = {-p.x, -p.y};
    if (degrees == 270) p = {-p.y, p.x};
    return {p.x * scale.x, p.y * scale.y};
  }

  int32_t degrees = 0;
  PointF scale = {1, 1};
};

StatusOr<std::shared_ptr<WarpMesh>> TransformMesh(const WarpMesh& mesh, double width, double height,
                                                  const LinearMap& map, bool compose) {
  if (!HasCells(mesh)) return InvalidArgumentErrorBuilder() << "The mesh is not filled or has no cells: " << mesh;
  if (width == 0 || height == 0) return InvalidArgumentErrorBuilder() << "Empty frame: " << width << "x" << height;

  const int32_t last_column = mesh.size().width - 1;
  const int32_t last_row = mesh.size().height - 1;
  std::vector<float> values(mesh.mesh().size());
  int64_t index = 0;
  for (int32_t row = 0; row <= last_row; ++row) {
    for (int32_t column = 0; column <= last_column; ++column, ++index) {
      const PointF vertex = {static_cast<float>(std::trunc(column * width / last_column - width / 2)),
                             static_cast<float>(std::trunc(row * height / last_row - height / 2))};
      const PointF mapped = map(vertex);
      // In this order a point on the frame's edge lies exactly on the grid's, never a rounding error outside it.
      const PointF shift =
          compose ? SampleBilinear(mesh, (mapped.x / width + 0.5) * last_column, (mapped.y / height + 0.5) * last_row)
                  : PointF();
      values[index] = mapped.x + shift.x - vertex.x;
      values[mesh.vertex_count() + index] = mapped.y + shift.y - vertex.y;
    }
  }
  return std::make_shared<WarpMesh>(mesh.size(), std::move(values), mesh.crop());
}

NormalizedCrop Normalize(const RectF& rect, Size size) {
  return {rect.left() / size.width, rect.top() / size.height, rect.width() / size.width, rect.height() / size.height};
}

RectF PlaceInto(const NormalizedCrop& crop, const RectF& region) {
  const float left = region.left() + crop.x() * region.width();
  const float top = region.top() + crop.y() * region.height();
  return OrderedRect(left, top, left + crop.width() * region.width(), top + crop.height() * region.height());
}

RectF RectOf(const TrackingRoi& roi) { return roi.roi.value_or(RectF()); }

}  // namespace

StatusOr<std::shared_ptr<WarpMesh>> RotateWarpMesh(const WarpMesh& mesh, uint64_t frame_width, uint64_t frame_height,
                                                   int32_t degrees, bool keep_scale, bool compose, float scale_factor) {
  const PerfTrace trace(kTraceLevel, "RotateWarpMesh");
  if (degrees != 0 && degrees != 90 && degrees != 180 && degrees != 270) {
    return InvalidArgumentErrorBuilder() << "Unsupported rotation: " << degrees;
  }
  LinearMap map = {.degrees = degrees};
  if (degrees != 180 && !keep_scale) {
    const float aspect = static_cast<float>(frame_width) / static_cast<float>(frame_height);
    map.scale = {aspect, (scale_factor / aspect) * (scale_factor / aspect) * aspect};
  }
  return TransformMesh(mesh, frame_width, frame_height, map, compose);
}

StatusOr<std::shared_ptr<WarpMesh>> MirrorWarpMesh(const WarpMesh& mesh, uint64_t frame_width, uint64_t frame_height,
                                                   MirrorType type, bool compose) {
  const PerfTrace trace(kTraceLevel, "MirrorWarpMesh");
  LinearMap map;
  if (type == MirrorType::kMirrorAlongHeight) map.scale.x = -1;
  if (type == MirrorType::kMirrorAlongWidth) map.scale.y = -1;
  return TransformMesh(mesh, frame_width, frame_height, map, compose);
}

TrackingRoi MapRoiIntoScalerCrop(const Rect& scaler_crop_region, Size output_size, const TrackingRoi& roi) {
  const RectF crop = ToOrderedRectF(scaler_crop_region);
  if (crop.width() == 0 || crop.height() == 0) {
    LOG(WARNING) << "Invalid scaler_crop_region";
    return roi;
  }
  const std::optional<RectF> inside = IntersectRects(RectOf(roi), crop);
  if (!inside) {
    LOG_EVERY_N_SEC(INFO, 1) << "Tracking roi outside of scaler_crop_region";  // the subject has left the view
    return roi;
  }
  const float scale_x = output_size.width / crop.width();
  const float scale_y = output_size.height / crop.height();
  return {roi.id, OrderedRect(inside->left() * scale_x, inside->top() * scale_y, inside->right() * scale_x,
                              inside->bottom() * scale_y)};
}

RectF MapRoiBetweenRegions(const RectF& roi, const std::optional<Rect>& source_region,
                           const std::optional<RectF>& target_region, Size output_size, Size input_size) {
  if (!source_region || !target_region) return Normalize(roi, input_size).ToRectF(output_size);
  const RectF source = ToOrderedRectF(*source_region);
  const std::optional<RectF> inside = IntersectRects(roi, source);
  if (!inside || source.width() == 0 || source.height() == 0) return PlaceInto({0, 0, 0, 0}, *target_region);
  const Size source_size = {SaturatingCast<int32_t>(source.width()), SaturatingCast<int32_t>(source.height())};
  return PlaceInto(Normalize(*inside, source_size), *target_region);
}

TrackingRoi MapTrackingRoiBetweenRegions(const TrackingRoi& roi, const std::optional<Rect>& source_region,
                                         const std::optional<RectF>& target_region, Size output_size, Size input_size) {
  return {roi.id, MapRoiBetweenRegions(RectOf(roi), source_region, target_region, output_size, input_size)};
}

TrackingRoi MapRoiThroughEisCrop(const TrackingRoi& roi, const std::optional<Rect>& target_region,
                                 const std::optional<RectF>& eis_crop, Size roi_frame_size, Size output_size) {
  const NormalizedCrop region = Normalize(RectOf(roi), roi_frame_size);
  if (!target_region || !eis_crop) return {roi.id, region.ToRectF(output_size)};
  NormalizedCrop window = Normalize(*eis_crop, roi_frame_size);
  if (window.width() == 0 || window.height() == 0) {
    LOG_EVERY_N_SEC(WARNING, 5) << "The eis crop region has width " << window.width() << " and height "
                                << window.height();
    window = NormalizedCrop();
  }
  return {roi.id, PlaceInto(region.RelativeTo(window), ToOrderedRectF(*target_region))};
}

TrackingRoi ConvertUnstabilizedRoi(const WarpMesh* mesh, const NormalizedCrop& window_crop, Size full_frame_size,
                                   const TrackingRoi& roi, bool quiet) {
  if (window_crop.width() == 0 || window_crop.height() == 0) return {roi.id, RectOf(roi)};
  const Rect window = NormalizedRect::ToPixelRect(window_crop, full_frame_size);
  const Size window_size = {window.width(), window.height()};
  const RectF unstabilized = Normalize(RectOf(roi), full_frame_size).RelativeTo(window_crop).ToRectF(window_size);

  const auto stabilize = [&](PointF corner) {
    const PointF shift = NearestDisplacement(mesh, window_size, corner);
    return PointF{corner.x - shift.x * window_size.width / kReferenceFrame.width,
                  corner.y - shift.y * window_size.height / kReferenceFrame.height};
  };
  const PointF first = stabilize({unstabilized.left(), unstabilized.top()});
  const PointF second = stabilize({unstabilized.right(), unstabilized.bottom()});
  const RectF stabilized = OrderedRect(first.x, first.y, second.x, second.y);
  const RectF result(stabilized.left() + window.left(), stabilized.top() + window.top(),
                     stabilized.right() + window.left(), stabilized.bottom() + window.top());
  if (!quiet) {
    LOG(INFO) << "full_yuv_crop_rect = " << window << "; itsc_unstab_roi = " << unstabilized
              << "; itsc_stab_roi = " << stabilized
              << "; itsc_window_crop = " << Normalize(ToOrderedRectF(window), full_frame_size)
              << "; output_tracking_roi.roi = " << result;
  }
  return {roi.id, result};
}

Rect ConvertStabilizedRoiToInputFrame(Size input_frame_size, const Rect& sensor_crop_region, Size scaler_crop_size,
                                      Size active_array_size, PointF roi_center, SizeF roi_size,
                                      const WarpMesh* warp_mesh, bool use_delta_mesh, float eis_crop_ratio,
                                      bool digital_zoom_only, bool quiet) {
  CHECK(warp_mesh != nullptr);
  if (!quiet) {
    LOG(INFO) << "; input_frame_size = " << input_frame_size << "; sensor_crop_region = " << sensor_crop_region
              << "; scaler_crop_size = " << scaler_crop_size << "; active_array_size = " << active_array_size
              << "; stabilized_roi_center_norm = " << roi_center << "; stabilized_roi_size = " << roi_size
              << "; use_delta_mesh = " << use_delta_mesh << "; using_digital_zoom_only = " << digital_zoom_only
              << "; eis_crop_ratio = " << eis_crop_ratio;
  }
  const float border = digital_zoom_only ? 0 : eis_crop_ratio;
  const auto into_sensor_crop = [&](float fraction, float scaler_extent, float sensor_extent) {
    const float in_scaler_crop = border * scaler_extent + (1 - 2 * border) * fraction * scaler_extent;
    return (in_scaler_crop + (sensor_extent - scaler_extent) / 2) / sensor_extent;
  };
  const RectF sensor = ToOrderedRectF(sensor_crop_region);
  const PointF source =
      DisplaceThroughCell(*warp_mesh, {into_sensor_crop(roi_center.x, scaler_crop_size.width, sensor.width()),
                                       into_sensor_crop(roi_center.y, scaler_crop_size.height, sensor.height())});

  const PointF center = {source.x * input_frame_size.width, source.y * input_frame_size.height};
  const SizeF size = {roi_size.width / sensor.width() * input_frame_size.width,
                      roi_size.height / sensor.height() * input_frame_size.height};
  const double left = std::trunc(center.x - 0.5 * size.width);
  const double top = std::trunc(center.y - 0.5 * size.height);
  const Rect result = OrderedRect(SaturatingCast<int32_t>(left), SaturatingCast<int32_t>(top),
                                  SaturatingCast<int32_t>(left + std::trunc(size.width)),
                                  SaturatingCast<int32_t>(top + std::trunc(size.height)));
  if (!quiet) {
    LOG(INFO) << "roi_center_in_input_frame = " << center << "; roi_size_in_input_frame = " << size
              << "; Converted ROI = " << result;
  }
  return result;
}

PointF InterpolateInQuad(const std::array<PointF, 4>& src_vertices, const std::array<PointF, 4>& dst_vertices,
                         PointF point) {
  CHECK_EQ(src_vertices[0].x, src_vertices[2].x);
  CHECK_EQ(src_vertices[1].x, src_vertices[3].x);
  CHECK_EQ(src_vertices[0].y, src_vertices[1].y);
  CHECK_EQ(src_vertices[2].y, src_vertices[3].y);
  const float u = (point.x - src_vertices[0].x) / (src_vertices[1].x - src_vertices[0].x);
  const float v = (point.y - src_vertices[0].y) / (src_vertices[2].y - src_vertices[0].y);
  return Blend(Blend(dst_vertices[0], dst_vertices[1], u), Blend(dst_vertices[2], dst_vertices[3], u), v);
}

}  // namespace rezaz
