#include "platform/algorithms/z3a/auto_white_balance.h"

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/color_camera_test_util.h"
#include "rezaz/api/calibration_data/led_flash_wb_calibration.h"

namespace rezaz::z3a {
namespace {

std::vector<WhiteBalanceCalibration> NoCalibration(const ModuleSpec&) { return {}; }

// Of one logical camera.
struct Lenses {
  const std::shared_ptr<LeadLens<AutoWhiteBalance::Light>> lead = std::make_shared<LeadLens<AutoWhiteBalance::Light>>();
  AutoWhiteBalance tele{NoCalibration, lead};
  AutoWhiteBalance wide{NoCalibration, lead};
};

void Open(AutoWhiteBalance& white_balance) {
  const rezaz_api::SensorModeInfo mode = {.output = {.image = {.size = {1024, 768}}}};
  EXPECT_TRUE(white_balance.ConfigureForSession({.sensor_mode = &mode}).ok());
}

// The gains of a request while a grey wall with orange things is in view under this light. The rest is black.
WhiteBalanceConfig LookAtWall(AutoWhiteBalance& white_balance, uint32_t lens, float kelvin, float share = 1,
                              float exposure = 1, TorchAppliedResult::State torch = TorchAppliedResult::State::kOff,
                              float brightness = 1) {
  constexpr float kLevel = 0.3F;
  const WhiteBalanceConfig gains = IlluminantLocus({}).GainsAt(kelvin);
  std::array<Rgb, kGridCells> cells;
  for (int cell = 0; cell < kGridCells; ++cell) {
    const float level = cell < share * kGridCells ? kLevel * exposure : 0;
    const float warmth = cell / 4 % 5 < 2 ? 2 : 1;
    cells[cell] = {level * warmth / gains.r, level, level / warmth / gains.b};
  }
  const auto stats = std::make_unique<ParsedAwbSimpleStatistics>();
  Measure(cells, *stats);
  AwbControllerInput input =
      MakeColorRequest(*stats, /*number_of_stats=*/0, /*exposure_ms=*/10 * exposure / brightness);
  input.synchronized_input[0].input->torch_applied_result = {.state = torch};
  const LensRoles roles = {.current_camera_id = lens, .lead_camera_id = lens};
  input.multicam_state = reinterpret_cast<const MulticamState*>(&roles);
  return *white_balance.Process(input, {})->front().white_balance_config;
}

// Such a wall looks white by a lamp.
TEST(AutoWhiteBalanceTest, AnOrangeWallBehindAFaceStaysOrange) {
  constexpr RectF kBox(20, 10, 40, 30);
  const WhiteBalanceConfig daylight = IlluminantLocus({}).GainsAt(5500);
  std::array<Rgb, kGridCells> cells;
  for (int cell = 0; cell < kGridCells; ++cell) {
    const int column = cell % kGridColumns, row = cell / kGridColumns;
    const bool is_face = column >= kBox.left() && column < kBox.right() && row >= kBox.top() && row < kBox.bottom();
    const auto& [red, green, blue] = is_face ? kFace : kOrange;
    cells[cell] = {red / daylight.r, green, blue / daylight.b};
  }
  const auto stats = std::make_unique<ParsedAwbSimpleStatistics>();
  Measure(cells, *stats);
  const AwbControllerInput input = MakeColorRequest(*stats, /*number_of_stats=*/0, /*exposure_ms=*/10);
  input.parsed_stats[0]->face_rois = {.count = 1, .faces = {{{.rect = kBox, .id = 1}}}};
  Lenses lenses;
  Open(lenses.wide);
  WhiteBalanceConfig gains;
  for (int i = 0; i < 100; ++i) gains = *lenses.wide.Process(input, {})->front().white_balance_config;
  EXPECT_NEAR(gains.r / daylight.r, 1, 0.1);
  EXPECT_NEAR(gains.b / daylight.b, 1, 0.1);
}

// What the factory has measured counts, in the first frame that the torch lights as in a picture with flash.
TEST(AutoWhiteBalanceTest, GreyIsGreyByTheLedOfEachModule) {
  using enum LensType;
  constexpr LedFlashWbRatios kWarmLed = {.r_over_g = 0.64F, .b_over_g = 0.45F};
  LedFlashWbCalibration calibration;
  calibration[{CameraPosition::kRear, kNormal}] = kWarmLed;
  calibration[{CameraPosition::kRear, kTele}] = {.r_over_g = 0.64F, .b_over_g = 0};  // not measured
  const WhiteBalanceConfig usual = IlluminantLocus({}).GainsAt(5500);
  const std::pair<LensType, WhiteBalanceConfig> kCases[] = {
      {kNormal, {.r = 1 / 0.64F, .b = 1 / 0.45F}}, {kTele, usual}, {kWide, usual}};
  for (const auto& [lens_type, gains] : kCases) {
    SCOPED_TRACE(LensTypeToString(lens_type));
    AutoWhiteBalance white_balance(NoCalibration, std::make_shared<LeadLens<AutoWhiteBalance::Light>>());
    const rezaz_api::SensorModeInfo mode = {.output = {.image = {.size = {1024, 768}}}};
    const CameraCharacteristics characteristics = {.module_spec = {.lens_type = lens_type}};
    ASSERT_TRUE(
        white_balance
            .ConfigureForSession(
                {.camera_characteristics = &characteristics, .sensor_mode = &mode, .flash_calibration = &calibration})
            .ok());
    AwbControllerInput input;
    input.synchronized_input = {{.input = std::make_shared<AwbSynchronizedInput>()}};
    input.synchronized_input[0].input->led = std::make_shared<AeLedInfluence>(AeLedInfluence{1});
    const WhiteBalanceConfig found = *white_balance.Process(input, {})->front().white_balance_config;
    EXPECT_NEAR(found.r, gains.r, 0.01);
    EXPECT_NEAR(found.b, gains.b, 0.01);
  }
}

// Alone it might be a paler one by a warmer light, but the torch's light is known, also to a lens that takes over
// later.
TEST(AutoWhiteBalanceTest, AThingThatFillsTheViewKeepsItsColorWhenTheTorchGoesOn) {
  using enum TorchAppliedResult::State;
  for (const Rgb& thing : {kWood, kRed, kLawn}) {
    for (const bool is_dark : {false, true}) {
      SCOPED_TRACE(testing::Message() << thing[0] << (is_dark ? " in the dark" : ""));
      Lenses lenses;
      auto& [lead, tele, wide] = lenses;
      Open(tele);
      Open(wide);
      LensRoles roles = {.current_camera_id = 3, .lead_camera_id = 3};
      const auto stats = std::make_unique<ParsedAwbSimpleStatistics>();
      const auto look = [&](const Rgb& color, float kelvin, float brightness, TorchAppliedResult::State torch) {
        constexpr float kLevel = 0.2F;
        const WhiteBalanceConfig gains = IlluminantLocus({}).GainsAt(kelvin);
        std::array<Rgb, kGridCells> cells;
        cells.fill({kLevel * color[0] / gains.r, kLevel * color[1], kLevel * color[2] / gains.b});
        Measure(cells, *stats);
        AwbControllerInput input = MakeColorRequest(*stats, /*number_of_stats=*/0, /*exposure_ms=*/500 / brightness);
        input.synchronized_input[0].input->torch_applied_result = {.state = torch};
        input.multicam_state = reinterpret_cast<const MulticamState*>(&roles);
        AutoWhiteBalance& white_balance = roles.current_camera_id == 3 ? tele : wide;
        return *white_balance.Process(input, {})->front().white_balance_config;
      };
      constexpr Rgb kBlack = {0.001F, 0.001F, 0.001F};
      look(is_dark ? kBlack : kWhite, 2850, 1, kOff);
      look(is_dark ? kBlack : thing, 2850, 1, kOff);
      for (int i = 0; i < 120; ++i) {
        if (i == 60) roles.current_camera_id = roles.lead_camera_id = 2;
        EXPECT_NEAR(look(thing, 5500, 15, kOn).b, IlluminantLocus({}).GainsAt(5500).b, 0.2) << i;
      }
    }
  }
}

// Half of the preflash's light is the lamp's, also when the torch has burnt until then.
TEST(AutoWhiteBalanceTest, WhiteIsWhiteInAFlashPhotoByALamp) {
  using enum TorchAppliedResult::State;
  const WhiteBalanceConfig lamp = IlluminantLocus({}).GainsAt(2850);
  const WhiteBalanceConfig led = IlluminantLocus({}).GainsAt(5500);
  for (const bool has_torch : {false, true}) {
    SCOPED_TRACE(has_torch);
    AutoWhiteBalance white_balance(NoCalibration, std::make_shared<LeadLens<AutoWhiteBalance::Light>>());
    Open(white_balance);
    const auto stats = std::make_unique<ParsedAwbSimpleStatistics>();
    ShotLog shots;
    int64_t number = 0;
    const auto look = [&](TorchAppliedResult::State torch, bool is_preflash) {
      constexpr float kLevel = 0.2F;
      const float led_light = torch == kOn ? 1 : 0;
      std::array<Rgb, kGridCells> cells;
      cells.fill({kLevel * (1 / lamp.r + led_light / led.r), kLevel * (1 + led_light),
                  kLevel * (1 / lamp.b + led_light / led.b)});
      Measure(cells, *stats);
      shots.Add({.frame_number = number,
                 .has_torch = torch == kOn && !is_preflash,
                 .led = is_preflash ? Precapture::Led::kPreflash : Precapture::Led::kOff});
      AwbControllerInput input = MakeColorRequest(*stats, number, /*exposure_ms=*/100);
      AwbSynchronizedInput& frame = *input.synchronized_input[0].input;
      frame.torch_applied_result = {.state = torch};
      frame.led = std::make_shared<AeLedInfluence>(AeLedInfluence{led_light / 2});
      frame.shots = std::make_shared<ShotLog>(shots);
      input.frame_number = number++;
      return *white_balance.Process(input, {})->front().white_balance_config;
    };
    for (int i = 0; i < 30; ++i) look(kOff, /*is_preflash=*/false);
    for (int i = 0; i < 30 && has_torch; ++i) look(kOn, /*is_preflash=*/false);
    EXPECT_NEAR(look(kOn, /*is_preflash=*/true).b, 2 / (1 / lamp.b + 1 / led.b), 0.15);
  }
}

// The first frames in it are washed out.
TEST(AutoWhiteBalanceTest, ALitRoomIsNotTakenForTheTorchThatBurnsThere) {
  using enum TorchAppliedResult::State;
  AutoWhiteBalance white_balance(NoCalibration, std::make_shared<LeadLens<AutoWhiteBalance::Light>>());
  Open(white_balance);
  LookAtWall(white_balance, 2, 2850, 1, 1, kOff, /*brightness=*/0.01F);
  for (int i = 0; i < 10; ++i) LookAtWall(white_balance, 2, 5500, 1, 1, kOn, 0.1F);
  for (int i = 0; i < 10; ++i) LookAtWall(white_balance, 2, 2850, 1, /*exposure=*/8, kOn);
  for (int i = 0; i < 60; ++i) LookAtWall(white_balance, 2, 2850, 1, 1, kOn);
  EXPECT_GT(LookAtWall(white_balance, 2, 2850, 1, 1, kOn).b, IlluminantLocus({}).GainsAt(4500).b);
}

// Whose light is only a little of what there is; the new lens has seen nothing without it.
TEST(AutoWhiteBalanceTest, ALensThatTakesOverWhileTheTorchBurnsKeepsTheLight) {
  using enum TorchAppliedResult::State;
  for (const bool has_seen_another : {false, true}) {
    SCOPED_TRACE(has_seen_another);
    Lenses lenses;
    auto& [lead, tele, wide] = lenses;
    Open(tele);
    Open(wide);
    if (has_seen_another) LookAtWall(wide, 2, 2850, /*share=*/0.1F);
    lead->Forget(2);
    LookAtWall(tele, 3, 2850);
    const float before = LookAtWall(tele, 3, 2900, /*share=*/1, /*exposure=*/1, kOn).b;
    for (int i = 0; i < 60; ++i) EXPECT_NEAR(LookAtWall(wide, 2, 2900, 1, 1, kOn).b, before, 0.4) << i;
  }
}

TEST(AutoWhiteBalanceTest, ACameraThatOpensWithAnotherLensLeapsToTheLight) {
  Lenses lenses;
  auto& [lead, tele, wide] = lenses;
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

  AutoWhiteBalance white_balance_{NoCalibration, std::make_shared<LeadLens<AutoWhiteBalance::Light>>()};
};

TEST_F(OpeningTest, TheFirstClearLookLeaps) {
  for (int i = 0; i < 10; ++i) LookAtWall(white_balance_, 2, 5500, /*share=*/1, /*exposure=*/8);
  EXPECT_NEAR(LookAtWall(white_balance_, 2, 5500).b, IlluminantLocus({}).GainsAt(5500).b, 0.1);
}

TEST_F(OpeningTest, InAPocketItWaitsForTheFirstClearLook) {
  for (int i = 0; i < 100; ++i) LookAtWall(white_balance_, 2, 5500, /*share=*/1, /*exposure=*/0.0001F);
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
