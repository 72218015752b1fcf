// The registers of a flash LED, for its model and its driver: one block of 32 bits each, which a power-down
// clears.
#pragma once

#include <chrono>
#include <cstdint>

namespace imaging_driver::flash_registers {

inline constexpr uint32_t kMode = 0x00;
inline constexpr uint32_t kMicroamps = 0x04;  // takes effect when kMode is written

// Values of kMode. A pulse falls back to kOff when it ends; written while it lasts, it begins anew.
inline constexpr uint32_t kOff = 0;
inline constexpr uint32_t kPulse = 1;
inline constexpr uint32_t kTorch = 2;
inline constexpr uint32_t kStrobe = 3;

inline constexpr std::chrono::milliseconds kPulseLength{100};

}  // namespace imaging_driver::flash_registers
