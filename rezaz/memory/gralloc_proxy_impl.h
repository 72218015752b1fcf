// Allocates with the platform's graphics allocator. All proxies share one table of buffers, because a cached graph
// keeps its buffers after the session whose proxy made them is gone.
#pragma once

#include <cstdint>

#include "rezaz/memory/gralloc_proxy.h"

namespace rezaz {

class GrallocProxyImpl : public GrallocProxy {
 public:
  // -ENOMEM when the platform refuses; -EINVAL for a buffer that a GrallocAllocation cannot describe.
  int Allocate(Size size, HalPixelFormat format, uint64_t usage, GrallocAllocation* allocation) override;
  // -EINVAL for an unknown buffer.
  int Free(uint32_t buffer_id) override;
};

// Whether graphics buffers of a tile format are really compressed at this size and usage; it allocates one to find out.
// Fatal for other formats (IsGpuTileFormat). Only tests call it.
bool GrallocSupportsCompression(HalPixelFormat format, Size size, uint64_t usage);

}  // namespace rezaz
