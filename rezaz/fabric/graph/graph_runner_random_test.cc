// Random graphs under random starts, flushes and stops, with each kind of run queue.
#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <random>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/graph/graph_test_util.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

enum class QueueKind { kFifo, kRanked, kPriority };

// What one input group saw in this run of the graph.
struct GroupLog {
  std::atomic<int> runs_now = 0;
  int64_t next_frame_number = 0;
  int64_t last_drop = -1;
};

class RandomGraph {
 public:
  RandomGraph(uint32_t seed, QueueKind queue_kind) : seed_(seed), random_(seed), source_(graph_.AddSource("source")) {
    outputs_.push_back(source_.output());
    for (int i = Between(2, 14); i > 0; --i) AddRandomNode();
    for (InputPort* input : feedback_inputs_) EXPECT_OK(graph_.Connect(AnyOutput(), input));

    RunnerRigSpec spec{.priority_queue = queue_kind == QueueKind::kPriority};
    SchedulingThreadsConfig& threads = spec.scheduling.thread_configs;
    threads.wake_threshold_min_nodes = 0;
    threads.wake_thread_threshold = ForEachPriority(Between(0, 2));
    threads.thread_active_baseline = ForEachPriority(Between(0, 3));
    threads.initial_eager_wakeup_frames = ForEachPriority(Between(0, 2));
    rig_.emplace(graph_, spec);
  }

  void StartSendAndStop() {
    ASSERT_OK(rig_->runner().StartGraph());
    const int frame_count = Between(0, 40);
    int64_t last_flushed = -1;
    for (int frame = 0; frame < frame_count; ++frame) {
      source_.SendNext();
      if (Between(0, 3) == 0) std::this_thread::yield();
      if (Between(0, 24) != 0) continue;
      rig_->runner().Flush(FlushIntent::kFlushCurrent);
      last_flushed = frame;
    }
    const bool flush = Between(0, 1);
    if (flush) last_flushed = frame_count;
    ASSERT_OK(rig_->runner().StopGraph(flush));

    for (GroupLog& log : logs_) {
      EXPECT_EQ(std::exchange(log.next_frame_number, 0), frame_count);
      EXPECT_LE(std::exchange(log.last_drop, -1), last_flushed);
    }
    late_work_.Schedule([] {}).wait();
    EXPECT_EQ(fence_owner_.use_count(), 1) << "frames outlive the stop";
  }

  std::vector<std::weak_ptr<Node>> nodes() const { return {graph_.GetNodes().begin(), graph_.GetNodes().end()}; }

