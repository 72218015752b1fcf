/*
 * Allocates a stream's buffers up front and tracks with a `lent` mark which of them are out.
 * `Take` waits until enough buffers of one stream are free, marks them and hands out their
 * identifiers and handles; `Return` clears the mark and wakes the waiters. `Clear` wakes them as
 * well, so that nobody waits on for a stream that is gone.
 */
#include "platform/camera_framework/stream_buffer_pool.h"

#include <algorithm>
#include <cerrno>

namespace android::vorivu_camera_hal {

status_t StreamBufferPool::AddStream(const Stream& stream, const HalStream& hal_stream) {
  // A blob is allocated as a single row of `buffer_size`: a 64x48 stream with a size of 5000
  // becomes 5000x1.
  const bool is_blob = hal_stream.override_format == ui::PixelFormat::BLOB;
  std::vector<buffer_handle_t> handles;
  const status_t status =
      allocator_.AllocateBuffers({.width = is_blob ? stream.buffer_size : stream.width,
                                  .height = is_blob ? 1 : stream.height,
                                  .format = hal_stream.override_format,
                                  .usage = stream.usage | hal_stream.producer_usage | hal_stream.consumer_usage,
                                  .count = hal_stream.max_buffers,
                                  .vendor_options = hal_stream.vendor_options},
                                 &handles);
  if (status != OK) return status;

  platform::MutexLock lock(mutex_);
  // Adding a stream that is already here appends to its buffers instead of replacing them.
  std::vector<Buffer>& buffers = streams_[stream.id];
  for (const buffer_handle_t handle : handles) {
    buffers.push_back({.id = next_buffer_id_++, .handle = handle});
  }
  return OK;
}

status_t StreamBufferPool::Take(int32_t stream_id, uint32_t count, std::chrono::milliseconds timeout,
                                std::vector<StreamBuffer>* buffers) {
  platform::MutexLock lock(mutex_);
  auto stream = streams_.end();
  // An unknown stream also ends the wait, as there is nothing to wait for. The lookup is repeated
  // at each check because the mutex is released in between, and `Clear` may have invalidated the
  // iterator.
  const bool decided = changed_.WaitFor(mutex_, timeout, [&] {
    mutex_.AssertHeld();
    stream = streams_.find(stream_id);
    return stream == streams_.end() || std::ranges::count(stream->second, false, &Buffer::lent) >= count;
  });
  if (!decided) return -ETIMEDOUT;
  if (stream == streams_.end()) return -EINVAL;
  // The mutex has been held since the check succeeded, so `count` free buffers are certain and the
  // search below cannot come up empty.
  for (uint32_t i = 0; i < count; ++i) {
    Buffer& buffer = *std::ranges::find(stream->second, false, &Buffer::lent);
    buffer.lent = true;
    buffers->push_back({.stream_id = stream_id, .buffer_id = buffer.id, .buffer = buffer.handle});
  }
  return OK;
}

void StreamBufferPool::Return(const StreamBuffer& buffer) {
  platform::MutexLock lock(mutex_);
  // By identifier alone: within a stream group, a result may name another stream than its request.
  for (auto& [stream_id, buffers] : streams_) {
    const auto found = std::ranges::find(buffers, buffer.buffer_id, &Buffer::id);
    if (found != buffers.end()) found->lent = false;
  }
  // Wakes all, because the waiters may want different streams and counts, and a single one woken
  // might still be unable to go on.
  changed_.SignalAll();
}

std::vector<buffer_handle_t> StreamBufferPool::Handles() const {
  std::vector<buffer_handle_t> handles;
  platform::MutexLock lock(mutex_);
  for (const auto& [stream_id, buffers] : streams_) {
    for (const Buffer& buffer : buffers) handles.push_back(buffer.handle);
  }
  return handles;
}

void StreamBufferPool::Clear() {
  platform::MutexLock lock(mutex_);
  for (const auto& [stream_id, buffers] : streams_) {
    for (const Buffer& buffer : buffers) allocator_.FreeBuffers({buffer.handle});
  }
  streams_.clear();
  changed_.SignalAll();
}

}  // namespace android::vorivu_camera_hal
