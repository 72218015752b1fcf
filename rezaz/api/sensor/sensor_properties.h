// What a sensor driver knows about its sensor whatever the mode.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/time/time.h"

namespace rezaz_api {

// The exposures and gains that every mode of the sensor can honour.
struct SensorSettingsRange {
  Range<double> analog_gain{1, 1};
  Range<double> digital_gain{1, 1};
  Range<int32_t> exposure_linecount;
  Range<int64_t> exposure_time_ns;
  int32_t max_frame_length_lines = 0;
  int32_t max_linecount_normal = 0;  // largest line-count register value
  std::optional<double> vendor_tag_max_analog_gain;
};

std::ostream& operator<<(std::ostream& os, const SensorSettingsRange& range);

// Whether the sensor has one of the high-power modes.
struct SensorModeSupport {
  bool supported = false;
  std::vector<rezaz::Size> sizes;  // in which the sensor offers it
};

// How the sensor packs its phase detection. The views of the two halves of the lens come interleaved in one image; a
// sparse sensor sends a record for each window instead.
struct SensorPdFormat {
  rezaz::Size interleave_factor{2, 1};  // samples of the image for one of a view
  rezaz::Size binning_factor{1, 1};     // pixels of the picture for one of a view

  // These are for the records.
  int32_t records_offset = 0;  // bytes before the first
  int32_t disparity_bits = 10;
  int32_t confidence_bits = 10;
  int32_t full_confidence = 1;
  int32_t disparity_offset = 0;
  int32_t defocus_gain = 1;
};

// What a mode sends, at most.
struct SensorPictures {
  rezaz::Size size;
  float frame_rate = 0;  // frames a second
};

struct SensorStaticProperties {
  rezaz::Size pixel_array_size;  // default active array
  rezaz::Size active_array_size;
  std::optional<rezaz::Size> max_resolution_pixel_array_size;
  bool uses_first_sof_fence = false;
  bool immediate_stream_off = false;
  bool white_balance_hold = false;  // wrap white-balance writes in a group hold
  rezaz::Size wide_size;            // 16:9 at full width
  rezaz::Size binned_size;
  int32_t frame_delay = 1;  // frames until new settings apply
  SensorSettingsRange settings_range;
  int32_t exposure_line_step = 1;
  std::array<float, 2> physical_size_mm{};
  double white_level = 1023;
  std::array<double, 4> black_levels{};
  int64_t bits_per_pixel = 10;
  std::optional<int32_t> pd_pipeline_kind;  // absent: no phase-detection pipeline
  SensorPdFormat pd_format;
  std::string name;
  bool is_sync_master = false;
  bool supports_hw_sync = false;
  bool supports_dynamic_mipi_rate = false;
  bool supports_dynamic_dbr_rate = false;
  rezaz::Duration stream_on_latency;
  rezaz::Duration init_settle_time;
  rezaz::Duration lead_start_margin;
  SensorModeSupport dodud;
  SensorModeSupport vavuzad;
  bool zavav_supported = false;
  bool strobe_supported = false;  // the sensor fires the flash
  bool simple_fe_graph_default = false;
  std::optional<int32_t> pd_raw_height_factor;  // lines of a phase-detection RAW stream per line of the image
  std::vector<SensorPictures> pictures;         // of each mode

  // How the module is wired to the receiver.
  uint32_t csi_port = 0;
  int32_t csi_lane_count = 4;
  bool use_cphy = false;
};

}  // namespace rezaz_api
