/*
 * Exercises the controller and its driver against simulated sensors. The simulation is reached
 * through free functions without a handle, so the tests share its state. They wait for the state
 * they expect and do not check it at once, since a call may return before the sensors have
 * followed it.
 */
#include "rezaz/controllers/spectral/spectral_controller.h"

#include "platform/algorithms/spectral/simulated_spectral_sensors.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/spectral/spectral_driver.h"

namespace rezaz {
namespace {

using platform::SpectralState;
using platform::WaitForSpectralState;
using testing::HasSubstr;
using enum AlsReportingMode;

// The default window of a minute leaves a test time to gather flicker samples before they are
// cleared. The sensor names are the keys that AlsModeBecomes expects, so both places must change
// together.
SpectralDriverConfig BothSides(int32_t window_ms = 60'000) {
  return {window_ms,
          /*enable_ambient_and_torch=*/true,
          {{CameraPosition::kRear, {"rear", true, 0b1110}}, {CameraPosition::kFront, {"SPCTR6", false, 0b1110}}},
          {{CameraPosition::kRear, {"rear", true, 0b1'0000, 1}}, {CameraPosition::kFront, {"SPCTR6", false, 0b10, 1}}}};
}

// The whole map is compared, so both sensors must run in this mode and no other sensor may run.
// kSensorReportInvalid stands for no sampling at all, which is an empty map.
bool AlsModeBecomes(AlsReportingMode mode) {
  std::map<std::string, uint32_t> expected;
  if (mode != kSensorReportInvalid) expected = {{"rear", uint32_t(mode)}, {"SPCTR6", uint32_t(mode)}};
  return WaitForSpectralState([&](const SpectralState& state) { return state.als_modes == expected; });
}

TEST(SpectralController, SamplesAmbientLightAsItsMostDemandingUserWants) {
  const LogCapture log(android::base::WARNING);
  auto controller = std::make_unique<SpectralController>(*SpectralDriver::Create(BothSides()));
  auto on_change = *controller->AcquireAmbientLightContext({kSensorReportOnChange});
  EXPECT_TRUE(AlsModeBecomes(kSensorReportOnChange));
  auto continuous = *controller->AcquireAmbientLightContext({kSensorReportContinuous});
  controller->NotifySessionOpen();
  controller->NotifySessionOpen();
  // From here on the two sessions alone ask for continuous reports; the context that is left wants
  // them on change.
  continuous.reset();
  EXPECT_TRUE(AlsModeBecomes(kSensorReportContinuous));

  ASSERT_TRUE(WaitForSpectralState([&](const SpectralState&) {
    const AmbientLightData light = on_change->GetAmbientLight();
    return light.rear && light.front;
  }));
  for (const auto& sample : {on_change->GetAmbientLight().rear, on_change->GetAmbientLight().front}) {
    // The mask 0b1110 selects channels 1 to 3, and the others stay 0.
    EXPECT_THAT(sample->channels,
                testing::Pointwise(testing::FloatEq(), {0.f, 200 / 256.f, 400 / 256.f, 248 / 256.f, 0.f, 0.f}));
    EXPECT_EQ(sample->report_value, 400);
    EXPECT_LE(sample->report_time, sample->received_ns);
  }

  controller->NotifySessionClose();
  int reports = -1;
  // The first call stores the count as a baseline. Under a steady light, reports on change would
  // stop, so more than five new ones show that the mode is still continuous.
  EXPECT_TRUE(WaitForSpectralState([&](const SpectralState& state) {
    if (reports < 0) reports = state.als_reports;
    return state.als_reports > reports + 5;
  })) << "one session is still open, and the light does not change";
  controller->NotifySessionClose();
  EXPECT_TRUE(AlsModeBecomes(kSensorReportOnChange));
  // The context outlives the controller here: it shares the driver, and its destructor still has
  // to end the sampling.
  controller.reset();
  on_change.reset();
  EXPECT_TRUE(AlsModeBecomes(kSensorReportInvalid));
  EXPECT_EQ(log.text(), "");
}

TEST(SpectralDriver, NoReadingOutlivesItsSession) {
  const std::shared_ptr<SpectralDriver> driver = *SpectralDriver::Create(BothSides());
  AmbientLightSampler& sampler = driver->ambient_light();
  const auto has_readings = [&](bool wanted) {
    return WaitForSpectralState([&](const SpectralState&) {
      const AmbientLightData light = sampler.GetAmbientLight();
      return light.rear.has_value() == wanted && light.front.has_value() == wanted;
    });
  };
  for (const bool disconnects : {false, true}) {
    sampler.AddConsumer(kSensorReportOnChange);
    EXPECT_TRUE(has_readings(true));
    // The round that disconnects comes last, because it leaves its consumer registered: the
    // readings must vanish through the disconnection alone.
    if (disconnects) driver->OnDisconnected();
    if (!disconnects) sampler.RemoveConsumer(kSensorReportOnChange);
    EXPECT_TRUE(has_readings(false));
  }
}

TEST(SpectralController, FlickerSamplesShowTheMains) {
  const platform::ScopedProperty mains("vendor.camera.sim.mains_hz", "50");
  SpectralController controller(*SpectralDriver::Create(BothSides()));
  const auto context = *controller.AcquireFlickerContext();
  std::shared_ptr<FlickerData> data;
  ASSERT_TRUE(WaitForSpectralState([&](const SpectralState&) {
    data = *context->GetFlickerData();
    return data->rear_samples.size() >= 400 && !data->front_samples.empty();
  }));
  EXPECT_TRUE(data->has_front);
  EXPECT_EQ(data->rear_info.sample_count, data->rear_samples.size());
  EXPECT_EQ(std::pair(data->rear_info.channel_mask, data->front_info.channel_mask),
            (std::pair<uint16_t, uint16_t>(32, 8)));
  EXPECT_EQ(data->rear_info.sampling_hz, 2000);
  EXPECT_NEAR(1.0 * data->rear_info.max_sample / data->rear_info.min_sample, 1.3 / 0.7, 0.03);
  // Mains of 50 Hz make the light pulse 100 times a second. At 2000 samples a second that is a
  // period of 20 samples, so each sample must match the one 20 before it.
  for (size_t i = 20; i < data->rear_samples.size(); ++i)
    ASSERT_NEAR(data->rear_samples[i], data->rear_samples[i - 20], 2);
}

TEST(SpectralController, FlickerWindowsEndWithTheirLastUserAndStartAgainWithTheNext) {
  // Only the window is set, so no front sensor is configured, and 150 ms is short enough for a
  // window to close while the context is held.
  SpectralController controller(*SpectralDriver::Create({.flicker_sampling_window_ms = 150}));
  for (int round = 0; round < 2; ++round) {
    auto context = *controller.AcquireFlickerContext();
    EXPECT_FALSE((*context->GetFlickerData())->has_front);
    ASSERT_TRUE(WaitForSpectralState(
        [&](const SpectralState&) { return !(*context->GetFlickerData())->rear_samples.empty(); }));
    ASSERT_TRUE(
        WaitForSpectralState([&](const SpectralState&) { return (*context->GetFlickerData())->rear_samples.empty(); }));
    context.reset();
    ASSERT_TRUE(WaitForSpectralState([](const SpectralState& state) { return state.flickering.empty(); }));
  }
}

TEST(SpectralController, WhatTheCoprocessorRefusesIsTriedAgainWithTheLatestWish) {
  const LogCapture log;
  SpectralController controller(*SpectralDriver::Create(BothSides()));
  // The driver's first torch call must have gone through by now, or it could use up the failures
  // injected below.
  ASSERT_TRUE(WaitForSpectralState([](const SpectralState& state) { return state.torch_on == false; }));
  platform::FailSpectralCalls(2);
  controller.SetTorchState(true);
  controller.NotifySessionOpen();
  EXPECT_TRUE(WaitForSpectralState([](const SpectralState& state) { return state.torch_on == true; }));
  EXPECT_TRUE(AlsModeBecomes(kSensorReportContinuous));
  EXPECT_THAT(log.text(), HasSubstr("Failed to "));
}

TEST(SpectralController, TheDriverSaysWhyItCannotBeMade) {
  SpectralDriverConfig config = BothSides();
  platform::FailSpectralCalls(1);
  EXPECT_THAT(SpectralDriver::Create(config), StatusIs(StatusCode::kInternal, HasSubstr("error code: 1")));
  config.flicker_settings[CameraPosition::kRear].fallback_channel_mask = 0b1100'0000;
  EXPECT_THAT(SpectralDriver::Create(config),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("fallback channel settings for rear")));
  // The flicker mistake from above is still in the configuration, yet the message expected is the
  // ambient one: the ambient settings are checked first.
  config.ambient_settings[CameraPosition::kFront].channel_mask = 0b1001'0000;
  EXPECT_THAT(SpectralDriver::Create(config),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("channel setting for front")));
}

}  // namespace
}  // namespace rezaz
