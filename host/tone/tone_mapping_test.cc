/*
 * Photographs the same chart with local tone mapping at its defaults and switched off through
 * properties, then compares the brightness of single patches and of whole pictures.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"

namespace host {
namespace {

// The chart, always under the same exposure.
Image TakeChart(const std::vector<std::string>& properties) {
  LoadedDevice tablet(kTablet, properties);
  auto session = tablet.Open(0, {"yuv:1280x960"});
  session->SetExposure();
  session->Set({"android.control.awbMode=5"});  // daylight
  return session->TakeSeries(8).back().image();
}

double LumaOf(const Image& image, int patch) { return MeasurePatch(image, ChartPatchArea(patch)).luma; }

TEST(ToneMapping, LiftsWhatIsDarkAndLeavesTheRest) {
  const Image mapped = TakeChart({});
  const Image plain = TakeChart({"vendor.camera.debug.local_tone_mapping_controller_v1.mode=0",
                                 "vendor.camera.debug.local_tone_mapping_post_processing_controller_v1.mode=0"});
  // Black must come out more than 5% brighter, so 40 would have to exceed 42, while white may move
  // by at most 1 either way.
  EXPECT_GT(LumaOf(mapped, kBlackPatch), 1.05 * LumaOf(plain, kBlackPatch));
  EXPECT_NEAR(LumaOf(mapped, kWhitePatch), LumaOf(plain, kWhitePatch), 1);

  // Setting both controllers to mode 0 and forcing the mapping off must lead to nearly the same
  // picture.
  const Image without = TakeChart({"vendor.camera.debug.force_local_tone_mapping_on=false"});
  EXPECT_LT(MeasureDifference(plain, without), 1);
}

}  // namespace
}  // namespace host
