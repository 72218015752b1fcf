#include "rezaz/memory/request_stream_allocation.h"

#include <utility>

namespace rezaz {

AllocationSpec AllocateForRequestStream(uint32_t framework_request_id, uint32_t framework_stream_id,
                                        const ImageFormat& format, AllocationFlags flags, FenceFactory fence_factory) {
  constexpr auto kNone = static_cast<uint32_t>(-1);
  if (framework_request_id == kNone || framework_stream_id == kNone) {
    return AllocationSpec(format, flags, std::move(fence_factory));
  }
  return AllocationSpec(FrameworkImageRequest{framework_request_id, static_cast<int32_t>(framework_stream_id)},
                        std::move(fence_factory));
}

}  // namespace rezaz
