#pragma once

#include <cmath>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/imaging_driver/chart.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/memory/make_image.h"

namespace rezaz {

// In pixels of an image.
struct FaceBox {
  int left = 0;
  int top = 0;
  int width = 0;
  int height = 0;
};

// Of the person whom the simulated camera sees, at a place in the face's box, as fractions of it. None beside the face.
inline std::optional<uint8_t> GetFaceLuma(float across, float down) {
  if (std::hypot(2 * across - 1, 2 * down - 1) > 1) return std::nullopt;
  constexpr imaging_driver::ChartPatch kFace = imaging_driver::kPersonFace;
  static const imaging_driver::Picture person = imaging_driver::DrawPerson();
  const auto x = static_cast<int>((kFace.left + across * kFace.width) * person.width);
  const auto y = static_cast<int>((kFace.top + down * kFace.height) * person.height);
  const auto& [red, green, blue] = person.pixels[y * person.width + x];
  return static_cast<uint8_t>(255 * std::sqrt(0.3f * red + 0.6f * green + 0.1f * blue));
}

// A grey picture, done, with that face in the box. Its planes have a gap between them, as those of the hardware.
inline std::shared_ptr<Image> MakeFaceImage(Size size, std::optional<FaceBox> face, Image::Sideband sideband = {}) {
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
    const int pixels = is_luma ? 1 : 2;  // from one sample to the next
    const uint8_t background = is_luma ? 60 : 128;
    const uint8_t chroma = component.content == ImageFormat::ComponentContent::kCb ? 108 : 148;
    uint8_t* const samples = GetComponentFor(*mapped, component.content)->address + component.pixel_phase;
    for (int y = 0; y < component.size.height; ++y) {
      for (int x = 0; x < component.size.width; ++x) {
        uint8_t& sample = samples[y * component.row_stride_bytes + x * component.pixel_stride];
        sample = background;
        if (!face) continue;
        const std::optional<uint8_t> luma =
            GetFaceLuma((pixels * x + 0.5f - face->left) / face->width, (pixels * y + 0.5f - face->top) / face->height);
        if (luma) sample = is_luma ? *luma : chroma;
      }
    }
  }
  image->Signal(OkStatus());
  return image;
}

}  // namespace rezaz
