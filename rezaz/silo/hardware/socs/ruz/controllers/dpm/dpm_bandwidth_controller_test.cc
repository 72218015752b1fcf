#include "rezaz/silo/hardware/socs/ruz/controllers/dpm/dpm_bandwidth_controller.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

enum Camera { kMain, kVirtualMain, kTele, kFront };

class RuzDpmClockBandwidthManagerTest : public testing::Test, public SimulatedMachine {
 protected:
  RuzDpmClockBandwidthManagerTest() {
    dpm_.SetSensorNotification([this](bool resume, bool full_recovery, const auto&, auto*) {
      EXPECT_FALSE(full_recovery);
      notifications_.push_back((resume ? "resume at " : "pause at ") + std::to_string(Megahertz()));
    });
  }

  CameraId Id(Camera camera) const { return {&characteristics_[camera], camera, camera}; }
  Status Add(Camera camera, int32_t megahertz, bool secure = false) {
    return dpm_.RegisterSensor(Id(camera),
                               {.output = {.image = {.size = {4000, megahertz * 10}}}, .frame_rate_range = {1, 100}},
                               camera == kVirtualMain, secure);
  }
  int64_t Megahertz() const { return machine().votes().VotedFrequency(0).value_or(0) / 1'000'000; }

  const CameraCharacteristics characteristics_[4] = {{},
                                                     {.module_spec = {.instance = SensorInstance::kVirtual}},
                                                     {.module_spec = {.lens_type = LensType::kTele}},
                                                     {.module_spec = {.position = CameraPosition::kFront}}};
  RuzDpmClockBandwidthManager dpm_{OpenClient("dpm"), /*inflight_increase_only=*/true};
  std::vector<std::string> notifications_;
};

TEST_F(RuzDpmClockBandwidthManagerTest, VotesForTheTwoFastestSensors) {
  const struct {
    std::vector<std::pair<Camera, int32_t>> sensors;
    int64_t megahertz;
    bool secure = false;
  } cases[] = {
      {{{kMain, 480}}, 480},
      {{{kMain, 300}, {kVirtualMain, 250}}, 300},
      {{{kMain, 300}, {kTele, 200}}, 465},
      {{{kMain, 300}, {kTele, 290}}, 533},
      {{{kMain, 200}, {kTele, 400}, {kFront, 300}}, 700},
      {{{kFront, 100}}, 533, true},
      {{{kMain, 100}}, 100, true},
  };
  for (const auto& [sensors, megahertz, secure] : cases) {
    for (const auto& [camera, needed] : sensors) ASSERT_OK(Add(camera, needed, secure));
    EXPECT_EQ(Megahertz(), megahertz);
    for (const auto& [camera, needed] : sensors) ASSERT_OK(dpm_.UnregisterSensor(Id(camera)));
    EXPECT_EQ(Megahertz(), 0);
  }
  EXPECT_THAT(notifications_, IsEmpty());
}

TEST_F(RuzDpmClockBandwidthManagerTest, PausesAStreamingSensorOnlyToRaiseTheClock) {
  ASSERT_OK(Add(kMain, 200));
  dpm_.SetSensorStreaming(Id(kMain), true);
  ASSERT_OK(Add(kFront, 100));
  ASSERT_OK(dpm_.UnregisterSensor(Id(kFront)));
  EXPECT_THAT(notifications_, ElementsAre("pause at 200", "resume at 300"));
  EXPECT_EQ(Megahertz(), 300);
  dpm_.SetSensorStreaming(Id(kMain), false);
  EXPECT_EQ(Megahertz(), 200);
}

TEST_F(RuzDpmClockBandwidthManagerTest, ResumesWhenTheVoteFails) {
  ASSERT_OK(Add(kMain, 200));
  dpm_.SetSensorStreaming(Id(kMain), true);
  machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  EXPECT_THAT(Add(kFront, 100), testing::Not(IsOk()));
  EXPECT_THAT(notifications_, ElementsAre("pause at 200", "resume at 200"));
}

}  // namespace
}  // namespace rezaz
