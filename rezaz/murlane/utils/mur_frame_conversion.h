// Conversions between images and the frame descriptions of the capture-pipeline library. No pixel is copied.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/murlane/murlane.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// A description with what keeps its addresses valid. Hold it until the node that it is bound to has been called.
struct HeldMurFrame {
  MurFrame frame;
  std::shared_ptr<const void> memory;
};

// Describes the first `num_planes` planes, at most 4. Their fences are not waited for. Fatal for an image without
// buffers or with fewer planes.
StatusOr<HeldMurFrame> ConvertImageToMurFrame(const Image& image, uint32_t num_planes, uint32_t format);
// The same for images that the node only reads.
StatusOr<HeldMurFrame> ConvertConstImageToMurFrame(const Image& image, uint32_t num_planes, uint32_t format);
// For input images with luma and interleaved chroma, 10-bit ones too.
StatusOr<HeldMurFrame> ConvertYuvImageToMurFrame(const Image& image);
// The same for those that the node changes.
StatusOr<HeldMurFrame> ConvertWritableYuvImageToMurFrame(const Image& image);
// Writable. Fatal unless the image has 8 bits a pixel.
StatusOr<HeldMurFrame> ConvertGray8ImageToMurFrame(const Image& image);

// By the descriptor alone. Fatal for a buffer without one. Not called yet.
MurFrame ConvertBufferToMurFrame(const Buffer& buffer, const ImageFormat& image_format, uint32_t num_planes,
                                 uint32_t format);

// Two planes: two int32 and one byte for each entry. They are copies, so the map itself may go.
StatusOr<HeldMurFrame> ConvertAlignmentMapToMurFrame(const AlignmentMap& map, Allocator& allocator);
// Only the first of them.
StatusOr<HeldMurFrame> ConvertMotionVectorsToMurFrame(const AlignmentMap& map, Allocator& allocator);
// The map as the hardware writes it. Writable.
StatusOr<HeldMurFrame> ConvertPackedAlignmentMapToMurFrame(const AlignmentMap& map);
// Fatal for a map without a buffer.
StatusOr<HeldMurFrame> ConvertWeightMapToMurFrame(const HdrWeightMap& map);

// What the image conversions share. Without an address for each plane the frame has none; `fd` is -1 for none.
MurFrame FillMurFrame(uint32_t format, uint32_t num_planes, int fd, Span<const ImageFormat::Component> components,
                      Span<uint8_t* const> addresses);

// For NV12 and NV21 frames; InvalidArgument for others. The frame's memory and descriptors must outlive the image.
StatusOr<std::shared_ptr<Image>> MurFrameToImage(const MurFrame& frame);

// A buffer over memory that must outlive it.
std::shared_ptr<Buffer> MakeBasePointerBuffer(uint8_t* address, uint64_t size);

}  // namespace rezaz
