#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status.h"

namespace rezaz_api {

enum class TorchMode : uint32_t {
  kOff = 0,
  kOn = 1,
};

std::string_view ToString(TorchMode mode);  // "Off", "On"

// The currents that a flash unit takes, in mA summed over its LEDs, and how strength levels map to them: linearly, from
// the minimum at the lowest level to the maximum at the highest.
struct FlashDeviceSpec {
  float min_torch_current = 0;
  float max_torch_current = 0;
  float min_strobe_current = 0;
  float max_strobe_current = 0;
  float torch_current_limit = 0;
  float covered_lens_torch_current_limit = 0;
  int32_t num_leds = 1;
  int32_t max_flash_level = 1;     // Android strength levels 1..max
  int32_t max_vendor_level = 255;  // vendor levels 0..max

  // One equal share per LED. A level outside the range is clamped; a device with a single level runs at its maximum.
  std::vector<float> TorchCurrentsFromFlashLevel(int32_t level) const;
  std::vector<float> StrobeCurrentsFromFlashLevel(int32_t level) const;
  std::vector<float> TorchCurrentsFromVendorFlashLevel(int32_t level) const;

  // The nearest level; OutOfRange for a current that the device cannot take.
  rezaz::StatusOr<int32_t> FlashLevelFromTorchCurrent(float current) const;
  rezaz::StatusOr<int32_t> FlashLevelFromStrobeCurrent(float current) const;
  rezaz::StatusOr<int32_t> VendorFlashLevelFromTorchCurrent(float current) const;
};

}  // namespace rezaz_api
