/*
 * Checks the helpers that drivers share against a simulated machine and real threads. Each test
 * builds its own helper and drives it through one short sequence, so the order of the calls within
 * a test matters: later expectations count on the commands, tokens and fences that earlier lines
 * have left. The expected numbers follow from the layouts and votes given in the same test.
 */
#include <thread>

#include "gmock/gmock.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_barrier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/sensor_blocker.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

TEST(DriverEventTableTest, CodesAndNamesFollowTheLayout) {
  static constexpr EventBit kBits[] = {{0, "Start"}, {.bit = 8, .name = "Lane", .enabled = false, .numbered = 2}};
  static constexpr EventBit kAnswers[] = {{.bit = 0, .name = "Done{}", .flags = QMIS_EVENT_TX}};
  static const DriverEventTable& table =
      NewDriverEventTable({{"Isp.Context{}", 0x100, 0x20, 3, kBits}, {"Isp.", 0x100, 1, 2, kAnswers}});
  // Three contexts of one Start and two Lane events make 9, and the two Done answers bring it to
  // 11.
  EXPECT_EQ(table.size(), 11u);
  // 0x149 is 0x100 + 2 * 0x20 + 8 + 1: context 2, bit 8, second lane.
  EXPECT_EQ(table.at(HwEvent(0x149)).name, "Isp.Context2Lane1");
  EXPECT_EQ(table.at(TxEvent(0x101)).name, "Isp.Done1");
  // 0x101 exists as an answer but not as a hardware event, so the two kinds must not be mixed up
  // in a lookup.
  EXPECT_EQ(FindEvent(table, HwEvent(0x101)), nullptr);
  EXPECT_THAT(GetEnabledEvents(table, 1), testing::ElementsAre(TxEvent(0x101), HwEvent(0x120)));
}

TEST(BlockVoterTest, OnlyChangesAndRefusedVotesAreSent) {
  const SimulatedMachine simulation;
  const auto client = simulation.OpenClient("csi");
  BlockVoter voter(std::make_shared<DpmBandwidthController>(simulation.OpenEnabledClient("dpm")), client.get());
  const auto sent = [&] { return simulation.machine().CommandCount("dpm", QMIS_CMD_ID_UPDATE_QOS); };
  EXPECT_OK(voter.Vote({.write = 4096}));
  EXPECT_OK(voter.Vote({.write = 4096}));
  // The second vote equals the first and sends nothing.
  EXPECT_EQ(sent(), 1);
  simulation.machine().FailCommand("dpm", QMIS_CMD_ID_UPDATE_QOS, -EIO);
  EXPECT_FALSE(voter.Vote({}).ok());
  // The refused vote must not be remembered as the current one, or this equal vote would be
  // dropped. The count of 3 includes the refused command.
  EXPECT_OK(voter.Vote({}));
  EXPECT_EQ(sent(), 3);
}

TEST(BlockVoterTest, APeakThatABlockDoesNotKnowIsTheLargerOfItsBandwidths) {
  const SimulatedMachine simulation;
  const auto client = simulation.OpenClient("csi");
  BlockVoter voter(std::make_shared<DpmBandwidthController>(simulation.OpenEnabledClient("dpm")), client.get());
  const LogCapture log(android::base::INFO);
  EXPECT_OK(voter.Vote({.read = 4096, .write = 8192}));
  // Without a peak the larger value, 8192, counts and is printed as 8; the explicit 1024 below is
  // printed as 1.
  EXPECT_THAT(log.text(), HasSubstr("bandwidth_peak: 8 "));
  EXPECT_OK(voter.Vote({.read = 4096, .write = 8192, .peak = 1024}));
  EXPECT_THAT(log.text(), HasSubstr("bandwidth_peak: 1 "));
}

TEST(SensorBlockerTest, HoldsTheSensorUntilReleasedAndPassesAnAbortOn) {
  const auto barrier = std::make_shared<PerCameraBarrierImpl>();
  const CameraId camera;
  SensorBlocker blocker;
  EXPECT_OK(blocker.Acquire(*barrier, camera, "First"));
  EXPECT_OK(blocker.Replace(*barrier, camera, "Second"));
  EXPECT_THAT(barrier->Wait(camera, ZeroDuration()), StatusIs(StatusCode::kDeadlineExceeded));
  EXPECT_TRUE(blocker.Release(AbortedError("no")));
  // Replace has left a single token, so the first release empties the blocker.
  EXPECT_FALSE(blocker.Release());
  EXPECT_THAT(barrier->Wait(camera, ZeroDuration()), StatusIs(StatusCode::kAborted));
}

TEST(ProcessingBarrierTest, OpensOnlyWhenNothingIsInFlight) {
  std::atomic<int> in_flight = 1;
  ProcessingBarrier barrier("Test", [&] { return in_flight == 0; });
  // One item is in flight, so a zero limit runs out, and the ended wait must not leave its fence
  // behind.
  EXPECT_FALSE(barrier.Wait(ZeroDuration()));
  EXPECT_FALSE(barrier.HasWaiter());

  // Declared after the barrier, so the thread is joined before the barrier goes away. The loop
  // below makes sure that its wait has begun, since OpenIfIdle returns false without a waiter.
  std::jthread waiter([&] { EXPECT_TRUE(barrier.Wait(kTestTimeout)); });
  while (!barrier.HasWaiter()) std::this_thread::yield();
  EXPECT_FALSE(barrier.OpenIfIdle());
  in_flight = 0;
  EXPECT_TRUE(barrier.OpenIfIdle());
  EXPECT_TRUE(barrier.Wait(ZeroDuration()));
}

}  // namespace
}  // namespace rezaz
