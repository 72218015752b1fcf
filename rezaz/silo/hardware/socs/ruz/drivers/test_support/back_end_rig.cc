#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/imaging_driver/transaction_scheduler.h"
#include "rezaz/qmis/device/device.h"

namespace rezaz {
namespace {

size_t RowBytes(const ImageFormat::Component& component) {
  return (component.size.width * component.pixel_stride * component.bits_per_pixel + 7) / 8;
}

uint8_t* Row(const Image::MappedImage& image, int component, int y) {
  return image.GetPointer(component) + size_t(y) * image.format().components()[component].row_stride_bytes;
}

bool AreUntouched(const uint8_t* first, const uint8_t* end) {
  return std::all_of(first, end, [](uint8_t byte) { return byte == BackEndRig::kUntouched; });
}

// The high bits of each pixel have a byte, and the low bits of a group share the one after them.
void PutPacked(uint8_t* row, int x, int bits, uint16_t value) {
  const int low_bits = bits - 8;
  const int group = 8 / low_bits;
  uint8_t* const first = row + x / group * (group + 1);
  if (x % group == 0) first[group] = 0;
  first[x % group] = value >> 6;
  first[group] |= (value >> (6 - low_bits) & ((1 << low_bits) - 1)) << low_bits * (x % group);
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const Yuv& color) {
  return out << "{" << color.y << ", " << color.u << ", " << color.v << "}";
}

bool IsNear(const Yuv& a, const Yuv& b, int tolerance) {
  return std::max({std::abs(a.y - b.y), std::abs(a.u - b.u), std::abs(a.v - b.v)}) <= tolerance;
}

std::shared_ptr<Image> BackEndRig::NewImage(const ImageFormat& format, bool two_stage_fence) const {
  std::vector<std::shared_ptr<Buffer>> buffers;
  for (const uint64_t size : format.GetBufferSizes()) {
    buffers.push_back(*AllocateBuffer(*allocator_, size, kAllocDefault,
                                      two_stage_fence ? GetTwoStageFenceFactory() : GetSoftwareFenceFactory(),
                                      {"test"}));
    std::memset((*buffers.back()->Map(0, size, BufferAccessMode::kWrite))->GetData(), kUntouched, size);
  }
  return *Image::Make(format, {}, std::move(buffers));
}

std::shared_ptr<Image> BackEndRig::NewYuv(Size size, HalImageFormat format, bool two_stage_fence) const {
  return NewImage(*ImageFormat::Make(size, format), two_stage_fence);
}

std::shared_ptr<Image> BackEndRig::PaintYuv(Size size, const std::function<Yuv(int, int)>& paint) const {
  const std::shared_ptr<Image> image = NewYuv(size);
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
  const auto& components = image->format().components();
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) {
      const Yuv color = paint(x, y);
      Row(*mapped, 0, y)[x] = color.y;
      if (x % 2 != 0 || y % 2 != 0) continue;
      Row(*mapped, 1, y / 2)[x + components[1].pixel_phase] = color.u;
      Row(*mapped, 2, y / 2)[x + components[2].pixel_phase] = color.v;
    }
  }
  image->Signal(OkStatus());
  return image;
}

std::shared_ptr<Image> BackEndRig::PaintRaw(Size size, const std::function<Rgb(int, int)>& paint,
                                            ColorFilterArrangement arrangement, HalPixelFormat format) const {
  const std::shared_ptr<Image> image = NewImage(*ImageFormat::Make(size, format));
  image->SetSideband({.color_filter_arrangement = arrangement});
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
  const std::string tile = ColorFilterArrangementToString(arrangement);
  const int bits = BitsPerPixel(format);
  for (int y = 0; y < size.height; ++y) {
    uint8_t* const row = Row(*mapped, 0, y);
    for (int x = 0; x < size.width; ++x) {
      const Rgb color = paint(x, y);
      const char filter = tile[y % 2 * 2 + x % 2];
      const uint16_t value = filter == 'R' ? color.r : filter == 'G' ? color.g : color.b;
      if (bits == 16) {
        std::memcpy(row + x * sizeof(value), &value, sizeof(value));
      } else {
        PutPacked(row, x, bits, value);
      }
    }
  }
  image->Signal(OkStatus());
  return image;
}

size_t BackEndRig::WaitingTransactions(const QmisClient& client) const {
  return machine().transactions().CountWaiting(client.device().GetFd());
}

YuvReader::YuvReader(const Image& image) : mapped_(*Image::MappedImage::Make(image)) {}

int YuvReader::Sample(int index, int x, int y) const {
  const ImageFormat& format = mapped_->format();
  const ImageFormat::Component& component = format.components()[index];
  const uint8_t* const row = Row(*mapped_, index, y * component.size.height / format.GetHeight());
  const int position = x * component.size.width / format.GetWidth() * component.pixel_stride;
  if (format.GetHalPixelFormat() == HalPixelFormat::YCBCR_10_PACKED) {
    const bool is_second =
        index > 0 && (index == 2) == (format.GetInterleavedChromaOrder() == ImageFormat::InterleavedChromaOrder::kCbCr);
    const int bit = (position + is_second) * 10;
    return ((row[bit / 8] | row[bit / 8 + 1] << 8) >> bit % 8 & 0x3FF) >> 2;
  }
  return component.bits_per_pixel == 8 ? row[component.pixel_phase + position]
                                       : row[component.pixel_phase + 2 * position + 1];
}

Yuv YuvReader::At(int x, int y) const { return {Sample(0, x, y), Sample(1, x, y), Sample(2, x, y)}; }

bool YuvReader::IsUntouched() const {
  const uint8_t* const first = mapped_->GetPointer(0);
  return AreUntouched(first, first + mapped_->format().GetBufferSizes().front());
}

bool YuvReader::IsPaddingUntouched() const {
  for (int index = 0; const ImageFormat::Component& component : mapped_->format().components()) {
    for (int y = 0; y + 1 < component.size.height; ++y) {
      if (!AreUntouched(Row(*mapped_, index, y) + RowBytes(component), Row(*mapped_, index, y + 1))) return false;
    }
    ++index;
  }
  return true;
}

Status WaitFor(const std::shared_ptr<Image>& image) {
  return image->WaitForDone(kTestTimeout).value_or(UnknownError("The image is still pending"));
}

}  // namespace rezaz
