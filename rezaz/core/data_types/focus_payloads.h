// What autofocus tells the sensor, the actuator and others about a frame.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "rezaz/api/strings/printable.h"

namespace rezaz {

struct ActuatorPosition : Printable {
  explicit ActuatorPosition(float position = 0, std::optional<int32_t> hall = std::nullopt)
      : value(position), hall_position(hall) {}
  std::string DebugStr() const override;

  float value;  // logical: 0 is the closest focus, 1 infinity
  std::optional<int32_t> hall_position;
};

// Which pixels the sensor reads for phase detection in a dodud mode: a rezaz_api::PdafDodudType.
struct DodudPdafSelect {
  uint8_t value = 0;
};

// The same in a vavuzad mode.
struct VavuzadPdafSelect {
  uint8_t value = 0;
};

}  // namespace rezaz
