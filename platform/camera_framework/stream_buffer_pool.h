// The image buffers of an open camera's streams, lent to requests and taken back from results.
// Thread-safe.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <vector>

#include "platform/camera_framework/buffer_allocator.h"
#include "platform/camera_framework/hal_types.h"
#include "platform/thread/mutex.h"

namespace android::vorivu_camera_hal {

class StreamBufferPool {
 public:
  ~StreamBufferPool() { Clear(); }

  // Allocates the stream's buffers as the camera library asked for them.
  status_t AddStream(const Stream& stream, const HalStream& hal_stream);

  // Appends `count` free buffers, or none: -ETIMEDOUT when they are not free within `timeout`,
  // -EINVAL for an unknown stream.
  status_t Take(int32_t stream_id, uint32_t count, std::chrono::milliseconds timeout,
                std::vector<StreamBuffer>* buffers);
  // Ignores a buffer that is not lent, such as one of an earlier configuration.
  void Return(const StreamBuffer& buffer);

  std::vector<buffer_handle_t> Handles() const;
  // Frees all buffers, lent or not.
  void Clear();

 private:
  struct Buffer {
    uint64_t id;
    buffer_handle_t handle;
    bool lent = false;
  };

  PlatformBufferAllocator allocator_;

  mutable platform::Mutex mutex_;
  std::map<int32_t, std::vector<Buffer>> streams_ ABSL_GUARDED_BY(mutex_);
  uint64_t next_buffer_id_ ABSL_GUARDED_BY(mutex_) = 1;  // never used twice, so a late return hits no newer buffer
  platform::CondVar changed_;
};

}  // namespace android::vorivu_camera_hal
