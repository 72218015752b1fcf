// Describes the framework's graphics buffers for the graph, which then writes into them without asking the graphics
// mapper again. The layout of a stream's first sound buffer stands for all of its kind. Thread-safe.
#pragma once

#include <cstdint>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/memory/free_image_buffer.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

class FreeImageBufferBuilder {
 public:
  // Also stamps the buffer with the stream's data space. InvalidArgument for a handle that is no graphics buffer, or
  // whose layout the graph cannot use. A buffer of another size or format than its stream gets a failed acquire fence,
  // so that nothing is written into it and it goes back as an error.
  StatusOr<FreeImageBuffer> BuildFreeImageBuffer(uint32_t frame_number, const zch::StreamBuffer& buffer,
                                                 const zch::Stream& configured, const HalStreamInfo& stream);

  // For when stream ids get a new meaning.
  void ForgetLayouts();

 private:
  StatusOr<FreeImageBuffer> GetLayout(const zch::StreamBuffer& buffer, Size size, HalPixelFormat format);

  Mutex compression_layout_cache_mutex_;
  // By stream; only the layout is filled.
  absl::flat_hash_map<int32_t, FreeImageBuffer> compression_layout_cache_
      ABSL_GUARDED_BY(compression_layout_cache_mutex_);
};

// Keeps a value with a finished buffer, for its consumer.
void WriteVendorBufferMetadata(buffer_handle_t buffer, int64_t value);

}  // namespace rezaz
