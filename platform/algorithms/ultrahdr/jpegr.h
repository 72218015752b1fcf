// Joins a JPEG and the JPEG of its gain map into one UltraHDR file: the first with an index of the two (CIPA DC-007)
// and, for Display P3, its colour profile, then the second with its metadata (ISO 21496-1). Any viewer shows the first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace ultrahdr {

struct jpegr_compressed_struct {
  void* data = nullptr;
  size_t length = 0;
  size_t maxLength = 0;    // of a destination
  int32_t colorGamut = 0;  // -1 none, 0 BT.709, 1 P3, 2 BT.2100
};

struct ultrahdr_metadata_struct {
  std::string version;  // "1.0"
  float maxContentBoost;
  float minContentBoost;
  float gamma;
  float offsetSdr;
  float offsetHdr;
  float hdrCapacityMin;
  float hdrCapacityMax;
};

inline constexpr int32_t kDisplayP3 = 1;  // a gamut

inline constexpr int32_t kOk = 0;
inline constexpr int32_t kInvalidInput = -1;
inline constexpr int32_t kBufferTooSmall = -20004;

class JpegR {
 public:
  // Sets the destination's length. Nothing is written unless it answers kOk.
  int32_t encodeJPEGR(jpegr_compressed_struct* primary, jpegr_compressed_struct* gainmap,
                      ultrahdr_metadata_struct* metadata, jpegr_compressed_struct* destination);
};

}  // namespace ultrahdr
