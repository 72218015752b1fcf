// The order in which the run queues hand out work, and when the deferring one wakes a worker.
#include "rezaz/fabric/graph/graph_runner_work_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/graph/graph_test_util.h"
#include "rezaz/fabric/graph/schedule_group.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

constexpr ThreadConfig kNormalPool{};
constexpr ThreadConfig kHighPool{.priority = Priority::kHigh};
constexpr ThreadConfig kRealtimePool{.priority = Priority::kRealtime};

class WorkQueueTest : public ::testing::Test {
 protected:
  WorkQueueTest() {
    OutputPort* frames = graph_.AddSource("source").output();
    graph_.Add("a", {}, frames);
    graph_.Add("b", {}, frames);
    graph_.Add("ahead", {.scheduling = {kNormalPool, false, PushToQueueMode::kSkipAhead}}, frames);
    graph_.Add("short", {.scheduling = {kNormalPool, true}}, frames);
    graph_.Add("high", {.scheduling = {kHighPool}}, frames);
    graph_.Add("realtime", {.scheduling = {kRealtimePool}}, frames);
    EXPECT_OK(graph_.Finalize());
  }

  GraphRunnerDeferringWorkQueue MakeDeferringQueue(const SchedulingThreadsConfig& config = {},
                                                   FindRequestId find_request_id = {}) {
    return {std::make_shared<GraphRunnerScheduleTranslator>(SchedulingFlags(), config, false),
            config,
            graph_,
            &thread_pool_,
            std::move(find_request_id),
            nullptr};
  }

  NodeInputGroupHolder* Holder(std::string_view node) { return graph_.FindHolder(StrCat(node, ":group1")); }

  void Push(GraphRunnerWorkQueue& queue, std::initializer_list<std::string_view> nodes) {
    for (const std::string_view node : nodes) queue.Push(Holder(node), {}, /*push_front=*/false);
  }

  static std::vector<std::string> Drain(GraphRunnerWorkQueue& queue, std::optional<ThreadConfig> pool) {
    std::vector<std::string> nodes;
    while (const NodeInputGroupHolder* holder = queue.TryPop(pool, nullptr)) nodes.push_back(holder->key().node_name());
    return nodes;
  }

  ThreadPool thread_pool_{0};
  TestGraph graph_;
};

TEST_F(WorkQueueTest, PoolsHaveNoMoreThreadsThanTheirLimitOrTheirGroups) {
  auto queue =
      MakeDeferringQueue({.max_threads_by_priority = {9, 9, 9, 0}, .thread_config_limits = {{kNormalPool, 3}}});
  EXPECT_THAT(queue.GetThreadConfigurations(graph_),
              UnorderedElementsAre(Pair(kNormalPool, 3), Pair(kHighPool, 1), Pair(kRealtimePool, 0)));
}

TEST_F(WorkQueueTest, AWorkerGetsWhatIsMeantForItThenTheBacklogOfItsPool) {
  auto queue = MakeDeferringQueue();
  queue.RegisterThread(kNormalPool, std::this_thread::get_id());
  Push(queue, {"a", "high", "short", "ahead"});
  queue.Push(Holder("b"), std::this_thread::get_id(), /*push_front=*/true);
  std::thread([&] {
    queue.RegisterThread(kNormalPool, std::this_thread::get_id());
    EXPECT_EQ(queue.Pop(kNormalPool, nullptr), Holder("ahead"));
  }).join();

  std::thread::id run_on_thread;
  EXPECT_EQ(queue.Pop(kNormalPool, &run_on_thread), Holder("b"));
  EXPECT_EQ(run_on_thread, std::this_thread::get_id());
  EXPECT_THAT(Drain(queue, kNormalPool), ElementsAre("a", "short"));
  EXPECT_TRUE(queue.IsEmpty(kNormalPool));
  EXPECT_FALSE(queue.IsEmpty(std::nullopt));
  EXPECT_THAT(Drain(queue, std::nullopt), ElementsAre("high"));
}

