#include "rezaz/memory/fill_image_with_black.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

using Component = ImageFormat::Component;
using Content = ImageFormat::ComponentContent;

// The byte that stands for black: of a sample its highest, of a compressed plane every one.
uint8_t BlackByte(Content content) {
  switch (content) {
    case Content::kLuma: return 16;
    case Content::kCb:
    case Content::kCr: return 128;
    case Content::kLumaPayload: return 8;
    case Content::kChromaPayload: return 1;
    default: return 0;
  }
}

// Payloads and headers each reach to the next one, or to the end of their buffer.
Status FillHbwc(const Image& image) {
  if (image.GetNumBuffers() > 2) {
    return InvalidArgumentError(StrCat("Encountered invalid number of buffers: ", image.GetNumBuffers()));
  }
  ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(image, BufferAccessMode::kReadWrite));
  const std::vector<Component>& components = image.format().components();
  for (size_t i = 0; i < components.size(); ++i) {
    const Component& component = components[i];
    const bool is_last = i + 1 == components.size() || components[i + 1].buffer_index != component.buffer_index;
    const uint64_t end = is_last ? image.buffers()[component.buffer_index]->GetSize() : components[i + 1].offset;
    std::memset(mapped->GetPointer(i), BlackByte(component.content), end - component.offset);
  }
  return OkStatus();
}

Status FillRaw(const Image& image) {
  Buffer& buffer = *image.buffers().front();
  ASSIGN_OR_RETURN(const auto mapping, buffer.Map(0, buffer.GetSize(), BufferAccessMode::kReadWrite));
  std::memset(mapping->GetData(), 0, mapping->GetSize());
  return OkStatus();
}

// One row of the plane that begins with `first`: the samples of all components in it, and zeros up to the stride.
std::vector<uint8_t> MakeBlackRow(const ImageFormat& format, const Component& first) {
  std::vector<uint8_t> row(first.row_stride_bytes);
  for (const Component& component : format.components()) {
    if (component.buffer_index != first.buffer_index || component.offset != first.offset) continue;
    const int64_t sample_bytes = component.bits_per_pixel / 8;
    const int64_t highest_byte = component.pixel_phase + sample_bytes - 1;  // samples are little-endian
    for (int x = 0; x < component.size.width; ++x) {
      row[highest_byte + x * sample_bytes * component.pixel_stride] = BlackByte(component.content);
    }
  }
  return row;
}

Status FillYuv(const Image& image) {
  ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(image, BufferAccessMode::kReadWrite));
  for (const Content content : {Content::kLuma, Content::kCb, Content::kCr}) {
    ASSIGN_OR_RETURN(const MappedComponent plane, GetComponentFor(*mapped, content));
    const bool begins_its_plane = plane.component.pixel_phase == 0;
    if (!begins_its_plane || plane.component.size.height == 0) continue;
    const std::vector<uint8_t> row = MakeBlackRow(image.format(), plane.component);
    for (int y = 0; y < plane.component.size.height; ++y) std::ranges::copy(row, plane.address + y * row.size());
  }
  return OkStatus();
}

}  // namespace

Status FillImageWithBlack(const Image& image) {
  const HalPixelFormat format = image.GetHalPixelFormat();
  if (IsHbwcFormat(format)) return FillHbwc(image);
  if (IsRawFormat(format)) return FillRaw(image);
  if (IsYuvFormat(format) && BitsPerPixel(format) % 8 == 0) return FillYuv(image);
  return FailedPreconditionError("Unknown image format " + image.format().DebugStr());
}

}  // namespace rezaz
