#include "rezaz/fabric/node/node_input_group_holder.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {
namespace {

constexpr int kFirstFrameTraceLevel = 0;
constexpr int kFrameTraceLevel = 5;

// That of the first port; null for a group without any.
std::shared_ptr<TimeDomain> GetTimeDomainOf(const PortGroup& group) {
  if (!group.input_ports.empty()) {
    const InputPort& port = *group.input_ports.front();
    const std::shared_ptr<TimeDomain>& input_time_domain = port.GetTimeDomain();
    CHECK(input_time_domain != nullptr) << ": Invalid state of InputPort for holder " << port << " connected? "
                                        << port.IsConnected() << " valid TimeDomain? 0";
    return input_time_domain;
  }
  if (group.output_ports.empty()) return nullptr;
  const OutputPort& port = *group.output_ports.front();
  const std::shared_ptr<TimeDomain>& output_time_domain = port.GetTimeDomain();
  CHECK(output_time_domain != nullptr) << "Invalid time domain for " << port;
  return output_time_domain;
}

template <typename Port>
Status CheckTimeDomains(const std::vector<Port*>& ports, std::string_view kind, const TimeDomain* expected) {
  for (const Port* port : ports) {
    const TimeDomain* const domain = port->GetTimeDomain().get();
    if (domain == nullptr) return FailedPreconditionErrorBuilder() << *port << " does not have its time domain set";
    if (domain != expected) {
      return FailedPreconditionErrorBuilder()
             << "At least one " << kind << " port in the same group has a mismatched time domain: " << port->name()
             << " has time domain: " << *domain << "(expected: " << *expected << ")";
    }
  }
  return OkStatus();
}

}  // namespace

std::shared_ptr<NodeInputGroupHolder> NodeInputGroupHolder::MakeShared(std::shared_ptr<Node> node,
                                                                       std::string_view group_name,
                                                                       ProcessingGraph* graph) {
  CHECK(node != nullptr);
  CHECK(graph != nullptr);
  const auto it = node->GetPortGroups().find(group_name);
  CHECK(it != node->GetPortGroups().end())
      << "Tried creating a NodeInputGroupHolder for a port group (" << group_name
      << ") that has not been added to the given node (" << node->GetInstanceName() << ").";
  const std::shared_ptr<TimeDomain> time_domain = GetTimeDomainOf(it->second);
  NodeInputGroupKey key(time_domain != nullptr ? time_domain->GetId() : UINT32_MAX, node->GetInstanceName(), it->first);
  return std::make_shared<NodeInputGroupHolder>(std::move(node), it->second, std::move(key), graph);
}

NodeInputGroupHolder::NodeInputGroupHolder(std::shared_ptr<Node> node, const PortGroup& group, NodeInputGroupKey key,
                                           ProcessingGraph* graph)
    : node_(std::move(node)),
      group_(group),
      graph_(graph),
      name_(StrCat(key.node_name(), ":", key.group_name())),
      class_group_name_(StrCat(node_->GetClassName(), ":", key.group_name())),
      time_domain_(GetTimeDomainOf(group)),
      always_ready_(!group.input_ports.empty()),
      common_input_frame_map_(std::move(key)) {
  for (InputPort* port : group_.input_ports) {
    const WindowParams& window = port->window_params();
    const int32_t skip = window.skip;
    if (!group_window_skip_.has_value()) group_window_skip_ = skip;
    CHECK_EQ(*group_window_skip_, skip)
        << "All input ports in a group must have the same skip values, inconsistent value detected for: " << port;
    max_nominal_offset_ = std::max(max_nominal_offset_, window.offset.GetValue());
    min_window_size_ = std::min(min_window_size_, window.size);
    always_ready_ &= window.acceptable_slack == WindowParams::kAlwaysReady;
    common_input_frame_map_.frames.try_emplace(port);
  }
  // Only now do the map's entries stay where they are.
  for (InputPort* port : group_.input_ports) inputs_.push_back({port, &At(common_input_frame_map_.frames, port)});

  Status status = CheckTimeDomains(group_.input_ports, "input", time_domain_.get());
  if (status.ok()) status = CheckTimeDomains(group_.output_ports, "output", time_domain_.get());
  CHECK_EQ(status, OkStatus()) << "Time domains for input ports in group " << this->key().group_name()
                               << " are invalid";
}

void NodeInputGroupHolder::SetSequencer(NodeInstanceSequencer* sequencer) {
  CHECK(!finalized_.load()) << "NodeInputGroupHolder::SetSequencer cannot be called after Finalize";
  sequencer_ = sequencer;
  sequencing_fence_ = sequencer != nullptr ? sequencer->AddCameraId(key()) : nullptr;
  ArmSequencingFence();
}

