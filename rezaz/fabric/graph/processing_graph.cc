#include "rezaz/fabric/graph/processing_graph.h"

#include <algorithm>
#include <set>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/connector/multicam_connector.h"
#include "rezaz/fabric/connector/simple_connector.h"
#include "rezaz/fabric/graph/graph_checks.h"
#include "rezaz/fabric/graph/graph_runner.h"
#include "rezaz/fabric/graph/node_starter.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/node/node_input_group_holder.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"

namespace rezaz {
namespace {

// 0 also for a node that works for none.
uint32_t GetCameraNumber(const Node& node) {
  const auto& outputs = node.output_ports();
  const std::shared_ptr<TimeDomain> domain = !node.input_ports().empty() ? node.input_ports().front()->GetTimeDomain()
                                             : !outputs.empty()          ? outputs.front()->GetTimeDomain()
                                                                         : nullptr;
  return domain != nullptr ? domain->GetId() : 0;
}

// Completes the list of faults that a check of graph_checks.h gave.
Status NameGraph(const Status& faults, const ProcessingGraph& graph) {
  return faults.ok() ? faults : Status(faults.code(), StrCat(faults.message(), "in: ", graph.DebugStr()));
}

void WarnAboutMissingRunner(std::string_view call, const NodeInputGroupHolder& holder, const ProcessingGraph& graph) {
  LOG(WARNING) << call << *holder.node() << " on: " << graph << " which does not have a graph runner";
}

// Whether each output sent as many frames as one of the node's groups of that time domain took.
bool AuditNode(const Node& node, const std::vector<const NodeInputGroupHolder*>& holders) {
  absl::flat_hash_map<const TimeDomain*, std::set<int64_t>> expected_counts;
  for (const NodeInputGroupHolder* holder : holders) {
    const std::optional<int32_t> skip = holder->group_window_skip();
    if (!skip.has_value()) return true;  // a group without inputs sends when it likes
    expected_counts[holder->time_domain().get()].insert(int64_t{holder->GetDebugState().processed_count} * *skip);
  }
  bool passed = true;
  for (const OutputPort* output : node.output_ports()) {
    const auto total_frames = static_cast<int64_t>(output->GetCounters().total_frames);
    const std::set<int64_t>& expected = expected_counts[output->GetTimeDomain().get()];
    if (expected.contains(total_frames)) continue;
    LOG(ERROR) << "OutputPort audit anomaly: " << *output << " produced unexpected number of frames: " << total_frames
               << ", expected values: {" << StrJoin(expected, ", ") << "}";
    passed = false;
  }
  return passed;
}

}  // namespace

ProcessingGraph::ProcessingGraph(std::shared_ptr<Allocator> graph_allocator,
                                 std::shared_ptr<RequestOverrideTracker> request_override_tracker,
                                 std::vector<uint32_t> camera_start_priority, std::string_view name,
                                 std::shared_ptr<ExternalTaskController> external_task_controller,
                                 bool force_async_start)
    : graph_allocator_(std::move(graph_allocator)),
      name_(name),
      camera_start_priority_(std::move(camera_start_priority)),
      request_override_tracker_(std::move(request_override_tracker)),
      node_starter_(std::make_unique<NodeStarter>(
          NodeStarter::Options{.graph_name = name_,
                               .external_task_controller = std::move(external_task_controller),
                               .force_async_start = force_async_start,
                               .on_start_failed = [this](const Node* node) { OnNodeStartFailed(node); }})) {}

ProcessingGraph::~ProcessingGraph() {
  graph_runner_.reset();
  node_starter_.reset();
  finalized_ = false;

  edges_.clear();
  holders_.clear();
  for (const auto& [key, sequencer] : sequencers_) multicam_info_hub_.RemoveSubscriber(sequencer.get()).IgnoreError();
  sequencers_.clear();
  for (const std::shared_ptr<Node>& node : nodes_) node->SetGraph(nullptr);
  {
    const PerfTrace trace(0, "~ProcessingGraph() clear nodes");
    nodes_.clear();
  }
  const PerfTrace trace(0, "~ProcessingGraph() clear node allocators");
  node_allocators_.clear();
}

std::string ProcessingGraph::GetInstanceName() const { return name_; }

std::string ProcessingGraph::DebugStr() const {
  return BuildRezazDebugStr("ProcessingGraph", {{"class", GetClassName()}, {"name", GetFullInstanceName()}});
}

void ProcessingGraph::AddNode(std::shared_ptr<Node> node) {
  MutexLock lock(mutex_);
  CHECK(!finalized_) << "AddNode cannot be called after Finalize";
  CHECK(node->GetPlatform() == Node::Platform::kAp) << "Platform must be AP";
  node->SetGraph(this);
  if (node->GetAllocator() != nullptr) node_allocators_.insert(node->GetAllocator());
  nodes_.push_back(std::move(node));
}

Status ProcessingGraph::Connect(OutputPort* output, InputPort* input) {
  MutexLock lock(mutex_);
  if (finalized_) return FailedPreconditionError("Connect cannot be called after Finalize");
  auto connector = std::make_shared<SimpleConnector>(output, input, request_override_tracker_.get());
  RETURN_IF_ERROR(connector->Connect()) << "Failed to connect " << output << " to: " << input << " in: " << *this;
  edges_.push_back(std::move(connector));
  return OkStatus();
}

Status ProcessingGraph::MulticamConnect(OutputPort* output, InputPort* input, int32_t max_num_followers) {
  MutexLock lock(mutex_);
  if (finalized_) return FailedPreconditionError("MulticamConnect cannot be called after Finalize");
  CHECK_GE(max_num_followers, 0) << "Negative max number of followers provided.";
  auto connector =
      std::make_shared<MulticamConnector>(output, input, request_override_tracker_.get(), max_num_followers);
  RETURN_IF_ERROR(connector->Connect()) << "Failed to create MulticamConnector from " << output << " to: " << input
                                        << " in: " << *this;
  edges_.push_back(std::move(connector));
  return OkStatus();
}

NodeInstanceSequencer* ProcessingGraph::AddNodeInstanceSequencer(const Node* node, std::string_view group_name,
                                                                 OrderingLogic logic) {
  if (!AreNodeInstanceSequencersEnabled()) return nullptr;
  CHECK(node != nullptr) << "Node must not be null";
  CHECK(node->GetPortGroups().contains(group_name)) << "No port group " << group_name << " for node " << *node;

  MutexLock lock(mutex_);
  std::unique_ptr<NodeInstanceSequencer>& sequencer = sequencers_[StrCat(node->GetClassName(), ":", group_name)];
  if (sequencer == nullptr) {
    sequencer = std::make_unique<NodeInstanceSequencer>(logic);
    multicam_info_hub_.AddSubscriber(sequencer.get());
  }
  CHECK(sequencer->GetOrderingLogic() == logic)
      << "Mismatch in NodeInstanceSequencer ordering logic for port group " << group_name << " of node " << *node;
  return sequencer.get();
}

Status ProcessingGraph::Finalize() {
  MutexLock lock(mutex_);
  if (finalized_) return FailedPreconditionError("Finalize() has already been called");
  for (const std::shared_ptr<Node>& node : nodes_) RETURN_IF_ERROR(node->OnGraphFinalize());
  RETURN_IF_ERROR(CheckConnectorsEndAtNodes(nodes_, edges_))
      << "InputPort does not seem to belong to a node in this graph, Connect failed for: " << *this;
  RETURN_IF_ERROR(NameGraph(CheckNoCircle(nodes_), *this));
  RETURN_IF_ERROR(NameGraph(CheckInputsHaveTimeDomains(nodes_), *this));

  // However many threads have added them: a sensor stops when others of its camera have, which need a thread for that.
  std::ranges::stable_sort(nodes_, {}, [](const auto& node) { return GetCameraNumber(*node); });
  MakeHolders();
  LOG(INFO) << "ProcessingGraph " << GetClassName() << " " << name_ << " finalized with" << " NodeInstanceSequencers "
            << (AreNodeInstanceSequencersEnabled() ? "enabled" : "disabled") << ".";
  finalized_ = true;
  return OkStatus();
}

void ProcessingGraph::MakeHolders() {
  absl::flat_hash_map<const InputPort*, ConnectorObserver*> input_port_observers;
  for (const std::shared_ptr<Node>& node : nodes_) {
    std::set<uint32_t> cameras_of_node;
    for (const auto& [group_name, group] : node->GetPortGroups()) {
      NodeInputGroupHolder* holder =
          holders_.emplace_back(NodeInputGroupHolder::MakeShared(node, group_name, this)).get();
      node->AddReadyObserver(holder);
      if (const auto it = sequencers_.find(holder->class_group_name()); it != sequencers_.end()) {
        holder->SetSequencer(it->second.get());
      }
      holder->SetFinalized();
      for (const InputPort* input : group.input_ports) input_port_observers.try_emplace(input, holder);
      cameras_of_node.insert(holder->key().camera_id());
    }
    for (const uint32_t camera : cameras_of_node) nodes_by_camera_[camera].push_back(node.get());
    camera_ids_.insert(cameras_of_node.begin(), cameras_of_node.end());
  }
  // Without the nodes that work for no camera, or for frames that come back.
  absl::erase_if(camera_ids_, [](uint32_t id) { return id >= TimeDomain::kReturnedFrames; });
  for (const std::shared_ptr<Connector>& edge : edges_)
    edge->SetObserver(At(input_port_observers, edge->GetInputPort()));
}

const std::vector<std::shared_ptr<Node>>& ProcessingGraph::GetNodes() const {
  CHECK(finalized_) << "GetNodes() called before graph was finalized!";
  return nodes_;
}

const std::vector<std::shared_ptr<Connector>>& ProcessingGraph::GetEdges() const {
  CHECK(finalized_) << "GetEdges() called before graph was finalized!";
  return edges_;
}

const std::vector<std::shared_ptr<NodeInputGroupHolder>>& ProcessingGraph::GetInputGroupHolders() const {
  return holders_;
}

const StringMap<std::unique_ptr<NodeInstanceSequencer>>& ProcessingGraph::GetNodeInstanceSequencers() const {
  return sequencers_;
}

const absl::flat_hash_set<uint32_t>& ProcessingGraph::GetCameraIds() const { return camera_ids_; }

uint32_t ProcessingGraph::GetHighestCameraId() const {
  return camera_ids_.empty() ? UINT32_MAX : *std::ranges::max_element(camera_ids_);
}

MulticamInfoHub* ProcessingGraph::GetMulticamInfoHub() {
  return AreNodeInstanceSequencersEnabled() ? &multicam_info_hub_ : nullptr;
}

const std::shared_ptr<RequestOverrideTracker>& ProcessingGraph::request_override_tracker() const {
  return request_override_tracker_;
}

void ProcessingGraph::UpdateFrameRate(const std::shared_ptr<TimeDomain>& time_domain, int32_t decimation_factor,
                                      int64_t first_frame_number) {
  CHECK(finalized_) << "UpdateFrameRate() called before graph was finalized!";
  const PerfTrace trace(5, "ProcessingGraph::UpdateFrameRate");
  for (const std::shared_ptr<Connector>& edge : edges_) {
    if (edge->GetOutputPort()->GetTimeDomain() == time_domain)
      edge->UpdateFrameRate(decimation_factor, first_frame_number);
  }
}

void ProcessingGraph::OnNodeAndInputBecameReady(NodeInputGroupHolder* holder) {
  if (graph_runner_ != nullptr) return graph_runner_->OnNodeAndInputBecameReady(holder);
  WarnAboutMissingRunner("OnNodeAndInputBecameReady called by holder for: ", *holder, *this);
}

void ProcessingGraph::OnNodeInputGroupEarlyProcessLimitReached(NodeInputGroupHolder* holder) {
  if (graph_runner_ != nullptr) return graph_runner_->OnNodeInputGroupEarlyProcessLimitReached(holder);
  WarnAboutMissingRunner("OnNodeInputGroupEarlyProcessLimitReached called by holder for: ", *holder, *this);
}

void ProcessingGraph::SetGraphRunner(std::shared_ptr<GraphRunner> runner) { graph_runner_ = std::move(runner); }

Status ProcessingGraph::Verify() const {
  if (!finalized_) {
    return FailedPreconditionError(
        "Graph construction is not complete. Finalize() must be called before Verify() is called.");
  }
  RETURN_IF_ERROR(NameGraph(CheckInputsAreConnected(nodes_), *this)) << "Verify failed";
  RETURN_IF_ERROR(NameGraph(CheckNodesAreObserved(nodes_), *this)) << "Verify failed";
  if (graph_runner_ == nullptr) return FailedPreconditionError("No graph runner, not ready");
  if (graph_runner_->HasRunningGroups()) {
    return FailedPreconditionError("nodes currently scheduled, not ready for further input");
  }
  return OkStatus();
}

Status ProcessingGraph::Start() {
  const PerfTrace trace(0, "ProcessingGraph::Start()");
  RETURN_IF_ERROR(Verify());
  // A node whose stop has failed keeps them, and would take its next frames for sent.
  for (const std::shared_ptr<Node>& node : nodes_) {
    for (OutputPort* output : node->output_ports()) output->ResetCounters();
  }
  for (const std::shared_ptr<Connector>& edge : edges_) {
    RETURN_IF_ERROR(edge->Start()) << "Start was called by " << name_ << " on: " << edge;
  }
  return node_starter_->Start(GetNodesInStartOrder(), timeouts_.node_start);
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

// The start may have been reported good already, and requests be waiting for this node.
void ProcessingGraph::OnNodeStartFailed(const Node* node) const {
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : holders_) {
    if (holder->node().get() == node) holder->OnNodeStartFailed();
  }
}

void ProcessingGraph::AwaitNodeStarts() {
  const Status status = node_starter_->AwaitStarts(timeouts_.node_start);
  if (!status.ok()) LOG(ERROR) << "not all nodes started successfully." << status;
}

Status ProcessingGraph::Stop() {
  CHECK(finalized_) << "Stop() called before graph was finalized!";
  const PerfTrace trace(0, "ProcessingGraph::Stop()");
  AwaitNodeStarts();
  const Status status = node_starter_->Stop(nodes_, timeouts_.node_stop);
  for (const std::shared_ptr<Connector>& edge : edges_) edge->Reset();
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : holders_) holder->Reset();
  for (const auto& [key, sequencer] : sequencers_) sequencer->Reset();
  return status;
}

