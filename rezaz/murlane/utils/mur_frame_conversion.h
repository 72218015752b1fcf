// Conversions between images and the frame descriptions of the capture-pipeline library. No pixel is copied.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/murlane/murlane.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// For NV12 and NV21 frames; InvalidArgument for others. The frame's memory and descriptors must outlive the image.
StatusOr<std::shared_ptr<Image>> MurFrameToImage(const MurFrame& frame);

// A buffer over memory that must outlive it.
std::shared_ptr<Buffer> MakeBasePointerBuffer(uint8_t* address, uint64_t size);

}  // namespace rezaz