void NodeInputGroupHolder::ArmSequencingFence() {
  if (sequencing_fence_ == nullptr) return;
  sequencing_fence_->ResetFence();
  // The sequencer signals OK only. An error is the end of the fence itself, when this holder may be gone.
  const auto on_signal = [this](const Status& status) {
    if (status.ok()) MaybeSignalReady(Reason::kSequencerReady);
  };
  sequencing_fence_->AddListener(on_signal).IgnoreError();
}

void NodeInputGroupHolder::Reset() {
  processed_count_ = 0;
  latest_received_frame_number_ = -1;
  producer_ready_count_ = 0;
  node_start_failed_ = false;
  early_start_ns_.reset();
  {
    MutexLock lock(mutex_);
    signalled_ = false;
    last_ready_port_name_ = {};
    last_status_ = OkStatus();
    last_run_start_.reset();
  }
  ArmSequencingFence();
}

void NodeInputGroupHolder::OnNodeReady(Node*) { MaybeSignalReady(Reason::kNodeReady); }

void NodeInputGroupHolder::OnNodeStartFailed() {
  node_start_failed_ = true;
  MaybeSignalReady(Reason::kNodeReady);
}

bool NodeInputGroupHolder::OnInputReadyChanged(ConnectorConsumerSide* /*connector*/, bool ready) {
  const int32_t ready_count = producer_ready_count_ += ready ? 1 : -1;
  CHECK_GE(ready_count, 0) << "Something has gone wrong in tracking the producer_ready_count_ in " << name_;
  return ready_count == std::ssize(inputs_);
}

void NodeInputGroupHolder::OnAllInputsReady(ConnectorConsumerSide* connector) {
  MaybeSignalReady(Reason::kInputReady, connector->GetInputPort()->name());
}

void NodeInputGroupHolder::OnStandby(int64_t frame_number) {
  for (const Input& input : inputs_) {
    if (const auto connector = input.port->GetConnector()) connector->OnStandby(frame_number);
  }
}

void NodeInputGroupHolder::MaybeSignalReady(Reason reason, std::string_view port_name) {
  {
    MutexLock lock(mutex_);
    if (!port_name.empty()) last_ready_port_name_ = port_name;
    if (signalled_ || inputs_.empty() || producer_ready_count_ != std::ssize(inputs_)) return;
    const bool sends_drops = node_start_failed_ && !always_ready_;  // no frame would tell when to stop
    const bool may_run = node_->IsStarted() || sends_drops || node_->GetStartOptions().allow_early_processing;
    if (!may_run) return;
    if (IsWaitingOnSequencingFence()) return;
    signalled_ = true;
    port_name = last_ready_port_name_;
  }
  node_->performance_analyzer().RecordInputGroupReady(key(), port_name, static_cast<uint32_t>(reason));
  graph_->OnNodeAndInputBecameReady(this);
}

StatusOr<int64_t> NodeInputGroupHolder::Run() {
  if (running_.exchange(true, std::memory_order_acquire)) {
    return FailedPreconditionErrorBuilder()
           << "Attempt to access non-parallelizable common_input_frame_map_ by more than one thread in " << name_;
  }
  const int64_t frame_number = GetCurrentFrameNumber();
  Status status = TakeWindows();
  if (status.ok()) status = Process(frame_number);
  ReleaseWindows();

  // In this order: the next run may begin on another thread as soon as signalled_ is cleared.
  running_.store(false, std::memory_order_release);
  {
    MutexLock lock(mutex_);
    signalled_ = false;
  }
  if (!status.ok()) return status;
  return frame_number;
}

Status NodeInputGroupHolder::TakeWindows() {
  Status status;
  int64_t newest = latest_received_frame_number_;
  for (const Input& input : inputs_) {
    const std::shared_ptr<ConnectorConsumerSide> connector = input.port->GetConnector();
    CHECK(connector != nullptr) << *input.port << " is not connected";
    StatusOr<RelFrameBundle> window = connector->GetInput();
    if (!window.ok()) {
      status = status.ok() ? window.status() : Annotate(status, window.status().ToString());
      continue;
    }
    input.window->swap(*window);
    if (!input.window->empty()) newest = std::max(newest, input.window->back().frame()->GetAbsoluteFrameNumber());
  }
  if (!status.ok()) return status;

  latest_received_frame_number_ = newest;
  const Time now = Now();
  MutexLock lock(mutex_);
  in_process_ = true;
  last_run_start_ = now;
  return OkStatus();
}

