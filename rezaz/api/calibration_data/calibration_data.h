// What the factory measured for each camera module, as plain values. The calibration controller parses them from the
// module's EEPROM.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include <absl/container/flat_hash_map.h>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/properties/fatp_properties.h"

namespace rezaz {

// The temperature at which each DAC code was measured.
struct RecordedTemperature {
  std::optional<float> infinity;
  std::optional<float> infinity_up;
  std::optional<float> infinity_forward;
  std::optional<float> infinity_down;
  std::optional<float> macro;
  std::optional<float> macro_up;
  std::optional<float> macro_forward;
  std::optional<float> macro_down;
};

// Polynomials between DAC code and micrometres, lowest coefficient first.
struct DacUmFit {
  std::array<float, 2> fit1_dac_to_um{};
  std::array<float, 4> fit3_dac_to_um{};
  std::array<float, 4> fit3_um_to_dac{};
};

struct AutoFocusCalibration {
  int32_t infinity_select_dac = 0;  // working range
  int32_t macro_select_dac = 0;     // working range
  int32_t infinity_up_dac = 0;
  int32_t macro_up_dac = 0;
  int32_t infinity_forward_dac = 0;
  int32_t macro_forward_dac = 0;
  int32_t infinity_down_dac = 0;
  int32_t macro_down_dac = 0;
  int32_t af_sensitivity = 0;
  std::optional<RecordedTemperature> image_sensor_temperature;
  std::optional<RecordedTemperature> actuator_temperature;
  std::optional<DacUmFit> dac_um_fit;
};

enum class PdDataType : uint32_t {
  kVbin = 0,
  kHbin = 1,
  kHVbin = 2,
  kPartialPd = 3,
};

enum class PdafDccDistance : uint32_t {
  kNormal = 0,
  kMacro = 1,
  kInfinity = 2,
  kNormal40cm = 3,
};

std::ostream& operator<<(std::ostream& os, PdafDccDistance distance);  // "Normal", "Macro", "Infinity", "Normal40cm"

// Converts a disparity into a defocus, for each cell of a map.
struct PdafDccData {
  uint32_t map_width = 0;
  uint32_t map_height = 0;
  std::vector<float> slope;      // row-major; empty when absent
  std::vector<float> offset;     // row-major; empty when absent
  std::vector<float> error;      // row-major; empty when absent
  std::vector<float> intercept;  // row-major; empty when absent
};

struct PdafCalibration {
  PdDataType pd_data_type = PdDataType::kVbin;
  uint32_t gain_map_tag = 1;
  int32_t gain_map_width = 0;
  int32_t gain_map_height = 0;
  std::vector<float> left_gain_map;
  std::vector<float> right_gain_map;
  absl::flat_hash_map<PdafDccDistance, PdafDccData> dcc;