TEST_F(WorkQueueTest, RankedBacklogGoesByRequestThenDurationThenPushMode) {
  const platform::ScopedProperty ranked("vendor.camera.debug.enable_ranked_graph_runner_deferring_work_queue", "true");
  std::optional<uint32_t> request = 6;
  auto queue = MakeDeferringQueue({}, [&](const auto&, int64_t) { return request; });
  Push(queue, {"short"});
  request = 5;
  Push(queue, {"b", "a", "ahead", "short"});
  request.reset();
  Push(queue, {"a"});
  EXPECT_THAT(Drain(queue, std::nullopt), ElementsAre("a", "short", "ahead", "b", "a", "short"));
}

TEST_F(WorkQueueTest, PriorityQueueGoesByPriorityThenArrival) {
  GraphRunnerPriorityQueue queue;
  Push(queue, {"b", "realtime", "ahead", "high", "a"});
  EXPECT_THAT(Drain(queue, kHighPool), ElementsAre());
  EXPECT_THAT(Drain(queue, kNormalPool), ElementsAre("realtime", "high", "b", "ahead", "a"));
}

TEST_F(WorkQueueTest, PopWithoutAPoolWaitsForAPushOrTheStop) {
  auto deferring = MakeDeferringQueue();
  GraphRunnerPriorityQueue priority;
  for (GraphRunnerWorkQueue* queue : std::initializer_list<GraphRunnerWorkQueue*>{&deferring, &priority}) {
    const auto pop = [queue] { return queue->Pop(std::nullopt, nullptr); };
    auto popped = std::async(std::launch::async, pop);
    Push(*queue, {"high"});
    EXPECT_EQ(popped.get(), Holder("high"));
    popped = std::async(std::launch::async, pop);
    queue->Stop();
    EXPECT_EQ(popped.get(), nullptr);
  }
}

struct PushRecorder : CameraPerformanceAnalyzer {
  void RecordQueuePush(std::string_view, QueuePushKind kind, const QueuePushRecord& push) override {
    last_kind = kind;
    waiting_threads = push.waiting_threads;
  }
  QueuePushKind last_kind{};
  uint64_t waiting_threads = 0;
};

// With one active worker, this thread, and one that sleeps.
TEST_F(WorkQueueTest, WakesAWorkerOnlyWhenTheRulesAskForIt) {
  using enum QueuePushKind;
  const struct {
    const char* name;
    WakeRules rules;
    std::vector<QueuePushKind> outcomes;
    PushToQueueMode mode = PushToQueueMode::kNormal;
  } cases[] = {
      {"no threshold", {.soft_maximum = 2}, {kWoken, kDeferred}},
      {"threshold", {.soft_maximum = 2, .wake_threshold = 2}, {kDeferred, kDeferred, kWoken}},
      {"too few active", {.soft_maximum = 2, .wake_threshold = 2, .minimum_active_threads = 2}, {kWoken}},
      {"at the maximum", {.soft_maximum = 1, .minimum_active_threads = 2}, {kDeferred, kDeferred}},
      {"urgent", {.soft_maximum = 1}, {kWakeThreadMode, kDeferred}, PushToQueueMode::kWakeThread},
      {"first frame", {.soft_maximum = 1, .node_group_count = INT32_MAX, .initial_eager_wakeup_frames = 1}, {kWoken}},
      {"first pushes over", {.soft_maximum = 1, .node_group_count = 1, .initial_eager_wakeup_frames = 1}, {kDeferred}},
  };
  for (const auto& [name, rules, outcomes, mode] : cases) {
    SCOPED_TRACE(name);
    PushRecorder recorder;
    ScheduleGroup group("group", rules, /*ranked=*/false, &thread_pool_, &recorder);
    group.RegisterThread(std::this_thread::get_id());
    std::thread sleeper([&group] {
      group.RegisterThread(std::this_thread::get_id());
      EXPECT_TRUE(group.Pop().has_value());
    });
    while (recorder.waiting_threads == 0) {
      group.Push({Holder("a"), std::this_thread::get_id()}, /*push_front=*/false);
      group.TryPop();
      std::this_thread::yield();
    }

    for (const QueuePushKind expected : outcomes) {
      group.Push({.holder = Holder("a"), .push_mode = mode}, /*push_front=*/false);
      EXPECT_EQ(recorder.last_kind, expected);
    }
    group.Stop();
    sleeper.join();
  }
}

}  // namespace
}  // namespace rezaz
