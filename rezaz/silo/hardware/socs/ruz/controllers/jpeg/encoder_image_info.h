// An image in the terms of the hardware JPEG encoder, which knows a format's planes from its code, and their strides
// from one byte of padding each.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/memory/image.h"

namespace rezaz {

struct EncoderImageInfo {
  // InvalidArgument for an image that the encoder cannot read. The addresses are good while the record lives.
  static StatusOr<EncoderImageInfo> Make(const Image& image);

  uint32_t format = 0;
  uint32_t jpeg_format = 0;
  std::vector<uint8_t> padding;  // for each plane

  // For each buffer its size, and either its descriptor or its address.
  std::vector<int> sizes;
  std::vector<int> fds;
  std::vector<char*> addresses;
  std::vector<std::unique_ptr<BufferMapping>> mappings;
};

}  // namespace rezaz
