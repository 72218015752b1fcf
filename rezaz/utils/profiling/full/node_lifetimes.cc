/*
 * Times the start and stop of each node by running the work between two clock readings. The map
 * gets its nodes in the constructor and keeps the same set, so threads can look them up without a
 * lock and share only the atomic times.
 */
#include "rezaz/utils/profiling/full/node_lifetimes.h"

#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {

NodeLifetimes::NodeLifetimes(const ProcessingGraph& graph) {
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) nodes_.try_emplace(node->GetInstanceName());
}

Status NodeLifetimes::Record(std::string_view node_name, Step step, absl::FunctionRef<Status()> work) {
  Lifetime& node = At(nodes_, node_name);
  Interval& interval = step == Step::kStart ? node.start : node.stop;
  // Cleared before the new begin is stored, and GetDuration reads begin first. A reader that sees
  // the new begin thus cannot pair it with the old end: begin 900 with end 150 would give -750.
  interval.end = 0;
  interval.begin = GetCurrentBootTimeNanos();
  Status status = work();
  // Set whether or not the work succeeded.
  interval.end = GetCurrentBootTimeNanos();
  return status;
}

std::optional<Duration> NodeLifetimes::GetDuration(std::string_view node_name, Step step) const {
  const auto node = nodes_.find(node_name);
  if (node == nodes_.end()) return std::nullopt;
  const Interval& interval = step == Step::kStart ? node->second.start : node->second.stop;
  const int64_t begin = interval.begin;
  const int64_t end = interval.end;
  if (begin == 0) return std::nullopt;
  return Nanoseconds((end != 0 ? end : GetCurrentBootTimeNanos()) - begin);
}

void NodeLifetimes::AddToReport(CameraPerformanceDataFile& report) const {
  for (const auto& [name, node] : nodes_) {
    NodeLifetimePerformanceData& out = *report.add_node_lifetimes();
    out.set_node_name(name);
    out.set_start_begin_time(node.start.begin);
    out.set_start_end_time(node.start.end);
    out.set_stop_begin_time(node.stop.begin);
    out.set_stop_end_time(node.stop.end);
  }
}

}  // namespace rezaz
