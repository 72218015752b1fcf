/*
 * Parses made-up EEPROM images with the configuration of EveryBlockConfig and checks what each
 * calibration block reports. Statuses turns one image into a map from block name to status, and
 * the tests differ in the bytes they build and in what they expect of that map. The first two look
 * at the statuses for images that are too short or point too far, the last at the log for images
 * that are long enough but hold useless values. Each test keeps a LogCapture alive while it
 * parses.
 */
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/calibration_data/every_block_test_util.h"
#include "rezaz/controllers/calibration_data/module_calibration.h"

namespace rezaz {
namespace {

using testing::HasSubstr;

// By the name that a block's error has.
std::map<std::string, Status> Statuses(const std::vector<uint8_t>& image) {
  const ModuleCalibration c(EveryBlockConfig(), EepromImage(image));
  // Only the first setting is looked at; at() fails loudly if the configuration yields no setting.
  const ModuleCalibration::PerSetting& primary = c.per_setting.at(0);
  return {{"Focus", primary.auto_focus.status()},
          {"PDAF", primary.pdaf.status()},
          {"Lens shading", primary.lens_shading.status()},
          {"White balance", c.white_balance.status()},
          {"Lens distortion", c.lens_distortion.status()},
          {"AEC sync", c.aec_sync.status()},
          {"Entry table", c.entry_table.status()},
          {"Value set", c.value_set.status()},
          {"OIS", c.ois_code_per_degree.status()},
          {"Geo", c.geo.status()},
          {"FATP", c.fatp.status()},
          {"QSC", c.qsc.status()},
          {"Dark shading", c.dark_shading.status()},
          {"Static DPC", c.static_dpc.status()},
          {"Culma", c.culma.status()},
          {"Amberlyn", c.amberlyn.status()}};
}

TEST(ModuleCalibration, EveryCutOfTheImageIsAnErrorThatNamesEachBlockItTouches) {
  const LogCapture quiet;
  // Runs up to one byte short of the full image, and even there all sixteen blocks must fail. An
  // empty image is not covered.
  for (size_t size = 1; size < kEveryBlockBytes; ++size) {
    for (const auto& [block, status] : Statuses(std::vector<uint8_t>(size, 1))) {
      EXPECT_THAT(status, StatusIs(StatusCode::kOutOfRange, HasSubstr(block + " calibration: "))) << size << " bytes";
    }
  }
}

TEST(ModuleCalibration, ALengthThatPointsPastTheEndSpoilsItsOwnBlockOnly) {
  const LogCapture quiet;
  std::vector<uint8_t> image(kEveryBlockBytes);
  // The rest of the image stays zero, so this byte alone has to account for the difference between
  // Geo and the other blocks.
  image[199] = 101;
  for (const auto& [block, status] : Statuses(image)) EXPECT_EQ(status.ok(), block != "Geo") << block << ": " << status;
}

TEST(ModuleCalibration, BlankAndDamagedBlocksAreNamedInTheLog) {
  const struct {
    // Repeated over the whole image, so sums can be worked out by hand: with 0x01, the twelve
    // focus bytes [2, 13] add up to 12, while the two stored checksum bytes read as 0x0101, which
    // is 257.
    uint8_t fill;
    std::vector<const char*> messages;
  } cases[] = {
      {0xFF,
       {"All the focus data in range [2, 13] are 0xFF", "All the recorded temperature in range [16, 21] are 0xFF",
        "Failed to get AF range", "All the PDAF data in", "All the PDAF DCC data in", "Replacing DCC Macro",
        "Detected all 0xFFs in white balance data. Data: {Type: LightPanel CCT: 5000K}", "All the lens shading data in",
        "Unexpected distortion model: 255", "All the AEC sync data in", "OIS sensitivity: all data are 0xFF",
        "All the QSC data in", "uncalibrated static dpc data", "All the hardware calibration data in"}},
      {0x01,
       {"Focus data is corrupted in range [2, 13], sum 12, check sum 257", "PDAF data is corrupted",
        "PDAF DCC data is corrupted", "Detected corrupted white balance data.", "Lens shading data is corrupted",
        "Lens distortion data is corrupted in range [72, 197]", "AEC sync data is corrupted",
        "OIS sensitivity: data is corrupted. calculated sum: 10, stored sum: 257", "QSC data is corrupted",
        "calculated checksum 0x0008, stored checksum 0x0101"}},
  };
  for (const auto& c : cases) {
    // A fresh capture for each fill, so that a message from the first case cannot satisfy the
    // second.
    const LogCapture log;
    // Blank or damaged content still gives an OK status when the image is long enough; only the
    // log tells of it.
    for (const auto& [block, status] : Statuses(std::vector<uint8_t>(400, c.fill))) EXPECT_OK(status) << block;
    for (const char* message : c.messages) EXPECT_THAT(log.text(), HasSubstr(message));
  }
}

}  // namespace
}  // namespace rezaz