void ProcessingGraph::Flush(const FlushMarks& marks) {
  CHECK(finalized_) << "Flush cannot be called before Finalize";
  AwaitNodeStarts();
  const PerfTrace trace(0, "ProcessingGraph::Flush");
  {
    // Workers go on with the frames that the flush has not reached yet.
    const ScopedThreadSchedule schedule(CreateThreadScheduleForPriority(Priority::kHigh));
    for (const std::shared_ptr<Connector>& edge : edges_) {
      const auto mark = marks.find(edge->GetOutputPort()->GetTimeDomain());
      if (mark == marks.end()) continue;
      const PerfTrace edge_trace(0, [&] {
        return StrCat(edge->GetInputPort()->GetInstanceName(),
                      " connector: ", edge->GetOutputPort()->GetInstanceName());
      });
      edge->Flush(mark->second, /*skip_abort=*/false);
    }
  }
  for (const std::shared_ptr<Node>& node : nodes_) {
    const PerfTrace node_trace(0, [&] { return StrCat("node: ", node->GetInstanceName(), " Flush"); });
    node->Flush(marks);
  }
}

void ProcessingGraph::AuditOutputPortProduction() const {
  CHECK(finalized_) << "AuditOutputPortProduction() called before graph was finalized!";
  LOG(INFO) << name_ << " starting OutputPort production audit...";
  absl::flat_hash_map<const Node*, std::vector<const NodeInputGroupHolder*>> holders_by_node;
  for (const auto& holder : holders_) holders_by_node[holder->node().get()].push_back(holder.get());

  bool passed = true;
  for (const std::shared_ptr<Node>& node : nodes_) passed &= AuditNode(*node, holders_by_node[node.get()]);
  if (passed) {
    LOG(INFO) << "OutputPort production audit passed, no anomalies detected :)";
  } else {
    LOG(ERROR) << "OutputPort production audit detected anomalies, see earlier ERROR logs for details.";
  }
}

}  // namespace rezaz