 private:
  int Between(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
  OutputPort* AnyOutput() { return outputs_[Between(0, outputs_.size() - 1)]; }

  WindowParams RandomForwardWindow(bool is_first) {
    const int size = Between(1, 3);
    if (is_first) return {.size = size, .offset = 1 - size};
    return {.size = size, .offset = 1 - size, .acceptable_slack = Between(0, 1), .asynchronous = Between(0, 3) == 0};
  }

  void AddRandomNode() {
    constexpr ThreadConfig kPools[] = {
        {},
        {},
        {.priority = Priority::kHigh, .cpu_affinity = CpuAffinity::kBigCore},
        {.priority = Priority::kHigh, .process_group = ProcessGroup::kCameraServicePower},
    };
    TestNodeSpec spec{.groups = std::vector<std::vector<WindowParams>>(Between(1, 3)),
                      .instance_parallelizable = Between(0, 1) == 0,
                      .scheduling = {kPools[Between(0, 3)], Between(0, 1) == 0, PushToQueueMode(Between(0, 2))},
                      .start_options = {.async_start = Between(0, 1) == 0}};
    std::vector<OutputPort*> producers;  // null: feedback, connected when all nodes are there
    for (std::vector<WindowParams>& windows : spec.groups) {
      for (int i = Between(1, 3); i > 0; --i) {
        const bool is_feedback = !windows.empty() && Between(0, 3) == 0;
        windows.push_back(is_feedback ? WindowParams{.offset = -Between(1, 3)} : RandomForwardWindow(windows.empty()));
        producers.push_back(is_feedback ? nullptr : AnyOutput());
      }
    }
    spec.on_process = MakeCheckedProcess(spec, /*finishes_late=*/Between(0, 2) == 0);

    TestNode& node = graph_.Add(StrCat("node", outputs_.size()), spec);
    for (size_t i = 0; i < producers.size(); ++i) {
      if (producers[i] == nullptr) {
        feedback_inputs_.push_back(node.input(i));
      } else {
        EXPECT_OK(graph_.Connect(producers[i], node.input(i)));
      }
    }
    outputs_.insert(outputs_.end(), node.output_ports().begin(), node.output_ports().end());
  }

  std::function<Status(TestRun&)> MakeCheckedProcess(const TestNodeSpec& spec, bool finishes_late) {
    const size_t first_log = logs_.size();
    logs_.resize(first_log + spec.groups.size());
    return [=, this, parallel = spec.instance_parallelizable](TestRun& run) {
      GroupLog& log = logs_[first_log + run.group];
      std::atomic<int>& runs_now = parallel ? log.runs_now : logs_[first_log].runs_now;
      EXPECT_EQ(runs_now.fetch_add(1, std::memory_order_relaxed), 0) << "seed " << seed_;
      EXPECT_EQ(run.frame_number, log.next_frame_number++) << "seed " << seed_;
      if (run.frame_number % 4 == 0) std::this_thread::yield();
      if (run.payload.has_value()) {
        EXPECT_EQ(run.payload->value, run.frame_number) << "seed " << seed_;
        if (finishes_late) run.payload->pending = MakeLateFence();
      } else {
        log.last_drop = run.frame_number;
      }
      runs_now.fetch_sub(1, std::memory_order_relaxed);
      return OkStatus();
    };
  }

  std::shared_ptr<SoftwareFence> MakeLateFence() {
    const auto counted = std::make_shared<std::pair<SoftwareFence, std::shared_ptr<int>>>();
    counted->second = fence_owner_;
    late_work_.Schedule([counted] { counted->first.Signal(OkStatus()); });
    return {counted, &counted->first};
  }

  const uint32_t seed_;
  std::mt19937 random_;
  const std::shared_ptr<int> fence_owner_ = std::make_shared<int>();  // each living fence has a share
  ThreadPool late_work_{1, "LateWork"};
  std::deque<GroupLog> logs_;
  TestGraph graph_;
  TestSource& source_;
  std::vector<OutputPort*> outputs_;
  std::vector<InputPort*> feedback_inputs_;
  std::optional<RunnerRig> rig_;
};

void RunRandomGraph(uint32_t seed, QueueKind queue_kind) {
  SCOPED_TRACE(StrCat("seed ", seed));
  std::vector<std::weak_ptr<Node>> nodes;
  {
    RandomGraph graph(seed, queue_kind);
    for (int run = 0; run < 3; ++run) graph.StartSendAndStop();
    nodes = graph.nodes();
  }
  for (const std::weak_ptr<Node>& node : nodes) EXPECT_TRUE(node.expired());
}

class GraphRunnerRandomTest : public ::testing::TestWithParam<QueueKind> {};

TEST_P(GraphRunnerRandomTest, EveryGroupGetsEveryFrameOnceAndNothingStaysAlive) {
  const LogCapture log(android::base::ERROR);
  const platform::ScopedProperty ranked("vendor.camera.debug.enable_ranked_graph_runner_deferring_work_queue",
                                        GetParam() == QueueKind::kRanked ? "true" : "false");
  {
    // A graph spends most of its time waiting for threads to wake, so several run side by side.
    ThreadPool drivers(8, "RandomGraphs");
    for (uint32_t seed = 0; seed < 40; ++seed) drivers.Schedule([seed] { RunRandomGraph(seed, GetParam()); });
  }
  EXPECT_THAT(log.text(), Not(HasSubstr("audit")));
}

INSTANTIATE_TEST_SUITE_P(Queues, GraphRunnerRandomTest,
                         ::testing::Values(QueueKind::kFifo, QueueKind::kRanked, QueueKind::kPriority));

}  // namespace
}  // namespace rezaz
