// What the builder of a camera's graph must know of rectification before it makes the node: how much larger the picture
// must be than the streams.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/controllers/device_context.h"

namespace rezaz {

// Which streams get a picture that is larger by what stabilisation uses up.
enum class RectifaceSizeClass : uint8_t {
  k1080p = 0,  // up to that size, below 60 frames a second
  kBelow4k = 1,
  kAll = 2,
};

// On each side, as a share of the picture.
struct RectifaceCropMargin {
  float input = 0;   // by which this stream's picture must be larger
  float output = 0;  // that the warp leaves unused, whatever the stream
};

// Without a controller there is no margin.
RectifaceCropMargin GetRectifaceCropMargin(Size stream_size, RectifaceSizeClass size_class,
                                           const DeviceContext& device_context, bool is_first_party,
                                           const rezaz_api::Range<float>& frame_rate);

// The least and the most that the image pipe may crop its picture to, as a share of its input. None: any.
std::optional<std::pair<float, float>> GetRectifaceCropRange(const CameraId& camera,
                                                             const DeviceContext& device_context, bool enable);

}  // namespace rezaz
