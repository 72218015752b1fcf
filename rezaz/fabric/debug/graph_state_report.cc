/*
 * Writes the state of a running graph as one long text, section after section: the opening, the
 * running nodes, the queue, the nodes, the allocators and the two Graphviz drawings. The sections
 * go straight to the stream as they are made, so whatever was written before a step that hangs can
 * still be read. The file variant puts a reason in front and reports success only after a final
 * flush. The path helper just picks a free name, which a caller can hand to the file variant.
 */
#include "rezaz/fabric/debug/graph_state_report.h"

#include <filesystem>
#include <fstream>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/file.h"
#include "rezaz/fabric/debug/graph_dot.h"
#include "rezaz/fabric/debug/node_sections.h"
#include "rezaz/fabric/graph/graph_runner.h"

namespace rezaz {
namespace {

constexpr std::string_view kFormatVersion = "2.0";

// The lengths of the banners belong to the format: scripts cut reports apart at them.
std::string Hashes(size_t count) { return std::string(count, '#'); }

// The tail is not worked out from the title; the caller passes it. "Runner" with 57 gives a line
// of 13+1+6+1+57 = 78 characters, while "Graph Runner Queue" with the same 57 gives 90, so a
// changed title or number changes the format.
std::string Banner(std::string_view title, size_t tail_length) {
  return StrCat(" ", Hashes(78), "\n", Hashes(13), " ", title, " ", Hashes(tail_length), "\n");
}

void WriteOpening(std::ostream& os, const GraphRunner& runner, const GraphStateReportHeader& header) {
  os << "\n\n  " << Hashes(77) << "\n " << Hashes(12) << " Rezaz graph state " << Hashes(46) << "\n"
     << Hashes(77) << "\n\n"
     << "DumpGraphState Format Version: " << kFormatVersion << "\n\n"
     << "Product: " << header.product << "\n\n"
     << "Build: " << header.build << "\n\n"
     << "HAL ID: " << header.hal_id << "\n\n"
     << "ProcessingGraph: Class: " << runner.graph().GetClassName()
     << ", Instance: " << runner.graph().GetInstanceName() << "\n\n"
     << "GraphConfiguration: \n"
     << runner.graph_configuration() << "\n\n";
}

void WriteNodes(std::ostream& os, const GraphRunner& runner, bool for_dumpsys) {
  const std::string_view purpose = for_dumpsys ? " for system dumpsys" : " for fabric crash";
  os.flush();  // the next step waits for locks that a stuck graph may hold
  LOG(INFO) << "Starting graph state data collection" << purpose;
  // The constructor does the collecting. If the log has the starting line but not the finishing
  // one, the report got stuck here.
  const NodeSections sections(runner.graph());
  LOG(INFO) << "Finished graph state data collection" << purpose;
  sections.Write(os, *runner.run_queue());
}

void WriteAllocators(std::ostream& os, const ProcessingGraph& graph) {
  const AllocatorSet allocators = GetGraphAllocators(graph);
  // Not const, because a failed result is replaced below by a plain list.
  auto sorted = SortAllocatorsTopologically(allocators);
  if (!sorted.ok()) {
    LOG(WARNING) << "Error sorting allocators, listing them in random order" << sorted.status();
    // Gives the result a value again, so that the loop can dereference it and no allocator goes
    // missing from the report.
    sorted = std::vector(allocators.begin(), allocators.end());
  }
  for (const std::shared_ptr<Allocator>& allocator : *sorted) {
    std::vector<std::string> parents;
    for (const std::shared_ptr<Allocator>& parent : allocator->GetParents())
      parents.push_back(parent->GetInstanceName());
    os << "\n"
       << Hashes(62) << "\n"
       << allocator->GetInstanceName() << "\n"
       << (parents.empty() ? " - Root allocator\n" : StrCat(" - Parent Allocator(s): ", StrJoin(parents, ", "), "\n"));
    allocator->DumpState(os);
  }
  os << "\n";
}

// The drawing must end with a newline, or the closing cut mark would land on its last line. The
// marks are comments in the dot language too, so copying them along does no harm.
void WriteDot(std::ostream& os, std::string_view subject, std::string_view dot) {
  os << "// Copy the text in this section into a dot renderer to visualize current graph" << subject << "\n"
     << "// For example: dot -Tsvg -o graph.svg\n"
     << "// -----------8<-------------[ cut here ]---------------\n"
     << dot << "// -----------[ cut here ]------------->8---------------\n\n";
}

}  // namespace

void DumpGraphState(std::ostream& os, const GraphRunner* runner, bool for_dumpsys,
                    const GraphStateReportHeader& header) {
  if (runner == nullptr) {
    LOG(ERROR) << "DumpGraphState called on a nonexistent graph runner";
    // The stream gets a line as well, so that a reader of the report finds an explanation and not
    // just an empty text.
    os << "GraphRunner Doesn't exist!\n";
    return;
  }
  const ProcessingGraph& graph = runner->graph();
  WriteOpening(os, *runner, header);
  os << Banner("Runner", 57) << "\n";
  runner->DumpRunningNodes(os);
  os << "\n" << Banner("Graph Runner Queue", 57) << "\n";
  runner->run_queue()->DumpQueuedNodeInputGroups(os);
  os << Banner("Nodes", 58) << "\n";
  WriteNodes(os, *runner, for_dumpsys);
  os << Banner("Allocators", 53);
  WriteAllocators(os, graph);
  os << Banner("Graph Dot Representation", 39) << "\n";
  // Only the text is needed here; the map of port ids is dropped.
  WriteDot(os, "", GraphDotRepresentation(graph).first);
  os << Banner("Allocator Network Dot Representation", 27) << "\n";
  WriteDot(os, "'s allocator network", AllocatorNetworkDotRepresentation(graph));
  os << "\n  " << Hashes(77) << "\n " << Hashes(77) << "\n" << Hashes(77) << "\n\n\n";
}

void DumpGraphStateToFile(std::string_view path, const GraphRunner* runner, std::string_view reason,
                          const GraphStateReportHeader& header) {
  // Written in place: the process may end before the report does, and its beginning is better than nothing.
  std::ofstream file(DevicePath(path));
  // No line break is added after the reason. If the file could not be opened, this and all later
  // writes do nothing and the check at the end catches it.
  file << reason;
  DumpGraphState(file, runner, /*for_dumpsys=*/false, header);
  // Flushing returns the stream, whose state also remembers earlier failures, so this one test
  // covers opening, writing and flushing.
  if (file.flush()) {
    LOG(INFO) << "Successfully dumped graph state to " << path;
  } else {
    LOG(ERROR) << "Error when dumping state to " << path;
  }
}

// Returns the path as the device sees it, since DumpGraphStateToFile applies DevicePath itself.
// The file is not created here.
std::string GetGraphStateReportPath() {
  const std::string start =
      "/data/vendor/camera/hal_graph_state_" + absl::FormatTime("%Y-%m-%d_%H-%M-%S", Now(), absl::LocalTimeZone());
  std::string path = start + ".txt";
  // The time is only exact to the second, so further reports within one second get _2, _3 and so
  // on before the ending.
  for (int i = 2; std::filesystem::exists(DevicePath(path)); ++i) path = StrCat(start, "_", i, ".txt");
  return path;
}

}  // namespace rezaz
