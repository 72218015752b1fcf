// The bookkeeping of a NodeInstanceSequencer: runs of the instances of a node, and which has to wait for which.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct BlockingWorkItem {
  uint32_t request_id = 0;
  int64_t frame_number = 0;

  friend bool operator==(const BlockingWorkItem&, const BlockingWorkItem&) = default;
};
using BlockingWork = absl::flat_hash_map<uint32_t, BlockingWorkItem>;  // by camera

// A directed graph without circles. Work that waits for nothing hangs under the head, work that nothing waits for above
// the tail. Not thread-safe.
class WorkGraph {
 public:
  enum class WorkStatus : uint32_t { kInvalid = 0, kPending = 1, kRunning = 2, kDone = 3 };

  struct Work {
    uint32_t camera_id = UINT32_MAX;
    uint32_t request_id = UINT32_MAX;
    int64_t frame_number = -1;  // counts the runs of the camera's instance
    WorkStatus status = WorkStatus::kInvalid;
  };

  struct WorkNode {
    Work work;
    absl::flat_hash_set<WorkNode*> parents;  // must have finished before
    absl::flat_hash_set<WorkNode*> children;
  };

  WorkGraph() = default;
  WorkGraph(const WorkGraph&) = delete;
  WorkGraph& operator=(const WorkGraph&) = delete;

  // Pending work that waits for nothing. The graph owns it.
  WorkNode* AddWork(uint32_t camera_id, uint32_t request_id, int64_t frame_number);

  // The child waits for the parent. FailedPrecondition unless both are in this graph.
  Status Connect(WorkNode* parent, WorkNode* child);

  // The work has finished. FailedPrecondition unless it is a child of the head.
  Status RemoveWork(WorkNode* node);

  // Takes over all work of the other graph, with its edges.
  void Merge(WorkGraph&& other);

  std::vector<WorkNode*> GetAllWork() const;

  // For each other camera, the earliest request that the camera's next work waits for.
  BlockingWork GetBlockingWork(uint32_t camera_id) const;

  void Clear();

  const WorkNode& head() const { return head_; }  // its children may run
  const WorkNode& tail() const { return tail_; }  // nothing waits for its parents

 private:
  void ConnectToHead(WorkNode* node);
  void ConnectToTail(WorkNode* node);

  WorkNode head_;
  WorkNode tail_;
  absl::flat_hash_map<WorkNode*, std::unique_ptr<WorkNode>> nodes_;
};

std::string WorkToString(const WorkGraph::Work& work);

}  // namespace rezaz
