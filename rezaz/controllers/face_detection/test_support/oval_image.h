#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/algorithms/pixels/find_oval.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/memory/make_image.h"

namespace rezaz {

// A grey picture, done, with the oval that the detector takes for a face. Its planes have a gap between them, as those
// of the hardware.
inline std::shared_ptr<Image> MakeOvalImage(Size size, std::optional<platform::Oval> face,
                                            Image::Sideband sideband = {}) {
  constexpr auto kOrder = ImageFormat::InterleavedChromaOrder::kCrCb;
  const HalImageFormat hal_format(HalPixelFormat::YCBCR_420_888);
  std::vector<int32_t> plane_sizes = ImageFormat::Make(size, hal_format, kOrder)->GetPlaneSizes();
  plane_sizes[0] += 16 * size.width;
  const ImageFormat format = *ImageFormat::Make(size, hal_format, kOrder, std::nullopt, plane_sizes);
  auto buffer = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), format.GetSizeInBytes(),
                                                      BufferCompression::kNone, GetSoftwareFenceFactory());
  const std::shared_ptr<Image> image = *MakeImage(format, std::move(sideband), {buffer});
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kReadWrite);
  for (const ImageFormat::Component& component : image->format().components()) {
    const bool is_luma = component.content == ImageFormat::ComponentContent::kLuma;
    const int subsampling = is_luma ? 1 : 2;
    const uint8_t value = is_luma ? 150 : component.content == ImageFormat::ComponentContent::kCb ? 108 : 148;
    uint8_t* const samples = GetComponentFor(*mapped, component.content)->address + component.pixel_phase;
    for (int y = 0; y < component.size.height; ++y) {
      for (int x = 0; x < component.size.width; ++x) {
        const bool in_face = face && face->Contains(x * subsampling, y * subsampling);
        samples[y * component.row_stride_bytes + x * component.pixel_stride] = in_face ? value : is_luma ? 90 : 128;
      }
    }
  }
  image->Signal(OkStatus());
  return image;
}

}  // namespace rezaz
