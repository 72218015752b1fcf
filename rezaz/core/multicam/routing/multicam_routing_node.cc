/*
 * Takes in the requests and the frames of several cameras and passes them to routed ports, one for
 * each port name of a feature group. Make checks the configuration, and the constructor then
 * builds the inputs and outputs from it. At run time ProcessInput looks up the source of an input:
 * a frame goes to its own routed port, while a request goes to all of them, so that they learn the
 * roles of the cameras. The state of the ports is guarded by mutex_ while the node runs.
 */
#include "rezaz/core/multicam/routing/multicam_routing_node.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/data_types/dpm.h"

namespace rezaz {
namespace {

// Returns the first broken rule as text for the error, or null. A group without feedback has just
// the rule about disabled ports to keep.
const char* FindFault(const MulticamRoutingGroupConfig& group) {
  // Binds by position, so the members of the rule must keep their order.
  const auto& [merged, feedback, timeout] = group.rule;
  if (merged && !group.disabled_ports.empty()) return "Disabled ports only supported for per camera feature nodes.";
  if (!feedback) return nullptr;
  if (merged) return "Merged feature node groups do not support feedback.";
  if (!group.dpm_ports.empty()) return "dpm mode port cannot be used for feedback connectors";
  // A camera role may feed itself only with a delay: leader to leader passes with a delay of 1 and
  // fails with 0.
  if (feedback->delay < 0 || (feedback->delay == 0 && feedback->input == feedback->output)) {
    return "Feedback inputs and outputs should not be the same, when default window params are being used.";
  }
  if (timeout && (feedback->input != MulticamRole::kFollower || feedback->output != MulticamRole::kLeader)) {
    return "Handling timeouts for follower is only supported if the feedback group is follower-to-lead feedback.";
  }
  return nullptr;
}

}  // namespace

// Checks what the constructor takes for granted, so nodes should be made here. In a group without
// merged output, each camera with ports must also be among the given cameras, because its output
// looks up that camera's request input.
StatusOr<std::shared_ptr<MulticamRoutingNode>> MulticamRoutingNode::Make(std::string_view name, const Options& options,
                                                                         const std::set<uint32_t>& cameras,
                                                                         const MulticamRoutingConfig& config) {
  if (cameras.empty()) return UnavailableError("Empty physical_camera_ids list given.");
  for (const auto& [id, group] : config) {
    if (const char* const fault = FindFault(group)) {
      return InvalidArgumentErrorBuilder() << MulticamInputPortGroupIdToNodeName(id) << ": " << fault;
    }
  }
  return std::make_shared<MulticamRoutingNode>(name, options, cameras, config);
}

MulticamRoutingNode::MulticamRoutingNode(std::string_view name, const Options& options,
                                         const std::set<uint32_t>& cameras, const MulticamRoutingConfig& config)
    : Node(name, /*instance_parallelizable=*/true),
      options_(options),
      scheduling_{.thread_config = {.priority = options.realtime_priority ? Priority::kRealtime : Priority::kHigh},
                  .short_duration = true},
      time_domain_(std::make_shared<TimeDomain>("MulticamTimeDomain")) {
  // The request inputs come first, since AddPort takes the time domains of its outputs from them.
  for (const uint32_t camera : cameras)
    request_inputs_[camera] = &AddInput(StrCat("req_cam", camera), {}, {}, {camera});
  for (const auto& [id, group] : config) {
    // Disabled ports are added to those that cameras feed, so they get a routed port and outputs
    // even if no camera feeds them.
    std::set<std::string> names = group.disabled_ports;
    for (const auto& [camera, fed] : group.ports_per_camera) names.insert(fed.begin(), fed.end());
    for (const std::string& port : names) AddPort({id, port}, group);
  }
}

// Each is a group of its own, so that no frame waits for another.
InputPort& MulticamRoutingNode::AddInput(std::string name, FrameTypePattern pattern, WindowParams window,
                                         Source source) {
  InputPort& port = inputs_.emplace_back(name, std::move(pattern), window);
  AddNamedInputGroup("input_" + name, {&port}, {}, scheduling_);
  // This is how ProcessInput knows camera and routed port from the input alone. A null routed port
  // marks a request input. The map is keyed by address, so inputs_ must not move its elements when
  // it grows.
  sources_[&port] = source;
  return port;
}

void MulticamRoutingNode::AddPort(const PortKey& key, const MulticamRoutingGroupConfig& group) {
  const auto& [id, port] = key;
  const std::string_view group_name = MulticamInputPortGroupIdToNodeName(id);
  const bool is_dpm = group.dpm_ports.contains(port);
  // The pattern limits the inputs and the outputs of a DPM port alike to DPM frames.
  const FrameTypePattern pattern =
      is_dpm ? FrameTypePattern::ForControlType(DpmFrame::control_type_id()) : FrameTypePattern();
  // An output gets a group of its own as well. For the group "eis", a port "in" and camera 2, the
  // input is named "eis_cam2_in" and the output "eis_in_cam2", or "eis_in_lead" when merged.
  const auto add_output = [&](std::string_view suffix, TimeDomainHolder& time_domain) {
    OutputPort& output = outputs_.emplace_back(StrCat(group_name, "_", port, suffix), pattern, time_domain);
    AddNamedInputGroup("out_" + output.name(), {}, {&output}, scheduling_);
    return &output;
  };

  // Its address is kept in sources_, so ports_ must leave its elements where they are.
  RoutedPort& routed = ports_.try_emplace(key, group.rule, options_.debug_logging_level >= 1).first->second;
  for (const auto& [camera, fed] : group.ports_per_camera) {
    if (fed.contains(port)) {
      routed.AddSource(camera, &AddInput(StrCat(group_name, "_cam", camera, "_", port), pattern,
                                         {.asynchronous = !is_dpm}, {camera, &routed}));
    }
    // A merged group has inputs for each camera that feeds the port, but its outputs go by role
    // and are added after the loop.
    if (group.rule.has_merged_feature_node_output) continue;
    // The output runs in the time domain of the camera's requests. The merged outputs share the
    // node's own domain instead, as their role can pass from one camera to another.
    routed.AddOutput(camera, add_output(StrCat("_cam", camera), request_inputs_.at(camera)->time_domain_holder()));
  }
  if (!group.rule.has_merged_feature_node_output) return;
  routed.AddMergedOutput(MulticamRole::kLeader, add_output("_lead", time_domain_));
  routed.AddMergedOutput(MulticamRole::kFollower, add_output("_follower", time_domain_));
}

InputProxy MulticamRoutingNode::GetRequestInput(uint32_t camera) { return {this, request_inputs_.at(camera)}; }

InputProxy MulticamRoutingNode::GetInput(uint32_t camera, MulticamInputPortGroupId group, const std::string& port) {
  return {this, ports_.at({group, port}).source(camera)};
}

// For groups without merged output; the others have their outputs by role and are asked through
// GetMergedOutput.
OutputProxy MulticamRoutingNode::GetOutput(MulticamInputPortGroupId group, const std::string& port, uint32_t camera) {
  return {this, ports_.at({group, port}).output(camera)};
}

OutputProxy MulticamRoutingNode::GetMergedOutput(MulticamInputPortGroupId group, const std::string& port,
                                                 MulticamRole role) {
  return {this, ports_.at({group, port}).merged_output(role)};
}

Status MulticamRoutingNode::ProcessInput(const InputFrameMap& inputs) {
  // Read once, so that the frames and requests of one call are measured against the same time.
  const Time now = FromUnixNanos(GetCurrentBootTimeNanos());
  for (const auto& [port, window] : inputs.frames) {
    const auto [camera, routed] = sources_.at(port);
    const std::shared_ptr<Frame>& frame = window.front().frame();
    // Taken anew for each input and released at the end of its turn, so the lock is free again
    // when the pending frames are counted below.
    MutexLock lock(mutex_);
    if (routed != nullptr) {
      if (options_.debug_logging_level >= 1) {
        LOG(INFO) << "[MULTICAM_DEBUG] Frame received: port=" << port->name()
                  << ", FN=" << frame->GetAbsoluteFrameNumber();
      }
      routed->OnFrame(camera, frame, now);
      continue;
    }
    // A request without a state ends the call with an error before any port has heard of it.
    ASSIGN_OR_RETURN(const Frame::MulticamState state, ExtractMulticamStateFromRequestFrame(*frame),
                     "Multicam information not available in the request: Frame Number="
                         << frame->GetAbsoluteFrameNumber() << "; cam" << camera);
    if (options_.debug_logging_level >= 1) {
      LOG(INFO) << "[MULTICAM_DEBUG] Request received: req=" << state.multicam_frame_number
                << ", lead=" << state.lead_camera_id << ", follower=" << static_cast<int32_t>(state.follower_camera_id)
                << ", cam_id=" << camera << ", FN=" << frame->GetAbsoluteFrameNumber();
    }
    // Each port gets the request along with the stamp of this camera's frame, whether or not the
    // camera feeds that port.
    for (auto& [key, each] : ports_) each.OnRequest(camera, frame->stamp(), state, now);
  }
  if (options_.debug_logging_level >= 2) {
    // The count takes mutex_ itself, so it has to come before the lock in the next line.
    LOG(INFO) << "[MULTICAM_DEBUG] Number of pending frames to be sent: " << CountPendingFrames();
    MutexLock lock(mutex_);
    for (const auto& [key, port] : ports_) port.LogPendingFrames();
  }
  return OkStatus();
}

size_t MulticamRoutingNode::CountPendingFrames() {
  MutexLock lock(mutex_);
  size_t count = 0;
  for (const auto& [key, port] : ports_) count += port.CountPendingFrames();
  return count;
}

Status MulticamRoutingNode::StopImpl() {
  MutexLock lock(mutex_);
  // Resets the ports but keeps them in the map, so the pointers in sources_ stay valid.
  for (auto& [key, port] : ports_) port.Reset();
  return OkStatus();
}

}  // namespace rezaz
