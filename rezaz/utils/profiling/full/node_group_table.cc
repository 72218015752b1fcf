/*
 * Maps the hash of a group's key to its recorder. The constructor enters the graph's groups into a
 * map that does not change afterwards, which is why lookups there need no lock. Other groups go
 * into a second map under the mutex. Both maps point into one deque, where appending leaves
 * existing recorders in place.
 */
#include "rezaz/utils/profiling/full/node_group_table.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {

NodeGroupTable::NodeGroupTable(const ProcessingGraph& graph, const AnalyzerOptions& options)
    : is_closed_(options.lockless_node_profiling && !options.dynamic_node_groups) {
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : graph.GetInputGroupHolders()) {
    const NodeInputGroupKeyView key = holder->key();
    NodeGroupRecorder*& recorder = graph_groups_[key.Hash()];
    if (recorder == nullptr) {
      recorder = &recorders_.emplace_back(holder->key());
    } else if (options.lockless_node_profiling) {
      // Without lockless profiling, groups with the same hash share the first one's recorder; with
      // it, either cause ends the process.
      if (key == recorder->key()) LOG(FATAL) << "[CPA] Duplicate node group in graph: " << key;
      LOG(FATAL) << "[CPA] Hash collision between " << recorder->key().Hash() << " and " << key.Hash() << " ("
                 << NodeInputGroupKeyView(recorder->key()) << ", " << key << ")";
    }
  }
}

NodeGroupRecorder& NodeGroupTable::Get(const NodeInputGroupKeyView& key) {
  // Intern would add the group under the lock, so an unknown key has to be caught before.
  if (is_closed_ && !graph_groups_.contains(key.Hash())) {
    LOG(FATAL) << "[CPA] Node group key hash not found for lockless profiling: " << key;
  }
  return Intern(key);
}

NodeGroupRecorder& NodeGroupTable::Intern(const NodeInputGroupKeyView& key) {
  const uint64_t hash = key.Hash();
  if (const auto found = graph_groups_.find(hash); found != graph_groups_.end()) return *found->second;

  MutexLock lock(mutex_);
  NodeGroupRecorder*& recorder = other_groups_[hash];
  if (recorder == nullptr) recorder = &recorders_.emplace_back(NodeInputGroupKey(key));
  return *recorder;
}

std::vector<NodeGroupStats> NodeGroupTable::GetStats() {
  std::vector<NodeGroupStats> all;
  MutexLock lock(mutex_);
  // Groups added later follow those of the graph. The table's lock keeps the deque from growing
  // during the walk.
  for (NodeGroupRecorder& recorder : recorders_) {
    if (std::optional<NodeGroupStats> stats = recorder.GetStats()) all.push_back(*std::move(stats));
  }
  return all;
}

}  // namespace rezaz
