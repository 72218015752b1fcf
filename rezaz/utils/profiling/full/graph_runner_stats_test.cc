/*
 * Checks the report's text by feeding real recorders with calls at fixed times and searching the
 * output for exact pieces. One helper builds the statistics of a group and another renders a list
 * of them. The test covers a list without any calls, then a mixed one whose order must follow cost
 * and not input.
 */
#include "rezaz/utils/profiling/full/graph_runner_stats.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::StartsWith;

constexpr int64_t kMs = 1'000'000;

// Calls of 10 ms, 40 ms apart; a worker slept before the first.
NodeGroupStats StatsOf(std::string node, int calls, uint32_t wake_value, const ThreadUsage& usage) {
  NodeGroupRecorder group({0, std::move(node), "group"});
  // Needed even for a group without calls: the pending wait makes GetStats return a value, which
  // the dereference below relies on.
  group.RecordWait(wake_value);
  for (int n = 1; n <= calls; ++n) group.RecordCall(n * 40 * kMs, (n * 40 + 10) * kMs, usage);
  return *group.GetStats();
}

std::string TextOf(std::vector<NodeGroupStats> groups) {
  std::ostringstream text;
  WriteGraphRunnerStats(std::move(groups), text);
  return text.str();
}

TEST(GraphRunnerStatsTest, ListsTheGroupsThatRanCostliestFirst) {
  const NodeGroupStats idle = StatsOf("idle", 0, 9, {});
  EXPECT_EQ(TextOf({idle}),
            "GraphRunner Aggregate Stats unavailable because invocation count was 0\n\nPer Node Input Stats:\n");

  // Sleeping once costs more than 4 ms of work.
  const std::string text = TextOf({idle, StatsOf("busy", 4, 2, {.user_time = 3 * kMs, .system_time = kMs}),
                                   StatsOf("sleepy", 1, 5, {.voluntary_switches = 1})});
  // The idle group is gone before the range is taken, so its wake value of 9 does not widen the
  // bar.
  const size_t busy = text.find("[   ] p2 busy:group after 4 invocations\n");
  ASSERT_NE(busy, std::string::npos) << text;
  // The first call takes the only wait, so the means are 1/4 for busy and 1 for sleepy, 0.625
  // together.
  EXPECT_THAT(text.substr(0, busy), AllOf(StartsWith("GraphRunner Aggregate Stats (average per 1 of 3 "),
                                          HasSubstr("Explicit Wakes: 0.625 (Max:1 Min:0)\n"),
                                          HasSubstr("Stats:\n[>>>] p5 sleepy:group after 1 invocations\n"),
                                          HasSubstr("frequency -1(Hz), Duty cycle: 0%\n")));
  EXPECT_THAT(text.substr(busy), AllOf(HasSubstr("  User CPU: 3ms (Max: 3ms Min: 3ms)\n"),
                                       HasSubstr("frequency 25(Hz), Duty cycle: 25%\n"), HasSubstr("Spent 60% of")));
}

}  // namespace
}  // namespace rezaz
