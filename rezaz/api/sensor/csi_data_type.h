#pragma once

#include <cstdint>
#include <ostream>

namespace rezaz_api {

// What a packet on the sensor's link carries, in MIPI CSI-2 numbering.
enum class CsiDataType : uint8_t {
  kNone = 0,
  kEmbedded8 = 0x12,
  kRgb888 = 0x24,
  kRaw8 = 0x2A,
  kRaw10 = 0x2B,
  kRaw12 = 0x2C,
  kRaw14 = 0x2D,
  kRaw16 = 0x2E,
  kUserDefined7 = 0x36,  // phase-detection data, packed like RAW10
};

// Bits per pixel; 0 for a type that carries no pixels.
int CsiDataTypeToBitDepth(CsiDataType type);

// Prints the decimal number.
std::ostream& operator<<(std::ostream& os, CsiDataType type);

}  // namespace rezaz_api
