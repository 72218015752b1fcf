// What the data dump wants of the nodes. A node has a dump output while any of it is on.
#pragma once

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

  bool any() const { return *this != DumpOptions(); }

  friend bool operator==(const DumpOptions&, const DumpOptions&) = default;
};

}  // namespace rezaz
