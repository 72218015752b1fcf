/*
 * Keeps, for each node of a graph, the input groups that run now and their threads. Claim adds an
 * entry and Release removes it; IsFree and Claim both ask SerializationThread whether an entry
 * stands in the way. Each node has its own mutex, and the map is filled once, so lookups need no
 * lock.
 */
#include "rezaz/fabric/graph/running_groups.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {

RunningGroups::RunningGroups(const ProcessingGraph& graph) {
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) nodes_[node.get()] = std::make_unique<NodeRunState>();
}

// While group A runs on thread T1, A has to wait for T1. Another group B of the same node has to
// wait for T1 only if the node is not instance_parallelizable.
std::thread::id RunningGroups::NodeRunState::SerializationThread(const NodeInputGroupHolder* holder) const {
  for (const Group& running : groups) {
    if (running.holder == holder || !holder->node()->instance_parallelizable()) return running.thread;
  }
  return {};
}

RunningGroups::NodeRunState& RunningGroups::GetState(const NodeInputGroupHolder* holder) const {
  const auto state = nodes_.find(holder->node().get());
  CHECK(state != nodes_.end()) << "running_nodes_ entry not found for " << *holder->node();
  return *state->second;
}

bool RunningGroups::IsFree(NodeInputGroupHolder* holder, DeferFunction defer) const {
  NodeRunState& state = GetState(holder);
  MutexLock lock(state.mutex);
  const std::thread::id thread = state.SerializationThread(holder);
  if (thread == std::thread::id()) return true;
  // Release needs the mutex that is held here, so the other worker cannot finish before the work
  // is queued.
  defer(thread);
  return false;
}

bool RunningGroups::Claim(NodeInputGroupHolder* holder, DeferFunction defer) {
  NodeRunState& state = GetState(holder);
  MutexLock lock(state.mutex);
  if (const std::thread::id thread = state.SerializationThread(holder); thread != std::thread::id()) {
    defer(thread);
    return false;
  }
  state.groups.push_back({holder, std::this_thread::get_id()});
  return true;
}

void RunningGroups::Release(NodeInputGroupHolder* holder) {
  NodeRunState& state = GetState(holder);
  MutexLock lock(state.mutex);
  // The group must have been claimed. Claim refuses a group that already runs, so there is one
  // entry to find.
  state.groups.erase(std::ranges::find(state.groups, holder, &Group::holder));
}

// Locks one node after the other, so the result is not a single moment of the whole graph.
std::vector<RunningGroups::Group> RunningGroups::Snapshot() const {
  std::vector<Group> groups;
  for (const auto& [node, state] : nodes_) {
    MutexLock lock(state->mutex);
    groups.insert(groups.end(), state->groups.begin(), state->groups.end());
  }
  return groups;
}

}  // namespace rezaz
