// What the builder of a camera's graph must know of stabilisation before it makes the node: how much larger the picture
// must be than the streams, and for how many frames the video is held back.
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/eis/eis_controller.h"

namespace rezaz {

// Of one stream. Without a controller these are the defaults, without frames to wait for.
EisStaticInfo GetEisStaticInfo(Size stream_size, const DeviceContext& device_context, uint32_t eis_mode,
                               uint8_t scene_mode, const rezaz_api::Range<float>& frame_rate);

// How long after its exposure a video's frame is stabilised.
Duration GetEisLookahead(const EisController& controller, const rezaz_api::Range<float>& frame_rate);

}  // namespace rezaz
