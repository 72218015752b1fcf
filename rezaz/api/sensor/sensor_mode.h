// The modes of an image sensor: as its driver's table lists them, and as the rest of the program sees the one that
// runs.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/csi_data_type.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/time/time.h"

namespace rezaz_api {

// One stream on the sensor's link.
struct SensorImage {
  rezaz::Size size;  // pixels
  CsiDataType data_type = CsiDataType::kNone;
  uint32_t virtual_channel = 0;
  friend bool operator==(const SensorImage&, const SensorImage&) = default;
};

// Everything that a sensor sends for one frame. An absent stream is switched off.
struct SensorOutput {
  SensorImage image;                        // Bayer image of the first exposure
  std::optional<SensorImage> second_image;  // further exposures of multi-image modes
  std::optional<SensorImage> third_image;
  std::optional<SensorImage> pd;  // dual phase detection
  std::optional<SensorImage> vertical_pd;
  std::optional<SensorImage> sparse_pd;
  std::optional<SensorImage> embedded_data;
  std::optional<uint8_t> mode_id;
  bool HasPd() const { return pd || vertical_pd || sparse_pd; }
  friend bool operator==(const SensorOutput&, const SensorOutput&) = default;
};

// What the sensor does to its pixels before it sends them; the bits of `post_process`.
enum SensorPostProcess : uint32_t {
  kPostProcessNone = 0x00,
  kPostProcessWhiteBalance = 0x01,          // the sensor applies white-balance gains
  kPostProcessRemosaicWhiteBalance = 0x02,  // ... remosaic white-balance gains
  kPostProcessQuadBayer = 0x04,             // full resolution: statistics run at half size
  kPostProcessZavav = 0x08,                 // merges several exposures
  kPostProcessDodud = 0x10,                 // reads the pixels with a low and a high gain
  kPostProcessVavuzad = 0x20,               // reads the pixels with a low and a high gain, in another way
  kPostProcessMultiframeHdr = 0x40,
};

struct BinningFactor {
  int32_t x = 1;
  int32_t y = 1;
  friend bool operator==(const BinningFactor&, const BinningFactor&) = default;
};

std::ostream& operator<<(std::ostream& os, const BinningFactor& factor);  // {x: X, y: Y}

struct SensorRegisterSetting {
  uint64_t address = 0;  // all ones: wait `value` microseconds
  uint64_t value = 0;
};

using SensorRegisterSettings = std::vector<SensorRegisterSetting>;

// What a shutter notification needs of the mode.
struct SensorFrameTimingInfo {
  SensorExposureOrder exposure_order = SensorExposureOrder::kUnset;
  rezaz::Duration first_exposure_start_offset;
  rezaz::Duration exposure_end_offset;
  rezaz::Duration exposure_end_shift;
  rezaz::Duration last_exposure_readout_delay;
  rezaz::Duration first_exposure_readout_delay;
};

// The registers that switch a streaming sensor from another mode to this one.
struct SensorTransition {
  SensorRegisterSettings settings;
  std::optional<int32_t> source_mode_index;  // into the driver's GetModes()
  std::optional<SensorOutput> output;
  SensorRegisterSettings post_switch_settings;  // written one frame later
};

struct SensorVirtualTransitionSetting {
  SensorRegisterSettings to_physical;
  SensorRegisterSettings to_virtual;
};

// A second link rate, to get out of the way of a radio. A value of 0 keeps the mode's own.
struct SensorAlternativeMipiRate {
  SensorRegisterSettings settings;
  int64_t pixel_rate_vt = 0;
  int64_t pixel_rate_output = 0;
  int32_t horizontal_blanking = 0;
  int32_t vertical_blanking = 0;
  int32_t frame_length_lines = 0;
  int32_t max_integration_time_margin = 0;
};

struct SensorAlternativeDbrRate {
  SensorRegisterSettings settings;
  float rate_mhz = 0;
};

// One row of a sensor driver's mode table.
struct SensorMode {
  SensorOutput output;
  std::optional<SensorOutput> alternative_output;  // of the virtual camera
  Range<float> frame_rate_range;                   // frames per second
  BinningFactor binning_factor;
  rezaz::Point readout_start;       // in the active array
  rezaz::Point readout_step{1, 1};  // signed: negative for a mirrored readout
  uint32_t exposure_count = 1;
  uint32_t post_process = kPostProcessNone;
  int32_t transition_kind = 0;  // 1: the mode carries a transition output
  std::vector<SensorTransition> transition_info;
  std::optional<SensorVirtualTransitionSetting> virtual_transition_setting;
  std::optional<bool> virtual_state;  // state after loading the mode
  bool transit_during_streaming = false;
  bool is_face_auth = false;
  bool is_specific_aspect_ratio = false;
  bool pd_marker = false;  // also counts as having phase detection
  bool uses_pdaf_calibration_type_3 = false;

