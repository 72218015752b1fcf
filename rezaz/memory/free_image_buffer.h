// A framework buffer on its way into the graph, and how the graph asks for one.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "platform/android/native_handle.h"
#include "rezaz/api/image/image_format.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

// One framework buffer that the graph may fill. The handle and its descriptors stay the
// framework's.
struct FreeImageBuffer {
  uint32_t frame_number = 0;
  int32_t stream_id = -1;
  uint64_t buffer_id = 0;
  std::vector<int32_t> fds;              // the handle's first descriptor
  std::shared_ptr<Fence> acquire_fence;  // the buffer may be written once it is signalled
  buffer_handle_t native_handle = nullptr;
  GenericSize<int> size;
  int32_t stride = 0;
  absl::InlinedVector<int32_t, 4> plane_sizes;  // bytes
  HalImageFormat hal_image_format;
  std::optional<ImageFormat::InterleavedChromaOrder> chroma_order;
  uint64_t usage = 0;  // the base library's usage bits
};

// Implemented by the device session, called by `FrameworkAllocator` from graph threads.
class StreamBufferProvider {
 public:
  virtual ~StreamBufferProvider() = default;

  // Gets a buffer from the framework and injects it into the graph as a `FreeImageBuffer`.
  virtual Status RequestSingleStreamBuffer(int32_t stream_id, uint32_t frame_number) = 0;
};

}  // namespace rezaz
