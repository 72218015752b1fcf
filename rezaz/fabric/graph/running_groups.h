// Which input groups run, and on which worker. An input group never runs on two threads at once, nor do two groups of a
// node that is not instance_parallelizable.
#pragma once

#include <memory>
#include <thread>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/inlined_vector.h"
#include "absl/functional/function_ref.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class Node;
class NodeInputGroupHolder;
class ProcessingGraph;

// For the graph runner. Thread-safe; fatal for groups of other graphs.
class RunningGroups {
 public:
  struct Group {
    NodeInputGroupHolder* holder;
    std::thread::id thread;
  };

  // When a group has to wait for another worker, `defer` is called with that worker's thread, which cannot leave the
  // node meanwhile: it finds what `defer` puts into its queue.
  using DeferFunction = absl::FunctionRef<void(std::thread::id)>;

  explicit RunningGroups(const ProcessingGraph& graph);

  bool IsFree(NodeInputGroupHolder* holder, DeferFunction defer) const;
  // From now on the group runs on this thread, until it is released. False: deferred.
  bool Claim(NodeInputGroupHolder* holder, DeferFunction defer);
  void Release(NodeInputGroupHolder* holder);

  std::vector<Group> Snapshot() const;

 private:
  struct NodeRunState {
    // The worker that the group has to wait for; empty: it may run now.
    std::thread::id SerializationThread(const NodeInputGroupHolder* holder) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex);

    Mutex mutex;  // taken before the locks of the run queue
    absl::InlinedVector<Group, 2> groups ABSL_GUARDED_BY(mutex);
  };

  NodeRunState& GetState(const NodeInputGroupHolder* holder) const;

  absl::flat_hash_map<const Node*, std::unique_ptr<NodeRunState>> nodes_;  // fixed
};

}  // namespace rezaz
