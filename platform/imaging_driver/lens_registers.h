// The registers of a lens actuator, stabiliser, aperture and ranging sensor, for their models and drivers.
// Each device has one block of 32-bit registers, which a power-down clears.
#pragma once

#include <cstdint>

namespace imaging_driver {

namespace actuator_registers {
inline constexpr uint32_t kCode = 0x00;         // 0 to kLargestCode; reached at once
inline constexpr uint32_t kStandby = 0x04;      // 0 working, 1 standby, 2 with the lens facing down, 3 facing up
inline constexpr uint32_t kTemperature = 0x08;  // of the coil, degrees Celsius; read only
inline constexpr uint32_t kMacroMargin = 0x0C;
inline constexpr uint32_t kInfinityMargin = 0x10;
inline constexpr uint32_t kCompensate = 0x14;  // 1: the firmware compensates for kSensorTemperature
inline constexpr uint32_t kSensorTemperature = 0x18;

inline constexpr int kLargestCode = 1023;
inline constexpr int kInfinityCode = 200;
inline constexpr int kMacroCode = 800;
}  // namespace actuator_registers

namespace ois_registers {
inline constexpr uint32_t kMode = 0x00;        // 0 off, 1 movie, 2 still, 3 standby
inline constexpr uint32_t kAngleLimit = 0x04;  // 0 none, 1 to 3 small to large
inline constexpr uint32_t kPosition = 0x08;    // x and y, signed, in the low and the high half; read only
inline constexpr uint32_t kOrientation = 0x0C;
inline constexpr uint32_t kImuRole = 0x10;  // 0 its own gyroscope, 1 master, 2 monitor
inline constexpr uint32_t kLensCode = 0x14;
inline constexpr uint32_t kSwitches = 0x18;  // bit 0 jitter, bit 1 fast centering

inline constexpr int kCodesPerPixel = 256;
}  // namespace ois_registers

namespace aperture_registers {
inline constexpr uint32_t kCode = 0x00;
inline constexpr uint32_t kMode = 0x04;  // 2 active, 3 standby, 4 open loop

struct Stop {
  float f_number;
  int opening_code;
  int closing_code;
};
inline constexpr Stop kStops[] = {{1.7F, 96, 104}, {2.8F, 496, 504}, {4.0F, 896, 904}};
inline constexpr int kParkCode = 0;
}  // namespace aperture_registers

namespace ranging_registers {
inline constexpr uint32_t kRanging = 0x00;   // 1: measure
inline constexpr uint32_t kDistance = 0x04;  // mm, of every zone; 0 while it does not measure; read only
inline constexpr uint32_t kPreset = 0x08;    // 0: none
inline constexpr uint32_t kValueA = 0x0C;
inline constexpr uint32_t kValueB = 0x10;
inline constexpr uint32_t kThirdPartyApp = 0x14;
inline constexpr uint32_t kExperimentalApp = 0x18;

inline constexpr int kZones = 16;
}  // namespace ranging_registers

}  // namespace imaging_driver
