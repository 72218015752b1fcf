#include "rezaz/controllers/system_imu_aux_channel/shared_aux_channel_controller.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(SharedAuxChannelController, TheMasterHearsEachTimeThatItsLastMonitorGoes) {
  SharedAuxChannelController controller;
  int calls = 0;
  const auto master = *controller.AcquireContext([&] { ++calls; });
  EXPECT_TRUE(master->IsMaster());
  for (int round = 0; round < 2; ++round) {
    auto first = *controller.AcquireContext([] { FAIL(); });
    auto second = *controller.AcquireContext(nullptr);
    EXPECT_FALSE(first->IsMaster() || second->HasMonitors());
    first.reset();
    EXPECT_TRUE(master->HasMonitors());
    EXPECT_EQ(calls, round);
    second.reset();
    EXPECT_FALSE(master->HasMonitors());
    EXPECT_EQ(calls, round + 1);
  }
}

TEST(SharedAuxChannelController, AMasterMayGoInItsCallbackAndTheNextUserIsMaster) {
  SharedAuxChannelController controller;
  std::shared_ptr<SystemImuContext> master;
  std::shared_ptr<SystemImuContext> next;
  master = *controller.AcquireContext([&] {
    master.reset();
    next = *controller.AcquireContext(nullptr);
  });
  controller.AcquireContext(nullptr)->reset();
  EXPECT_TRUE(next->IsMaster());
}

TEST(SharedAuxChannelController, NobodyJoinsAMasterThatPowersDown) {
  SharedAuxChannelController controller;
  std::shared_ptr<SystemImuContext> master;
  master = *controller.AcquireContext([&] { EXPECT_TRUE(master->Resign()); });
  auto monitor = *controller.AcquireContext(nullptr);
  EXPECT_FALSE(master->Resign());
  monitor.reset();
  const auto next = *controller.AcquireContext(nullptr);
  EXPECT_TRUE(next->IsMaster());
  EXPECT_FALSE(master->HasMonitors());
}

}  // namespace
}  // namespace rezaz
