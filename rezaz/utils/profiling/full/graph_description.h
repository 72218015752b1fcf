// The shape of a graph as reports show it, and the way back from the numbers in frame records to the names of ports.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/utils/profiling/full/frame_record.h"

namespace rezaz {

class GraphRepresentation;
class ProcessingGraph;

GraphRepresentation DescribeGraph(const ProcessingGraph& graph);

struct PortKey {
  std::string node_name;
  std::string port_name;
};

// What one output port did with one frame. A time of 0: not seen.
struct FramePortEntry {
  PortKey port;
  int64_t send_time = 0;
  int64_t completion_time = 0;
  bool dropped = false;
  bool failed = false;
};

class PortKeyTable {
 public:
  explicit PortKeyTable(const GraphRepresentation& graph);

  // A port that belongs to no node is logged, and named by its number.
  PortKey LookupPortKey(uint64_t port_id, bool output) const;

  // One entry for each port, in the order of sending; of two records of a port the later counts.
  std::vector<FramePortEntry> BuildFramePortTable(const FrameRecord& frame) const;

 private:
  absl::flat_hash_map<uint64_t, PortKey> output_ports_;
  absl::flat_hash_map<uint64_t, PortKey> input_ports_;
};

}  // namespace rezaz
