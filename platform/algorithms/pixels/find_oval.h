// Finds the oval of the scene "portrait", the simulated world's face.
#pragma once

#include <cstdint>
#include <optional>

namespace platform {

// The box around it, in pixels of the image.
struct Oval {
  int left = 0;
  int top = 0;
  int width = 0;
  int height = 0;

  // Inline, since it is asked of each pixel.
  bool Contains(int x, int y) const {
    const float across = (x + 0.5f - left) / width * 2 - 1;
    const float down = (y + 0.5f - top) / height * 2 - 1;
    return across * across + down * down <= 1;
  }
};

// `chroma` is the second plane of a semi-planar image of that size, in either order. Nothing stands for a picture
// without a single coloured oval that is higher than wide. Good to about two pixels.
std::optional<Oval> FindOval(const uint8_t* chroma, int stride, int width, int height);

}  // namespace platform
