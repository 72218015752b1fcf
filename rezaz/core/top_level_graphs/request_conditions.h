// The questions by which branches of a camera's graph run only for the requests that need them.
#pragma once

#include "rezaz/core/conditional/request_condition.h"
#include "rezaz/core/subgraphs/parsed_stream_info.h"
#include "rezaz/fabric/graph/graph_configuration.h"

namespace rezaz {

// The request wants a stream that is not raw. `always`: a feature needs processed pictures whatever is asked for.
RequestCondition ProcessedOutputCondition(const ParsedStreamInfo& streams, bool always);

// The request wants a processed picture of one physical camera, whichever leads.
RequestCondition PhysicalOutputCondition(const GraphConfiguration& configuration);

// The request wants the JPEG.
RequestCondition SnapshotRequestCondition(const ParsedStreamInfo& streams);

// The request wants the video that takes the back end's picture as it is.
RequestCondition RawishRequestCondition(const ParsedStreamInfo& streams);

}  // namespace rezaz