  // Fatal for a distance that was not calibrated.
  const PdafDccData& GetDcc(PdafDccDistance distance) const;
};

enum class WhiteBalanceDataType : uint32_t {
  kDeviceModule = 0,
  kGoldenModule = 1,
  kLightPanel = 2,
};

// One light source.
struct WhiteBalanceCalibration {
  int32_t r_value = 0;
  int32_t gr_value = 0;
  int32_t gb_value = 0;
  int32_t b_value = 0;
  float r_over_g = 1.0f;
  float b_over_g = 1.0f;
  float gr_over_gb = 1.0f;
  int32_t cct = 6500;
  WhiteBalanceDataType type = WhiteBalanceDataType::kDeviceModule;
  bool substituted = false;
};

// The image that was measured and the part of it that the mesh covers.
struct LensShadingGeometry {
  uint32_t image_width = 0;
  uint32_t image_height = 0;
  uint32_t crop_width = 0;
  uint32_t crop_height = 0;
  uint32_t crop_x = 0;
  uint32_t crop_y = 0;
};

struct LensShadingCalibration {
  int32_t mesh_width = 0;
  int32_t mesh_height = 0;
  std::vector<float> r_map;   // row-major
  std::vector<float> gr_map;  // row-major
  std::vector<float> gb_map;  // row-major
  std::vector<float> b_map;   // row-major
  LensShadingGeometry geometry;
};

// One fitted lens model.
struct LensDistortionCalibration {
  uint8_t model = 0;  // 1, 2 or 3
  std::array<float, 4> radial_distortion{};
  std::array<float, 4> radial_den_distortion{};
  std::array<float, 2> tangential_distortion{};
  std::array<float, 2> prism_x{};
  std::array<float, 2> prism_y{};
  PointF optical_center{};
  PointF normalization{};
  Rect active_rectangle{};  // active-array pixels
  Rect valid_rectangle{};   // active-array pixels
  uint8_t version = 0;
  uint8_t orientation = 0;
  uint8_t cal_algo_version = 0;
  float mean_reprojection_error = 0;
  float max_reprojection_error = 0;
  PointF mean_fix_error{};
  PointF max_fix_error{};
  uint16_t points_detected = 0;
  uint16_t test_vcm = 0;
  uint16_t chart_distance = 0;
  uint8_t major_version = 0;
  uint8_t minor_version = 0;
  uint8_t patch_version = 0;
  uint8_t reserved = 0;
  uint8_t zcali_version_high_byte = 0;
  uint8_t zcali_version_mid1_byte = 0;
  uint8_t zcali_version_mid2_byte = 0;
  uint8_t zcali_version_low_byte = 0;
  uint32_t config_version = 0;
  uint16_t check_sum = 0;
};

struct AecSyncEntry {
  uint32_t byte_field_0 = 0;
  uint32_t byte_field_1 = 0;
  uint32_t word_field = 0;
  std::array<uint32_t, 4> group_0{};
  std::array<uint32_t, 4> group_1{};
};

// Multi-camera exposure sync.
struct AecSyncCalibration {
  std::array<uint32_t, 2> header_values{};
  std::vector<AecSyncEntry> entries;
};

struct EntryTableEntry {
  uint32_t word_0 = 0;
  uint32_t word_1 = 0;
  uint32_t byte_0 = 0;
  uint32_t word_2 = 0;
  uint32_t byte_1 = 0;
};

struct EntryTableCalibration {
  std::array<uint32_t, 2> header_values{};
  std::vector<EntryTableEntry> entries;
};

struct ValueSetCalibration {
  std::array<uint32_t, 4> values{};
  std::array<int32_t, 2> magnitudes{};
  std::array<uint32_t, 2> constant_a{};
  uint32_t constant_b = 0;
};

struct OisCodePerDegreeCalibration {
  uint16_t cpd_1_ois_x_sensitivity_inf = 0;
  uint16_t cpd_1_ois_y_sensitivity_inf = 0;
  uint16_t cpd_1_ois_x_sensitivity_macro = 0;
  uint16_t cpd_1_ois_y_sensitivity_macro = 0;
  uint16_t cpd_2_ois_x_sensitivity_inf = 0;
  uint16_t cpd_2_ois_y_sensitivity_inf = 0;
  uint16_t cpd_2_ois_x_sensitivity_macro = 0;
  uint16_t cpd_2_ois_y_sensitivity_macro = 0;
  uint16_t cpd_3_ois_x_sensitivity_inf = 0;
  uint16_t cpd_3_ois_y_sensitivity_inf = 0;
  uint16_t cpd_3_ois_x_sensitivity_macro = 0;
  uint16_t cpd_3_ois_y_sensitivity_macro = 0;
  uint16_t cpd_cal_ois_x_sensitivity_inf = 0;
  uint16_t cpd_cal_ois_y_sensitivity_inf = 0;
  uint16_t efl_for_cpd_1_inf_um = 0;
  uint16_t efl_for_cpd_1_macro_um = 0;
  uint16_t efl_for_cpd_3_inf_um = 0;
  uint16_t efl_for_cpd_3_macro_um = 0;
};

struct GeoCalibration {
  bool present = false;
  int32_t size = 0;
  std::string data;
};

struct FatpEntry {
  FatpTag tag{};
  std::string value;
};

// Sensitivity correction of a quad-Bayer sensor, uploaded to it as it is.
struct QscCalibration {
  uint32_t tool_version = 0;
  uint32_t config_file_version = 0;
  std::vector<uint8_t> data;
};

struct DarkShadingCalibration {
  uint16_t mesh_width = 0;
  uint16_t mesh_height = 0;
  uint32_t extra_word_0 = 0;
  uint32_t extra_word_1 = 0;
  std::vector<float> r_slope;
  std::vector<float> gr_slope;
  std::vector<float> gb_slope;
  std::vector<float> b_slope;
  std::vector<float> r_offset;
  std::vector<float> gr_offset;
  std::vector<float> gb_offset;
  std::vector<float> b_offset;
};

// The defective pixels.
struct StaticDpcCalibration {
  uint32_t pixel_count = 0;
  std::vector<uint8_t> data;  // packed coordinates
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t orientation = 0;
  uint32_t per_axis_bit_size = 0;
};

struct CulmaCalibration {
  std::map<uint32_t, std::vector<uint8_t>> hardware_calibration_registers;  // first address to bytes
  PointF single_zone_pixel_per_dac{};
  PointF multi_zone_pixel_per_dac{};
  std::array<uint16_t, 2> raw_single_zone_sensitivity{};  // x and y
  std::array<uint16_t, 2> auxiliary_values{};             // x and y
};

enum class AmberlynDataSource : uint32_t {
  kUnknown = 0,
  kFactory = 1,
  kFixedConstant = 2,
};

std::ostream& operator<<(std::ostream& os, AmberlynDataSource source);

struct AmberlynDacCodes {
  uint32_t dac_opening = 0;
  uint32_t dac_closing = 0;
};

// Aperture value to DAC codes.
struct AmberlynCalibration {
  std::map<float, AmberlynDacCodes> value_to_dac;
  AmberlynDataSource source = AmberlynDataSource::kUnknown;
};

}  // namespace rezaz
