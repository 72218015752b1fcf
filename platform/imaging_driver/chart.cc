#include "platform/imaging_driver/chart.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <sstream>

#include "platform/android/utils.h"

namespace imaging_driver {
namespace {

constexpr int kChartWidth = 1640;
constexpr int kChartHeight = 1232;
constexpr int kColumns = 6;

// Each row of hues adds up to grey, as the average scene is taken to.
constexpr Rgb kPatchReflectances[kNumChartPatches] = {
    // Muted.
    {0.36f, 0.20f, 0.14f},
    {0.14f, 0.20f, 0.36f},
    {0.20f, 0.36f, 0.14f},
    {0.36f, 0.14f, 0.20f},
    {0.14f, 0.36f, 0.20f},
    {0.20f, 0.14f, 0.36f},
    // Vivid.
    {0.60f, 0.20f, 0.03f},
    {0.03f, 0.20f, 0.60f},
    {0.20f, 0.60f, 0.03f},
    {0.60f, 0.03f, 0.20f},
    {0.03f, 0.60f, 0.20f},
    {0.20f, 0.03f, 0.60f},
    // Primaries and their complements.
    {0.03f, 0.03f, 0.45f},
    {0.03f, 0.45f, 0.03f},
    {0.45f, 0.03f, 0.03f},
    {0.55f, 0.55f, 0.03f},
    {0.55f, 0.03f, 0.55f},
    {0.03f, 0.55f, 0.55f},
    // Greys.
    {0.90f, 0.90f, 0.90f},
    {0.60f, 0.60f, 0.60f},
    {0.36f, 0.36f, 0.36f},
    {0.18f, 0.18f, 0.18f},
    {0.09f, 0.09f, 0.09f},
    {0.03f, 0.03f, 0.03f},
};

float Background(int x) {
  constexpr int kLineBand = 48;
  const int from_edge = std::min(x, kChartWidth - 1 - x);
  if (from_edge < kLineBand) return from_edge % 2 == 0 ? 0.03f : 0.33f;
  return std::lerp(0.06f, 0.30f, static_cast<float>(x) / kChartWidth);
}

float SrgbToLinear(float value) {
  return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

// 0 when there is no positive number.
int ReadHeaderNumber(std::istream& in) {
  while ((in >> std::ws).peek() == '#') in.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  int number = 0;
  return in >> number ? std::max(number, 0) : 0;
}

}  // namespace

ChartPatch GetChartPatch(int index) {
  return {.left = 0.09f + 0.14f * (index % kColumns),
          .top = 0.16f + 0.175f * (index / kColumns),
          .width = 0.12f,
          .height = 0.155f,
          .reflectance = kPatchReflectances[index]};
}

Picture DrawChart() {
  Picture chart = {kChartWidth, kChartHeight, std::vector<Rgb>(kChartWidth * kChartHeight)};
  for (int x = 0; x < kChartWidth; ++x) chart.pixels[x].fill(Background(x));
  for (int y = 1; y < kChartHeight; ++y) std::copy_n(&chart.pixels[0], kChartWidth, &chart.pixels[y * kChartWidth]);

  for (int index = 0; index < kNumChartPatches; ++index) {
    const ChartPatch patch = GetChartPatch(index);
    const int left = std::lround(patch.left * kChartWidth);
    const int top = std::lround(patch.top * kChartHeight);
    for (int y = top; y < top + std::lround(patch.height * kChartHeight); ++y) {
      std::fill_n(&chart.pixels[y * kChartWidth + left], std::lround(patch.width * kChartWidth), patch.reflectance);
    }
  }
  return chart;
}

std::optional<Picture> ReadPpmPicture(const std::string& path, std::string* error) {
  const auto refuse = [&](const char* reason) {
    *error = path + ": " + reason;
    return std::nullopt;
  };
  std::string content;
  if (!android::base::ReadFileToString(path, &content, /*follow_symlinks=*/true)) return refuse(std::strerror(errno));
  if (!content.starts_with("P6")) return refuse("not a binary PPM file");

  std::istringstream header(content.substr(0, 4096));
  header.ignore(2);
  Picture picture = {.width = ReadHeaderNumber(header), .height = ReadHeaderNumber(header)};
  const int maximum = ReadHeaderNumber(header);
  if (picture.width == 0 || picture.height == 0 || maximum == 0 || maximum > 0xFFFF || !std::isspace(header.get())) {
    return refuse("its header is broken");
  }
  const size_t start = header.tellg();
  const size_t sample_bytes = maximum > 0xFF ? 2 : 1;
  const uint64_t count = uint64_t{1} * picture.width * picture.height;
  if (count > (content.size() - start) / (3 * sample_bytes)) return refuse("its pixels are cut short");

  std::vector<float> linear(maximum + 1);
  for (int code = 0; code <= maximum; ++code) linear[code] = SrgbToLinear(static_cast<float>(code) / maximum);
  picture.pixels.resize(count);
  const auto* sample = reinterpret_cast<const uint8_t*>(content.data()) + start;
  for (Rgb& pixel : picture.pixels) {
    for (float& channel : pixel) {
      channel = linear[std::min(sample_bytes == 2 ? sample[0] << 8 | sample[1] : sample[0], maximum)];
      sample += sample_bytes;
    }
  }
  return picture;
}

}  // namespace imaging_driver
