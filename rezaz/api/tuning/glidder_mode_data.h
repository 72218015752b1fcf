#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// Smooth-zoom mode of a request, as an application passes it in a vendor tag.
struct GlidderModeData {
  uint32_t mode = 0;                   // 1 lock, 2 default, 5 and 6 zoom tracking
  std::array<uint32_t, 3> settings{};  // handed to the stabilisation controllers unchanged

  // Four little-endian words, the mode first. InvalidArgument for any other length.
  static StatusOr<GlidderModeData> FromByteBuffer(Span<const uint8_t> bytes);
  std::array<uint8_t, 16> ToByteBuffer() const;
};

}  // namespace rezaz
