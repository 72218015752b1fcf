#pragma once

#include <memory>

#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

namespace rezaz {

// A local tone mapping in buffers of the allocator, for those who make one for every frame. The memory may hold an
// earlier frame's. A part whose buffer cannot be mapped has no data.
StatusOr<std::unique_ptr<LocalToneMappingDataV1>> AllocateLocalToneMappingDataV1(
    const LtmDataV1AllocationOptions& options, Allocator& allocator, AllocationFlags flags = kAllocHeap);

}  // namespace rezaz
