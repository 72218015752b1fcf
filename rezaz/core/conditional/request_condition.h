// The question that the builder of a graph has a conditional node ask of each request.
#pragma once

#include <functional>

#include "rezaz/core/data_types/request_payload.h"

namespace rezaz {

// Called on the node's worker, with the request as the application sent it.
using RequestCondition = std::function<bool(const RequestPayload& request)>;

}  // namespace rezaz
