/*
 * Draws a coloured disc on white as a RAW10 picture for each request. Colour and position follow
 * from the frame number alone, so no state passes between frames and a frame can be reproduced.
 * SendPattern takes a buffer from the heap or from the request's stream, has Draw map it and
 * WritePattern fill it, signals the outcome and sends the image on success.
 */
#include "rezaz/sw_nodes/raw_pattern_node.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/memory/request_stream_allocation.h"

namespace rezaz {
namespace {

constexpr int64_t kRadius = 300;
constexpr uint32_t kPixelsPerFrame = 30;
constexpr uint8_t kWhite = 0xFF;

// The upper eight bits, by how many of a pixel's row and column are odd.
using Color = std::array<uint8_t, 3>;
constexpr Color kColors[] = {{231, 60, 13}, {8, 13, 182}, {0, 118, 231}, {231, 60, 13}, {24, 87, 0}, {8, 13, 182}};

Color ColorOf(int64_t frame_number) {
  // A colour lasts 32 frames and the table repeats after 192: frame 70 gives index 2. std::ssize
  // is signed, so a negative frame number is not turned into a huge index.
  const int64_t index = (frame_number >> 5) % std::ssize(kColors);
  return index < 0 ? Color{} : kColors[index];
}

// Goes back and forth along an axis of `size` pixels, and turns a radius before each edge.
int64_t CenterOf(int64_t frame_number, uint32_t size) {
  // The product is unsigned because it may wrap, which would be undefined for signed numbers. From
  // frame 71582789 on, the cast can give a negative way.
  const int64_t way = static_cast<int32_t>(kPixelsPerFrame * static_cast<uint32_t>(frame_number));
  const int64_t range = size - 2 * kRadius;
  // With a size of 1600 the range is 1000: frame 0 gives 1300, frame 33 gives 310, and frame 34 is
  // on its way back at 320. A size of 600 makes the range 0, which % can't divide by.
  return std::abs((range == 0 ? way : way % (2 * range)) - range) + kRadius;
}

}  // namespace

StatusOr<std::shared_ptr<RawPatternNode>> RawPatternNode::Make(std::string_view name,
                                                               std::shared_ptr<Allocator> allocator, uint32_t width,
                                                               uint32_t height, bool use_framework_buffer,
                                                               uint32_t stream_id) {
  const PerfTrace trace(0, "RawPatternNode::Make");
  // The colours alternate over cells of 2 x 2 pixels, so an odd side would cut a cell in half.
  if (width % 2 != 0) return InvalidArgumentError("Width must be multiple of 2");
  if (height % 2 != 0) return InvalidArgumentError("Height must be multiple of 2");
  return std::make_shared<RawPatternNode>(name, std::move(allocator), width, height, use_framework_buffer, stream_id);
}

RawPatternNode::RawPatternNode(std::string_view name, std::shared_ptr<Allocator> allocator, uint32_t width,
                               uint32_t height, bool use_framework_buffer, uint32_t stream_id)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      width_(width),
      height_(height),
      use_framework_buffer_(use_framework_buffer),
      stream_id_(stream_id),
      output_raw_("output_raw", input_request_,
                  FrameTypePattern::ForImage(FrameTypePattern::Formats{HalPixelFormat::RAW10}, width, height)
                      .AddTransport(BufferTransport::kDmaBuf)
                      .AddTransport(BufferTransport::kHeap)) {
  AddInputGroup({&input_request_}, {&output_raw_});
}

Status RawPatternNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, input_request_);
  return run.Finish(SendPattern(run));
}

Status RawPatternNode::SendPattern(NodeRun& run) {
  const RequestPayload* const request = run.Get(input_request_);
  if (request == nullptr) return OkStatus();

  ASSIGN_OR_RETURN(const std::shared_ptr<Image> image, AllocateOutput(*request));
  const Status drawn = Draw(*image, run.frame_number());
  // The image is signalled with the status even if drawing failed, but only a drawn one is sent.
  image->Signal(drawn);
  if (drawn.ok()) run.Send(output_raw_, image);
  return drawn;
}

StatusOr<std::shared_ptr<Image>> RawPatternNode::AllocateOutput(const RequestPayload& request) const {
  const Size size(width_, height_);
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(size, HalPixelFormat::RAW10));
  if (!use_framework_buffer_) {
    return MakeRaw10Image(size, {},
                          std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), format.GetSizeInBytes(),
                                                                BufferCompression::kNone, GetSoftwareFenceFactory()));
  }
  // The request and stream ids tie the allocation to the buffer meant for this request.
  return AllocateImage(*GetAllocator(), {}, AllocateForRequestStream(request.request_id(), stream_id_, format, 0),
                       {"RawPatternNode::ProcessInput"});
}

Status RawPatternNode::Draw(const Image& image, int64_t frame_number) const {
  ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(image, BufferAccessMode::kReadWrite),
                   "mmap of framework buffer failed");
  // Rows may be longer than the pixels need, so the stride comes from the image itself and not
  // from width_.
  WritePattern(mapped->GetPointer(0), frame_number, image.format().components()[0].row_stride_bytes);
  return OkStatus();
}

// Four pixels take five bytes. The fifth holds their lowest bits, which are all ones here, like those of white.
void RawPatternNode::WritePattern(uint8_t* destination, int64_t frame_number, int32_t row_stride) const {
  // Also covers any padding. Widening the stride first keeps the product from overflowing 32 bits.
  std::fill_n(destination, int64_t{row_stride} * height_, kWhite);

  const Color color = ColorOf(frame_number);
  const int64_t center_x = CenterOf(frame_number, width_);
  const int64_t center_y = CenterOf(frame_number, height_);
  // The last pixel whose byte still fits in the row. A stride of 2000 gives 1599, stored in byte
  // 1998, just before the final byte of low bits.
  const int64_t last_x = row_stride - row_stride / 5 - 1;
  // CenterOf returns at least kRadius, so rows and columns start at 1 or later; only the far ends
  // need a limit.
  for (int64_t y = center_y - kRadius + 1; y < std::min<int64_t>(center_y + kRadius, height_); ++y) {
    // The 1 taken off keeps the disc strictly inside its radius: half the width is 299 in the
    // middle row and 24 in the first. The root's argument stays positive, as y is at most 299 away
    // from the centre.
    const auto half_width = static_cast<int64_t>(std::sqrt(kRadius * kRadius - 1 - (y - center_y) * (y - center_y)));
    uint8_t* const row = destination + y * row_stride;
    for (int64_t x = center_x - half_width; x <= std::min(center_x + half_width, last_x); ++x) {
      // x / 4 skips the fifth byte of each group before this one, so pixel 5 is in byte 6.
      row[x + x / 4] = color[x % 2 + y % 2];
    }
  }
}

}  // namespace rezaz
