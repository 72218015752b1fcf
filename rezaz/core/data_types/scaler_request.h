// What one scaler has to produce for one request. The scaler request node sends it to the nodes in front of the
// scalers and the warp engine.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/allocation_spec.h"

namespace rezaz {

struct ScalerOutputSpec {
  static constexpr int32_t kInternalStreamId = -1;  // a buffer that no framework stream owns

  Size size;
  HalImageFormat format;
  AllocationFlags allocation_flags{};
  int32_t stream_id = kInternalStreamId;
  bool jpeg_input = false;      // goes to an internal buffer even when its stream is requested
  bool jpeg_thumbnail = false;  // as jpeg_input, and has the request's thumbnail size, up to whole fours
  // Produced into an internal buffer when its stream is not requested. In a ScalerRequest the stream id says so
  // instead.
  bool allocate_internal_buffer = false;
  std::optional<rezaz_api::StreamMode> stream_mode;
};

struct ScalerRequest {
  // One for each output port of the scaler; empty: not produced this time.
  std::vector<std::optional<ScalerOutputSpec>> requested_outputs;
  NormalizedCrop crop;    // of the active array, applied before scaling
  uint32_t rotation = 0;  // 0, 90, 180 or 270 degrees
  uint32_t framework_request_id = 0;
};

}  // namespace rezaz
