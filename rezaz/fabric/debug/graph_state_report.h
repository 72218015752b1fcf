#pragma once

#include <ostream>
#include <string>
#include <string_view>

namespace rezaz {

class GraphRunner;

// Says at the top of a report where it comes from.
struct GraphStateReportHeader {
  std::string product = "Unknown";
  std::string build = "Unknown";
  std::string hal_id = "Unknown";
};

// A text for engineers: every node, port, connector and allocator of the runner's graph as it is now.
// May be called while the graph runs; its sections then show different moments.
void DumpGraphState(std::ostream& os, const GraphRunner* runner, bool for_dumpsys,
                    const GraphStateReportHeader& header);

// Writes the reason and the report into the device's file `path`, and logs whether that worked.
void DumpGraphStateToFile(std::string_view path, const GraphRunner* runner, std::string_view reason,
                          const GraphStateReportHeader& header);

// A path on the device where no file is yet, named after the local time.
std::string GetGraphStateReportPath();

}  // namespace rezaz
