// The faults of construction that a ProcessingGraph refuses. Each error names the nodes and ports involved.
#pragma once

#include <memory>

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class Connector;
class Node;

using NodeList = Span<const std::shared_ptr<Node>>;

// NotFound for a connector that leads to none of the nodes.
Status CheckConnectorsEndAtNodes(NodeList nodes, Span<const std::shared_ptr<Connector>> edges);

// Refuses a circle of port groups in which each waits for a frame of the one before it, so that none ever runs.
// Feedback is fine when one of its windows looks back or has slack, or when it passes through a source node.
Status CheckNoCircle(NodeList nodes);

// An input gets its time domain from its producer, and without one its group cannot be made.
Status CheckInputsHaveTimeDomains(NodeList nodes);

Status CheckInputsAreConnected(NodeList nodes);
Status CheckNodesAreObserved(NodeList nodes);

}  // namespace rezaz
