#include <fmt/format.h>
#include <filesystem>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/android/properties.h"
#include "platform/imaging_driver/factory_calibration.h"
#include "platform/imaging_driver/scene.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/calibration_data/every_block_test_util.h"
#include "rezaz/controllers/calibration_data/generic_calibration_data_controller.h"
#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"
#include "rezaz/products/common/fyrax_module.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kFlags[] = "/mnt/vendor/persist/camera/";

class GenericCalibrationDataControllerTest : public testing::Test, public SimulatedMachine {
 protected:
  GenericCalibrationDataControllerTest() : SimulatedMachine({.eeprom_dir = DevicePath("/eeproms")}) {
    std::filesystem::remove_all(DevicePath("/mnt"));
    EXPECT_OK(RecursivelyCreateDir(DevicePath(JoinPath(kFlags, "sensor"))));
    EXPECT_TRUE(imaging_driver::ProgramEeproms(machine().options().eeprom_dir));
    EXPECT_OK(eeprom_->PowerUp());
    EXPECT_OK(eeprom_->LoadData());
  }

  GenericCalibrationDataController Make(const CalibrationDataConfig& config) const {
    return {eeprom_, &config, kFlags};
  }
  static std::string Read(const std::string& name) { return ReadFile(DevicePath(kFlags + name)).value_or("none"); }

  const std::shared_ptr<EepromDriver> eeprom_ = *MakeEepromDriver(OpenClient("eeprom-fyrax-rear"), {0, 2081}, 1);
  const LogCapture log_;
};

TEST_F(GenericCalibrationDataControllerTest, TheSimulatedModuleIsCalibratedForItsSceneWithoutAWordInTheLog) {
  const LogCapture log;
  const auto controller = Make(*GetFyraxCalibrationConfig(CameraPosition::kRear));
  EXPECT_EQ(controller.GetModuleRevision(), 0x10);
  EXPECT_EQ(log.text(), "");

  ASSERT_OK_AND_ASSIGN(const auto lights, controller.GetWhiteBalanceCalibration());
  ASSERT_EQ(lights.size(), 6);
  for (const WhiteBalanceCalibration& light : lights) {
    EXPECT_NEAR(light.r_over_g, imaging_driver::IlluminantResponse(light.cct)[0], 0.001);
    EXPECT_NEAR(light.b_over_g, imaging_driver::IlluminantResponse(light.cct)[2], 0.001);
  }
  EXPECT_EQ(controller.GetLensShadingCalibration()->b_map.back(), 276);  // 496 in the centre, over 1.8
  EXPECT_EQ(controller.GetLensDistortionCalibration()->at(0).valid_rectangle, Rect(0, 0, 3280, 2464));
}