  int32_t horizontal_blanking = 0;  // pixels; 0 = computed by the driver
  int32_t vertical_blanking = 0;    // lines; 0 = computed by the driver
  int32_t frame_length_lines = 0;
  int32_t line_length_pixels = 0;
  int64_t pixel_rate_vt = 0;                // pixels per second, video timing
  int64_t pixel_rate_output = 0;            // pixels per second on the link
  int32_t readout_line_count = 0;           // 0 = output height
  int32_t max_integration_time_margin = 0;  // lines
  std::optional<int32_t> min_exposure_linecount;
  // Lines at the end of a frame that cannot be exposed; a divisor of 0 drops the term.
  struct {
    int32_t line_unit = 0;
    int32_t extra_units = 0;
    int32_t unit_divisor = 0;
  } integration_reserve;
  // The shortest exposure is line_base - line_offset / offset_divisor lines.
  struct {
    int32_t line_base = 0;
    int32_t line_offset = 0;
    int32_t offset_divisor = 0;
  } minimum_lines;
  int32_t clock_divider = 0;
  int32_t pipeline_delay = 0;  // frames

  std::optional<Range<double>> analog_gain_range;
  std::optional<double> low_high_gain_ratio;
  SensorRegisterSettings settings;
  std::optional<SensorAlternativeMipiRate> alternative_mipi;
  std::optional<SensorAlternativeDbrRate> alternative_dbr;
  float dbr_rate_mhz = 0;

  SensorFrameTimingInfo frame_timing;
  int64_t timestamp_offset = 0;              // ns, added to shutter timestamps
  int64_t short_frame_timestamp_offset = 0;  // ns, for frames shorter than 20 ms
  bool use_short_frame_timestamp_offset = false;
};

// The mode a sensor runs in, as the driver derived it; copied into nodes and algorithms.
struct SensorModeInfo {
  std::string name;               // the sensor's name
  rezaz::Size active_array_size;  // of the mode's resolution
  std::optional<rezaz::Size> max_resolution_active_array_size;
  SensorOutput output;
  int32_t bits_per_pixel = 10;
  rezaz::Point crop_offset;  // active-array pixels: the corner nearest to the array's first pixel
  rezaz::Point readout_step{1, 1};
  rezaz::Size region_size;  // read out region before border removal
  rezaz::Point border_offset;
  BinningFactor binning_factor;
  uint32_t exposure_count = 1;
  uint32_t post_process = kPostProcessNone;
  SensorFrameTimingInfo frame_timing;
  uint32_t mode_index = 0;
  int32_t transition_kind = 0;
  bool transit_during_streaming = false;
  bool is_raw_stream = false;
  bool uses_pdaf_calibration_type_3 = false;
  int32_t pipeline_delay = 0;

  rezaz::Duration line_time;
  rezaz::Duration rolling_shutter_skew;  // readout duration: first to last row
  int32_t readout_line_count = 0;
  int32_t horizontal_blanking = 0;
  int32_t vertical_blanking = 0;
  int32_t frame_length_lines = 0;
  int32_t frame_lines_for_required_fps = 0;
  int32_t max_integration_time_margin = 0;
  int32_t line_length_pixels = 0;
  Range<float> frame_rate_range;
  Range<float> requested_fps_range;
  double mipi_rate = 0;  // bits (C-PHY: symbols) per second and lane
  float dbr_rate_mhz = 0;
  Range<double> analog_gain_range{1, 1};
  Range<double> digital_gain_range{1, 1};
  std::optional<double> low_high_gain_ratio;
  SensorRegisterSettings alternative_mipi_settings;  // when in use

  std::vector<SensorOutput> alternative_outputs;  // transition outputs

  ExposureMode GetExposureMode() const { return static_cast<ExposureMode>(exposure_count - 1); }
};

}  // namespace rezaz_api
