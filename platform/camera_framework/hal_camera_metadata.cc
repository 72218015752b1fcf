/*
 * Reads and writes typed entries in one packed camera metadata buffer through the platform's C
 * functions. Reads look a tag up and return views into the buffer itself. Writes go through
 * `SetValues` or `Append`, and both call `Reserve` before they change an entry, since the C
 * functions add only within the existing capacity. `Reserve` may replace the whole buffer, which
 * invalidates spans and entry pointers obtained earlier. After a release the buffer is null:
 * lookups then find nothing, and the next successful write allocates a new one.
 */
#include "platform/camera_framework/hal_camera_metadata.h"

#include <algorithm>
#include <cerrno>
#include <functional>
#include <vector>

#include "platform/camera_framework/vendor_tag_manager.h"

namespace android::vorivu_camera_hal {
namespace {

// The final return is reached only for `camera_metadata_rational_t`, because `MetadataValue`
// admits no other remaining type. A type added to the concept needs its own line here.
template <MetadataValue T>
constexpr uint8_t TypeOf() {
  if (std::same_as<T, uint8_t>) return TYPE_BYTE;
  if (std::same_as<T, int32_t>) return TYPE_INT32;
  if (std::same_as<T, float>) return TYPE_FLOAT;
  if (std::same_as<T, int64_t>) return TYPE_INT64;
  if (std::same_as<T, double>) return TYPE_DOUBLE;
  return TYPE_RATIONAL;
}

// The result is an int because the platform reports an unknown tag as -1, which equals no `TypeOf`
// value, so `SetValues` refuses such tags with the same comparison.
int DeclaredType(uint32_t tag) {
  VendorTagManager::GetInstance();  // teaches the platform the vendor tags
  return get_camera_metadata_tag_type(tag);
}

// Null metadata counts as a missing tag. `entry` may be read only after this returned true.
bool Find(const camera_metadata_t* metadata, uint32_t tag, camera_metadata_ro_entry_t* entry) {
  return metadata != nullptr && find_camera_metadata_ro_entry(metadata, tag, entry) == OK;
}

bool LiesIn(const void* address, const camera_metadata_t* metadata) {
  if (metadata == nullptr) return false;
  const auto* begin = reinterpret_cast<const uint8_t*>(metadata);
  // `std::less` orders unrelated pointers consistently, which the built-in `<` does not promise.
  const std::less<const void*> less;
  return !less(address, begin) && less(address, begin + get_camera_metadata_size(metadata));
}

}  // namespace

std::unique_ptr<HalCameraMetadata> HalCameraMetadata::Create(size_t entry_capacity, size_t data_capacity) {
  return Create(allocate_camera_metadata(entry_capacity, data_capacity));
}

std::unique_ptr<HalCameraMetadata> HalCameraMetadata::Create(camera_metadata_t* metadata) {
  if (metadata == nullptr) return nullptr;
  // `std::make_unique` cannot reach the private constructor.
  return std::unique_ptr<HalCameraMetadata>(new HalCameraMetadata(metadata));
}

std::unique_ptr<HalCameraMetadata> HalCameraMetadata::Clone(const camera_metadata_t* metadata) {
  return metadata != nullptr ? Create(clone_camera_metadata(metadata)) : nullptr;
}

std::unique_ptr<HalCameraMetadata> HalCameraMetadata::Clone(const HalCameraMetadata* metadata) {
  return metadata != nullptr ? Clone(metadata->GetRawCameraMetadata()) : nullptr;
}

template <MetadataValue T>
std::span<const T> HalCameraMetadata::Get(uint32_t tag) const {
  camera_metadata_ro_entry_t entry;
  if (!Find(metadata_.get(), tag, &entry) || entry.type != TypeOf<T>() || entry.count == 0) {
    return {};
  }
  // Small values lie inside the entry record and larger ones in the data section. Both are part of
  // the buffer, so the span dies with it.
  return {reinterpret_cast<const T*>(entry.data.u8), entry.count};
}

template <MetadataValue T>
status_t HalCameraMetadata::Set(uint32_t tag, std::span<const T> values) {
  // A span from `Get` on this same object points into the buffer that `Reserve` may free, so it
  // needs the copy below. Values from elsewhere are passed on directly.
  if (!LiesIn(values.data(), metadata_.get())) {
    return SetValues(tag, TypeOf<T>(), values.data(), values.size());
  }
  const std::vector<T> copy(values.begin(), values.end());  // the change may move the originals
  return SetValues(tag, TypeOf<T>(), copy.data(), copy.size());
}

status_t HalCameraMetadata::SetValues(uint32_t tag, uint8_t type, const void* values, size_t count) {
  if (DeclaredType(tag) != type) return -EINVAL;
  camera_metadata_ro_entry_t entry;
  const bool exists = Find(metadata_.get(), tag, &entry);
  // A buffer taken over from outside may hold the tag under another type. An update keeps the
  // stored type and would read `values` with the wrong element size.
  if (exists && entry.type != type) return -EINVAL;

  const size_t new_size = calculate_camera_metadata_entry_data_size(type, count);
  const size_t old_size = exists ? calculate_camera_metadata_entry_data_size(type, entry.count) : 0;
  // Only the growth is reserved, and the `min` keeps the unsigned subtraction from wrapping when
  // the entry shrinks. Going from 5 to 500 int32 values, 24 padded bytes become 2000 and 1976 are
  // requested; going from 500 to 0 requests none.
  const status_t status = Reserve(exists ? 0 : 1, new_size - std::min(old_size, new_size));
  if (status != OK) return status;
  // The index found before `Reserve` still holds, because growing copies the entries in their
  // order.
  const int refused = exists ? update_camera_metadata_entry(metadata_.get(), entry.index, values, count, nullptr)
                             : add_camera_metadata_entry(metadata_.get(), tag, values, count);
  return refused ? -EINVAL : OK;
}

// An entry without values counts as present here, although `Get` returns an empty span for it.
bool HalCameraMetadata::Contains(uint32_t tag) const {
  camera_metadata_ro_entry_t entry;
  return Find(metadata_.get(), tag, &entry);
}

status_t HalCameraMetadata::Erase(uint32_t tag) {
  camera_metadata_ro_entry_t entry;
  if (!Find(metadata_.get(), tag, &entry)) return -ENOENT;
  return delete_camera_metadata_entry(metadata_.get(), entry.index) == OK ? OK : -EINVAL;
}

size_t HalCameraMetadata::GetEntryCount() const {
  return metadata_ != nullptr ? get_camera_metadata_entry_count(metadata_.get()) : 0;
}

status_t HalCameraMetadata::GetByIndex(size_t index, camera_metadata_ro_entry_t* entry) const {
  // The count is 0 for a released buffer, so this check also keeps null from the call below.
  if (index >= GetEntryCount() || entry == nullptr) return -EINVAL;
  return get_camera_metadata_ro_entry(metadata_.get(), index, entry);
}

size_t HalCameraMetadata::GetCameraMetadataSize() const {
  return metadata_ != nullptr ? get_camera_metadata_size(metadata_.get()) : 0;
}

status_t HalCameraMetadata::Append(const camera_metadata_t* metadata) {
  if (metadata == nullptr) return -EINVAL;
  // Appending the buffer to itself would erase the very entries that the loop reads.
  if (metadata == metadata_.get()) return OK;
  const size_t entries = get_camera_metadata_entry_count(metadata);
  // Reserving before erasing leaves the old entries intact when memory runs out. Tags present in
  // both are counted twice, which only leaves spare room.
  const status_t status = Reserve(entries, get_camera_metadata_data_count(metadata));
  if (status != OK) return status;
  for (size_t i = 0; i < entries; ++i) {
    camera_metadata_ro_entry_t entry;
    // The platform's append does not look for duplicates, so shared tags have to go first. -ENOENT
    // is the normal answer for a tag that only the other buffer has.
    if (get_camera_metadata_ro_entry(metadata, i, &entry) == OK) Erase(entry.tag);
  }
  return append_camera_metadata(metadata_.get(), metadata) == OK ? OK : -EINVAL;
}

status_t HalCameraMetadata::Reserve(size_t entries, size_t data_size) {
  if (const camera_metadata_t* old = metadata_.get()) {
    // From here on both parameters are totals instead of increments.
    entries += get_camera_metadata_entry_count(old);
    data_size += get_camera_metadata_data_count(old);
    if (entries <= get_camera_metadata_entry_capacity(old) && data_size <= get_camera_metadata_data_capacity(old)) {
      return OK;
    }
  }
  // Doubling the need makes repeated growth rare: the first 8-byte value in a buffer of no
  // capacity allocates 2 entries and 16 bytes.
  Buffer grown(allocate_camera_metadata(2 * entries, 2 * data_size));
  if (grown == nullptr) return -ENOMEM;
  if (metadata_ != nullptr && append_camera_metadata(grown.get(), metadata_.get()) != OK) {
    return -ENOMEM;
  }
  // The old buffer is freed only now, after the copy succeeded, so a failure above leaves the
  // object unchanged.
  metadata_ = std::move(grown);
  return OK;
}

// The accessor templates are defined in this source file, so other files can link only against
// these instantiations, one for each type in `MetadataValue`.
#define INSTANTIATE_ACCESSORS(T)                                         \
  template std::span<const T> HalCameraMetadata::Get<T>(uint32_t) const; \
  template status_t HalCameraMetadata::Set<T>(uint32_t, std::span<const T>)
INSTANTIATE_ACCESSORS(uint8_t);
INSTANTIATE_ACCESSORS(int32_t);
INSTANTIATE_ACCESSORS(float);
INSTANTIATE_ACCESSORS(int64_t);
INSTANTIATE_ACCESSORS(double);
INSTANTIATE_ACCESSORS(camera_metadata_rational_t);
#undef INSTANTIATE_ACCESSORS

}  // namespace android::vorivu_camera_hal
