#include "host/request_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/camera_framework/vendor_tag_manager.h"

namespace host {
namespace {

using testing::ElementsAre;

TEST(ParseSettings, FindsTagsByNameOrNumberAndReadsTheirTypes) {
  std::string error;
  const auto settings = ParseSettings(
      std::vector<std::string>{"android.control.zoomRatio=2.5", "0xD0000=0,0,640,480",
                               "android.colorCorrection.transform=1/3,-2", "com.vorivu.internal.OutputIntent=4"},
      &error);
  ASSERT_NE(settings, nullptr) << error;
  EXPECT_THAT(settings->Get<float>(ANDROID_CONTROL_ZOOM_RATIO), ElementsAre(2.5f));
  EXPECT_THAT(settings->Get<int32_t>(ANDROID_SCALER_CROP_REGION), ElementsAre(0, 0, 640, 480));
  EXPECT_THAT(settings->Get<camera_metadata_rational_t>(ANDROID_COLOR_CORRECTION_TRANSFORM),
              ElementsAre(camera_metadata_rational_t{1, 3}, camera_metadata_rational_t{-2, 1}));
  EXPECT_THAT(settings->Get<uint8_t>(android::vorivu_camera_hal::kOutputIntent), ElementsAre(4));
}

TEST(ParseSettings, SaysWhatIsWrong) {
  for (const auto& [text, message] : {
           std::pair{"android.control.zoom=2", "unknown setting 'android.control.zoom'"},
           {"0x7FFF0000=1", "unknown setting '0x7FFF0000'"},
           {"android.control.aeLock=256", "type byte, not '256'"},
           {"android.control.zoomRatio=nan", "type float, not 'nan'"},
           {"android.scaler.cropRegion=1,,2", "not '1,,2'"},
           {"android.colorCorrection.transform=1/0", "not '1/0'"},
       }) {
    std::string error;
    EXPECT_EQ(ParseSettings(std::vector<std::string>{text}, &error), nullptr) << text;
    EXPECT_THAT(error, testing::HasSubstr(message));
  }
}

TEST(FormatSettings, WritesWhatParseSettingsTakesAndNamesListedTags) {
  const std::vector<std::string> texts = {"android.colorCorrection.transform=1/3,-2/1", "android.control.zoomRatio=2.5",
                                          "android.scaler.cropRegion=0,0,640,480"};
  std::string error;
  const auto settings = ParseSettings(texts, &error);
  ASSERT_NE(settings, nullptr) << error;
  constexpr int32_t kKeys[] = {ANDROID_CONTROL_AF_MODE, 0x7FFF0000};
  settings->Set(ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS, std::span<const int32_t>(kKeys));
  EXPECT_EQ(FormatSettings(*settings),
            texts[0] + "\n" + texts[1] + "\nandroid.request.availableRequestKeys=android.control.afMode,0x7fff0000\n" +
                texts[2] + "\n");
}

}  // namespace
}  // namespace host
