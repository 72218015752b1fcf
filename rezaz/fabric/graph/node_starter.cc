#include "rezaz/fabric/graph/node_starter.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <optional>
#include <utility>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/common_lock_scope.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {

// What differs between waiting for starts and waiting for stops.
struct NodeStarter::NodeTaskKind {
  static const NodeTaskKind kStart;
  static const NodeTaskKind kStop;

  std::optional<Duration> (CpaHandle::*get_elapsed)(std::string_view) const;
  std::string_view wait_section;
  std::string_view report_begin;
  std::string_view report_node;
  std::string_view report_end;
  std::string_view report_summary;
};

const NodeStarter::NodeTaskKind NodeStarter::NodeTaskKind::kStart = {
    .get_elapsed = &CpaHandle::GetNodeStartDuration,
    .wait_section = " wait start done",
    .report_begin = "========= Begin dumping start timeout nodes ==========",
    .report_node = ">>> Node start timeout: ",
    .report_end = "========= Done dumping start timeout nodes ==========",
    .report_summary = " nodes are stuck during start: ",
};

const NodeStarter::NodeTaskKind NodeStarter::NodeTaskKind::kStop = {
    .get_elapsed = &CpaHandle::GetNodeStopDuration,
    .wait_section = " wait stop done",
    .report_begin = "========= Begin dumping stop timeout nodes ==========",
    .report_node = ">>> Node stop timeout: ",
    .report_end = "========= Done dumping stop timeout nodes ==========",
    .report_summary = " nodes are stuck during stop: ",
};

namespace {

constexpr Property<int32_t> kNodeStartThreads{
    "vendor.camera.debug.set_node_start_number_of_threads", 3,
    "threads that start a graph's nodes, up to 50, where the device has no pool for that"};
constexpr int32_t kMostNodeStartThreads = 50;
constexpr Property<bool> kForceCriticalOrder{"vendor.camera.debug.force_enable_node_start_critical_order", false,
                                             "where no start is waited for, those nodes start first that ask for it"};
constexpr Property<bool> kPreallocate{"persist.vendor.camera.memory_preallocate", true,
                                      "nodes allocate their buffers when they start, not with their first frames"};

std::unique_ptr<ThreadPool> MakeNodeStartPool() {
  const int32_t threads = kNodeStartThreads.Get();
  return std::make_unique<ThreadPool>(std::clamp(threads, 1, kMostNodeStartThreads), "NodeStartThreadPool");
}

PerfTrace TraceNode(const Node& node, std::string_view step) {
  return PerfTrace(0, [&] { return StrCat("node: ", node.GetInstanceName(), step); });
}

std::chrono::steady_clock::time_point DeadlineIn(Duration timeout) {
  return std::chrono::steady_clock::now() + ToChronoNanoseconds(timeout);
}

bool IsCriticalStartOrderEnabled() {
  const bool enabled =
      ExperimentFlag("enable_node_start_critical_order", false).GetBoolValue() || kForceCriticalOrder.Get();
  LOG(INFO) << "Node start critical order experiment is " << (enabled ? "enabled" : "disabled");
  return enabled;
}

void PreallocateMemory(Node& node) {
  const PerfTrace trace = TraceNode(node, " memory pre-allocation");
  const AllocationLogMetadata metadata{.name = StrCat("ProcessingGraph::Start_", node.GetInstanceName())};
  for (const std::shared_ptr<Allocator>& allocator : node.allocators()) {
    if (allocator == nullptr) continue;
    const Status status = allocator->Preallocate(node.GetAllocationSpecs(allocator.get()), metadata);
    if (!status.ok()) LOG(WARNING) << node.GetInstanceName() << " pre-allocate memory fail: " << status;
  }
}

}  // namespace

NodeStarter::NodeStarter(Options options)
    : options_(std::move(options)),
      own_pool_(options_.external_task_controller == nullptr ? MakeNodeStartPool() : nullptr) {
  if (options_.external_task_controller != nullptr) CHECK_GT(options_.external_task_controller->GetNumThreads(), 0);
}

NodeStarter::~NodeStarter() {
  const MutexLock lock(mutex_);
  for (NodeTask& start : pending_starts_) start.result.wait();
}

Status NodeStarter::Start(const std::vector<std::vector<Node*>>& lists, Duration report_after) {
  const bool preallocate = kPreallocate.Get();
  const bool critical_order = IsCriticalStartOrderEnabled() && options_.force_async_start;

  MutexLock lock(mutex_);
  std::vector<NodeTask> synchronous_starts;
  for (const std::vector<Node*>& nodes : lists) {
    if (critical_order) {
      StartInCriticalOrder(nodes, preallocate);
      continue;
    }
    const auto is_synchronous = [this](const Node* node) {
      return !options_.force_async_start && !node->IsAsyncStart();
    };
    for (Node* node : nodes) {
      if (is_synchronous(node)) synchronous_starts.push_back(ScheduleStart(node, preallocate));
    }
    for (Node* node : nodes) {
      if (!is_synchronous(node)) pending_starts_.push_back(ScheduleStart(node, preallocate));
    }
  }

  const auto report_time = DeadlineIn(report_after);
  for (Span<NodeTask> rest = synchronous_starts; !rest.empty(); rest = rest.subspan(1)) {
    if (Status status = AwaitFirstTask(rest, NodeTaskKind::kStart, report_time); !status.ok()) {
      // Stop must not overtake the starts that are still under way.
      std::ranges::move(rest.subspan(1), std::back_inserter(pending_starts_));
      return status;
    }
  }
  return OkStatus();
}

