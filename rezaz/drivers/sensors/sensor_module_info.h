// What a product says of each of its sensor modules, and the options with which the device context makes their drivers.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/image/color_filter_arrangement.h"
#include "rezaz/products/peripheral_prober/probe_spec.h"
#include "rezaz/qmis/qmis_event.h"
#include "rezaz/utils/sensor_listener/sensor_vsync_reader.h"

namespace rezaz {

struct NoiseProfile {
  std::array<double, 16> coefficients{};  // four for each colour channel
  int32_t iso_min = 0;
  int32_t iso_max = 0;  // included
};

// One sensor and the module that it sits in.
struct SensorModuleInfo {
  std::string name;          // of the module
  std::string variant_name;  // selects the sensor driver's tables
  std::string eeprom_name;   // for the reader; the driver comes from the module's eeprom_entries
  ModuleSpec module_spec;
  int32_t csi_lane_count = 4;
  bool use_cphy = false;
  // No module sets these two, and nothing reads them.
  uint32_t high_frame_rate_batch_size = 1;
  bool batches_high_frame_rate = false;
  std::vector<NoiseProfile> noise_profiles;
  std::optional<std::vector<NoiseProfile>> dodud_noise_profiles;
  bool prefers_unbinned_exact_mode = false;
  float mode_size_tolerance = 0;
  bool load_settings_in_early_stage = false;
  bool keep_powered_until_close = false;
  bool needs_extra_stream_on_delay = false;  // not read yet, and no module sets it
  bool supports_suspend = false;
  bool supports_fast_standby = false;
  uint32_t max_burst_bytes = 256;
  bool retry_read_sensor_id = false;
  bool supports_xtc = false;

  LensDescription lens;
  int32_t orientation = 0;  // a code, 0 to 3: see RotationToDegrees
  ColorFilterArrangement color_filter_arrangement{};
  uint32_t csi_port = 0;             // 0 to 7
  std::optional<uint32_t> vsync_id;  // of the module's vsync sensor in the platform sensor service
  uint32_t pairing_id = 0;           // equal, with pairing_value, for a virtual camera and the sensor that serves it
  double pairing_value = 0;
  std::vector<ProbeSpec> peripheral_probes;
  bool validates_calibration_data = false;
};

// The front end's events for one sensor.
struct SensorEvents {
  std::optional<EventId> frame_start_event;
  std::optional<EventId> frame_end_event;
  std::vector<EventId> alternative_frame_end_events;
};

struct SensorDriverOptions : SensorEvents {
  bool one_frame_event_per_batch = false;
  bool front_end_sets_frame_events = false;  // for each stream
  bool sensor_ispfe_sync_in_kernel_without_barrier = false;
  bool idle_told_by_frame_end = false;  // a stream ends with its last frame's end; false: the sensor is polled
  bool idle_detection2 = false;         // not read yet, as resume_switch
  bool use_isp_timestamp = false;       // start-of-frame events carry the payload of the front end's transaction
  bool enable_async_resume = true;
  bool resume_switch = false;
  SensorVsyncReaderFactory vsync_reader_factory;  // for modules with a vsync_id
};

}  // namespace rezaz
