// The photos that a first-party application has made of the frames that it sends back: what streams meanwhile need not
// suit them.
#pragma once

#include <cstdint>

namespace rezaz {

class GraphConfiguration;

bool IsReprocessedStill(const GraphConfiguration& configuration, int32_t stream_id, bool first_party_app);

}  // namespace rezaz
