#include "rezaz/metadata/native_metadata_storage.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

NativeMetadataStorage::NativeMetadataStorage(camera_metadata_t* buffer) : buffer_(buffer) {
  indices_.reserve(get_camera_metadata_entry_capacity(buffer));
  IndexFrom(0);
}

camera_metadata_ro_entry_t NativeMetadataStorage::At(size_t index) const {
  camera_metadata_ro_entry_t entry;
  CHECK_EQ(get_camera_metadata_ro_entry(metadata(), index, &entry), 0);
  return entry;
}

int NativeMetadataStorage::Add(uint32_t tag, const void* data, size_t count) {
  const size_t index = get_camera_metadata_entry_count(metadata());
  const int result = add_camera_metadata_entry(metadata(), tag, data, count);
  if (result == 0) indices_.try_emplace(tag, index);
  return result;
}

int NativeMetadataStorage::Append(const camera_metadata_t* source) {
  const size_t first = get_camera_metadata_entry_count(metadata());
  const int result = append_camera_metadata(metadata(), source);
  IndexFrom(first);
  return result;
}

int NativeMetadataStorage::Delete(size_t index) {
  const int result = delete_camera_metadata_entry(metadata(), index);
  indices_.clear();
  IndexFrom(0);
  return result;
}

void NativeMetadataStorage::DropInvalidEntries() {
  const size_t count = get_camera_metadata_entry_count(metadata());
  // Backwards, so that the index stays true for the entries still to come.
  for (size_t index = count; index-- > 0;) {
    const camera_metadata_ro_entry_t entry = At(index);
    if (entry.type == get_camera_metadata_tag_type(entry.tag) && Find(entry.tag) == index) continue;
    LOG_EVERY_N_SEC(WARNING, 5) << "Dropping an unknown, mistyped or repeated metadata entry: "
                                << MetadataTagToStringSafe(entry.tag);
    delete_camera_metadata_entry(metadata(), index);
  }
  if (get_camera_metadata_entry_count(metadata()) == count) return;
  indices_.clear();
  IndexFrom(0);
}

camera_metadata_t* NativeMetadataStorage::Release() {
  indices_.clear();
  return buffer_.release();
}

void NativeMetadataStorage::IndexFrom(size_t first) {
  const size_t count = get_camera_metadata_entry_count(metadata());
  for (size_t index = first; index < count; ++index) indices_.try_emplace(At(index).tag, index);
}

}  // namespace rezaz
