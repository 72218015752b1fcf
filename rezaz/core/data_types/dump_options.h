// What the data dump wants of the nodes. A node has a dump output while any of it is on.
#pragma once

#include <cstdint>

namespace rezaz {

struct DumpOptions {
  bool sensor_raw = false;
  bool proto = false;  // tuning debug records
  bool yuv = false;
  bool buffer = false;
  bool crc = false;
  bool pd_raw = false;
  bool raw16 = false;
  bool register_dump = false;

  // Bit i is the i-th member.
  static DumpOptions FromBitMap(uint32_t bits) {
    const auto bit = [bits](int index) { return (bits >> index & 1) != 0; };
    return {bit(0), bit(1), bit(2), bit(3), bit(4), bit(5), bit(6), bit(7)};
  }

  bool any() const { return *this != DumpOptions(); }

  friend bool operator==(const DumpOptions&, const DumpOptions&) = default;
};

}  // namespace rezaz
