// Makes and wires the nodes of the test-sensor graph, around its retiming node.
#pragma once

#include "rezaz/testing/graphs/test_sensor_graph.h"

namespace rezaz {

Status AddTestSensorNodes(const TestSensorGraph::Params& params, RetimingNode& retiming, ProcessingGraph& graph);

}  // namespace rezaz
