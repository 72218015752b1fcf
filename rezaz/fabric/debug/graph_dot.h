#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"

namespace rezaz {

class ProcessingGraph;

// Where a port is drawn: a field of the record of its port group.
struct PortDotId {
  std::string node_group_id;
  std::string field_id;
};
using PortDotIds = absl::flat_hash_map<const Printable*, PortDotId>;  // by input or output port

// Graphviz text of a finalised graph: a record for each port group, an edge for each connector.
std::pair<std::string, PortDotIds> GraphDotRepresentation(const ProcessingGraph& graph);

// Graphviz text of the allocators that the nodes use, and of those that they draw from.
std::string AllocatorNetworkDotRepresentation(const ProcessingGraph& graph);

using AllocatorSet = absl::flat_hash_set<std::shared_ptr<Allocator>>;
void GetAllocatorAncestry(const std::shared_ptr<Allocator>& allocator,
                          AllocatorSet* ancestry);              // adds it and all above
AllocatorSet GetGraphAllocators(const ProcessingGraph& graph);  // the ancestry of each node's first allocator

// Parents before their children. Fails when allocators are each other's ancestors.
StatusOr<std::vector<std::shared_ptr<Allocator>>> SortAllocatorsTopologically(const AllocatorSet& allocators);

}  // namespace rezaz
