#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "platform/algorithms/pixels/find_oval.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/memory/make_image.h"

namespace rezaz {

// A grey picture, done, with the oval that the detector takes for a face.
inline std::shared_ptr<Image> MakeOvalImage(Size size, std::optional<platform::Oval> face,
                                            Image::Sideband sideband = {}) {
  const uint64_t bytes = uint64_t{3} * size.width * size.height / 2;
  auto buffer = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), bytes, BufferCompression::kNone,
                                                      GetSoftwareFenceFactory());
  const std::shared_ptr<Image> image = *MakeYuv420Image(size, std::move(sideband), buffer);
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
