// Moves the regions of a request into the coordinates that the 3A algorithms work in. There are three: pixels of the
// active array, in which requests speak; pixels of the sensor's output, after its crop and binning; and fractions of a
// base rectangle. Results have ordered corners, and rectangles that only touch do not overlap. Metadata may be null.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/sensor_mode.h"

namespace rezaz {

inline Point GetBinning(const rezaz_api::SensorModeInfo& mode) {
  return {mode.binning_factor.x, mode.binning_factor.y};
}

RectF GetBounds(Size size);
// About its centre.
RectF ScaleRect(const RectF& rect, float factor);

// Whether the size and the binning are all positive.
bool ValidateRoiConfiguration(Size active_array_size, Point binning);

// What a request asks for, in active-array pixels.
std::optional<RectF> GetScalerCropRegion(const CameraMetadata* metadata);
// The override if it has an area and no negative corner, else the crop region; clipped to the active array.
std::optional<RectF> GetCropWindow(const std::optional<RectF>& override_window, const CameraMetadata* metadata,
                                   Size active_array_size);
std::vector<MeteringRegion> ParseMeteringRegions(const CameraMetadata* metadata, uint32_t tag, bool first_only);

// Beyond this zoom the picture shows less than the crop window, and regions shrink with it.
inline constexpr float kMaxUnscaledRoiZoom = 30;
std::optional<float> GetRoiScaleValue(const CameraMetadata* metadata);
// `roi` shrunk for a zoom of `value`, in sensor-output pixels; `default_roi` when there is nothing to shrink.
RectF ScaleRoiByValue(std::optional<float> value, const std::optional<RectF>& roi, Point binning, Point origin,
                      const RectF& default_roi);

// The part of `region` inside `base`, in fractions of `base`.
std::optional<RectF> MapAndNormalizeToRegion(const RectF& region, const RectF& base);
// Disabled for a weight of 0; none for a region outside the crop window.
std::optional<AeTouchRoi> ParseAeTouchRoi(const MeteringRegion& touch, const RectF& crop_window);

// The part of the active array that a centred readout of `size` with that binning covers.
RectF MakeCenteredRect(Size full_size, Size size, Point factor);
// Both clip to the crop, which is in active-array pixels, and give all zeros for a rectangle outside it.
RectF MapActiveArrayToSensorOutput(const RectF& rect, const RectF& sensor_crop, Point binning);
RectF MapSensorOutputToActiveArray(const RectF& rect, const RectF& crop, Point binning, Point offset);

// A centred grid of 64 x 48 cells whose sides are even and at least 8 pixels.
struct StatsGridRoi {
  RectF rect;
  Size cell_size;
};
StatsGridRoi MakeStatsGridRoi(Size image_size);
// Such a grid over a crop window, in sensor-output pixels and cut at the image's edge; without one, the whole image.
RectF ComputeAeStatsRoi(const std::optional<RectF>& crop_window, Size output_size, Point binning, Point origin);

enum class RoiFrame { kUndefined = 0, kActiveArray = 1, kSensorOutput = 2 };
void LogRoiDebug(std::string_view label, const std::optional<RectF>& rect, RoiFrame frame);

}  // namespace rezaz