TEST_F(GenericCalibrationDataControllerTest, AnEepromThatWasNotLoadedIsTheErrorOfEveryKind) {
  ASSERT_OK(eeprom_->TakeData());
  const CalibrationDataConfig config = {.calibration_settings = {{1.8f}}};
  const auto controller = Make(config);
  EXPECT_THAT(controller.GetAutoFocusCalibration(), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(controller.GetFatpEntries(), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(controller.GetCalibrationSettings(), ElementsAre(0));
}

TEST_F(GenericCalibrationDataControllerTest, SettingsSelectTheirOwnRecords) {
  const CalibrationDataConfig config = {
      .camera_id = {.lens_type = LensType::kTele},
      .auto_focus = AutoFocusCalibration{-1, 291},
      .calibration_settings = {{1.8f, AutoFocusCalibration{1}}, {1.8f, AutoFocusCalibration{2}}}};
  auto controller = Make(config);
  const float primary = -0.f;
  controller.SetCalibrationSetting(1.8f);
  EXPECT_EQ(controller.GetAutoFocusCalibration()->infinity_select_dac, 2);
  EXPECT_EQ(controller.GetAutoFocusCalibration(&primary)->infinity_select_dac, -1);
  EXPECT_THAT(*controller.GetFatpEntries(), ElementsAre(testing::FieldsAre(FatpTag::kRearTeleInfinityDac, "0xffffffff"),
                                                        testing::FieldsAre(FatpTag::kRearTeleMacroDac, "0x123")));
  controller.SetCalibrationSetting(2.8f);
  EXPECT_THAT(controller.GetPdafCalibration(), StatusIs(StatusCode::kNotFound, "Value not found"));
}

TEST_F(GenericCalibrationDataControllerTest, OnlyKnownRevisionsInPlainDecimalCount) {
  for (const auto& [text, revision] : {std::pair<const char*, std::optional<uint8_t>>{"016", 0x10},
                                       {"16a", {}},
                                       {" 16", {}},
                                       {"256", {}},
                                       {"-1", {}},
                                       {"4", {}}}) {
    EXPECT_EQ(Make({.fatp = std::vector<FatpEntry>{{FatpTag::kModuleRevision, text}}}).GetModuleRevision(), revision)
        << text;
  }
}

TEST_F(GenericCalibrationDataControllerTest, ReplacementsAreFoundAndFlagged) {
  using enum ReplacementModuleIndicator;
  ASSERT_OK(WriteFileAtomically(DevicePath(JoinPath(kFlags, "sensor/sensor_fcam_inner")), "ABC123\n"));
  const struct {
    ReplacementModuleIndicator indicator;
    CameraPosition position;
    FatpEntry entry;
    const char* flag_file;
    bool replaced;
  } cases[] = {
      {kFatpModuleType, CameraPosition::kRear, {FatpTag::kModuleType, "01"}, "rl_module_rear_main", true},
      {kFatpModuleType, CameraPosition::kRear, {FatpTag::kModuleType, "9"}, "rl_module_rear_main", false},
      {kFatpModuleType, CameraPosition::kRear, {FatpTag::kModuleType, "1 "}, "rl_module_rear_main", false},
      {kFatpSerialNumber,
       CameraPosition::kFrontInner,
       {FatpTag::kFrontInnerSerialNumber, "ABC123"},
       "rl_module_front_inner_cam",
       false},
      {kFatpSerialNumber,
       CameraPosition::kFrontInner,
       {FatpTag::kFrontInnerSerialNumber, "ABC124"},
       "rl_module_front_inner_cam",
       true},
      {kFatpSerialNumber, CameraPosition::kFront, {FatpTag::kFrontSerialNumber, "ABC123"}, "rl_module_front_cam", true},
      {kGeo, CameraPosition::kRear, {}, "rl_module_rear_tele", true},
  };
  for (const auto& c : cases) {
    const CalibrationDataConfig config = {.camera_id = {c.position},
                                          .geo = GeoCalibration{true},
                                          .fatp = std::vector{c.entry},
                                          .replacement_module_indicator = c.indicator};
    EXPECT_EQ(Make(config).IsServiceReplacementModule(), c.replaced) << c.entry.value;
    EXPECT_EQ(Read(c.flag_file), c.replaced ? "true\n" : "false\n") << c.entry.value;
  }
}

TEST_F(GenericCalibrationDataControllerTest, FactoryModePublishesAndDumps) {
  const platform::ScopedProperty factory_mode("persist.vendor.camera.fatp.enable", "true");
  CalibrationDataConfig config = EveryBlockConfig();
  config.qsc = QscCalibration{1, 2, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10}};
  config.fatp = std::vector<FatpEntry>{{FatpTag::kModuleType, "9"}};
  config.static_dpc = StaticDpcCalibration{1, {7}};
  PdafCalibration pdaf = {.pd_data_type = PdDataType::kHbin, .gain_map_width = 2, .left_gain_map = {1.5, 2, 3}};
  pdaf.dcc[PdafDccDistance::kMacro] = {1, 1, {1.5}};
  config.calibration_settings = {{4, AutoFocusCalibration{.macro_up_dac = 7}, std::vector{pdaf, {}}}};
  Make(config);

  EXPECT_EQ(android::base::GetProperty("vendor.camera.fatp.134", ""), "9");
  EXPECT_EQ(Read("module_Raw_OTP.bin").size(), 2082);
  for (const char* kind :
       {"AF", "WB", "LSC", "PDAF", "DS", "DPC", "OIS", "AMBERLYN", "AMBERLYN_4_00_LSC", "AMBERLYN_4_00_PDAF_Vbin"}) {
    EXPECT_THAT(Read(fmt::format("module_{}_OTP.txt", kind)), HasSubstr(" data dump for module\n\n")) << kind;
  }
  EXPECT_THAT(Read("module_AMBERLYN_4_00_AF_OTP.txt"), HasSubstr("\nMacro-Up dac         = 7\n"));
  EXPECT_THAT(Read("module_QSC_OTP.txt"),
              testing::EndsWith("Size: 11\n\n0x0, 0x1, 0x2, 0x3, 0x4, 0x5, 0x6, 0x7, 0x8, 0x9, \n0xa, \n\n"));
  EXPECT_EQ(Read("module_AMBERLYN_4_00_PDAF_Hbin_OTP.txt"),
            "PDAF data dump for module\n\n-------------Left GainMap--------------\nLeft GainMap Size: 3, width: 2, "
            "height:0\n1.5, 2, \n3, \n\n"
            "PDAF DCC Map for distance: Macro\n\n--------------DCC Slope Map--------------\nDCC Slope Map Size: 1, "
            "width: 1, height:1\n1.50, \n\n");
}

}  // namespace
}  // namespace rezaz
