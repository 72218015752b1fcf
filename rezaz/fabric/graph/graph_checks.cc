#include "rezaz/fabric/graph/graph_checks.h"

#include <algorithm>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {
namespace {

// Whether the first window needs a frame of the producer; drops stand in for the positions before frame 0.
bool WaitsForFirstFrame(const WindowParams& window) {
  const int64_t last_position_needed = int64_t{window.offset.GetValue()} + window.size - 1 - window.acceptable_slack;
  return !window.ignore_first_window && last_position_needed >= 0;
}

class CircleFinder {
 public:
  explicit CircleFinder(NodeList nodes) {
    for (const std::shared_ptr<Node>& node : nodes) {
      if (node->IsSourceNode()) continue;
      for (const auto& [name, group] : node->GetPortGroups()) {
        for (const OutputPort* output : group.output_ports) {
          const auto [it, is_only_sender] = senders_.try_emplace(output, groups_.size());
          if (!is_only_sender) it->second = kSeveralGroups;
        }
        groups_.push_back({StrCat(node->GetInstanceName(), ":", name), &group});
      }
    }
  }

  // The groups of one circle, from producer to consumer and with the first again at the end; empty when there is none.
  std::vector<std::string> Find() {
    for (size_t index = 0; index < groups_.size(); ++index) {
      if (!ReachesPath(index)) continue;
      std::vector<std::string> names;
      const auto circle_start = std::ranges::find(path_, path_.back());
      for (auto it = path_.end(); it != circle_start;) names.push_back(groups_[*--it].name);
      return names;
    }
    return {};
  }

 private:
  static constexpr size_t kSeveralGroups = SIZE_MAX;
  enum class State { kUnvisited, kOnPath, kInNoCircle };
  struct Group {
    std::string name;
    const PortGroup* ports;
    State state = State::kUnvisited;
  };

  // Follows the inputs back to their producers. True when that closes a circle; `path_` then ends with the group that
  // it has reached twice.
  bool ReachesPath(size_t index) {
    Group& group = groups_[index];
    if (group.state == State::kInNoCircle) return false;
    path_.push_back(index);
    if (group.state == State::kOnPath) return true;
    group.state = State::kOnPath;
    for (const InputPort* input : group.ports->input_ports) {
      const auto sender = senders_.find(input->GetProducer());
      if (sender == senders_.end() || sender->second == kSeveralGroups) continue;
      if (WaitsForFirstFrame(input->window_params()) && ReachesPath(sender->second)) return true;
    }
    group.state = State::kInNoCircle;
    path_.pop_back();
    return false;
  }

  std::vector<Group> groups_;
  absl::flat_hash_map<const OutputPort*, size_t> senders_;  // indexes of groups_, as path_
  std::vector<size_t> path_;
};

Status ErrorUnlessEmpty(const std::string& faults) {
  return faults.empty() ? OkStatus() : FailedPreconditionError(faults);
}

}  // namespace

Status CheckConnectorsEndAtNodes(NodeList nodes, Span<const std::shared_ptr<Connector>> edges) {
  absl::flat_hash_set<const InputPort*> inputs;
  for (const std::shared_ptr<Node>& node : nodes) inputs.insert(node->input_ports().begin(), node->input_ports().end());
  for (const std::shared_ptr<Connector>& edge : edges) {
    if (!inputs.contains(edge->GetInputPort())) {
      return NotFoundErrorBuilder() << "key: " << edge->GetInputPort() << " not found in map";
    }
    const OutputPort* output = edge->GetOutputPort();
    CHECK(output->IsAssignedToNode()) << "Failed to connect " << output << " not assigned to node";
  }
  return OkStatus();
}

Status CheckNoCircle(NodeList nodes) {
  const std::vector<std::string> circle = CircleFinder(nodes).Find();
  if (circle.empty()) return OkStatus();
  return FailedPreconditionError(StrCat("input groups wait for one another: ", StrJoin(circle, " -> "), "; "));
}

Status CheckInputsHaveTimeDomains(NodeList nodes) {
  std::string faults;
  for (const std::shared_ptr<Node>& node : nodes) {
    for (const InputPort* input : node->input_ports()) {
      if (input->GetTimeDomain() == nullptr)
        StrAppend(&faults, "input without a time domain: ", input->DebugStr(), "; ");
    }
  }
  // Most often an unconnected input is the cause, and all inputs behind it only follow.
  if (!faults.empty()) RETURN_IF_ERROR(CheckInputsAreConnected(nodes));
  return ErrorUnlessEmpty(faults);
}

Status CheckInputsAreConnected(NodeList nodes) {
  std::string faults;
  for (const std::shared_ptr<Node>& node : nodes) {
    for (const InputPort* input : node->input_ports()) {
      if (!input->IsConnected()) StrAppend(&faults, "unconnected input: ", input->DebugStr(), "; ");
    }
  }
  return ErrorUnlessEmpty(faults);
}

Status CheckNodesAreObserved(NodeList nodes) {
  std::string faults;
  for (const std::shared_ptr<Node>& node : nodes) {
    if (node->ready_observers().empty()) StrAppend(&faults, "unobserved node: ", node->DebugStr(), "; ");
  }
  return ErrorUnlessEmpty(faults);
}

}  // namespace rezaz
