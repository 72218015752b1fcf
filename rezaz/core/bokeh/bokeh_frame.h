// What blurring a portrait and a frame of a video have in common.
#pragma once

#include <memory>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/bokeh/bokeh_context.h"
#include "rezaz/core/data_types/af_frame_data.h"

namespace rezaz {

// Of the pictures on their way through such a node: the library wants rows of whole cache lines.
inline const HalImageFormat kBokehImageFormat(HalPixelFormat::YCBCR_420_888, /*stride_alignment=*/64);

BokehFocus ReadBokehFocus(const AfFrameData& data);

// The main image of `input` with a blurred background, finished, in the same format and with the same sideband.
StatusOr<std::shared_ptr<Image>> BlurBackground(BokehContext& context, const BokehContextInput& input,
                                                Allocator& allocator);

}  // namespace rezaz
