#include "rezaz/fabric/node/node.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {
namespace {

constexpr Property<bool> kForceAsyncStart{"vendor.camera.force_nodes_async_start", false,
                                          "a graph waits for no node's start"};

template <typename Port>
void AddOnce(Port* port, std::vector<Port*>& ports) {
  if (std::ranges::find(ports, port) == ports.end()) ports.push_back(port);
}

Status CheckBundleSizeForPort(const InputPort& port, const RelFrameBundle& bundle) {
  if (std::ssize(bundle) == port.window_params().size) return OkStatus();
  return InternalErrorBuilder() << "Expected " << port.window_params().size << " frames on InputPort " << port
                                << ", but received " << bundle.size() << " frames.";
}

bool IsInGroup(const InputPort* port, const PortGroup& group) {
  return std::ranges::count(group.input_ports, port) > 0;
}
bool IsInGroup(const OutputPort* port, const PortGroup& group) {
  return std::ranges::count(group.output_ports, port) > 0;
}

template <typename Port, typename Other>
Status CheckSameTimeDomain(const Port& port, const TimeDomain& domain, const std::vector<Other*>& others) {
  for (const Other* other : others) {
    const TimeDomain* const other_domain = other->GetTimeDomain().get();
    if (other_domain == nullptr || other_domain == &domain) continue;
    return FailedPreconditionErrorBuilder()
           << port.GetFullInstanceName() << " cannot have time domain " << domain << ", as "
           << other->GetFullInstanceName() << " in the same group has " << *other_domain;
  }
  return OkStatus();
}

// Makes the port refuse a time domain other than the one that its groups have already.
template <typename Port>
void KeepInTimeDomainOfGroups(Port* port, const Node* node) {
  port->time_domain_holder().SetDomainCheck([port, node](const TimeDomain& domain) -> Status {
    for (const auto& [name, group] : node->GetPortGroups()) {
      if (!IsInGroup(port, group)) continue;
      RETURN_IF_ERROR(CheckSameTimeDomain(*port, domain, group.input_ports));
      RETURN_IF_ERROR(CheckSameTimeDomain(*port, domain, group.output_ports));
    }
    return OkStatus();
  });
}

void FlushForStandby(const std::vector<InputPort*>& ports) {
  for (InputPort* port : ports) {
    const WindowParams& window = port->window_params();
    const bool slides = window.acceptable_slack >= 1 && window.acceptable_slack != WindowParams::kAlwaysReady;
    if (window.offset.GetValue() < 0 || slides) port->FlushToNewest();
  }
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const StartStopConfiguration& configuration) {
  out << "StartStopConfiguration = { async_start = " << configuration.async_start
      << ", should_start_first = " << configuration.should_start_first << ", allow_early_processing = ";
  if (!configuration.allow_early_processing.has_value()) return out << "nullopt }";
  return out << "EarlyProcessingConfig = { max_time_ms = " << configuration.allow_early_processing->max_time_ms
             << " } }";
}

Node::Node(std::string_view name, bool instance_parallelizable, StartStopConfiguration start_options)
    : Node(name, instance_parallelizable, nullptr, start_options) {}

Node::Node(std::string_view name, bool instance_parallelizable, std::shared_ptr<Allocator> allocator,
           StartStopConfiguration start_options)
    : name_(name),
      instance_parallelizable_(instance_parallelizable),
      start_options_(start_options),
      allocators_{std::move(allocator)} {}

Node::~Node() = default;

void Node::AddInputGroup(const std::vector<InputPort*>& inputs, const std::vector<OutputPort*>& outputs,
                         const SchedulingParams& scheduling_hint, std::optional<uint8_t> metric) {
  const std::string name = inputs.empty() ? "empty_group" : StrCat("group", port_groups_.size() + 1);
  AddNamedInputGroup(name, inputs, outputs, scheduling_hint, metric);
}

void Node::AddNamedInputGroup(std::string_view group_name, const std::vector<InputPort*>& inputs,
                              const std::vector<OutputPort*>& outputs, const SchedulingParams& scheduling_hint,
                              std::optional<uint8_t> metric) {
  PortGroup group = {{}, {}, scheduling_hint, metric};
  dpm_ports_.erase(group_name);
  for (InputPort* port : inputs) {
    port->SetParent(this);
    port->ComputeId(name_);
    KeepInTimeDomainOfGroups(port, this);
    AddOnce(port, input_ports_);
    AddOnce(port, group.input_ports);
    if (port->frame_type_pattern().IsDpmControlPattern()) dpm_ports_.try_emplace(std::string(group_name), port);
  }
  for (OutputPort* port : outputs) {
    port->SetParent(this);
    port->node_assigned_ = true;
    port->node_name_ = name_;
    port->ComputeId();
    KeepInTimeDomainOfGroups(port, this);
    AddOnce(port, output_ports_);
    AddOnce(port, group.output_ports);
  }
  port_groups_.insert_or_assign(std::string(group_name), std::move(group));
}

Status Node::ProcessInput(const InputFrameMap&) {
  return UnimplementedErrorBuilder() << GetClassName() << " does not implement ProcessInput";
}

Status Node::ProcessInputEarly(const InputFrameMap&) {
  return UnimplementedErrorBuilder() << GetClassName() << " does not implement ProcessInputEarly";
}

std::string Node::DebugStr() const {
  return BuildRezazDebugStr("Node", {{"name", GetFullInstanceName()}, {"class_name", GetClassName()}});
}

StatusOr<const RelFrameBundle*> Node::GetRelFrameBundle(const InputPort& port, const InputFrameMap& inputs) {
  if (const auto it = inputs.frames.find(&port); it != inputs.frames.end()) {
    const RelFrameBundle* const bundle = &it->second;
    CHECK_EQ(CheckBundleSizeForPort(port, *bundle), OkStatus());
    return bundle;
  }
  std::vector<std::string_view> names;
  for (const auto& [other, bundle] : inputs.frames) names.push_back(other->name());
  std::ranges::sort(names);
  return StatusBuilder(NotFoundError(StrCat("key: &", port.DebugStr(), " not found in map")))
         << "Unable to find RelFrameBundle for InputPort " << port
         << ". InputFrameMap contains frames for InputPorts: [" << StrJoin(names, ", ") << "]";
}

StatusOr<std::shared_ptr<Frame>> Node::GetSingleFrame(const InputPort& port, const InputFrameMap& inputs) {
  ASSIGN_OR_RETURN(const RelFrameBundle* bundle, GetRelFrameBundle(port, inputs));
  return bundle->at(0).frame();
}

StatusOr<const Frame*> Node::GetUsableFrame(const InputPort& port, const InputFrameMap& inputs) {
  ASSIGN_OR_RETURN(const RelFrameBundle* bundle, GetRelFrameBundle(port, inputs));
  const Frame* const frame = bundle->at(0).frame().get();
  return frame->IsUsable() ? frame : nullptr;
}

bool Node::WaitForFirstFrame(const InputPort& port, const InputFrameMap& inputs, Duration timeout,
                             bool log_on_timeout) const {
  const Frame& frame = *At(inputs.frames, &port).front().frame();
  const int64_t frame_number = frame.GetAbsoluteFrameNumber();
  const Status status = performance_analyzer_
                            ? TimedFenceWait(NodePerformanceAnalyzer(performance_analyzer_, inputs.key, frame_number),
                                             port.name() + "::fence", frame_number, &frame, timeout)
                            : Fence::WaitWithTimeout(&frame, timeout);
  if (!status.ok() && log_on_timeout) {
    LOG_EVERY_N_SEC(WARNING, 1) << name_ << ": " << port.name() << " timed out on frame: " << frame_number;
  }
  return status.ok();
}

const std::shared_ptr<Allocator>& Node::GetAllocator(int32_t index) const {
  CHECK_GE(index, 0);
  CHECK_LT(index, std::ssize(allocators_));
  return allocators_[index];
}

void Node::FlushInputPortsForStandby() { FlushForStandby(input_ports_); }

void Node::FlushInputGroupForStandby(std::string_view group_name) {
  FlushForStandby(At(port_groups_, group_name).input_ports);
}

void Node::HandleInputGroupPowerMode(const InputFrameMap& inputs) {
  if (dpm_ports_.empty()) return;
  const auto dpm_port = dpm_ports_.find(inputs.input_group_name);
  if (dpm_port == dpm_ports_.end()) return;
  const StatusOr<const RelFrameBundle*> bundle = GetRelFrameBundle(*dpm_port->second, inputs);
  if (!bundle.ok()) return;
  // The only drops here are the placeholders of a window that has slack or ignores its first frames.
  const Frame& frame = *(*bundle)->at(0).frame();
  if (!frame.IsFrameDrop() && GetPowerModeFromFrame(frame) == PowerMode::kStandby) {
    FlushInputGroupForStandby(inputs.input_group_name);
  }
}

Status Node::Start(bool allow_no_ready_observers) {
  if (const Status status = StartImpl(); !status.ok()) {
    LOG(ERROR) << name_ << " failed to start: " << status;
    return status;
  }
  started_ = true;
  if (ready_observers_.empty() && !allow_no_ready_observers) {
    const Status status = FailedPreconditionError("No Node::ReadyObservers set for: " + DebugStr());
    LOG(ERROR) << name_ << " unable to notify observers: " << status;
    return status;
  }
  for (ReadyObserver* observer : ready_observers_) observer->OnNodeReady(this);
  return OkStatus();
}

Status Node::Stop() {
  const Status status = StopImpl();
  started_ = false;
  return status;
}

bool Node::IsAsyncStart() const { return GetStartOptions().async_start || kForceAsyncStart.Get(); }

void Node::SetGraph(ProcessingGraph* graph) {
  graph_ = graph;
  SetParent(graph);
}

void Node::SetPerformanceAnalyzer(CpaHandle analyzer) {
  performance_analyzer_ = analyzer;
  for (InputPort* port : input_ports_) port->SetPerformanceAnalyzer(analyzer);
  for (OutputPort* port : output_ports_) port->SetPerformanceAnalyzer(analyzer);
}

}  // namespace rezaz
