/*
 * Tells, without waiting, whether a frame has already failed with a message that contains "graph
 * flush"; a pending frame gives false.
 */
#include "rezaz/core/node_utils/gather_window.h"

namespace rezaz::gather_internal {

bool FailedByFlush(const Frame& frame) {
  const FenceState state = frame.WaitForDone(ZeroDuration());
  return state.has_value() && state->message().find("graph flush") != std::string_view::npos;
}

}  // namespace rezaz::gather_internal
