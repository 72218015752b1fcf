// How a ProcessingGraph starts and stops its nodes: side by side on a small pool, naming those that take too long.
#include <algorithm>
#include <chrono>
#include <iterator>
#include <optional>
#include <utility>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/node/node_input_group_holder.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {

// What differs between waiting for starts and waiting for stops.
struct ProcessingGraph::NodeTaskKind {
  static const NodeTaskKind kStart;
  static const NodeTaskKind kStop;

  Duration GraphTimeouts::* report_after;
  std::optional<Duration> (CpaHandle::*get_elapsed)(std::string_view) const;
  std::string_view wait_section;
  std::string_view report_begin;
  std::string_view report_node;
  std::string_view report_end;
  std::string_view report_summary;
};

const ProcessingGraph::NodeTaskKind ProcessingGraph::NodeTaskKind::kStart = {
    .report_after = &GraphTimeouts::node_start,
    .get_elapsed = &CpaHandle::GetNodeStartDuration,
    .wait_section = " wait start done",
    .report_begin = "========= Begin dumping start timeout nodes ==========",
    .report_node = ">>> Node start timeout: ",
    .report_end = "========= Done dumping start timeout nodes ==========",
    .report_summary = " nodes are stuck during start: ",
};

const ProcessingGraph::NodeTaskKind ProcessingGraph::NodeTaskKind::kStop = {
    .report_after = &GraphTimeouts::node_stop,
    .get_elapsed = &CpaHandle::GetNodeStopDuration,
    .wait_section = " wait stop done",
    .report_begin = "========= Begin dumping stop timeout nodes ==========",
    .report_node = ">>> Node stop timeout: ",
    .report_end = "========= Done dumping stop timeout nodes ==========",
    .report_summary = " nodes are stuck during stop: ",
};

