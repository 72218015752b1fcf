// The power service's client as the hardware layer uses it, to speed the phone up for a picture.
#pragma once

#include <cstdint>
#include <string_view>

namespace rezaz {

// Thread-safe. Failures are logged, not reported.
class CameraPowerHal {
 public:
  virtual ~CameraPowerHal() = default;

  virtual void SetPowerBoost(std::string_view name, int32_t duration_ms) = 0;
  virtual void CancelPowerBoost(std::string_view name) = 0;
};

}  // namespace rezaz
