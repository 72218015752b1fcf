/*
 * Owns a platform metadata buffer and keeps a hash index from each tag to its first entry, so that
 * lookups need no walk. Each change goes to the buffer first and then to the index: entries added
 * at the end are indexed from the old count onwards, while a deletion or a changed length moves
 * data and so rebuilds the index. Places point into the buffer, hence no change may leave the
 * index behind.
 */
#include "rezaz/metadata/native_metadata_storage.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

NativeMetadataStorage::NativeMetadataStorage(camera_metadata_t* buffer) : buffer_(buffer) {
  places_.reserve(get_camera_metadata_entry_capacity(buffer));
  IndexFrom(0);
}

camera_metadata_ro_entry_t NativeMetadataStorage::At(size_t index) const {
  camera_metadata_ro_entry_t entry;
  CHECK_EQ(get_camera_metadata_ro_entry(metadata(), index, &entry), 0);
  return entry;
}

int NativeMetadataStorage::Add(uint32_t tag, const void* data, size_t count) {
  const size_t index = get_camera_metadata_entry_count(metadata());
  const int result = add_camera_metadata_entry(buffer_.get(), tag, data, count);
  // After a failed add the old count is the end, so the scan stops at once.
  IndexFrom(index);
  return result;
}

int NativeMetadataStorage::Update(size_t index, const void* data, size_t count) {
  const bool is_resized = At(index).count != count;
  const int result = update_camera_metadata_entry(buffer_.get(), index, data, count, nullptr);
  // Values of the same count are overwritten where they lie, so the places hold; another count may
  // shift the data of other entries.
  if (is_resized) IndexAgain();
  return result;
}

int NativeMetadataStorage::Append(const camera_metadata_t* source) {
  const size_t first = get_camera_metadata_entry_count(metadata());
  const int result = append_camera_metadata(buffer_.get(), source);
  IndexFrom(first);
  return result;
}

int NativeMetadataStorage::Delete(size_t index) {
  const int result = delete_camera_metadata_entry(buffer_.get(), index);
  IndexAgain();
  return result;
}

void NativeMetadataStorage::DropInvalidEntries() {
  const size_t count = get_camera_metadata_entry_count(metadata());
  // Backwards, so that the index stays true for the entries still to come.
  for (size_t index = count; index-- > 0;) {
    const camera_metadata_ro_entry_t entry = At(index);
    // The index holds first entries: with tags A, B, A, position 2 finds 0 and goes, position 0
    // stays.
    if (entry.type == get_camera_metadata_tag_type(entry.tag) && Find(entry.tag)->index == index) continue;
    LOG_EVERY_N_SEC(WARNING, 5) << "Dropping an unknown, mistyped or repeated metadata entry: "
                                << MetadataTagToStringSafe(entry.tag);
    delete_camera_metadata_entry(buffer_.get(), index);
  }
  if (get_camera_metadata_entry_count(metadata()) != count) IndexAgain();
}

camera_metadata_t* NativeMetadataStorage::Release() {
  places_.clear();
  return buffer_.release();
}

void NativeMetadataStorage::IndexFrom(size_t first) {
  camera_metadata_entry_t entry;
  for (uint32_t index = first; get_camera_metadata_entry(buffer_.get(), index, &entry) == 0; ++index) {
    const auto count = static_cast<uint32_t>(entry.count);
    const auto size = static_cast<uint32_t>(count * camera_metadata_type_size[entry.type]);
    // try_emplace keeps the earlier place when a tag repeats.
    places_.try_emplace(entry.tag, Place{entry.data.u8, count, size, index, entry.type});
  }
}

void NativeMetadataStorage::IndexAgain() {
  places_.clear();
  IndexFrom(0);
}

}  // namespace rezaz
