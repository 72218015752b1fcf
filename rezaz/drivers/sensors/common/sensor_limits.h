// Line times, and the limits of exposure that follow from a sensor's modes. Tables that contradict themselves are
// fatal.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/memory/exposure_set_base.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_properties.h"

namespace rezaz {

inline constexpr int32_t kFrameOverheadLines = 4;

Duration GetLineTime(const rezaz_api::SensorMode& mode);  // to a quarter of a nanosecond
double GetDoubleLineTimeNs(const rezaz_api::SensorMode& mode);
int32_t GetEmbeddedDataLines(const rezaz_api::SensorOutput& output);
// Only tests call these two.
uint32_t GetMaxIntegrationLines(const rezaz_api::SensorMode& mode, uint32_t frame_length_lines);
uint32_t GetMinimumLineCount(const rezaz_api::SensorMode& mode);

using ExposureLineCounts = ExposureSetBase<int64_t>;  // not shifted

// The exposures of a frame follow each other, and leave `margin` lines free.
int64_t GetMinFrameLengthLine(const ExposureLineCounts& line_counts, int64_t margin);

// The times, in nanoseconds, that every mode reaches with these line counts.
rezaz_api::Range<int64_t> GetExposureTimeRange(std::span<const rezaz_api::SensorMode> modes, int32_t min_linecount,
                                               int32_t max_linecount);

struct SensorSettingsRangeParams {
  rezaz_api::Range<double> analog_gain;
  rezaz_api::Range<double> digital_gain;
  int32_t max_linecount_normal = 0;        // the largest value of a line-count register
  int32_t minimum_exposure_linecount = 0;  // unless a mode has its own
  std::optional<double> vendor_tag_max_analog_gain;
};

// Allows exposures of 1 s on front cameras and 16 s on the others.
rezaz_api::SensorSettingsRange ComputeSensorSettingsRange(std::string_view name, CameraPosition position,
                                                          std::span<const rezaz_api::SensorMode> modes,
                                                          const SensorSettingsRangeParams& params);

// Width and height in millimetres.
std::array<float, 2> PixelArrayToPhysicalSize(Size pixels, double pixel_pitch_um);

bool IsFrontPosition(CameraPosition position);

}  // namespace rezaz
