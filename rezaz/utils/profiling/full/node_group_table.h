#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/utils/profiling/full/analyzer_options.h"
#include "rezaz/utils/profiling/full/node_group_recorder.h"
#include "rezaz/utils/profiling/traced_mutex.h"

namespace rezaz {

class ProcessingGraph;

// The recorder of each node group, by the hash of its key. Those of the graph are found without a lock. Thread-safe.
class NodeGroupTable {
 public:
  NodeGroupTable(const ProcessingGraph& graph, const AnalyzerOptions& options);

  // A group that the graph does not have is added, unless the options promise that nodes take no lock: then it is
  // fatal. Valid as long as the table.
  NodeGroupRecorder& Get(const NodeInputGroupKeyView& key);

  // The same, and never fatal; for work that is timed outside the graph.
  NodeGroupRecorder& Intern(const NodeInputGroupKeyView& key);

  // Of the groups of which something was recorded, in the graph's order.
  std::vector<NodeGroupStats> GetStats();

 private:
  using RecordersByHash = absl::flat_hash_map<uint64_t, NodeGroupRecorder*>;

  const bool is_closed_;
  RecordersByHash graph_groups_;

  TracedMutex mutex_{"CPA: NodeGroupHashLookupMutex"};  // taken before the lock of a group
  RecordersByHash other_groups_ ABSL_GUARDED_BY(mutex_);
  std::deque<NodeGroupRecorder> recorders_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
