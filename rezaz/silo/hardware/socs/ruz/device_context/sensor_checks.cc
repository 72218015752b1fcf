#include "rezaz/silo/hardware/socs/ruz/device_context/sensor_checks.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_scale_crop.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/statistics_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itsc_driver.h"

namespace rezaz {
namespace {

constexpr int kBitsPerPixel = 10;

// The channel with the longest line buffers is the main rear camera's.
constexpr int32_t kWidestPicture = 4496;
constexpr int32_t kWidestMainPicture = 4640;

// The statistics engine halves a picture at least, and must then fill the one that faces are found in.
Size GetSmallestPicture(Size picture) {
  const Size statistics = GetGeneralScalerOutputSize(picture);
  return {2 * statistics.width, 2 * statistics.height};
}

// Of its sides. The statistics engine quarters a large picture, and then halves it once more.
int32_t GetAlignment(Size picture) {
  constexpr Size kLargestQuarter = kRgbScalerMaxInput;
  const bool is_halved = picture.width > 4 * kLargestQuarter.width || picture.height > 4 * kLargestQuarter.height;
  return is_halved ? 8 : ItscDriver::GetOverallSpec().alignment.size;
}

bool IsMainRear(const ModuleSpec& module) {
  return module.RealCounterpart() == ModuleSpec{.position = CameraPosition::kRear};
}

}  // namespace

Status CheckSensorFitsChip(const SensorModuleInfo& module, Size pixel_array,
                           std::span<const rezaz_api::SensorMode> modes) {
  if (module.color_filter_arrangement > ColorFilterArrangement::kRggb) {
    return InvalidArgumentErrorBuilder() << "The sensor " << module.name << " has the colour filters "
                                         << ColorFilterArrangementToString(module.color_filter_arrangement)
                                         << ", which must be BGGR, GBRG, GRBG or RGGB";
  }
  const int32_t widest = IsMainRear(module.module_spec) ? kWidestMainPicture : kWidestPicture;
  for (const rezaz_api::SensorMode& mode : modes) {
    const Size size = mode.output.image.size;
    const auto refuse = [&] {
      return InvalidArgumentErrorBuilder()
             << "The sensor " << module.name << " has a mode of " << size.width << "x" << size.height;
    };
    if (size.width > widest) return refuse() << ", which must not be wider than " << widest;
    if (const int32_t alignment = GetAlignment(size); size.width % alignment != 0 || size.height % alignment != 0)
      return refuse() << ", whose sides must be multiples of " << alignment;
    const Size smallest = GetSmallestPicture(size);
    if (size.width < smallest.width || size.height < smallest.height)
      return refuse() << ", which must not be smaller than " << smallest.width << "x" << smallest.height;
    if (const int bits = CsiDataTypeToBitDepth(mode.output.image.data_type); bits != kBitsPerPixel)
      return refuse() << " with " << bits << " bits for each pixel, which must be " << kBitsPerPixel;
  }
  if (std::ranges::any_of(modes, [&](const auto& mode) { return mode.output.image.size == pixel_array; }))
    return OkStatus();
  return InvalidArgumentErrorBuilder() << "The sensor " << module.name
                                       << " has no mode of the size of its pixel array, " << pixel_array.width << "x"
                                       << pixel_array.height;
}

}  // namespace rezaz
