// What a node allocates for one of its outputs.
#pragma once

#include <cstdint>

#include "rezaz/api/memory/allocation_spec.h"

namespace rezaz {

// The framework's buffer for a stream of a request or, when the node has no stream or no request (-1), an image of its
// own.
AllocationSpec AllocateForRequestStream(uint32_t framework_request_id, uint32_t framework_stream_id,
                                        const ImageFormat& format, AllocationFlags flags,
                                        FenceFactory fence_factory = {});

}  // namespace rezaz
