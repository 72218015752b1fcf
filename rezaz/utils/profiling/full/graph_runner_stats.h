#pragma once

#include <ostream>
#include <vector>

#include "rezaz/utils/profiling/full/node_group_recorder.h"

namespace rezaz {

// For engineers: what running a group costs on average, then each group that has run, the costliest first.
void WriteGraphRunnerStats(std::vector<NodeGroupStats> groups, std::ostream& out);

}  // namespace rezaz
