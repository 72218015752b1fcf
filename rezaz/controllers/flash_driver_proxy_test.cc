#include "rezaz/controllers/flash_driver_proxy.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdint>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/flash_driver_test_util.h"

namespace rezaz {
namespace {

using testing::FieldsAre;
using testing::HasSubstr;
using enum ApplyDetail::Event;
using Torch = TorchAppliedResult::State;

class FlashDriverProxyTest : public testing::Test {
 protected:
  // The change takes ten nanoseconds.
  void Change(ApplyDetail::Event event, int64_t time, std::optional<float> current = std::nullopt) {
    script_.next_detail = {event, std::pair(time, time + 10), current};
    ASSERT_OK(flash_.Apply({}));
  }
  StatusOr<TorchAppliedResult> Latest() const { return flash_.GetTorchAppliedResult(INT64_MAX, INT64_MAX); }

  FlashScript script_;
  FlashDriverProxy flash_{std::make_unique<ScriptedFlashDriver>(&script_)};
};

TEST_F(FlashDriverProxyTest, ASecondUserTouchesNeitherThePowerNorTheHistory) {
  ASSERT_OK(flash_.PowerUp());
  EXPECT_THAT(Latest(), IsOkAndHolds(FieldsAre(Torch::kOff, std::nullopt)));
  Change(kTorchOn, 100, 50);
  ASSERT_OK(flash_.PowerUp());
  EXPECT_THAT(Latest(), IsOkAndHolds(FieldsAre(Torch::kOn, 50)));
  ASSERT_OK(flash_.PowerDown());
  EXPECT_THAT(Latest(), IsOkAndHolds(FieldsAre(Torch::kOn, 50)));
  EXPECT_EQ(script_.power_calls, "+");

  ASSERT_OK(flash_.PowerDown());
  ASSERT_OK(flash_.PowerDown());
  EXPECT_EQ(script_.power_calls, "+-");
  EXPECT_THAT(Latest(), StatusIs(StatusCode::kInternal, HasSubstr("shouldn't be empty")));
}

TEST_F(FlashDriverProxyTest, AFailedChangeOfPowerIsTriedAgain) {
  script_.power_up = UnavailableError("up");
  EXPECT_THAT(flash_.PowerUp(), StatusIs(StatusCode::kUnavailable));
  script_.power_up = OkStatus();
  ASSERT_OK(flash_.PowerUp());
  script_.power_down = UnavailableError("down");
  EXPECT_THAT(flash_.PowerDown(), StatusIs(StatusCode::kUnavailable));
  script_.power_down = OkStatus();
  ASSERT_OK(flash_.PowerDown());
  EXPECT_EQ(script_.power_calls, "++--");
}

TEST_F(FlashDriverProxyTest, TellsWhatTheTorchDidDuringAnExposure) {
  Change(kTorchOn, 100, 50);
  Change(kNone, 150);
  Change(kTorchOff, 200);
  Change(kFlash, 300, 900);
  const struct {
    int64_t begin, end;
    Torch state;
    std::optional<float> current = std::nullopt;
  } kCases[] = {{90, 100, Torch::kChanging},  {110, 120, Torch::kChanging}, {111, 199, Torch::kOn, 50},
                {190, 250, Torch::kChanging}, {211, 299, Torch::kOff},      {311, 400, Torch::kOff}};
  for (const auto& [begin, end, state, current] : kCases) {
    EXPECT_THAT(flash_.GetTorchAppliedResult(begin, end), IsOkAndHolds(FieldsAre(state, current))) << begin;
  }

  for (int i = 0; i < 7; ++i) Change(kFlash, 400 + 100 * i);
  EXPECT_OK(flash_.GetTorchAppliedResult(111, 199));
  Change(kFlash, 2000);
  EXPECT_THAT(flash_.GetTorchAppliedResult(111, 199), StatusIs(StatusCode::kInternal, HasSubstr("ring buffer")));
}

}  // namespace
}  // namespace rezaz