void NodeStarter::StartInCriticalOrder(const std::vector<Node*>& nodes, bool preallocate) {
  CHECK(options_.force_async_start);
  const PerfTrace trace(0, "StartNodeWithCriticalOrder");
  for (const bool first_wave : {true, false}) {
    for (Node* node : nodes) {
      if (node->GetStartOptions().should_start_first != first_wave) continue;
      pending_starts_.push_back(ScheduleStart(node, preallocate));
    }
  }
}

NodeStarter::NodeTask NodeStarter::ScheduleStart(Node* node, bool preallocate) {
  const auto start = [=, this, is_marked = CommonLockScope::IsMarked()] {
    const CommonLockScope common_lock(is_marked);
    return StartNode(node, preallocate);
  };
  return {node, GetPool()->ScheduleWithThreadSchedule(start, kSchedHighPriority)};
}

Status NodeStarter::StartNode(Node* node, bool preallocate) const {
  const PerfTrace trace =
      TraceNode(*node, options_.force_async_start || node->IsAsyncStart() ? " Async start thread" : " Start thread");
  Status status = node->performance_analyzer().RecordNodeStart(
      node->GetInstanceName(), [node] { return node->Start(/*allow_no_ready_observers=*/false); });
  if (!status.ok()) {
    LOG(ERROR) << node->GetInstanceName() << " node in " << options_.graph_name << " failed to Start: " << status;
    options_.on_start_failed(node);
  } else if (preallocate) {
    PreallocateMemory(*node);
  }
  return status;
}

Status NodeStarter::AwaitStarts(Duration report_after) {
  MutexLock lock(mutex_);
  const std::string failures = AwaitTasks(pending_starts_, NodeTaskKind::kStart, report_after);
  pending_starts_.clear();
  return failures.empty() ? OkStatus() : FailedPreconditionError("One or more nodes failed in start(): " + failures);
}

Status NodeStarter::Stop(Span<const std::shared_ptr<Node>> nodes, Duration report_after) {
  // A sensor node stops only when the nodes of its front end have, on another thread.
  if (own_pool_ != nullptr && own_pool_->GetActiveThreadCount() < 2) own_pool_->Resize(2);
  std::vector<NodeTask> stops;
  for (const std::shared_ptr<Node>& node : nodes) {
    const auto stop = [this, &node, is_marked = CommonLockScope::IsMarked()] {
      const CommonLockScope common_lock(is_marked);
      return StopNode(node.get());
    };
    stops.push_back({node.get(), GetPool()->ScheduleWithThreadSchedule(stop, kSchedHighPriority)});
  }
  const std::string failures = AwaitTasks(stops, NodeTaskKind::kStop, report_after);
  return failures.empty() ? OkStatus() : FailedPreconditionError("One or more nodes failed in stop(): " + failures);
}

Status NodeStarter::StopNode(Node* node) const {
  const PerfTrace trace = TraceNode(*node, " Stop thread");
  const std::string name = node->GetInstanceName();
  RETURN_IF_ERROR(node->performance_analyzer().RecordNodeStop(name, [node] { return node->Stop(); }))
      << "Stop was called by " << options_.graph_name << " on: " << name;
  for (OutputPort* output : node->output_ports()) output->ResetCounters();
  for (const std::shared_ptr<Allocator>& allocator : node->allocators()) {
    if (allocator != nullptr) allocator->Flush();
  }
  return OkStatus();
}

std::string NodeStarter::AwaitTasks(Span<NodeTask> tasks, const NodeTaskKind& kind, Duration report_after) const {
  const auto report_time = DeadlineIn(report_after);
  std::string failures;
  for (; !tasks.empty(); tasks = tasks.subspan(1)) {
    const Status status = AwaitFirstTask(tasks, kind, report_time);
    if (!status.ok()) StrAppend(&failures, ";", status.ToString());
  }
  return failures;
}

Status NodeStarter::AwaitFirstTask(Span<NodeTask> tasks, const NodeTaskKind& kind,
                                   std::chrono::steady_clock::time_point report_time) const {
  NodeTask& task = tasks.front();
  const PerfTrace trace = TraceNode(*task.node, kind.wait_section);
  if (task.result.wait_until(report_time) == std::future_status::timeout) ReportStuckNodes(tasks, kind);
  return task.result.get();
}

void NodeStarter::ReportStuckNodes(Span<const NodeTask> tasks, const NodeTaskKind& kind) const {
  // Tasks begin in order, so the unfinished ones beyond this number only wait for a thread.
  const int32_t thread_count = options_.external_task_controller != nullptr
                                   ? options_.external_task_controller->GetNumThreads()
                                   : own_pool_->GetActiveThreadCount();
  std::vector<std::string> stuck_nodes;
  LOG(ERROR) << kind.report_begin;
  for (const NodeTask& task : tasks) {
    if (std::ssize(stuck_nodes) >= thread_count) break;
    if (!stuck_nodes.empty() && task.result.wait_for(std::chrono::seconds(0)) == std::future_status::ready) continue;
    const std::string& name = stuck_nodes.emplace_back(task.node->GetInstanceName());
    if (const std::optional<Duration> elapsed = (task.node->performance_analyzer().*kind.get_elapsed)(name)) {
      LOG(ERROR) << kind.report_node << name << " (" << ToInt64Milliseconds(*elapsed) << " ms)";
    }
  }
  LOG(ERROR) << kind.report_end;
  LOG(ERROR) << stuck_nodes.size() << kind.report_summary << StrJoin(stuck_nodes, ", ");
}

ThreadPool* NodeStarter::GetPool() const {
  return options_.external_task_controller != nullptr ? options_.external_task_controller->GetThreadPool()
                                                      : own_pool_.get();
}

}  // namespace rezaz
