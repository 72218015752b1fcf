/*
 * Reads a buffer's size from the mapper and locks the whole of it for the CPU, either as one
 * address or as YCbCr planes. Both public calls end in the private Lock(), whose result unlocks
 * the buffer when it is destroyed.
 */
#include "rezaz_hwl/snapshot/locked_buffer.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

using android::GraphicBufferMapper;

Size GetGraphicBufferSize(buffer_handle_t handle) {
  uint64_t width = 0;
  uint64_t height = 0;
  GraphicBufferMapper::get().getWidth(handle, &width);
  GraphicBufferMapper::get().getHeight(handle, &height);
  const auto narrow = [](uint64_t side) { return static_cast<int32_t>(std::min<uint64_t>(side, INT32_MAX)); };
  return {narrow(width), narrow(height)};
}

StatusOr<LockedBuffer> LockedBuffer::Lock(buffer_handle_t handle, uint64_t usage) {
  return Lock(handle, usage, /*as_planes=*/false);
}

StatusOr<LockedBuffer> LockedBuffer::LockYCbCr(buffer_handle_t handle, uint64_t usage) {
  return Lock(handle, usage, /*as_planes=*/true);
}

StatusOr<LockedBuffer> LockedBuffer::Lock(buffer_handle_t handle, uint64_t usage, bool as_planes) {
  LockedBuffer buffer;
  buffer.size_ = GetGraphicBufferSize(handle);
  const android::Rect bounds(buffer.size_.width, buffer.size_.height);
  GraphicBufferMapper& mapper = GraphicBufferMapper::get();
  // The plain lock fills only the y address, and -1 means there is no fence to wait for.
  const android::status_t status = as_planes ? mapper.lockYCbCr(handle, usage, bounds, &buffer.planes_)
                                             : mapper.lockAsync(handle, usage, bounds, &buffer.planes_.y, -1);
  if (status != android::OK) return InternalErrorBuilder() << "Unable to lock buffer: " << status;
  // Taken over only after success, so a failed lock is never followed by an unlock.
  buffer.handle_.reset(handle);
  return buffer;
}

}  // namespace rezaz
