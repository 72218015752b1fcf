#include "platform/algorithms/z3a/auto_white_balance.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

namespace rezaz::z3a {
namespace {

void Open(AutoWhiteBalance& white_balance) {
  const rezaz_api::SensorModeInfo mode = {.output = {.image = {.size = {1024, 768}}}};
  EXPECT_TRUE(white_balance.ConfigureForSession({.sensor_mode = &mode}).ok());
}

// The gains of a request while a grey wall with orange things is in view under this light. The rest is black.
WhiteBalanceConfig LookAtWall(AutoWhiteBalance& white_balance, uint32_t lens, float kelvin, float share = 1,
                              float exposure = 1) {
  constexpr float kLevel = 1e6F;
  constexpr float kWhite = 3e6F;
  const WhiteBalanceConfig gains = IlluminantLocus({}).GainsAt(kelvin);
  const auto stats = std::make_unique<ParsedAwbSimpleStatistics>();
  stats->num_regions = ParsedAwbSimpleStatistics::kMaxRegions;
  stats->saturation[0] = 30'000;
  stats->fresh = 1;
  for (uint32_t cell = 0; cell < stats->num_regions; ++cell) {
    const float level = cell < share * stats->num_regions ? kLevel * exposure : 0;
    const float warmth = cell / 4 % 5 < 2 ? 2 : 1;
    ParsedAwbSimpleStatistics::Block& block = level < kWhite ? stats->grid.block_a : stats->grid.block_c;
    block.red[cell] = std::min(level * warmth / gains.r, kWhite);
    block.green_red[cell] = block.green_blue[cell] = std::min(level, kWhite);
    block.blue[cell] = std::min(level / warmth / gains.b, kWhite);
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
  frame->sensor_properties->exposure_time = exposure * rezaz::Milliseconds(10);
  input.synchronized_input = {{.input = frame}};
  return *white_balance.Process(input, {})->front().white_balance_config;
}

TEST(AutoWhiteBalanceTest, ACameraThatOpensWithAnotherLensLeapsToTheLight) {
  const auto lead_lens = std::make_shared<LeadLens<AutoWhiteBalance::Light>>();
  const auto no_calibration = [](const ModuleSpec&) { return std::vector<WhiteBalanceCalibration>(); };
  AutoWhiteBalance tele(no_calibration, lead_lens);
  AutoWhiteBalance wide(no_calibration, lead_lens);
  Open(tele);
  LookAtWall(tele, 3, 2850);
  tele.ReleaseCamera(3);
  Open(wide);
  EXPECT_NEAR(LookAtWall(wide, 2, 5500).b, IlluminantLocus({}).GainsAt(5500).b, 0.1);
}

// A camera was last used by a lamp. Exposure needs ten frames for the next view.
class OpeningTest : public testing::Test {
 protected:
  OpeningTest() {
    Open(white_balance_);
    for (int i = 0; i < 60; ++i) LookAtWall(white_balance_, 2, 2850);
    white_balance_.ReleaseCamera(2);
    Open(white_balance_);
  }

  AutoWhiteBalance white_balance_{[](const ModuleSpec&) { return std::vector<WhiteBalanceCalibration>(); },
                                  std::make_shared<LeadLens<AutoWhiteBalance::Light>>()};
};

TEST_F(OpeningTest, TheFirstClearLookLeaps) {
  for (int i = 0; i < 10; ++i) LookAtWall(white_balance_, 2, 5500, /*share=*/1, /*exposure=*/8);
  EXPECT_NEAR(LookAtWall(white_balance_, 2, 5500).b, IlluminantLocus({}).GainsAt(5500).b, 0.1);
}

TEST_F(OpeningTest, AtNightWhereNoLookIsClearTheColoursGlide) {
  constexpr float kLitShare = 0.3F;
  float last = LookAtWall(white_balance_, 2, 5500, kLitShare).b;
  for (int i = 1; i < 60; ++i) {
    const float next = LookAtWall(white_balance_, 2, i < 10 ? 5500 : 3500, kLitShare).b;
    EXPECT_NEAR(next, last, 0.15) << i;
    last = next;
  }
  EXPECT_GT(last, IlluminantLocus({}).GainsAt(4000).b);
}

}  // namespace
}  // namespace rezaz::z3a
