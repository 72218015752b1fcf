#include "rezaz/api/sensor/flash_device_spec.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/status/status_builder.h"

namespace rezaz_api {
namespace {

constexpr int32_t kLowestFlashLevel = 1;
constexpr int32_t kLowestVendorLevel = 0;

// A straight line between strength levels and total currents.
struct LevelScale {
  int32_t lowest_level;
  int32_t highest_level;
  float min_current;
  float max_current;

  std::vector<float> CurrentPerLed(int32_t level, int32_t num_leds) const {
    if (num_leds < 1) return {};
    const int32_t steps = highest_level - lowest_level;
    const float share =
        steps > 0 ? static_cast<float>(std::clamp(level, lowest_level, highest_level) - lowest_level) / steps : 1.0F;
    return std::vector<float>(num_leds, std::lerp(min_current, max_current, share) / num_leds);
  }

  rezaz::StatusOr<int32_t> NearestLevel(float current) const {
    if (!(current >= min_current && current <= max_current)) {
      return rezaz::OutOfRangeErrorBuilder() << "flash current out of range: " << current;
    }
    if (min_current == max_current) return highest_level;
    const float share = (current - min_current) / (max_current - min_current);
    return lowest_level + static_cast<int32_t>(std::lround(share * (highest_level - lowest_level)));
  }
};

LevelScale TorchScale(const FlashDeviceSpec& spec) {
  return {kLowestFlashLevel, spec.max_flash_level, spec.min_torch_current, spec.max_torch_current};
}

LevelScale StrobeScale(const FlashDeviceSpec& spec) {
  return {kLowestFlashLevel, spec.max_flash_level, spec.min_strobe_current, spec.max_strobe_current};
}

LevelScale VendorTorchScale(const FlashDeviceSpec& spec) {
  return {kLowestVendorLevel, spec.max_vendor_level, spec.min_torch_current, spec.max_torch_current};
}

}  // namespace

std::string_view ToString(TorchMode mode) { return mode == TorchMode::kOff ? "Off" : "On"; }

std::vector<float> FlashDeviceSpec::TorchCurrentsFromFlashLevel(int32_t level) const {
  return TorchScale(*this).CurrentPerLed(level, num_leds);
}

std::vector<float> FlashDeviceSpec::StrobeCurrentsFromFlashLevel(int32_t level) const {
  return StrobeScale(*this).CurrentPerLed(level, num_leds);
}

std::vector<float> FlashDeviceSpec::TorchCurrentsFromVendorFlashLevel(int32_t level) const {
  return VendorTorchScale(*this).CurrentPerLed(level, num_leds);
}

rezaz::StatusOr<int32_t> FlashDeviceSpec::FlashLevelFromTorchCurrent(float current) const {
  return TorchScale(*this).NearestLevel(current);
}

rezaz::StatusOr<int32_t> FlashDeviceSpec::FlashLevelFromStrobeCurrent(float current) const {
  return StrobeScale(*this).NearestLevel(current);
}

rezaz::StatusOr<int32_t> FlashDeviceSpec::VendorFlashLevelFromTorchCurrent(float current) const {
  return VendorTorchScale(*this).NearestLevel(current);
}

}  // namespace rezaz_api
