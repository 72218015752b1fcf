/*
 * Describes every node of a graph with its inputs and outputs, in two stages. The constructor
 * first copies the states of connectors, output counters and input groups; writing then prints
 * those copies, but still asks the nodes and the work queue for some live details. Since the
 * counters are copied once, a producer shows the same numbers under its own outputs and at each
 * consumer. The copies point to ports, holders and nodes, so the graph must outlive this object
 * and keep its structure.
 */
#include "rezaz/fabric/debug/node_sections.h"

#include <string>

#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/fabric/graph/graph_runner_work_queue.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {
namespace {

constexpr size_t kSeparatorLength = 62;

std::string NameOf(const std::shared_ptr<TimeDomain>& time_domain) {
  return time_domain != nullptr ? time_domain->GetInstanceName() : "TimeDomain Not Set";
}

// With 5 frames, 2 drops and a streak of 1 this gives "Produced: 5, (2 drops, last 1 were drops)".
// The drop part is left out while nothing has been produced, which also keeps 0 of 0 from reading
// as "all drops".
void WriteOutputPortCounters(std::ostream& os, const OutputPortCounters& counters) {
  os << "Produced: " << counters.total_frames;
  if (counters.total_frames > 0) {
    os << ", (";
    if (counters.total_drops == 0) {
      os << "0 drops";
    } else if (counters.total_drops == counters.total_frames) {
      os << "all drops";
    } else {
      os << counters.total_drops << " drops, last " << counters.drop_streak << " were drops";
    }
    os << ")";
  }
  if (counters.has_produced) os << ", Last frame#: " << counters.last_frame_produced;
}

void WriteQueuedFrames(std::ostream& os, const ConnectorDebugState& state) {
  os << "   Contains: ";
  // Both ranges are dereferenced in the branches below, so a missing one has to be handled first.
  if (!state.rel_frame_range.has_value() || !state.absolute_frame_range.has_value()) {
    os << "0 frames";
  } else if (state.queued_frame_count == 1) {
    os << "1 frame, rel(" << state.rel_frame_range->first << "), abs(" << state.absolute_frame_range->first << ")";
  } else {
    os << fmt::format("{} frames, rel[{}, {}], abs[{}, {}]", state.queued_frame_count, state.rel_frame_range->first,
                      state.rel_frame_range->second, state.absolute_frame_range->first,
                      state.absolute_frame_range->second);
  }
  os << ", drops: " << state.drop_count;
  if (!state.unsignalled_rel_frames.empty()) {
    os << ", unsignalled rel frames: {" << StrJoin(state.unsignalled_rel_frames, ", ") << "}";
  }
  // The order goes from best to worst. A window can be full and still not ready, for instance
  // while the fence of a frame in it is unsignalled; only a window that is not full names the
  // frame it waits for.
  if (state.is_ready) {
    os << ", is ready";
  } else if (state.has_full_window) {
    os << ", has a full window";
  } else {
    os << ", waiting for rel frame: " << state.waiting_for_rel_frame;
  }
  os << "\n";
}

std::string DescribeFrame(const std::shared_ptr<Frame>& frame) {
  // The frame was released between collecting and printing.
  if (frame == nullptr) return "<weak_ptr expired>";
  // The fence status is only asked of a usable frame; a dropped one just says so.
  return StrCat("fn: ", frame->GetAbsoluteFrameNumber(), " dropped: ",
                frame->IsUsable() ? "false, fence status: " + Fence::GetStatus(*frame).ToString() : "true");
}

std::string DescribeBlockers(const BlockingWork& blockers) {
  std::vector<std::string> texts;
  for (const auto& [camera, work] : blockers) {
    texts.push_back(
        StrCat("CameraId: ", camera, ", RequestId: ", work.request_id, ", FrameNumber: ", work.frame_number));
  }
  return texts.empty() ? "<none>" : StrJoin(texts, ", ");
}

}  // namespace

NodeSections::NodeSections(const ProcessingGraph& graph) : graph_(graph) {
  for (const std::shared_ptr<Connector>& edge : graph.GetEdges()) {
    // Keyed by the receiving port, because the lines about inputs start from there and look for
    // their producer.
    connector_states_[edge->GetInputPort()] = {edge->GetOutputPort(), edge->GetDebugState()};
  }
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) {
    // Covers all output ports of the graph's nodes, which the unchecked lookup in WriteOutputs
    // relies on.
    for (const OutputPort* port : node->output_ports()) output_counters_[port] = port->GetCounters();
  }
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : graph.GetInputGroupHolders()) {
    holders_by_node_[holder->node().get()].push_back(CopyState(*holder));
  }
}

