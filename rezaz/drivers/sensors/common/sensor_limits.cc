#include "rezaz/drivers/sensors/common/sensor_limits.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

using rezaz_api::SensorMode;

Duration GetLineTime(const SensorMode& mode) {
  return Seconds(static_cast<double>(mode.line_length_pixels) / static_cast<double>(mode.pixel_rate_vt));
}

double GetDoubleLineTimeNs(const SensorMode& mode) {
  return mode.line_length_pixels * 1e9 / static_cast<double>(mode.pixel_rate_vt);
}

int32_t GetEmbeddedDataLines(const rezaz_api::SensorOutput& output) {
  return output.embedded_data ? output.embedded_data->size.height : 0;
}

uint32_t GetMaxIntegrationLines(const SensorMode& mode, uint32_t frame_length_lines) {
  const auto& [line_unit, extra_units, unit_divisor] = mode.integration_reserve;
  const int32_t images = mode.output.second_image ? 2 : 1;
  const int32_t reserve = unit_divisor == 0 ? 0 : line_unit * (images + extra_units) / unit_divisor;
  const uint32_t unexposed = GetEmbeddedDataLines(mode.output) + reserve + kFrameOverheadLines;
  return frame_length_lines - std::min(unexposed, frame_length_lines);
}

uint32_t GetMinimumLineCount(const SensorMode& mode) {
  const auto& [line_base, line_offset, offset_divisor] = mode.minimum_lines;
  return std::max(0, line_base - (offset_divisor == 0 ? 0 : line_offset / offset_divisor));
}

int64_t GetMinFrameLengthLine(const ExposureLineCounts& line_counts, int64_t margin) {
  return std::accumulate(line_counts.begin(), line_counts.end(), margin);
}

rezaz_api::Range<int64_t> GetExposureTimeRange(std::span<const SensorMode> modes, int32_t min_linecount,
                                               int32_t max_linecount) {
  CHECK(min_linecount >= 0);
  CHECK(max_linecount >= 0);
  CHECK(modes.size() > 0);
  const auto [fastest, slowest] = std::ranges::minmax_element(modes, {}, GetDoubleLineTimeNs);
  const auto min_exposure_time = SaturatingCast<int64_t>(GetDoubleLineTimeNs(*slowest) * min_linecount);
  const auto max_exposure_time = SaturatingCast<int64_t>(GetDoubleLineTimeNs(*fastest) * max_linecount);
  CHECK(min_exposure_time <= max_exposure_time) << "There is no intersection of all sensor modes' exposure time range";
  return {min_exposure_time, max_exposure_time};
}

rezaz_api::SensorSettingsRange ComputeSensorSettingsRange(std::string_view name, CameraPosition position,
                                                          std::span<const SensorMode> modes,
                                                          const SensorSettingsRangeParams& params) {
  CHECK(params.minimum_exposure_linecount > 0)
      << name << " Invalid minimum_exposure_linecount setting: " << params.minimum_exposure_linecount;
  CHECK(params.max_linecount_normal > 0) << name
                                         << " Invalid max_linecount_normal setting: " << params.max_linecount_normal;
  CHECK(modes.size() > 0) << name << " No mode is defined.";

  int32_t largest_minimum_exposure_linecount = params.minimum_exposure_linecount;
  int32_t largest_margin = 0;
  int64_t min_exposure_time = 0;
  double shortest_line_ns = std::numeric_limits<double>::infinity();
  for (const SensorMode& mode : modes) {
    LOG(VERBOSE) << name << " mode " << &mode - modes.data() << " GetDoubleLineTimeNs : " << GetDoubleLineTimeNs(mode)
                 << " GetLineTime : " << GetLineTime(mode);
    const double line_ns = std::max(GetDoubleLineTimeNs(mode), ToDoubleNanoseconds(GetLineTime(mode)));
    if (&mode == modes.data()) {
      LOG(VERBOSE) << name << " mode 0 init max_integration_time_margin " << mode.max_integration_time_margin
                   << " line_time " << line_ns;
    }
    const int32_t min_lines = mode.min_exposure_linecount.value_or(params.minimum_exposure_linecount);
    largest_minimum_exposure_linecount = std::max(largest_minimum_exposure_linecount, min_lines);
    largest_margin = std::max(largest_margin, mode.max_integration_time_margin);
    min_exposure_time = std::max(min_exposure_time, SaturatingCast<int64_t>(line_ns * min_lines));
    shortest_line_ns = std::min(shortest_line_ns, line_ns);
  }

  // Rounded up, so that the target is reached.
  const double max_exposure_time_target = ToDoubleNanoseconds(Seconds(IsFrontPosition(position) ? 1 : 16));
  const auto max_exposure_time_linecount =
      SaturatingCast<int32_t>(std::ceil(max_exposure_time_target / shortest_line_ns));
  const auto max_exposure_time = SaturatingCast<int64_t>(shortest_line_ns * max_exposure_time_linecount);
  CHECK(largest_minimum_exposure_linecount <= max_exposure_time_linecount)
      << name << " Invalid result exposure time line count range {" << largest_minimum_exposure_linecount << ", "
      << max_exposure_time_linecount << "}";
  CHECK(min_exposure_time <= max_exposure_time)
      << name << " There is no intersection of all sensor modes' exposure time range";

  const rezaz_api::SensorSettingsRange range = {
      .analog_gain = params.analog_gain,
      .digital_gain = params.digital_gain,
      .exposure_linecount = {params.minimum_exposure_linecount, max_exposure_time_linecount},
      .exposure_time_ns = {min_exposure_time, max_exposure_time},
      .max_frame_length_lines = largest_margin + max_exposure_time_linecount,
      .max_linecount_normal = params.max_linecount_normal,
      .vendor_tag_max_analog_gain = params.vendor_tag_max_analog_gain,
  };
  LOG(VERBOSE) << name << " SensorSettingsRange calculation result: " << range;
  return range;
}

std::array<float, 2> PixelArrayToPhysicalSize(Size pixels, double pixel_pitch_um) {
  const auto millimetres = [&](int32_t count) { return static_cast<float>(count * pixel_pitch_um / 1000); };
  return {millimetres(pixels.width), millimetres(pixels.height)};
}

bool IsFrontPosition(CameraPosition position) {
  return position == CameraPosition::kFront || position == CameraPosition::kFrontInner ||
         position == CameraPosition::kFrontOuter;
}

}  // namespace rezaz
