#include "rezaz/api/profiling/node_performance_analyzer.h"

#include <gtest/gtest.h>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

constexpr NodeInputGroupKeyView kKey{2, "scaler", "main"};

struct CallRecorder : CameraPerformanceAnalyzer {
  void RecordTimedCall(const NodeInputGroupKeyView&, int64_t frame, std::string_view name, int64_t start,
                       int64_t end) override {
    EXPECT_LE(start, end);
    calls.push_back(StrCat("timed ", name, " ", frame));
  }
  void IncrementNodeCounter(const NodeInputGroupKeyView&, int64_t, std::string_view name, uint64_t) override {
    calls.push_back(StrCat("count ", name));
  }
  void ActivateTraceTrigger(std::string_view name) override { calls.push_back(StrCat("trigger ", name)); }

  std::vector<std::string> calls;
};

TEST(NodePerformanceAnalyzerTest, CallsAndWaitsGiveTheSameResultsWithAndWithoutAnAnalyzer) {
  CallRecorder recorder;
  const SoftwareFence pending;
  const DoneFence failed(AbortedError("flush"));
  for (const CpaHandle handle : {CpaHandle(), CpaHandle(&recorder)}) {
    const NodePerformanceAnalyzer performance(handle, kKey, 5);
    EXPECT_OK(performance.TimeCall("good", 4, OkStatus));
    EXPECT_THAT(TimedFenceWait(performance, "late", 4, &pending, ZeroDuration()),
                StatusIs(StatusCode::kDeadlineExceeded));
    EXPECT_EQ(performance.WaitOnFence("pending", &pending, ZeroDuration()), std::nullopt);
    EXPECT_EQ(performance.WaitOnFence("failed", &failed, ZeroDuration()), AbortedError("flush"));
    EXPECT_EQ(performance.WaitOnFence("none", nullptr, ZeroDuration()), OkStatus());
  }
  EXPECT_THAT(recorder.calls,
              ElementsAre("timed good 4", "timed late 4", "count late::not_ok", "timed pending 5",
                          "count pending::timed_out", "timed failed 5", "count failed::not_ok", "timed none 5"));
}

TEST(NodePerformanceAnalyzerTest, ATimerLogsAndTriggersOnlyBeyondItsThresholds) {
  const LogCapture log;
  CallRecorder recorder;
  {
    const NodePerformanceAnalyzer performance(&recorder, kKey, 5);
    const auto unrecorded = NodePerformanceAnalyzer(nullptr, kKey, 5).StartScopedTimer("silent", ZeroDuration());
    const auto unlogged = performance.StartScopedTimer("silent");
    const auto in_time = performance.StartScopedTimer("silent", Hours(1), Hours(1), "never");
    const auto slow = performance.StartScopedTimer("slow", ZeroDuration(), ZeroDuration(), "too-slow");
    SleepFor(Microseconds(1));
  }
  EXPECT_THAT(recorder.calls, ElementsAre("timed slow 5", "trigger too-slow", "timed silent 5", "timed silent 5"));
  EXPECT_THAT(log.text(), HasSubstr("[CPA] Node scaler:main timer slow (frame 5) took "));
  EXPECT_THAT(log.text(), Not(HasSubstr("silent")));
}

TEST(NodeInputGroupKeyTest, AMapFindsItsKeysByViewsOfOtherStrings) {
  const NodeInputGroupKeyMap<int> map = {{NodeInputGroupKey(kKey), 1}};
  EXPECT_TRUE(map.contains(kKey));
  EXPECT_TRUE(map.contains(NodeInputGroupKey(2, "scaler", "main")));
  EXPECT_FALSE(map.contains(NodeInputGroupKeyView{3, "scaler", "main"}));
}

}  // namespace
}  // namespace rezaz
