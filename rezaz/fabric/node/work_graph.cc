#include "rezaz/fabric/node/work_graph.h"

#include <iterator>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

using WorkNode = WorkGraph::WorkNode;

void Link(WorkNode* parent, WorkNode* child) {
  parent->children.insert(child);
  child->parents.insert(parent);
}

void Unlink(WorkNode* parent, WorkNode* child) {
  parent->children.erase(child);
  child->parents.erase(parent);
}

// All work that `start` waits for, nearest first.
std::vector<const WorkNode*> GetAncestors(const WorkNode& start) {
  std::vector<const WorkNode*> order;
  absl::flat_hash_set<const WorkNode*> seen;
  const auto follow = [&](const WorkNode& from) {
    for (const WorkNode* node : from.parents) {
      if (node->work.status != WorkGraph::WorkStatus::kInvalid && seen.insert(node).second) order.push_back(node);
    }
  };
  follow(start);
  for (size_t i = 0; i < order.size(); ++i) follow(*order[i]);
  return order;
}

}  // namespace

WorkNode* WorkGraph::AddWork(uint32_t camera_id, uint32_t request_id, int64_t frame_number) {
  auto owner = std::make_unique<WorkNode>();
  WorkNode* const node = owner.get();
  node->work = {camera_id, request_id, frame_number, WorkStatus::kPending};
  nodes_.emplace(node, std::move(owner));
  ConnectToHead(node);
  ConnectToTail(node);
  return node;
}

Status WorkGraph::Connect(WorkNode* parent, WorkNode* child) {
  if (!nodes_.contains(parent)) {
    return FailedPreconditionErrorBuilder() << "Parent does not exist in the graph: " << WorkToString(parent->work);
  }
  if (!nodes_.contains(child)) {
    return FailedPreconditionErrorBuilder() << "Child does not exist in the graph: " << WorkToString(child->work);
  }
  Link(parent, child);
  Unlink(&head_, child);
  Unlink(parent, &tail_);
  return OkStatus();
}

Status WorkGraph::RemoveWork(WorkNode* node) {
  if (!nodes_.contains(node)) {
    return FailedPreconditionErrorBuilder()
           << "Attempt to remove work that does not exist in the graph: " << WorkToString(node->work);
  }
  if (head_.children.erase(node) == 0) {
    return FailedPreconditionErrorBuilder()
           << "Attempt to remove work that is not connected to head: " << WorkToString(node->work);
  }
  for (WorkNode* child : node->children) {
    child->parents.erase(node);
    if (child != &tail_ && child->parents.empty()) ConnectToHead(child);
  }
  nodes_.erase(node);
  return OkStatus();
}

void WorkGraph::Merge(WorkGraph&& other) {
  for (auto& [node, owner] : other.nodes_) {
    const bool inserted = nodes_.try_emplace(node, std::move(owner)).second;
    CHECK(inserted) << "Attempt to add work to WorkGraph that already exists in the work graph: "
                    << WorkToString(node->work);
    if (node->parents.erase(&other.head_) > 0) ConnectToHead(node);
    if (node->children.erase(&other.tail_) > 0) ConnectToTail(node);
  }
  other.Clear();
}

std::vector<WorkNode*> WorkGraph::GetAllWork() const {
  std::vector<WorkNode*> all;
  all.reserve(nodes_.size());
  for (const auto& [node, owner] : nodes_) all.push_back(node);
  return all;
}

BlockingWork WorkGraph::GetBlockingWork(uint32_t camera_id) const {
  // By number, not by distance from the head: later work can lie on a shorter path.
  const WorkNode* next = nullptr;
  for (const auto& [node, owner] : nodes_) {
    if (node->work.camera_id != camera_id) continue;
    if (next == nullptr || node->work.frame_number < next->work.frame_number) next = node;
  }
  if (next == nullptr) return {};

  BlockingWork blocking;
  for (const WorkNode* node : GetAncestors(*next)) {
    const Work& work = node->work;
    if (work.camera_id == camera_id) continue;
    const BlockingWorkItem item = {work.request_id, work.frame_number};
    BlockingWorkItem& earliest = blocking.try_emplace(work.camera_id, item).first->second;
    if (item.request_id < earliest.request_id) earliest = item;
  }
  return blocking;
}

void WorkGraph::Clear() {
  head_.children.clear();
  tail_.parents.clear();
  nodes_.clear();
}

void WorkGraph::ConnectToHead(WorkNode* node) { Link(&head_, node); }

void WorkGraph::ConnectToTail(WorkNode* node) { Link(node, &tail_); }

std::string WorkToString(const WorkGraph::Work& work) {
  constexpr std::string_view kStatusNames[] = {"kInvalid", "kPending", "kRunning", "kDone"};
  const auto status = static_cast<size_t>(work.status);
  return StrCat("WorkGraph::Work{CameraId = ", work.camera_id, ", RequestId = ", work.request_id,
                ", FrameNumber = ", work.frame_number,
                ", WorkStatus = ", status < std::size(kStatusNames) ? kStatusNames[status] : "Unknown", "}");
}

}  // namespace rezaz