Status NodeInputGroupHolder::Process(int64_t frame_number) {
  const std::optional<EarlyProcessingConfig>& early_config = node_->GetStartOptions().allow_early_processing;
  const bool failed = node_start_failed_;
  const bool early = early_config.has_value() && !node_->IsStarted() && !failed;
  PerfTrace trace(frame_number == 0 ? kFirstFrameTraceLevel : kFrameTraceLevel,
                  [&] { return StrCat(name_, early ? " still starting (frame " : " (frame ", frame_number, ")"); });
  const Status status = failed  ? SendDrops(frame_number)
                        : early ? ProcessEarly(*early_config)
                                : node_->ProcessInput(common_input_frame_map_);
  node_->HandleInputGroupPowerMode(common_input_frame_map_);
  {
    MutexLock lock(mutex_);
    ++processed_count_;
    last_status_ = status;
    in_process_ = false;
  }

  if (sequencer_ != nullptr) {
    ArmSequencingFence();  // first: the report may signal it again at once
    RETURN_IF_ERROR(sequencer_->RecordProcessInputDone(key().camera_id(), frame_number));
  }
  if (!status.ok()) return status;
  if (!inputs_.empty() && !node_->IsSourceNode()) WarnAboutLaggingOutputs();
  for (const Input& input : inputs_) input.port->RecordSlack(key().camera_id(), frame_number);
  return OkStatus();
}

Status NodeInputGroupHolder::ProcessEarly(const EarlyProcessingConfig& config) {
  if (!early_start_ns_.has_value()) early_start_ns_ = GetCurrentBootTimeNanos();
  const Status status = node_->ProcessInputEarly(common_input_frame_map_);
  if (Nanoseconds(GetCurrentBootTimeNanos() - *early_start_ns_) >= Milliseconds(config.max_time_ms)) {
    graph_->OnNodeInputGroupEarlyProcessLimitReached(this);
  }
  return status;
}

Status NodeInputGroupHolder::SendDrops(int64_t frame_number) {
  NodeRun run(*node_, common_input_frame_map_, frame_number, *group_window_skip_);
  for (const Input& input : inputs_) {  // without a power-mode input, any other that does not lag tells the state
    if (run.GetMulticamState().has_value()) break;
    if (input.port->window_params().acceptable_slack == 0) run.UseMulticamStateOf(*input.port);
  }
  return run.Finish();
}

void NodeInputGroupHolder::WarnAboutLaggingOutputs() const {
  // A node that reads only the first frames of a batch sends those of the whole batch.
  const int64_t allowed_lead = std::max(*group_window_skip_ - min_window_size_, 0);
  const int64_t received = latest_received_frame_number_;
  for (const OutputPort* port : group_.output_ports) {
    if (port->GetConsumerCount() == 0) continue;
    const OutputPortCounters counters = port->GetCounters();
    const int64_t lag = received - counters.last_frame_produced;
    if (!counters.has_produced) {
      LOG_EVERY_N_SEC(ERROR, 1) << *port << " of " << name_
                                << " has not produced any frames despite having received frames of its time domain";
    } else if (max_nominal_offset_ <= 0 && (lag > 0 || lag < -allowed_lead)) {
      LOG_EVERY_N_SEC(ERROR, 1) << *port << " of " << name_ << " is " << lag
                                << " frames behind the most recent frames of its time domain (received up to frame "
                                << received << "; produced up to frame " << counters.last_frame_produced << ")";
    }
  }
}

void NodeInputGroupHolder::ReleaseWindows() {
  for (const Input& input : inputs_) input.window->clear();
}

bool NodeInputGroupHolder::IsWaitingOnSequencingFence() const {
  return sequencing_fence_ != nullptr && !sequencing_fence_->IsSignaled();
}

BlockingWork NodeInputGroupHolder::GetBlockingWork() const {
  return IsWaitingOnSequencingFence() ? sequencer_->GetBlockingWork(key().camera_id()) : BlockingWork();
}

NodeInputGroupHolderDebugState NodeInputGroupHolder::GetDebugState() const {
  MutexLock lock(mutex_);
  NodeInputGroupHolderDebugState state = {static_cast<int32_t>(processed_count_), last_status_, last_run_start_, {}};
  if (!in_process_) return state;
  for (const Input& input : inputs_) {
    for (const RelFrame& rel_frame : *input.window) state.frames_in_process[input.port].push_back(rel_frame.frame());
  }
  return state;
}

}  // namespace rezaz
