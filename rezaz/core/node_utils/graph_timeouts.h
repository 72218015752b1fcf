// For every graph that serves a session: set_timeouts(TimeoutsForThisDevice()). And for what else watches a graph.
#pragma once

#include <algorithm>

#include "platform/imaging_driver/posix.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

// A simulated device holds its frames back while the workstation is busy, and drivers wait for it longer, which no
// watchdog must take for a hang.
inline double GraphTimeoutScale() {
  constexpr double kLargestScale = 10;  // a real hang is still reported within half a minute
  return std::min(imaging_driver::TimeoutScale(), kLargestScale);
}

inline GraphTimeouts TimeoutsForThisDevice() {
  const double scale = GraphTimeoutScale();
  const GraphTimeouts nominal;
  return {nominal.node_start * scale, nominal.node_stop * scale, nominal.watchdog_tick * scale, nominal.drain * scale};
}

}  // namespace rezaz
