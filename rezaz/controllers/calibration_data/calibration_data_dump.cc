#include "rezaz/controllers/calibration_data/calibration_data_dump.h"

#include <fmt/format.h>

#include <iomanip>
#include <map>
#include <optional>
#include <sstream>
#include <string>
#include <utility>

#include "rezaz/api/util/file.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/white_balance.h"

namespace rezaz {
namespace {

constexpr std::string_view kCannotOpen = "Failed to open {}. Will not dump.";
constexpr std::string_view kIndentedCannotOpen = " Failed to open {}. Will not dump.";

Status WriteDump(std::string_view path, std::string_view content, std::string_view failure) {
  if (WriteFileAtomically(DevicePath(path), content).ok()) return OkStatus();
  return InvalidArgumentError(fmt::format(fmt::runtime(failure), path));
}

// The text of one dump.
class DumpText : public std::ostringstream {
 public:
  DumpText() = default;
  DumpText(std::string_view kind, std::string_view title) { *this << kind << " data dump for " << title << "\n\n"; }

  // The label is padded to `width`. Bytes are written as numbers.
  void Line(std::string_view label, auto value, int width = 0) {
    *this << fmt::format("{:{}} = ", label, width) << +value << "\n";
  }

  void Grid(const std::vector<float>& values, int64_t width) {
    for (int64_t i = 0; i < std::ssize(values); ++i)
      *this << (i > 0 && width >= 1 && i % width == 0 ? "\n" : "") << values[i] << ", ";
    *this << "\n";
  }

  // Nothing for an empty map.
  void SizedGrid(std::string_view header, std::string_view name, const std::vector<float>& values, int64_t width,
                 int64_t height) {
    if (values.empty()) return;
    *this << header << name << " Size: " << values.size() << ", width: " << width << ", height:" << height << "\n";
    Grid(values, width);
    *this << "\n";
  }

