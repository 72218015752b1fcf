// The way to the platform's graphics allocator, which the hardware layer's session lends to its Grallocator.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/android/native_handle.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"

namespace rezaz {

struct GrallocAllocation {
  uint32_t buffer_id = 0;  // for Free
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t stride = 0;                    // as the platform's allocator gives it
  std::vector<int32_t> buffer_sizes;      // bytes, one for each descriptor
  std::vector<int32_t> fds;               // the handle's
  const native_handle* handle = nullptr;  // good until Free
  uint64_t usage = 0;                     // platform bits
};

// Thread-safe. Results are 0 or a negated errno value.
class GrallocProxy {
 public:
  virtual ~GrallocProxy() = default;

  // `usage` is in the bits of usage.h.
  virtual int Allocate(Size size, HalPixelFormat format, uint64_t usage, GrallocAllocation* allocation) = 0;
  virtual int Free(uint32_t buffer_id) = 0;
};

}  // namespace rezaz
