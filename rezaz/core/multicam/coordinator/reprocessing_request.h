// Makes the request of a physical camera from one that brings a raw frame back to the logical camera. The camera that
// took the frame develops it, whoever leads now.
#pragma once

#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/core/multicam/coordinator/result_merger.h"
#include "rezaz/fabric/graph/graph_configuration.h"

namespace rezaz {

struct ReprocessingRequest {
  GraphRequestParam physical_request;
  ResultMerger::Expectation expectation;
};

// All that can be wrong with such a request is found here. The settings are those of the frame's result: they say which
// camera took it. `param` has the stream ids that the graph was built with.
StatusOr<ReprocessingRequest> MakeReprocessingRequest(const LogicalCamera& logical,
                                                      const GraphConfiguration& configuration,
                                                      const InternalStreamManager& streams, GraphRequestParam param);

}  // namespace rezaz