  void Bytes(std::string_view kind, const std::vector<uint8_t>& bytes) {
    *this << fmt::format("-------------{0} Calibration data--------------\n{0} Calibration data Size: {1}\n", kind,
                         bytes.size());
    for (size_t i = 0; i < bytes.size(); ++i) *this << fmt::format("{}0x{:x}, ", i % 10 == 0 ? "\n" : "", bytes[i]);
    *this << "\n\n";
  }
};

void DumpRecordedTemperature(const std::optional<RecordedTemperature>& t, std::string_view name, DumpText& text) {
  if (!t) return;
  for (const auto& [field, value] : {std::pair{"infinity_up", t->infinity_up},
                                     {"infinity_forward", t->infinity_forward},
                                     {"infinity_down", t->infinity_down},
                                     {"macro_up", t->macro_up},
                                     {"macro_forward", t->macro_forward},
                                     {"macro_down", t->macro_down}}) {
    text << name << "->" << field << " = " << (value ? std::to_string(*value) : "null") << "\n";
  }
}

}  // namespace

// Writes a member of `record` under its own name.
#define DUMP_FIELD(member) text.Line(#member, record.member)

Status DumpAutoFocusCalibration(const AutoFocusCalibration& record, std::string_view title, std::string_view path) {
  constexpr int kWidth = 20;
  DumpText text("AutoFocus", title);
  for (const auto& [label, value] : {std::pair{"Infinity select dac", record.infinity_select_dac},
                                     {"Macro select dac", record.macro_select_dac},
                                     {"Infinity-Up dac", record.infinity_up_dac},
                                     {"Macro-Up dac", record.macro_up_dac},
                                     {"Infinity-Forward dac", record.infinity_forward_dac},
                                     {"Macro-Forward dac", record.macro_forward_dac},
                                     {"Infinity-Down dac", record.infinity_down_dac},
                                     {"Macro-Down dac", record.macro_down_dac},
                                     {"AF-Sensitivity", record.af_sensitivity}}) {
    text.Line(label, value, kWidth);
  }
  if (const std::optional<DacUmFit>& fit = record.dac_um_fit) {
    for (int i = 0; i < 2; ++i) text.Line(fmt::format("Fit1 C{} dac_to_um", i), fit->fit1_dac_to_um[i], kWidth);
    for (int i = 0; i < 4; ++i) text.Line(fmt::format("Fit3 C{} dac_to_um", i), fit->fit3_dac_to_um[i], kWidth);
    for (int i = 0; i < 4; ++i) text.Line(fmt::format("Fit3 C{} um_to_dac", i), fit->fit3_um_to_dac[i], kWidth);
  }
  DumpRecordedTemperature(record.image_sensor_temperature, "image_sensor_temperature", text);
  DumpRecordedTemperature(record.actuator_temperature, "actuator_temperature", text);
  return WriteDump(path, text.view(), kCannotOpen);
}

Status DumpPdafCalibration(const PdafCalibration& record, std::string_view title, std::string_view path) {
  DumpText text("PDAF", title);
  text.SizedGrid("-------------Left GainMap--------------\n", "Left GainMap", record.left_gain_map,
                 record.gain_map_width, record.gain_map_height);
  text.SizedGrid("-------------Right GainMap-------------\n", "Right GainMap", record.right_gain_map,
                 record.gain_map_width, record.gain_map_height);
  text << std::fixed << std::setprecision(2);
  for (const auto& [distance, dcc] : std::map(record.dcc.begin(), record.dcc.end())) {
    text << "PDAF DCC Map for distance: " << distance << "\n\n";
    text.SizedGrid("--------------DCC Slope Map--------------\n", "DCC Slope Map", dcc.slope, dcc.map_width,
                   dcc.map_height);
    text.SizedGrid("--------------DCC Offset Map-------------\n", "DCC Offset Map", dcc.offset, dcc.map_width,
                   dcc.map_height);
    text.SizedGrid("--------------DCC Error Map--------------\n", "DCC Error Map", dcc.error, dcc.map_width,
                   dcc.map_height);
    text.SizedGrid("--------------DCC Intercept Map--------------\n", "DCC Intercept Map", dcc.intercept, dcc.map_width,
                   dcc.map_height);
  }
  return WriteDump(path, text.view(), kIndentedCannotOpen);
}

Status DumpWhiteBalanceCalibration(const std::vector<WhiteBalanceCalibration>& entries, std::string_view title,
                                   std::string_view path) {
  constexpr int kWidth = 10;
  DumpText text("WhiteBalance", title);
  for (const WhiteBalanceCalibration& entry : entries) {
    text << "White balance data type = " << WhiteBalanceDataTypeToString(entry.type) << "\n";
    text.Line("Correlated Color Temperature", entry.cct);
    if (entry.substituted) {
      text << "[NOTE: Data in EEPROM is missing! HAL will substitute from DeviceModule.\n";
      continue;
    }
    text.Line("r_value", entry.r_value, kWidth);
    text.Line("gr_value", entry.gr_value, kWidth);
    text.Line("gb_value", entry.gb_value, kWidth);
    text.Line("b_value", entry.b_value, kWidth);
    text.Line("r_over_g", entry.r_over_g, kWidth);
    text.Line("b_over_g", entry.b_over_g, kWidth);
    text.Line("gr_over_gb", entry.gr_over_gb, kWidth);
  }
  return WriteDump(path, text.view(), kCannotOpen);
}

Status DumpLensShadingCalibration(const LensShadingCalibration& record, std::string_view title, std::string_view path) {
  DumpText text("LensShading", title);
  text << "-------------LSC Mesh Info.------------\n"
       << "Mesh array size: {width: " << record.mesh_width << ", height: " << record.mesh_height << "}\n";
  for (const auto& [header, map] : {std::pair{"-------------R Map------------\n", &record.r_map},
                                    {"-------------Gr Map-----------\n", &record.gr_map},
                                    {"-------------Gb Map-----------\n", &record.gb_map},
                                    {"-------------B Map------------\n", &record.b_map}}) {
    text << header;
    text.Grid(*map, record.mesh_width);
  }
  return WriteDump(path, text.view(), kIndentedCannotOpen);
}

Status DumpLensDistortionCalibration(const LensDistortionCalibration& record, std::string_view /*title*/,
                                     std::string_view path) {
  constexpr int kLastVersionWithToolTriple = 3;
  DumpText text;
  DUMP_FIELD(version), DUMP_FIELD(model), DUMP_FIELD(orientation), DUMP_FIELD(cal_algo_version);
  for (const auto& [name, terms] :
       {std::pair<const char*, Span<const float>>{"radial_distortion", record.radial_distortion},
        {"radial_den_distortion", record.radial_den_distortion},
        {"tangential_distortion", record.tangential_distortion},
        {"prism_x", record.prism_x},
        {"prism_y", record.prism_y}}) {
    for (size_t i = 0; i < terms.size(); ++i) text.Line(fmt::format("{}[{}]", name, i), terms[i]);
  }
  DUMP_FIELD(optical_center.x), DUMP_FIELD(optical_center.y), DUMP_FIELD(normalization.x), DUMP_FIELD(normalization.y);
  for (const auto& [name, r] :
       {std::pair{"active_rectangle", record.active_rectangle}, {"valid_rectangle", record.valid_rectangle}}) {
    text << fmt::format("{0}.top = {1}\n{0}.bottom = {2}\n{0}.left = {3}\n{0}.right = {4}\n", name, r.top(), r.bottom(),
                        r.left(), r.right());
  }
  DUMP_FIELD(mean_reprojection_error), DUMP_FIELD(max_reprojection_error);
  DUMP_FIELD(mean_fix_error.x), DUMP_FIELD(mean_fix_error.y), DUMP_FIELD(max_fix_error.x), DUMP_FIELD(max_fix_error.y);
  DUMP_FIELD(points_detected), DUMP_FIELD(test_vcm), DUMP_FIELD(chart_distance);
  if (record.version <= kLastVersionWithToolTriple) {
    DUMP_FIELD(major_version), DUMP_FIELD(minor_version), DUMP_FIELD(patch_version), DUMP_FIELD(reserved);
  } else {
    DUMP_FIELD(zcali_version_high_byte), DUMP_FIELD(zcali_version_mid1_byte), DUMP_FIELD(zcali_version_mid2_byte);
    DUMP_FIELD(zcali_version_low_byte), DUMP_FIELD(config_version);
  }
  DUMP_FIELD(check_sum);
  return WriteDump(path, text.view(), " Failed to open {}. Will skip this dump.");
}

Status DumpQscCalibration(const QscCalibration& record, std::string_view title, std::string_view path) {
  DumpText text("QSC", title);
  text << "QSC tool version: " << record.tool_version << "\nQSC config file version: " << record.config_file_version
       << "\n";
  if (!record.data.empty()) text.Bytes("QSC", record.data);
  return WriteDump(path, text.view(), kIndentedCannotOpen);
}

Status DumpDarkShadingCalibration(const DarkShadingCalibration& record, std::string_view title, std::string_view path) {
  DumpText text("DarkShading", title);
  text << "-------------DS Mesh Info.------------\nMesh array size: " << record.mesh_width << " x "
       << record.mesh_height << "\n";
  for (const auto& [header, map] : {std::pair{"-------------R Slope------------\n", &record.r_slope},
                                    {"-------------Gr Slope-----------\n", &record.gr_slope},
                                    {"-------------Gb Slope-----------\n", &record.gb_slope},
                                    {"-------------B Slope------------\n", &record.b_slope},
                                    {"-------------R offset------------\n", &record.r_offset},
                                    {"-------------Gr offset-----------\n", &record.gr_offset},
                                    {"-------------Gb offset-----------\n", &record.gb_offset},
                                    {"-------------B offset------------\n", &record.b_offset}}) {
    text << header;
    text.Grid(*map, record.mesh_width);
  }
  return WriteDump(path, text.view(), kIndentedCannotOpen);
}

Status DumpDpcCalibration(const StaticDpcCalibration& record, std::string_view title, std::string_view path) {
  DumpText text("DPC", title);
  text << "DPC count: " << record.pixel_count << "\n";
  text.Bytes("DPC", record.data);
  return WriteDump(path, text.view(), kIndentedCannotOpen);
}

Status DumpOisSensitivity(const OisCodePerDegreeCalibration& record, std::string_view title, std::string_view path) {
  DumpText text("OIS calibration", title);
  DUMP_FIELD(cpd_1_ois_x_sensitivity_inf), DUMP_FIELD(cpd_1_ois_y_sensitivity_inf);
  DUMP_FIELD(cpd_1_ois_x_sensitivity_macro), DUMP_FIELD(cpd_1_ois_y_sensitivity_macro);
  DUMP_FIELD(cpd_2_ois_x_sensitivity_inf), DUMP_FIELD(cpd_2_ois_y_sensitivity_inf);
  DUMP_FIELD(cpd_2_ois_x_sensitivity_macro), DUMP_FIELD(cpd_2_ois_y_sensitivity_macro);
  DUMP_FIELD(cpd_3_ois_x_sensitivity_inf), DUMP_FIELD(cpd_3_ois_y_sensitivity_inf);
  DUMP_FIELD(cpd_3_ois_x_sensitivity_macro), DUMP_FIELD(cpd_3_ois_y_sensitivity_macro);
  DUMP_FIELD(cpd_cal_ois_x_sensitivity_inf), DUMP_FIELD(cpd_cal_ois_y_sensitivity_inf);
  DUMP_FIELD(efl_for_cpd_1_inf_um), DUMP_FIELD(efl_for_cpd_1_macro_um);
  DUMP_FIELD(efl_for_cpd_3_inf_um), DUMP_FIELD(efl_for_cpd_3_macro_um);
  return WriteDump(path, text.view(), kCannotOpen);
}

#undef DUMP_FIELD

Status DumpAmberlynCalibration(const AmberlynCalibration& record, std::string_view title, std::string_view path) {
  DumpText text("Amberlyn calibration", title);
  text << "Data source: " << record.source << "\n";
  for (const auto& [value, codes] : record.value_to_dac) {
    text << "Value: " << value << ", DAC opening: " << codes.dac_opening << ", DAC closing: " << codes.dac_closing
         << "\n";
  }
  return WriteDump(path, text.view(), kCannotOpen);
}

Status DumpGeoCalibration(const GeoCalibration& record, std::string_view /*title*/, std::string_view path) {
  return WriteDump(path, record.data, kIndentedCannotOpen);
}

Status DumpRawEepromData(const Span<const uint8_t>& bytes, std::string_view /*title*/, std::string_view path) {
  return WriteDump(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}, kIndentedCannotOpen);
}

}  // namespace rezaz