NodeSections::HolderState NodeSections::CopyState(const NodeInputGroupHolder& holder) {
  HolderState state{&holder, holder.GetDebugState(), {}, holder.GetBlockingWork()};
  for (const InputPort* port : holder.group().input_ports) {
    // Takes the frames out of the copied state, not out of the holder. Going through the group's
    // ports puts the windows in port order, and a port without frames in process yields an empty
    // handle and is skipped.
    const auto window = state.run.frames_in_process.extract(port);
    if (window) state.windows_in_process.push_back({port, {window.mapped().begin(), window.mapped().end()}});
  }
  return state;
}

void NodeSections::Write(std::ostream& os, GraphRunnerWorkQueue& queue) const {
  for (const std::shared_ptr<Node>& node : graph_.GetNodes()) {
    const std::shared_ptr<Allocator>& allocator = node->GetAllocator();
    os << std::string(kSeparatorLength, '#') << "\n"
       << node->GetClassName() << ": " << node->GetInstanceName()
       << " - Allocator: " << (allocator != nullptr ? allocator->GetInstanceName() : "<none>") << "\n"
       << "-- Node::IsReady(): " << (node->IsStarted() ? "true" : "false") << " --\n"
       << " -- " << node->GetStartOptions() << " --\n"
       << "-- Node internal state: --\n";
    os.flush();  // a node that is stuck may never answer, and the process is then ended
    node->DumpState(os);

    os << ">> Inputs >>\n";
    if (const auto holders = holders_by_node_.find(node.get()); holders != holders_by_node_.end()) {
      for (const HolderState& state : holders->second) WriteInputGroup(os, state, queue);
    } else {
      os << " <none>\n";
    }
    WriteOutputs(os, *node);
    os << "\n";
  }
}

void NodeSections::WriteInputGroup(std::ostream& os, const HolderState& state, GraphRunnerWorkQueue& queue) const {
  const std::vector<InputPort*>& ports = state.holder->group().input_ports;
  os << " Port group: " << state.holder->name()
     << (ports.empty() ? " has no input ports" : " in " + NameOf(ports.front()->GetTimeDomain()));
  // Before the first run there is no status worth showing.
  if (state.run.processed_count > 0) os << ", Last status: " << state.run.last_status;
  os << "\n"
     << " Blocked in NodeInstanceSequencer by CameraIDs: " << DescribeBlockers(state.sequencer_blockers) << "\n";
  // Asks the queue now, so this line can be newer than the copied state around it.
  queue.DumpScheduling(os, *state.holder);

  if (!state.windows_in_process.empty()) {
    const std::optional<Time>& start = state.run.last_run_start;
    // The start was copied earlier but the clock is read now, so the time spent on collecting and
    // on earlier nodes is counted too. Hence "approximately".
    os << "  Currently processing InputFrameMap for (approximately) "
       << (start.has_value() ? FormatDuration(Now() - *start) : "unknown duration") << ", containing:\n";
  }
  for (const WindowState& window : state.windows_in_process) {
    os << "   - " << window.port->GetInstanceName() << " frames:\n";
    for (const std::weak_ptr<Frame>& frame : window.frames) {
      // The text is finished before it is written, so the locked frame is let go at the end of
      // this line and is not kept alive by a slow stream.
      const std::string text = DescribeFrame(frame.lock());
      os << "      " << text << "\n";
    }
  }
  for (const InputPort* port : ports) WriteInputPort(os, *port);
}

void NodeSections::WriteInputPort(std::ostream& os, const InputPort& port) const {
  const auto connector = connector_states_.find(&port);
  // An unconnected input is left out without a word.
  if (connector == connector_states_.end()) return;
  const OutputPort* producer = connector->second.producer;
  const auto counters = output_counters_.find(producer);
  // No counters means that the producer belongs to a node outside this graph, and the input is
  // skipped as well.
  if (counters == output_counters_.end()) return;

  os << "  " << port.GetInstanceName() << " <-- " << producer->GetFullInstanceName() << " (";
  WriteOutputPortCounters(os, counters->second);
  os << ")\n" << "   WindowParams: " << port.window_params() << "\n";
  WriteQueuedFrames(os, connector->second.queue);
}

void NodeSections::WriteOutputs(std::ostream& os, const Node& node) const {
  os << "<< Outputs <<\n";
  if (node.output_ports().empty()) os << " <none>\n";
  for (const auto& [name, group] : node.GetPortGroups()) {
    // Skips groups that only have inputs, which also makes it valid to take the first output port
    // below.
    if (group.output_ports.empty()) continue;
    os << " Port group: " << name << " in " << NameOf(group.output_ports.front()->GetTimeDomain()) << "\n";
    for (const OutputPort* port : group.output_ports) {
      // Pads the name to 25 columns so that the counters line up; a longer name is printed in full
      // and pushes them right.
      os << fmt::format("  {:25} : ", port->GetInstanceName());
      WriteOutputPortCounters(os, At(output_counters_, port));
      os << "\n";
    }
  }
}

}  // namespace rezaz
