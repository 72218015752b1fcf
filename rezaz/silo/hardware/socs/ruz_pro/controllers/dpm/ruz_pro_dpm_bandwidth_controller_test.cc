/*
 * Checks the front-end clock that the controller votes for as a sensor registers, starts, stops
 * and goes away. The controller's client is opened on a simulated machine, and the assertions read
 * back the votes recorded there.
 */
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/dpm/ruz_pro_dpm_bandwidth_controller.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

class RuzProDpmTest : public testing::Test, public SimulatedMachine {
 protected:
  // 4000 x 10 n pixels at 100 frames a second make 4,000,000 n pixels, and the vote is a quarter
  // of that, n MHz. Unregistering first lets a test call this in a loop.
  void RegisterNeeding(int32_t megahertz) {
    ASSERT_OK(dpm_.UnregisterSensor(camera_));
    ASSERT_OK(dpm_.RegisterSensor(
        camera_, {.output = {.image = {.size = {4000, megahertz * 10}}}, .frame_rate_range = {1, 100}}, false, false));
  }
  std::optional<int64_t> FrontendClock() const { return machine().votes().VotedFrequency(0); }

  RuzProDpmBandwidthController dpm_{OpenClient("dpm")};
  const CameraId camera_{nullptr, 0, 0};
};

TEST_F(RuzProDpmTest, FitsTheClockToTheOperatingLevels) {
  // 130 plus 3.6 % passes 134 and is voted with the margin; 129 gets only to 133.6 and stays; 134
  // is already on the level. 516 and 590 are taken down to 465 and 533.
  const std::pair<int32_t, int64_t> kCases[] = {
      {129, 129'000'000}, {130, 134'680'000}, {134, 134'000'000}, {325, 336'700'000}, {465, 465'000'000},
      {516, 465'000'000}, {520, 520'000'000}, {590, 533'000'000}, {600, 600'000'000},
  };
  for (const auto& [needed, voted] : kCases) {
    RegisterNeeding(needed);
    dpm_.SetSensorStreaming(camera_, true);
    EXPECT_EQ(FrontendClock(), voted) << needed;
  }
}

TEST_F(RuzProDpmTest, AClearedFlagHoldsTheClockOfAStoppedSensor) {
  RegisterNeeding(200);
  dpm_.SetSensorStreaming(camera_, true);
  dpm_.SetSensorVoteFlag(camera_, false);
  // The flag is cleared, so the stopped sensor's clock still counts until the flag is set again,
  // which votes at once.
  dpm_.SetSensorStreaming(camera_, false);
  EXPECT_EQ(FrontendClock(), 200'000'000);
  dpm_.SetSensorVoteFlag(camera_, true);
  EXPECT_EQ(FrontendClock(), 0);
  // A camera that was never registered must be tolerated.
  dpm_.SetSensorVoteFlag({nullptr, 9, 9}, true);
}

TEST_F(RuzProDpmTest, AClosedCameraHoldsNoClock) {
  RegisterNeeding(200);
  dpm_.SetSensorStreaming(camera_, true);
  dpm_.SetSensorVoteFlag(camera_, false);
  // Unregistering must succeed and leave no vote even though the update command was made to fail
  // before the stop.
  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  dpm_.SetSensorStreaming(camera_, false);
  ASSERT_OK(dpm_.UnregisterSensor(camera_));
  dpm_.SetSensorVoteFlag(camera_, true);  // the front end is released last
  EXPECT_EQ(FrontendClock(), 0);
  EXPECT_EQ(machine().votes().VotedFrequency(3), 0);
}

}  // namespace
}  // namespace rezaz
