#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

// Empty when the program fails.
std::string RunOn(std::string_view jpeg, const std::string& command) {
  const std::string path = DevicePath("/checked.jpg");
  CHECK_EQ(WriteFileAtomically(path, jpeg), OkStatus());
  FILE* const pipe = popen(StrCat(command, " '", path, "'").c_str(), "r");
  CHECK(pipe != nullptr);
  std::string output;
  char chunk[65536];
  while (const size_t size = fread(chunk, 1, sizeof(chunk), pipe)) output.append(chunk, size);
  return pclose(pipe) == 0 ? output : "";
}

std::array<double, 3> ToRgb(std::array<uint8_t, 3> pixel) {
  const double y = pixel[0];
  const double cb = pixel[1] - 128.0;
  const double cr = pixel[2] - 128.0;
  return {y + 1.402 * cr, y - 0.344136 * cb - 0.714136 * cr, y + 1.772 * cb};
}

}  // namespace

std::array<uint8_t, 3> ChartPixel(Size size, int x, int y) {
  const float u = (x + 0.5F) / size.width;
  const float v = (y + 0.5F) / size.height;
  return {static_cast<uint8_t>(100 + 50 * u + 30 * std::sin(20 * u * u + 9 * v)),
          static_cast<uint8_t>(128 + 30 * std::sin(3 * u)), static_cast<uint8_t>(128 - 30 * std::sin(2 * v + u))};
}

std::shared_ptr<Image> MakeChartImage(const ImageFormat& format) {
  std::vector<std::shared_ptr<Buffer>> buffers;
  for (const uint64_t size : format.GetBufferSizes()) {
    buffers.push_back(
        std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), size, BufferCompression::kNone, GetDoneFenceFactory()));
  }
  const std::shared_ptr<Image> image = *Image::Make(format, {}, buffers);
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
  for (int i = 0; i < format.GetNumComponents(); ++i) {
    const ImageFormat::Component& component = format.components()[i];
    for (int y = 0; y < component.size.height; ++y) {
      uint8_t* const row = mapped->GetPointer(i) + y * component.row_stride_bytes + component.pixel_phase;
      for (int x = 0; x < component.size.width; ++x)
        row[x * component.pixel_stride] = ChartPixel(component.size, x, y)[i];
    }
  }
  return image;
}

double PsnrAgainstChart(std::string_view jpeg, Size size) {
  const std::string decoded = RunOn(jpeg, "djpeg -strict -pnm");
  const bool grey = decoded.starts_with("P5");
  const std::string header = StrCat(grey ? "P5" : "P6", "\n", size.width, " ", size.height, "\n255\n");
  const size_t channels = grey ? 1 : 3;
  if (!decoded.starts_with(header) || decoded.size() != header.size() + size.area() * channels) return 0;

  double squares = 0;
  size_t next = header.size();
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) {
      const std::array<uint8_t, 3> pixel = ChartPixel(size, x, y);
      const std::array<double, 3> expected = ToRgb(grey ? std::array<uint8_t, 3>{pixel[0], 128, 128} : pixel);
      for (size_t i = 0; i < channels; ++i) {
        const double error = std::clamp(expected[i], 0.0, 255.0) - static_cast<uint8_t>(decoded[next++]);
        squares += error * error;
      }
    }
  }
  return 10 * std::log10(255.0 * 255.0 * size.area() * channels / squares);
}

std::string RunExiftool(std::string_view jpeg, std::string_view arguments) {
  return RunOn(jpeg, StrCat("exiftool ", arguments));
}

}  // namespace rezaz