namespace {

PerfTrace TraceNode(const Node& node, std::string_view step) {
  return PerfTrace(0, [&] { return StrCat("node: ", node.GetInstanceName(), step); });
}

std::chrono::steady_clock::time_point DeadlineIn(Duration timeout) {
  return std::chrono::steady_clock::now() + ToChronoNanoseconds(timeout);
}

bool IsCriticalStartOrderEnabled() {
  const bool enabled = ExperimentFlag("enable_node_start_critical_order", false).GetBoolValue() ||
                       GetBoolProperty("vendor.camera.debug.force_enable_node_start_critical_order", false);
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

Status ProcessingGraph::Start() {
  const PerfTrace trace(0, "ProcessingGraph::Start()");
  RETURN_IF_ERROR(Verify());
  for (const std::shared_ptr<Connector>& edge : edges_) {
    RETURN_IF_ERROR(edge->Start()) << "Start was called by " << name_ << " on: " << edge;
  }
  const bool preallocate = GetBoolProperty("persist.vendor.camera.memory_preallocate", true);
  const bool critical_order = IsCriticalStartOrderEnabled() && force_async_start_;

  MutexLock lock(mutex_);
  std::vector<NodeTask> synchronous_starts;
  for (const std::vector<Node*>& nodes : GetNodesInStartOrder()) {
    if (critical_order) {
      StartNodeWithCriticalOrder(nodes, preallocate);
      continue;
    }
    const auto is_synchronous = [this](const Node* node) { return !force_async_start_ && !node->IsAsyncStart(); };
    for (Node* node : nodes) {
      if (is_synchronous(node)) synchronous_starts.push_back(ScheduleStart(node, preallocate));
    }
    for (Node* node : nodes) {
      if (!is_synchronous(node)) pending_starts_.push_back(ScheduleStart(node, preallocate));
    }
  }

  const auto deadline = DeadlineIn(timeouts_.node_start);
  for (Span<NodeTask> rest = synchronous_starts; !rest.empty(); rest = rest.subspan(1)) {
    if (Status status = AwaitFirstTask(rest, NodeTaskKind::kStart, deadline); !status.ok()) {
      // Stop must not overtake the starts that are still under way.
      std::ranges::move(rest.subspan(1), std::back_inserter(pending_starts_));
      return status;
    }
  }
  return OkStatus();
}

std::vector<std::vector<Node*>> ProcessingGraph::GetNodesInStartOrder() const {
  std::vector<std::vector<Node*>> lists;
  absl::flat_hash_set<const Node*> listed_nodes;
  const auto list_camera = [&](uint32_t camera) {
    const auto it = nodes_by_camera_.find(camera);
    if (it == nodes_by_camera_.end()) return;
    std::ranges::copy_if(it->second, std::back_inserter(lists.emplace_back()),
                         [&](const Node* node) { return listed_nodes.insert(node).second; });
  };

  absl::flat_hash_set<uint32_t> started_camera_ids;
  for (const uint32_t priority_id : camera_start_priority_) {
    CHECK(!started_camera_ids.contains(priority_id));
    started_camera_ids.insert(priority_id);
    list_camera(priority_id);
  }
  for (const auto& [camera, nodes] : nodes_by_camera_) {
    if (!started_camera_ids.contains(camera)) list_camera(camera);
  }
  return lists;
}

void ProcessingGraph::StartNodeWithCriticalOrder(const std::vector<Node*>& nodes, bool preallocate) {
  CHECK(force_async_start_);
  const PerfTrace trace(0, "StartNodeWithCriticalOrder");
  for (const bool first_wave : {true, false}) {
    for (Node* node : nodes) {
      if (node->GetStartOptions().should_start_first != first_wave) continue;
      pending_starts_.push_back(ScheduleStart(node, preallocate));
    }
  }
}

ProcessingGraph::NodeTask ProcessingGraph::ScheduleStart(Node* node, bool preallocate) {
  return {node, GetNodeStartPool()->ScheduleWithThreadSchedule([=, this] { return StartNode(node, preallocate); },
                                                               kSchedHighPriority)};
}

Status ProcessingGraph::StartNode(Node* node, bool preallocate) const {
  const PerfTrace trace =
      TraceNode(*node, force_async_start_ || node->IsAsyncStart() ? " Async start thread" : " Start thread");
  Status status = node->performance_analyzer().RecordNodeStart(
      node->GetInstanceName(), [node] { return node->Start(/*allow_no_ready_observers=*/false); });
  if (!status.ok()) {
    LOG(ERROR) << node->GetInstanceName() << " node in " << name_ << " failed to Start: " << status;
    // The start may have been reported good already, and requests be waiting for this node.
    for (const std::shared_ptr<NodeInputGroupHolder>& holder : holders_) {
      if (holder->node().get() == node) holder->OnNodeStartFailed();
    }
  } else if (preallocate) {
    PreallocateMemory(*node);
  }
  return status;
}

void ProcessingGraph::AwaitNodeStarts() {
  MutexLock lock(mutex_);
  const Status status = WaitForNodesStarted();
  if (!status.ok()) LOG(ERROR) << "not all nodes started successfully." << status;
}

Status ProcessingGraph::WaitForNodesStarted() {
  const std::string failures = AwaitNodeTasks(pending_starts_, NodeTaskKind::kStart);
  pending_starts_.clear();
  return failures.empty() ? OkStatus() : FailedPreconditionError("One or more nodes failed in start(): " + failures);
}

Status ProcessingGraph::Stop() {
  CHECK(finalized_) << "Stop() called before graph was finalized!";
  const PerfTrace trace(0, "ProcessingGraph::Stop()");
  AwaitNodeStarts();

  // A sensor node stops only when the nodes of its front end have, on another thread.
  if (own_start_pool_ != nullptr && own_start_pool_->GetActiveThreadCount() < 2) own_start_pool_->Resize(2);
  std::vector<NodeTask> stops;
  for (const std::shared_ptr<Node>& node : nodes_) {
    stops.push_back({node.get(), GetNodeStartPool()->ScheduleWithThreadSchedule(
                                     [this, &node] { return StopNode(node.get()); }, kSchedHighPriority)});
  }
  const std::string failures = AwaitNodeTasks(stops, NodeTaskKind::kStop);

  for (const std::shared_ptr<Connector>& edge : edges_) edge->Reset();
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : holders_) holder->Reset();
  for (const auto& [key, sequencer] : sequencers_) sequencer->Reset();
  return failures.empty() ? OkStatus() : FailedPreconditionError("One or more nodes failed in stop(): " + failures);
}

Status ProcessingGraph::StopNode(Node* node) const {
  const PerfTrace trace = TraceNode(*node, " Stop thread");
  const std::string name = node->GetInstanceName();
  RETURN_IF_ERROR(node->performance_analyzer().RecordNodeStop(name, [node] { return node->Stop(); }))
      << "Stop was called by " << name_ << " on: " << name;
  for (OutputPort* output : node->output_ports()) output->ResetCounters();
  for (const std::shared_ptr<Allocator>& allocator : node->allocators()) {
    if (allocator != nullptr) allocator->Flush();
  }
  return OkStatus();
}

std::string ProcessingGraph::AwaitNodeTasks(Span<NodeTask> tasks, const NodeTaskKind& kind) const {
  const auto deadline = DeadlineIn(timeouts_.*kind.report_after);
  std::string failures;
  for (; !tasks.empty(); tasks = tasks.subspan(1)) {
    const Status status = AwaitFirstTask(tasks, kind, deadline);
    if (!status.ok()) StrAppend(&failures, ";", status.ToString());
  }
  return failures;
}

Status ProcessingGraph::AwaitFirstTask(Span<NodeTask> tasks, const NodeTaskKind& kind,
                                       std::chrono::steady_clock::time_point report_time) const {
  NodeTask& task = tasks.front();
  const PerfTrace trace = TraceNode(*task.node, kind.wait_section);
  if (task.result.wait_until(report_time) == std::future_status::timeout) ReportStuckNodes(tasks, kind);
  return task.result.get();
}

void ProcessingGraph::ReportStuckNodes(Span<const NodeTask> tasks, const NodeTaskKind& kind) const {
  // Tasks begin in order, so the unfinished ones beyond this number only wait for a thread.
  const int32_t thread_count = external_task_controller_ != nullptr ? external_task_controller_->GetNumThreads()
                                                                    : own_start_pool_->GetActiveThreadCount();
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

ThreadPool* ProcessingGraph::GetNodeStartPool() const {
  return external_task_controller_ != nullptr ? external_task_controller_->GetThreadPool() : own_start_pool_.get();
}

}  // namespace rezaz
