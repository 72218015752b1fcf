/*
 * Plays the driver through the history's callbacks and reads back aligned times in milliseconds.
 * One test follows how clock offsets are applied, the other when queries are answered.
 */
#include "rezaz/utils/actuator_base/sampled_history.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/algo/data_types/actuator_types.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr int64_t kMs = 1'000'000;

class SampledHistoryTest : public testing::Test {
 protected:
  // Timestamp pairs are ignored until sampling is on.
  SampledHistoryTest() { driver_.on_sampling_enabled(true); }

  void Sample(int64_t ms) { driver_.on_samples({ActuatorSample{ms * kMs, std::nullopt}}); }
  std::vector<int64_t> AlignedTimes() const {
    std::vector<int64_t> times;
    const auto samples = history_.Fetch(0, 1000 * kMs);
    for (const ActuatorSample& sample : *samples) times.push_back(*sample.vsync_aligned_timestamp_ns / kMs);
    return times;
  }

  SampledHistory<ActuatorSample> history_{"lens", Milliseconds(16)};
  // Declared after the history, whose address the callbacks hold.
  SamplingCallbacks<ActuatorSample> driver_ = history_.callbacks();
};

TEST_F(SampledHistoryTest, APairShiftsItsSamplesAndLaterOnesWaitForTheNext) {
  Sample(90);
  history_.AddTimestampPair({100 * kMs, 103 * kMs});
  Sample(98);
  // The pair serves samples up to 100 + 16 = 116, so 98 becomes 101 while 120 is held back. The
  // next sample releases it with the last offset of 3, as 123.
  Sample(120);
  EXPECT_THAT(AlignedTimes(), ElementsAre(90, 101));
  Sample(125);  // no pair has come: the last offset holds
  EXPECT_THAT(AlignedTimes(), ElementsAre(90, 101, 123, 128));
}

TEST_F(SampledHistoryTest, QueriesWaitForTheirSamplesButNotForADriverThatHasStopped) {
  std::vector<size_t> answers;
  const auto query = [&](int64_t end_ms) {
    return history_.Query(0, end_ms * kMs, [&](auto samples) { answers.push_back(samples.size()); });
  };
  Sample(10);
  EXPECT_OK(query(20));
  EXPECT_OK(query(50));
  EXPECT_THAT(answers, IsEmpty());
  // With samples due every 5 ms, the next would come at 21, past the first query's end at 20.
  Sample(16);
  EXPECT_THAT(answers, ElementsAre(2));
  Sample(21);
  driver_.on_sampling_enabled(false);
  EXPECT_OK(query(90));
  EXPECT_THAT(answers, ElementsAre(2, 3, 3));
  EXPECT_FALSE(query(-1).ok());
}

}  // namespace
}  // namespace rezaz
