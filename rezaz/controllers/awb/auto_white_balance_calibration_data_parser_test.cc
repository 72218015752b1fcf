/*
 * Runs both readers of the flash calibration over small files and compares whole tables or the
 * exact error. Write puts the content at a single path and returns it, so that each parse can be
 * wrapped around its own write. Text cases are written out as strings, while Pack builds the
 * messages, also with numbers that no enum value has. The error cases fix the order of the checks
 * as well, since some inputs have more than one fault.
 */
#include "rezaz/controllers/awb/auto_white_balance_calibration_data_parser.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/awb/awb_calibration.pb.h"

namespace rezaz {
namespace {

using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

// Each call replaces the file of the one before, so the result has to be parsed before the next
// call.
std::string_view Write(std::string_view content) {
  EXPECT_OK(WriteFileAtomically(DevicePath("/flash"), content));
  return "/flash";
}

// Sets only rg, so that bg shows what becomes of a ratio that is left out.
std::string Pack(int32_t position, int32_t lens_type) {
  AwbCalibrationPack pack;
  (*(*pack.mutable_camera_position_map())[position].mutable_lens_type_map())[lens_type].set_rg(0.5);
  return pack.SerializeAsString();
}

TEST(FlashCalibrationTest, TextNamesModulesInTheFactorysWords) {
  // The lines of the two modules are interleaved, their tags come in either order, one line ends
  // in "\r\n" and the last has no line break. "uwide" and "uw" have to end up in the same entry.
  EXPECT_THAT(
      ParseLedAwbCalibrationText(Write("rear wide bg 0.75\nfront uwide rg 1\nrear wide rg 0.5\r\nfront uw bg 2")),
      IsOkAndHolds(
          UnorderedElementsAre(Pair(Pair(CameraPosition::kRear, LensType::kNormal), LedFlashWbRatios{0.5, 0.75}),
                               Pair(Pair(CameraPosition::kFront, LensType::kWide), LedFlashWbRatios{1, 2}))));
}

TEST(FlashCalibrationTest, TheFirstFaultOfATextIsTold) {
  // "rear  wide  rg 1" splits into six fields, two of them empty, and is reported as 5. "rear wide
  // xx one" has a bad tag and a bad value, of which the value is told.
  const std::pair<const char*, const char*> kCases[] = {
      {"", "Empty flash calibration data file"},
      {"rear wide rg 1\n\nrear wide bg 1\n", "Incorrect line split size: 1, expected: 4"},
      {"rear wide \n", "Incorrect line split size: 3, expected: 4"},
      {"rear  wide  rg 1\n", "Incorrect line split size: 5, expected: 4"},
      {"top wide rg 1", "Unsupported flash calibration position: top"},
      {"rear macro rg 1", "Unsupported flash calibration lens type: macro"},
      {"rear wide xx one", "Failed to convert flash calibration value into floating point, value: one"},
      {"rear wide xx 1", "Unexpected flash calibration value tag: xx"},
      {"rear tele rg 1\nrear tele rg 1", "Duplicate flash calibration data on r over g value"},
      {"rear tele rg 1", "Missing flash calibration data on b over g value"},
  };
  for (const auto& [text, error] : kCases)
    EXPECT_THAT(ParseLedAwbCalibrationText(Write(text)), StatusIs(StatusCode::kInternal, error));
  EXPECT_THAT(ParseLedAwbCalibrationText("/none"), StatusIs(StatusCode::kInternal, "Failed to open /none"));
}

TEST(FlashCalibrationTest, AMessageMayLeaveOutValuesButNotNameUnknownModules) {
  // No bytes at all are a valid message without modules, whereas an empty text is an error.
  EXPECT_THAT(ParseLedAwbCalibrationProto(Write("")), IsOkAndHolds(IsEmpty()));
  EXPECT_THAT(ParseLedAwbCalibrationProto(Write(Pack(3, 2))),
              IsOkAndHolds(UnorderedElementsAre(
                  Pair(Pair(CameraPosition::kFrontOuter, LensType::kTele), LedFlashWbRatios{0.5, 0}))));

  // The messages contain zero bytes, so they are kept as std::string; a const char* would end at
  // the first. The last case is cut off after five bytes, within the entry of its only position.
  const std::pair<std::string, const char*> kCases[] = {{Pack(4, 0), "Unknown camera position: 4"},
                                                        {Pack(0, -1), "Unknown lens type: -1"},
                                                        {Pack(0, 0).substr(0, 5), "Failed to parse from /flash"}};
  for (const auto& [bytes, error] : kCases)
    EXPECT_THAT(ParseLedAwbCalibrationProto(Write(bytes)), StatusIs(StatusCode::kInternal, error));
}

}  // namespace
}  // namespace rezaz
