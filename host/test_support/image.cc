#include "host/test_support/image.h"

#include <cstdio>
#include <sstream>

#include <jpeglib.h>

#include "platform/android/log.h"
#include "platform/android/utils.h"

namespace host {
namespace {

Image DecodeJpeg(const std::string& file) {
  jpeg_error_mgr errors;
  jpeg_decompress_struct info = {.err = jpeg_std_error(&errors)};
  jpeg_create_decompress(&info);
  jpeg_mem_src(&info, reinterpret_cast<const uint8_t*>(file.data()), file.size());
  jpeg_read_header(&info, TRUE);
  info.out_color_space = JCS_RGB;
  jpeg_start_decompress(&info);
  Image image = {static_cast<int>(info.output_width), static_cast<int>(info.output_height), 3, 0xFF};
  image.samples.reserve(size_t{3} * image.width * image.height);
  std::vector<uint8_t> row(3 * image.width);
  for (uint8_t* start = row.data(); info.output_scanline < info.output_height;) {
    jpeg_read_scanlines(&info, &start, 1);
    image.samples.insert(image.samples.end(), row.begin(), row.end());
  }
  CHECK_EQ(errors.num_warnings, 0) << "The JPEG file is damaged";
  jpeg_destroy_decompress(&info);
  return image;
}

Image DecodePnm(const std::string& file) {
  Image image = {.channels = file.starts_with("P6") ? 3 : 1};
  std::istringstream header(file.substr(2, 64));
  CHECK(header >> image.width >> image.height >> image.maximum);
  const bool wide = image.maximum > 0xFF;
  image.samples.resize(size_t{1} * image.width * image.height * image.channels);
  const size_t start = size_t{3} + header.tellg();
  CHECK_EQ(file.size(), start + image.samples.size() * (wide ? 2 : 1));
  const auto* in = reinterpret_cast<const uint8_t*>(file.data()) + start;
  for (uint16_t& sample : image.samples) {
    sample = wide ? in[0] << 8 | in[1] : in[0];
    in += wide ? 2 : 1;
  }
  return image;
}

}  // namespace

double Image::Luma(int x, int y) const {
  if (channels == 3) return 0.299 * At(x, y, 0) + 0.587 * At(x, y, 1) + 0.114 * At(x, y, 2);
  return (At(x & ~1, y & ~1) + At(x | 1, y & ~1) + At(x & ~1, y | 1) + At(x | 1, y | 1)) / 4.;
}

Image DecodeImage(const std::string& file) {
  if (file.starts_with("\xFF\xD8")) return DecodeJpeg(file);
  CHECK(file.starts_with("P5") || file.starts_with("P6")) << "These " << file.size() << " bytes are no picture";
  return DecodePnm(file);
}

Image ReadImage(const std::string& path) {
  std::string file;
  CHECK(android::base::ReadFileToString(path, &file)) << "Cannot read " << path;
  return DecodeImage(file);
}

}  // namespace host
