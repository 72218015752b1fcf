// Memory that can be mapped and shared by descriptor, as a DMA buffer can. The graphics allocator
// and the simulated imaging driver take their memory here. DMA-buf ioctls fail on it.
#pragma once

#include <cstddef>

namespace platform {

// `size` zeroed bytes, rounded up to whole pages and sealed against resizing. Returns a descriptor
// that the caller owns, or -1 with errno.
int AllocateDmaBuffer(const char* name, size_t size);

}  // namespace platform
