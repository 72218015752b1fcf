// A picture that the camera took, as numbers that a test can measure.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace host {

struct Image {
  int width = 0;
  int height = 0;
  int channels = 0;               // 3: R, G, B as encoded for display; 1: the samples of a raw picture
  int maximum = 0;                // 255, 1023 for P010, the white level of a raw picture
  std::vector<uint16_t> samples;  // row by row

  int At(int x, int y, int channel = 0) const { return samples[(size_t{1} * y * width + x) * channels + channel]; }
  // Of a raw picture, the mean of the Bayer cell that holds the pixel.
  double Luma(int x, int y) const;

  bool operator==(const Image&) const = default;
};

// Of a JPEG, PPM or PGM file as camera_host writes it. Anything else is fatal.
Image DecodeImage(const std::string& file);
Image ReadImage(const std::string& path);

}  // namespace host
