/*
 * Copies the record to and from its 16 bytes just as they lie in memory, refusing input of any
 * other size.
 */
#include "rezaz/api/tuning/glidder_mode_data.h"

#include <bit>
#include <cstring>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

// On a big-endian machine the plain copies would reverse the bytes of each word.
static_assert(std::endian::native == std::endian::little, "The record is its own wire format.");

StatusOr<GlidderModeData> GlidderModeData::FromByteBuffer(Span<const uint8_t> bytes) {
  GlidderModeData data;
  if (bytes.size() != sizeof(data)) {
    return InvalidArgumentErrorBuilder() << "Glidder mode data has " << bytes.size() << " bytes, expected "
                                         << sizeof(data);
  }
  std::memcpy(&data, bytes.data(), sizeof(data));
  return data;
}

std::array<uint8_t, 16> GlidderModeData::ToByteBuffer() const { return std::bit_cast<std::array<uint8_t, 16>>(*this); }

}  // namespace rezaz
