// The colours of a raw image's pixels, in the four orders that a colour filter may have.
#pragma once

namespace imaging_driver {

// The first two pixels of the first two rows, by the chip's number.
enum BayerOrder : int { kGrbg = 0, kRggb = 1, kBggr = 2, kGbrg = 3 };

// Which of B, Gb, Gr and R a pixel is, from 0 to 3.
constexpr int BayerPlace(int x, int y, BayerOrder order = kBggr) {
  const int after_blue = order ^ kBggr;  // the first pixel is one column right of a blue one, one row below it, or both
  return ((y ^ after_blue >> 1) & 1) * 2 + ((x ^ after_blue) & 1);
}

// The colour of a pixel: 0, 1, 2 for R, G, B.
constexpr int BayerColor(int x, int y, BayerOrder order = kBggr) {
  const int place = BayerPlace(x, y, order);
  return 2 - (place & 1) - (place >> 1);
}

}  // namespace imaging_driver
