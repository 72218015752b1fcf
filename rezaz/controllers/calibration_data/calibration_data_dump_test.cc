// The text of each dump, letter for letter.
#include "rezaz/controllers/calibration_data/calibration_data_dump.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

template <typename Record>
std::string TextOf(Status (*dump)(const Record&, std::string_view, std::string_view), const Record& record) {
  EXPECT_OK(RecursivelyCreateDir(DevicePath("/data")));
  EXPECT_OK(dump(record, "module", "/data/dump.txt"));
  return ReadFile(DevicePath("/data/dump.txt")).value_or("");
}

TEST(CalibrationDataDumpTest, Focus) {
  AutoFocusCalibration record = {1, 2, 3, 4, 5, 6, 7, 8, -9};
  record.actuator_temperature = {99, 21, 22, 23, 99, 24, 25, std::nullopt};
  record.dac_um_fit = {{0.5, 1}, {2, 3, 4, 5}, {6, 7, 8, 1e-7}};
  EXPECT_EQ(TextOf(DumpAutoFocusCalibration, record), R"(AutoFocus data dump for module

Infinity select dac  = 1
Macro select dac     = 2
Infinity-Up dac      = 3
Macro-Up dac         = 4
Infinity-Forward dac = 5
Macro-Forward dac    = 6
Infinity-Down dac    = 7
Macro-Down dac       = 8
AF-Sensitivity       = -9
Fit1 C0 dac_to_um    = 0.5
Fit1 C1 dac_to_um    = 1
Fit3 C0 dac_to_um    = 2
Fit3 C1 dac_to_um    = 3
Fit3 C2 dac_to_um    = 4
Fit3 C3 dac_to_um    = 5
Fit3 C0 um_to_dac    = 6
Fit3 C1 um_to_dac    = 7
Fit3 C2 um_to_dac    = 8
Fit3 C3 um_to_dac    = 1e-07
actuator_temperature->infinity_up = 21.000000
actuator_temperature->infinity_forward = 22.000000
actuator_temperature->infinity_down = 23.000000
actuator_temperature->macro_up = 24.000000
actuator_temperature->macro_forward = 25.000000
actuator_temperature->macro_down = null
)");
}

TEST(CalibrationDataDumpTest, WhiteBalance) {
  const std::vector<WhiteBalanceCalibration> entries = {
      {.type = WhiteBalanceDataType::kLightPanel, .substituted = true}, {1, 2, 3, 4, 0.5, 0.25, 1.5, 5000}};
  EXPECT_EQ(TextOf(DumpWhiteBalanceCalibration, entries), R"(WhiteBalance data dump for module

White balance data type = LightPanel
Correlated Color Temperature = 6500
[NOTE: Data in EEPROM is missing! HAL will substitute from DeviceModule.
White balance data type = DeviceModule
Correlated Color Temperature = 5000
r_value    = 1
gr_value   = 2
gb_value   = 3
b_value    = 4
r_over_g   = 0.5
b_over_g   = 0.25
gr_over_gb = 1.5
)");
}

TEST(CalibrationDataDumpTest, LensDistortionEndsAsItsVersionSays) {
  LensDistortionCalibration record = {.model = 2,
                                      .radial_distortion = {1, 2, 3, 4},
                                      .radial_den_distortion = {5, 6, 7, 8},
                                      .tangential_distortion = {9, 10},
                                      .prism_x = {11, 12},
                                      .prism_y = {13, 14},
                                      .active_rectangle = Rect(1, 2, 3, 4),
                                      .valid_rectangle = Rect(5, 6, 7, 8),
                                      .version = 3,
                                      .major_version = 65,
                                      .config_version = 300};
  EXPECT_EQ(TextOf(DumpLensDistortionCalibration, record),
            "version = 3\nmodel = 2\norientation = 0\ncal_algo_version = 0\n"
            "radial_distortion[0] = 1\nradial_distortion[1] = 2\nradial_distortion[2] = 3\nradial_distortion[3] = 4\n"
            "radial_den_distortion[0] = 5\nradial_den_distortion[1] = 6\n"
            "radial_den_distortion[2] = 7\nradial_den_distortion[3] = 8\n"
            "tangential_distortion[0] = 9\ntangential_distortion[1] = 10\n"
            "prism_x[0] = 11\nprism_x[1] = 12\nprism_y[0] = 13\nprism_y[1] = 14\n"
            "optical_center.x = 0\noptical_center.y = 0\nnormalization.x = 0\nnormalization.y = 0\n"
            "active_rectangle.top = 2\nactive_rectangle.bottom = 4\n"
            "active_rectangle.left = 1\nactive_rectangle.right = 3\n"
            "valid_rectangle.top = 6\nvalid_rectangle.bottom = 8\nvalid_rectangle.left = 5\nvalid_rectangle.right = 7\n"
            "mean_reprojection_error = 0\nmax_reprojection_error = 0\n"
            "mean_fix_error.x = 0\nmean_fix_error.y = 0\nmax_fix_error.x = 0\nmax_fix_error.y = 0\n"
            "points_detected = 0\ntest_vcm = 0\nchart_distance = 0\n"
            "major_version = 65\nminor_version = 0\npatch_version = 0\nreserved = 0\ncheck_sum = 0\n");
  record.version = 4;
  EXPECT_THAT(TextOf(DumpLensDistortionCalibration, record),
              testing::EndsWith("chart_distance = 0\nzcali_version_high_byte = 0\nzcali_version_mid1_byte = 0\n"
                                "zcali_version_mid2_byte = 0\nzcali_version_low_byte = 0\n"
                                "config_version = 300\ncheck_sum = 0\n"));
}

TEST(CalibrationDataDumpTest, EmptyMapsAndBytes) {
  EXPECT_EQ(TextOf(DumpLensShadingCalibration, {.mesh_width = 2, .mesh_height = 3, .gr_map = {1, 2, 3}}),
            "LensShading data dump for module\n\n-------------LSC Mesh Info.------------\n"
            "Mesh array size: {width: 2, height: 3}\n-------------R Map------------\n\n"
            "-------------Gr Map-----------\n1, 2, \n3, \n-------------Gb Map-----------\n\n"
            "-------------B Map------------\n\n");
  EXPECT_EQ(TextOf(DumpQscCalibration, {1, 2, {}}),
            "QSC data dump for module\n\nQSC tool version: 1\nQSC config file version: 2\n");
  EXPECT_EQ(TextOf(DumpDpcCalibration, {}),
            "DPC data dump for module\n\nDPC count: 0\n-------------DPC Calibration data--------------\n"
            "DPC Calibration data Size: 0\n\n\n");
}

}  // namespace
}  // namespace rezaz
