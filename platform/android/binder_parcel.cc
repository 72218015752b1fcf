/*
 * Stores int32s and byte arrays in one growing byte vector, with a single cursor shared by reading
 * and writing. The public calls check their arguments and leave the copying to Write and Read,
 * which move the cursor on by the padded size. To read back what was written, first set the
 * position back, or marshal the bytes and unmarshal them into a parcel, which starts at 0.
 */
#include <algorithm>
#include <bit>
#include <limits>
#include <vector>

#include "platform/android/binder.h"

// Integers are copied as they lie in memory, which matches the parcel format only on such a
// machine.
static_assert(std::endian::native == std::endian::little);

struct AParcel {
  std::vector<uint8_t> data;
  // Mutable because reading moves it even in a const parcel. It never exceeds data.size(), which
  // the subtraction in Holds relies on.
  mutable size_t position = 0;
};

namespace {

// Sizes and positions are handed out as int32_t, so the data may not outgrow that type.
constexpr size_t kMaxSize = std::numeric_limits<int32_t>::max();
constexpr int32_t kNullArray = -1;

// Rounds up to a multiple of four: 0 stays 0, 5 becomes 8, 8 stays 8.
size_t Padded(size_t size) { return (size + 3) & ~size_t{3}; }

// The padding must be there too: 5 bytes do not fit when 6 are left, since they take 8.
bool Holds(const AParcel& parcel, size_t size) { return Padded(size) <= parcel.data.size() - parcel.position; }

// Overwrites what lies at the cursor and grows the data only past its end. Writing 5 bytes at
// position 4 gives an end of 12, with bytes 9 to 11 set to zero. A write that is too large changes
// nothing.
binder_status_t Write(AParcel& parcel, const void* source, size_t size) {
  const size_t end = parcel.position + Padded(size);
  if (end > kMaxSize) return STATUS_NO_MEMORY;
  if (end > parcel.data.size()) parcel.data.resize(end);
  const auto padding = std::copy_n(static_cast<const uint8_t*>(source), size, parcel.data.begin() + parcel.position);
  std::fill(padding, parcel.data.begin() + end, 0);
  parcel.position = end;
  return STATUS_OK;
}

binder_status_t Read(const AParcel& parcel, void* destination, size_t size) {
  // A failed read leaves the cursor where it was.
  if (!Holds(parcel, size)) return STATUS_NOT_ENOUGH_DATA;
  std::copy_n(parcel.data.begin() + parcel.position, size, static_cast<uint8_t*>(destination));
  parcel.position += Padded(size);
  return STATUS_OK;
}

}  // namespace

AParcel* AParcel_create() { return new AParcel; }

void AParcel_delete(AParcel* parcel) { delete parcel; }

int32_t AParcel_getDataSize(const AParcel* parcel) { return static_cast<int32_t>(parcel->data.size()); }

int32_t AParcel_getDataPosition(const AParcel* parcel) { return static_cast<int32_t>(parcel->position); }

binder_status_t AParcel_setDataPosition(const AParcel* parcel, int32_t position) {
  if (position < 0 || position > AParcel_getDataSize(parcel)) return STATUS_BAD_VALUE;
  parcel->position = position;
  return STATUS_OK;
}

binder_status_t AParcel_writeInt32(AParcel* parcel, int32_t value) { return Write(*parcel, &value, sizeof(value)); }

binder_status_t AParcel_readInt32(const AParcel* parcel, int32_t* value) {
  return Read(*parcel, value, sizeof(*value));
}

binder_status_t AParcel_writeByteArray(AParcel* parcel, const int8_t* data, int32_t length) {
  if (length < kNullArray || (length == kNullArray && data != nullptr)) return STATUS_BAD_VALUE;
  if (length > 0 && data == nullptr) return STATUS_UNEXPECTED_NULL;
  const binder_status_t status = AParcel_writeInt32(parcel, length);
  return status != STATUS_OK || length <= 0 ? status : Write(*parcel, data, length);
}

binder_status_t AParcel_readByteArray(const AParcel* parcel, void* array_data, AParcel_byteArrayAllocator allocator) {
  int32_t length = 0;
  if (const binder_status_t status = AParcel_readInt32(parcel, &length); status != STATUS_OK) return status;
  if (length < kNullArray) return STATUS_BAD_VALUE;
  // Before the allocator sees it, since the length comes from another process.
  if (length > 0 && !Holds(*parcel, length)) return STATUS_NOT_ENOUGH_DATA;

  int8_t* buffer = nullptr;
  // Called for null (-1) and empty (0) arrays as well, so that the reader can tell them apart; the
  // buffer may stay null for these.
  if (!allocator(array_data, length, &buffer)) return STATUS_NO_MEMORY;
  if (length <= 0) return STATUS_OK;
  return buffer == nullptr ? STATUS_NO_MEMORY : Read(*parcel, buffer, length);
}

binder_status_t AParcel_marshal(const AParcel* parcel, uint8_t* buffer, size_t start, size_t length) {
  // Compares with what is left after `start`, because start + length could wrap around.
  if (start > parcel->data.size() || length > parcel->data.size() - start) return STATUS_BAD_VALUE;
  std::copy_n(parcel->data.begin() + start, length, buffer);
  return STATUS_OK;
}

binder_status_t AParcel_unmarshal(AParcel* parcel, const uint8_t* buffer, size_t length) {
  if (length > kMaxSize) return STATUS_BAD_VALUE;
  parcel->data.assign(buffer, buffer + length);
  parcel->position = 0;
  return STATUS_OK;
}
