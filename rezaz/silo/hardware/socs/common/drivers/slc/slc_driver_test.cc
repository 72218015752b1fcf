#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_driver.h"

#include <sstream>
#include <thread>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

class SlcDriverTest : public testing::Test, public SimulatedMachine {
 protected:
  SlcDriver driver_{OpenClient("slc")};
};

TEST_F(SlcDriverTest, TheCacheIsOnWhileAContextLives) {
  machine().FailCommand("slc", QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
  EXPECT_FALSE(driver_.AcquireContext("tnr").ok());
  ASSERT_OK_AND_ASSIGN(auto named, driver_.AcquireContext("tnr"));
  ASSERT_OK_AND_ASSIGN(auto own, driver_.AcquireContext(""));
  EXPECT_EQ(*driver_.AcquireContext("tnr"), named);
  EXPECT_NE(*driver_.AcquireContext(""), own);
  named.reset();
  EXPECT_TRUE(IsPowered("slc"));
  own.reset();
  EXPECT_FALSE(IsPowered("slc"));
}

TEST_F(SlcDriverTest, OnlyNamedContextsKeepNamedPartitions) {
  ASSERT_OK_AND_ASSIGN(const auto named, driver_.AcquireContext("tnr"));
  ASSERT_OK_AND_ASSIGN(const auto own, driver_.AcquireContext(""));
  machine().FailCommand("slc", QMIS_CMD_ID_BUFFER_ALLOCATE, -ENOMEM);
  EXPECT_THAT(named->AllocateBuffer(4096, "prev").status(), StatusIs(StatusCode::kUnknown));
  const LogCapture log;
  ASSERT_OK_AND_ASSIGN(const auto kept, named->AllocateBuffer(1'310'720, "prev", true));
  EXPECT_THAT(log.text(), HasSubstr("pid = 1 : prev : 3 ways"));
  EXPECT_EQ(*named->AllocateBuffer(1, "prev"), kept);
  EXPECT_NE((*own->AllocateBuffer(1, "a"))->GetPartitionId(), (*own->AllocateBuffer(1, "a"))->GetPartitionId());

  std::ostringstream dump;
  driver_.DumpState(dump);
  EXPECT_THAT(dump.str(), HasSubstr("path=prev, partition_id=1,"));
  EXPECT_THAT(dump.str(), HasSubstr("counters=slc/accesses:pid=0x1/,slc/hits:pid=0x1/,"));
}

TEST_F(SlcDriverTest, AContextThatIsGoingAwayDoesNotHideItsSuccessor) {
  const std::jthread rival([&](std::stop_token stop) {
    while (!stop.stop_requested()) driver_.AcquireContext("tnr").IgnoreError();
  });
  for (int i = 0; i < 20'000; ++i) {
    ASSERT_OK_AND_ASSIGN(const auto held, driver_.AcquireContext("tnr"));
    ASSERT_EQ(*driver_.AcquireContext("tnr"), held);
  }
}

}  // namespace
}  // namespace rezaz
