// Which pools of workers a graph gets, and how large they are.
#pragma once

#include <cstdint>

#include "absl/container/flat_hash_map.h"
#include "rezaz/fabric/graph/scheduling_configuration.h"
#include "rezaz/fabric/graph/scheduling_params.h"

namespace rezaz {

class ProcessingGraph;

struct ThreadPoolSize {
  int32_t node_group_count = 0;
  int32_t thread_count = 0;
};

// A pool for each thread configuration that the graph's input groups ask for. Fatal for a node whose groups have to run
// on one worker and do not ask for the same.
absl::flat_hash_map<ThreadConfig, ThreadPoolSize> MakeThreadsConfiguration(
    const ProcessingGraph& graph, const SchedulingThreadsConfig& config,
    const GraphRunnerScheduleTranslator& translator);

}  // namespace rezaz
