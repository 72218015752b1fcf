#include "rezaz/drivers/sensors/common/sensor_hot_pixel_map_provider.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr uint32_t kBitPerByte = 8;
constexpr uint32_t kMaxCoordinateBits = 24;
constexpr uint32_t kMirrored = 1;
constexpr uint32_t kFlipped = 2;
constexpr uint32_t kMirroredAndFlipped = 3;

// The values follow each other without gaps, highest bit first.
int32_t ReadPacked(const std::vector<uint8_t>& data, uint64_t index, uint32_t bits) {
  int32_t value = 0;
  for (uint64_t bit = index * bits; bit < (index + 1) * bits; ++bit) {
    value = value << 1 | (data[bit / kBitPerByte] >> (kBitPerByte - 1 - bit % kBitPerByte) & 1);
  }
  return value;
}

}  // namespace

StatusOr<SensorHotPixelMapProvider> SensorHotPixelMapProvider::Create(const StaticDpcCalibration& calibration) {
  const auto& [pixel_count, data, width, height, orientation, bits] = calibration;
  if (bits == 0 || bits > kMaxCoordinateBits || (width | height) >> kMaxCoordinateBits != 0 ||
      data.size() * kBitPerByte < uint64_t{pixel_count} * bits * 2) {
    return InvalidArgumentErrorBuilder() << "static DPC calibration: " << data.size() << " bytes do not hold "
                                         << pixel_count << " pixels of " << width << "x" << height << " with " << bits
                                         << " bits for each axis";
  }
  SensorHotPixelMapProvider provider;
  const Size size =
      provider.dpc_data_.calibrated_image_size = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
  for (uint64_t i = 0; i < pixel_count; ++i) {
    Point pixel = {ReadPacked(data, 2 * i, bits), ReadPacked(data, 2 * i + 1, bits)};
    if (orientation == kMirrored || orientation == kMirroredAndFlipped) pixel.x = size.width - 1 - pixel.x;
    if (orientation == kFlipped || orientation == kMirroredAndFlipped) pixel.y = size.height - 1 - pixel.y;
    provider.dpc_data_.pixels.push_back(pixel);
  }
  return provider;
}

StatusOr<std::vector<int32_t>> SensorHotPixelMapProvider::GetHotPixelMap(const HotPixelMapOptions& options) {
  if (cached_options_ == options) return cached_map_;
  const auto& [binning, output_width, output_height, crop_offset] = options;
  const Size array = dpc_data_.calibrated_image_size;
  if (binning < 1 || (!crop_offset && (array.width % binning != 0 || array.height % binning != 0))) {
    return InvalidArgumentErrorBuilder() << "static DPC calibration: " << array << " cannot be binned by " << binning;
  }
  const Point offset = crop_offset.value_or(
      Point{(array.width / binning - output_width) / 2, (array.height / binning - output_height) / 2});
  cached_options_ = options;
  cached_map_.clear();
  for (const Point& pixel : dpc_data_.pixels) {
    const int32_t x = pixel.x / binning - offset.x;
    const int32_t y = pixel.y / binning - offset.y;
    if (x >= 0 && x < output_width && y >= 0 && y < output_height) cached_map_.insert(cached_map_.end(), {x, y});
  }
  return cached_map_;
}

}  // namespace rezaz
