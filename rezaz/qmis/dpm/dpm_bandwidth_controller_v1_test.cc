#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using enum ClockFamily;
using Bandwidth = imaging_driver::ClockVotes::Bandwidth;

constexpr uint32_t kBlock = 8;

class DpmTest : public testing::Test, public SimulatedMachine {
 protected:
  std::optional<int64_t> Voted(ClockFamily family) const {
    return machine().votes().VotedFrequency(static_cast<int32_t>(family));
  }

  DpmBandwidthControllerV1 dpm_{OpenClient("dpm")};
};

TEST_F(DpmTest, BackEndClocksMoveTogetherAndLeaveBandwidthAlone) {
  ASSERT_OK(dpm_.ProcessQosRequirements("mcsc", {.device_id = kBlock, .bandwidth_read = 2048, .bandwidth_write = 1024},
                                        kIntCam));
  ASSERT_OK(dpm_.ProcessQosRequirements("mcsc", {400'000'000, kBlock}, kTnr));
  EXPECT_THAT(dpm_.GetClockRate(kIntCam), IsOkAndHolds(400'000'000));
  EXPECT_EQ(Voted(kTnr), 400'000'000);
  EXPECT_EQ(Voted(kMif), std::nullopt);
  EXPECT_EQ(machine().votes().VotedBandwidth(kBlock), (Bandwidth{2, 1, 2, 0}));
}

TEST_F(DpmTest, NothingIsSentForWhatIsWrongOrEmpty) {
  const std::tuple<QosRequirement, ClockFamily, bool> kCases[] = {
      {{}, kNone, true},
      {{1, kBlock}, kCam, true},
      {{-2, kBlock}, kTnr, false},
      {{1}, kTnr, false},
      {{1, kBlock}, kNone, false},
      {{-1, {}, 1024}, kTnr, false},
      {{1, kBlock, -2, 1024}, kTnr, false},
  };
  for (const auto& [requirement, family, ok] : kCases)
    EXPECT_EQ(dpm_.ProcessQosRequirements("x", requirement, family).ok(), ok);
  EXPECT_EQ(machine().CommandCount("dpm", QMIS_CMD_ID_UPDATE_QOS), 0);
}

TEST_F(DpmTest, DebugSwitchesReplaceTheFigures) {
  const struct {
    std::string name, value;
    int64_t clock;
    Bandwidth bandwidth;
  } kCases[] = {
      {"force_dpm_on", "false", 664'000'000, {8'961'000, 0, 8'961'000, 3}},
      {"force_dpm_bw_on", "false", 100, {8'961'000, 0, 8'961'000, 3}},
      {"force_dpm_mif_clock_war", "true", 100, {1'500'000, 0, 1'500'000, 3}},
      {"force_dpm_rt_vote", "false", 100, {1, 0, 1, 0}},
  };
  for (const auto& row : kCases) {
    const platform::ScopedProperty property("vendor.camera.debug." + row.name, row.value);
    ASSERT_OK(DpmBandwidthControllerV1(OpenClient("dpm"))
                  .ProcessQosRequirements("x", {100, kBlock, 1024, 0, -1, 3072}, kTnr));
    EXPECT_EQ(Voted(kTnr), row.clock) << row.name;
    EXPECT_EQ(machine().votes().VotedBandwidth(kBlock), row.bandwidth) << row.name;
  }
}

TEST_F(DpmTest, StreamingSensorsDecideTheFrontEndAndTheMemoryFloor) {
  const rezaz_api::SensorModeInfo mode{.output = {.image = {.size = {3900, 2800}}, .pd = {{.size = {100, 150}}}},
                                       .horizontal_blanking = 100,
                                       .vertical_blanking = 50,
                                       .frame_rate_range = {5, 60},
                                       .requested_fps_range = {15, 30}};
  const CameraId cameras[] = {{nullptr, 0, 0}, {nullptr, 1, 1}};
  for (const CameraId& camera : cameras) ASSERT_OK(dpm_.RegisterSensor(camera, mode, false, false));
  const struct {
    int camera;
    bool streaming;
    int64_t frontend, floor;
  } kSteps[] = {{0, true, 90'000'000, 1'000'000'000},
                {1, true, 180'000'000, 1'539'000'000},
                {0, false, 90'000'000, 1'000'000'000},
                {1, false, 0, 0}};
  for (const auto& step : kSteps) {
    dpm_.SetSensorStreaming(cameras[step.camera], step.streaming);
    EXPECT_EQ(dpm_.IsSensorStreaming(cameras[step.camera]), step.streaming);
    EXPECT_EQ(Voted(kCam), step.frontend);
    EXPECT_EQ(Voted(kMif), step.floor);
  }

  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO, 2);
  dpm_.SetSensorStreaming(cameras[0], true);
  dpm_.SetSensorStreaming(cameras[0], true);
  EXPECT_EQ(Voted(kCam), 90'000'000) << "a refused vote was taken for granted";
}

}  // namespace
}  // namespace rezaz
