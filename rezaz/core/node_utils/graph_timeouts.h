// For every graph with a sensor: set_timeouts(TimeoutsForThisDevice()).
#pragma once

#include <algorithm>

#include "platform/imaging_driver/posix.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

// A simulated device holds its frames back while the workstation is busy, which the watchdog must not take for a hang.
inline GraphTimeouts TimeoutsForThisDevice() {
  constexpr double kLargestScale = 10;  // a real hang is still reported within half a minute
  const double scale = std::min(imaging_driver::TimeoutScale(), kLargestScale);
  const GraphTimeouts nominal;
  return {nominal.node_start * scale, nominal.node_stop * scale, nominal.watchdog_tick * scale, nominal.drain * scale};
}

}  // namespace rezaz
