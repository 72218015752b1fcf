/*
 * Runs PowerCount against a pretend device that can be told to refuse, and compares its state with
 * the count.
 */
#include "rezaz/api/thread/power_count.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(PowerCountTest, DeviceIsOnExactlyWhileSomebodyHoldsIt) {
  bool on = false;
  Status answer = UnavailableError("refused");
  const auto set = [&](bool value) {
    on = value && answer.ok();
    return answer;
  };
  PowerCount power("block", [&] { return set(true); }, [&] { return set(false); });
  EXPECT_FALSE(power.Hold().ok());
  EXPECT_EQ(power.users(), 0);

  answer = OkStatus();
  {
    ASSERT_OK_AND_ASSIGN(PowerHold first, power.Hold());
    ASSERT_OK_AND_ASSIGN(PowerHold second, power.Hold());
    // Gives back the first share and takes over the second: the count goes from 2 to 1, and the
    // device stays on.
    first = std::move(second);
    EXPECT_TRUE(on);
    EXPECT_EQ(power.users(), 1);
  }
  EXPECT_FALSE(on);

  ASSERT_OK_AND_ASSIGN(PowerHold hold, power.Hold());
  answer = UnavailableError("refused");
  // The share is gone despite the error, so the destructor of `hold` does nothing.
  EXPECT_FALSE(hold.Release().ok());
  EXPECT_EQ(power.users(), 0);
}

}  // namespace
}  // namespace rezaz
