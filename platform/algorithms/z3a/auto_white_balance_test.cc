#include "platform/algorithms/z3a/auto_white_balance.h"

#include <gtest/gtest.h>

#include <memory>

namespace rezaz::z3a {
namespace {

// The gains of the first request, of which a wall is in view that is grey under this light.
WhiteBalanceConfig LookOnce(AutoWhiteBalance& white_balance, uint32_t lens, float kelvin) {
  constexpr float kLevel = 1e6F;
  const rezaz_api::SensorModeInfo mode = {.output = {.image = {.size = {1024, 768}}}};
  EXPECT_TRUE(white_balance.ConfigureForSession({.sensor_mode = &mode}).ok());
  const WhiteBalanceConfig gains = IlluminantLocus({}).GainsAt(kelvin);
  const auto stats = std::make_unique<ParsedAwbSimpleStatistics>();
  stats->num_regions = ParsedAwbSimpleStatistics::kMaxRegions;
  stats->saturation[0] = 30'000;
  stats->fresh = 1;
  for (uint32_t cell = 0; cell < stats->num_regions; ++cell) {
    ParsedAwbSimpleStatistics::Block& block = stats->grid.block_a;
    block.red[cell] = kLevel / gains.r;
    block.green_red[cell] = block.green_blue[cell] = kLevel;
    block.blue[cell] = kLevel / gains.b;
    block.pixel_count[cell] = 100;
  }
  const auto parsed = std::make_shared<ParsedAwbInput>();
  parsed->bg_stats = ParsedAwbInput::Stats();
  parsed->bg_stats->frame.primary_stats = stats.get();
  const LensRoles roles = {.current_camera_id = lens, .lead_camera_id = lens};
  AwbControllerInput input;
  input.multicam_state = reinterpret_cast<const MulticamState*>(&roles);
  input.parsed_stats = {parsed};
  const auto frame = std::make_shared<AwbSynchronizedInput>();
  frame->sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
  frame->sensor_properties->exposure_time = rezaz::Milliseconds(10);
  input.synchronized_input = {{.input = frame}};
  return *white_balance.Process(input, {})->front().white_balance_config;
}

TEST(AutoWhiteBalanceTest, ACameraThatOpensWithAnotherLensLeapsToTheLight) {
  const auto lead_lens = std::make_shared<LeadLens<AutoWhiteBalance::Light>>();
  const auto no_calibration = [](const ModuleSpec&) { return std::vector<WhiteBalanceCalibration>(); };
  AutoWhiteBalance tele(no_calibration, lead_lens);
  AutoWhiteBalance wide(no_calibration, lead_lens);
  LookOnce(tele, 3, 2850);
  tele.ReleaseCamera(3);
  EXPECT_NEAR(LookOnce(wide, 2, 5500).b, IlluminantLocus({}).GainsAt(5500).b, 0.1);
}

}  // namespace
}  // namespace rezaz::z3a
