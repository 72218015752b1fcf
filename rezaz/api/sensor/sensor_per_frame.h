// What is asked of a sensor for one frame, and what it then really did.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/time/time.h"

namespace rezaz_api {

enum class SensorSyncRole : uint32_t {
  kNone = 0,
  kLead = 1,
  kFollower = 2,
};

// The sensor's part in hardware synchronisation.
enum class CameraSyncMode : uint32_t {
  kNoSync = 0,
  kLead = 1,
  kFollower = 2,
};

// Which gain the phase-detection pixels are read with in a dodud mode.
enum class PdafDodudType : uint8_t {
  kInvalid = 0,
  kLow = 1,
  kHigh = 2,
};

std::ostream& operator<<(std::ostream& os, PdafDodudType type);

// A gain of 0 is left to the driver.
struct SensorGainRequest {
  double analog = 0;
  double digital = 0;
};

struct SensorWhiteBalanceGains {
  float r = 1;
  float g = 1;
  float b = 1;
};

// Raw lens codes, for the sensor's crosstalk compensation.
struct SensorLensPosition {
  int32_t current = 0;
  int32_t macro = 0;
  int32_t infinity = 0;
};

// The request for one frame. The driver limits it and writes the applied values back.
struct SensorPerFrameSettings {
  SensorGainRequest gains;
  rezaz::Duration frame_duration;
  rezaz::Duration exposure_time;
  SensorGainRequest long_gains;  // exposure 2
  rezaz::Duration long_exposure_time;
  SensorGainRequest mid_gains;  // exposure 3
  rezaz::Duration mid_exposure_time;
  bool preserve_total_exposure = false;
  uint32_t exposure_control_mode = 0;  // 1 manual
  SensorSyncRole sync_role = SensorSyncRole::kNone;
  std::vector<PdafRoi> pd_rois;  // sparse phase detection
  int32_t test_pattern_mode = 0;
  std::array<int32_t, 4> test_pattern_data{};
  bool software_sync = false;
  bool thermally_throttled = false;
  std::optional<SensorWhiteBalanceGains> white_balance_gains;
  std::optional<SensorWhiteBalanceGains> remosaic_white_balance_gains;
  std::optional<uint32_t> zavav_pd_select;
  std::optional<PdafDodudType> dodud_pd_type;
  std::optional<uint8_t> vavuzad_pd_type;
  uint32_t strobe_mode = 0;  // selects a strobe register list
  int32_t decimation_factor = 1;
  double total_gain = 1;
  double long_total_gain = 1;
  double mid_total_gain = 1;
  std::optional<double> isp_gain;
  std::optional<double> long_isp_gain;
  std::optional<double> mid_isp_gain;
  std::optional<int64_t> last_setting_effective_count_override;
  bool fe_sensor_sync = false;
  std::optional<SensorLensPosition> lens_position;
  bool hot_pixel_map_enabled = false;
  bool restart_virtual_driver = false;
  rezaz::Duration lens_settling_time;
};

std::ostream& operator<<(std::ostream& os, const SensorPerFrameSettings& settings);

// The lens-distortion calibration as result metadata reports it.
struct SensorCalibrationValues {
  std::vector<float> unpublished{0};
  std::vector<float> coefficients{0};        // 12 values
  std::vector<float> optical_center{0};      // x, y
  std::vector<float> normalization{0};       // x, y
  std::vector<int32_t> active_rectangle{0};  // 4 values
  std::vector<int32_t> valid_rectangle{0};   // 4 values
};

struct ActivatedSensorCapabilitiesBundle {
  bool remosaic = false;
  bool dodud = false;
  bool vavuzad = false;
};

// The frame as it was exposed. For a virtual camera the members down to `long_noise_profile` come from the virtual
// driver, the rest from the physical one.
struct SensorPerFrameProperties {
  virtual ~SensorPerFrameProperties() = default;

  // Of the first exposure: its time in ms times all its gains.
  double GetTotalExposureMs() const {
    return rezaz::ToDoubleMilliseconds(exposure_time) * analog_gain * digital_gain * isp_gain;
  }

  double analog_gain = 1;
  double digital_gain = 1;
  rezaz::Duration frame_duration = rezaz::Milliseconds(33);
  rezaz::Duration exposure_time;
  uint32_t flash_status = 0;  // 0 off, 1 fired
  rezaz::Duration rolling_shutter_skew;
  double isp_gain = 1;
  double mid_isp_gain = 1;
  double long_isp_gain = 1;
  double mid_analog_gain = 1;
  double mid_digital_gain = 1;
  double long_analog_gain = 1;
  double long_digital_gain = 1;
  rezaz::Duration mid_exposure_time;
  rezaz::Duration long_exposure_time;
  std::vector<double> noise_profile;
  std::vector<double> mid_noise_profile;
  std::vector<double> long_noise_profile;

  float green_split = 0;
  std::optional<SensorCalibrationValues> calibration;
  std::optional<float> temperature;                          // degrees Celsius
  std::optional<std::array<uint64_t, 2>> temperature_extra;  // neither filled nor read yet
  int64_t sensor_frame_count = 0;                            // the frame that the settings were aimed at
  ActivatedSensorCapabilitiesBundle activated_capabilities;
  std::optional<rezaz::Rect> raw_crop_region;         // active-array pixels
  std::optional<std::vector<int32_t>> hot_pixel_map;  // x, y pairs
  std::vector<PdafRoi> pd_rois;
  // Filled for whoever asks; nothing in this program reads these two.
  uint32_t characteristic = 0;  // from the camera characteristics
  bool is_cropped = false;      // region_size smaller than the image
  std::optional<float> aperture;
  std::optional<rezaz::Duration> sync_difference;
  std::optional<rezaz::Duration> exposure_difference;
};

}  // namespace rezaz_api

namespace rezaz {

// Three bytes, 0 or 1, in the order of the members.
std::vector<uint8_t> SerializeActivatedSensorCapabilities(const rezaz_api::ActivatedSensorCapabilitiesBundle& bundle);
}  // namespace rezaz
