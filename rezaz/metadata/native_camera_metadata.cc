/*
 * Keeps entries in one packed platform buffer, wrapped in a storage object that looks them up by
 * tag. Raw buffers from outside are stripped of invalid entries before use. Writes hold mutex_ and
 * either overwrite a few value bytes directly or go through the platform's add and update calls
 * after a capacity check. Iterators and large entries share the storage, so the buffer survives
 * the object that made them; methods that replace storage_ leave such holders with the old one.
 */
#include "rezaz/metadata/native_camera_metadata.h"

#include <fmt/format.h>

#include <cstring>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "platform/android/utils.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/entry_checks.h"
#include "rezaz/api/metadata/raw_values.h"
#include "rezaz/metadata/aggregate_metadata.h"
#include "rezaz/metadata/native_metadata_storage.h"

namespace rezaz {
namespace {

using android::OK;
using EntryVariant = CameraMetadata::EntryVariant;
using Place = NativeMetadataStorage::Place;
using SharedStorage = std::shared_ptr<NativeMetadataStorage>;

SharedStorage MakeStorage(camera_metadata_t* buffer) { return std::make_shared<NativeMetadataStorage>(buffer); }

EntryVariant ShareValues(const camera_metadata_ro_entry_t& entry, const SharedStorage& storage) {
  // The data member is a union of pointers, so u8 gives the address of the values whatever their
  // type is.
  const RawValues values = {entry.data.u8, static_cast<uint32_t>(entry.count), entry.type};
  // Small entries leave the reference count alone, which all readers of a request would contend for.
  return values.size_in_bytes() > CameraMetadata::kMaxInlineBytes ? ToEntryVariant(values, storage)
                                                                  : ToEntryVariant(values);
}

// True strictly between the buffer's first byte and its end: for a buffer at 1000 with size 200,
// from 1001 to 1199. The size includes spare capacity. std::less orders pointers into unrelated
// allocations, for which the built-in operator promises nothing.
bool LiesInside(const void* data, const camera_metadata_t* buffer) {
  const auto* begin = reinterpret_cast<const uint8_t*>(buffer);
  const std::less<const void*> is_before;
  return is_before(begin, data) && is_before(data, begin + get_camera_metadata_size(buffer));
}

std::string PlatformTagText(uint32_t tag) {
  // The lookups return null for a tag the platform does not know, and fmt does not accept a null
  // string.
  const auto or_null = [](const char* name) { return name != nullptr ? name : "NULL"; };
  return fmt::format("{}.{} ({:x})", or_null(get_camera_metadata_section_name(tag)),
                     or_null(get_camera_metadata_tag_name(tag)), tag);
}

// Logs what is missing when the buffer has no room for so much more.
bool Overflows(const camera_metadata_t* buffer, size_t extra_entries, size_t extra_data) {
  const size_t entry_count = get_camera_metadata_entry_count(buffer);
  const size_t entry_capacity = get_camera_metadata_entry_capacity(buffer);
  const size_t data_count = get_camera_metadata_data_count(buffer);
  const size_t data_capacity = get_camera_metadata_data_capacity(buffer);
  // Taking the maximum first keeps the unsigned subtraction from wrapping. With capacity 4, 4
  // entries and 1 more give 5 - 4 = 1 missing, while 2 entries and 1 more give 4 - 4 = 0.
  const size_t missing_entries = std::max(entry_count + extra_entries, entry_capacity) - entry_capacity;
  const size_t missing_data = std::max(data_count + extra_data, data_capacity) - data_capacity;
  if (missing_entries == 0 && missing_data == 0) return false;

  LOG(ERROR) << "Failed to update NativeCameraMetadata. " << missing_entries << " entry and " << missing_data
             << " data must be added to the capacity on the creation of NativeMetadata, current entry count: "
             << entry_count << ", current entry cap: " << entry_capacity << ", current data count: " << data_count
             << ", current data cap: " << data_capacity;
  LOG(ERROR) << "Dumping metadata...";
  // The dump needs a metadata object, and such an object owns its buffer, so it gets a clone and
  // the caller's buffer is left alone.
  LOG(ERROR) << MetadataToString(NativeCameraMetadata::Clone(buffer));
  return true;
}

// Ends the process when the write does not fit. Data size is what the packed layout takes: nothing
// for up to 4 bytes, otherwise rounded up to 8, so seven int32 values need 32. An existing entry
// that grows must find its whole new size free, not just the difference.
void CheckRoomForEntry(const camera_metadata_t* buffer, bool is_new, uint32_t tag, int type, size_t count) {
  const size_t data_size = calculate_camera_metadata_entry_data_size(type, count);
  if (Overflows(buffer, is_new ? 1 : 0, data_size)) {
    LOG(FATAL) << "Failed to update the metadata due to the size overflow, tag: " << MetadataTagToStringSafe(tag)
               << ", type: " << camera_metadata_type_names[type] << ", data_count: " << count
               << ", data size: " << data_size;
  }
}

// Walks the entries by index. The end is fixed at construction, so entries added or erased later
// are not accounted for; Clear on the metadata does no harm, as the iterator holds the old
// storage.
class NativeMetadataIterator : public MetadataIterator {
 public:
  NativeMetadataIterator(SharedStorage storage, size_t position)
      : storage_(std::move(storage)),
        position_(position),
        end_(get_camera_metadata_entry_count(storage_->metadata())) {}

  void Next() override {
    // Without this, Get would keep returning the entry of the previous position.
    current_.reset();
    ++position_;
  }

  bool Equals(const MetadataIterator& other) const override {
    const auto* peer = dynamic_cast<const NativeMetadataIterator*>(&other);
    // Iterators over a copy differ even at the same position, because the storage object is
    // compared and not its content.
    return peer != nullptr && peer->storage_ == storage_ && peer->position_ == position_;
  }

  const CameraMetadata::TagEntry& Get() override {
    // Get returns a reference, so the entry has to live in the iterator. It is built on the first
    // call at a position, which spares those who merely step past.
    if (!current_) {
      const camera_metadata_ro_entry_t entry = storage_->At(position_);
      current_.emplace(entry.tag, ShareValues(entry, storage_));
    }
    return *current_;
  }

  bool AtEnd() const override { return position_ == end_; }

 private:
  const SharedStorage storage_;
  std::optional<CameraMetadata::TagEntry> current_;
  size_t position_;
  const size_t end_;
};

// The cast is unchecked: callers must first have seen kNative as the implementation type.
const camera_metadata_t* BufferOf(const CameraMetadata& native) {
  return static_cast<const NativeCameraMetadata&>(native).GetRawCameraMetadata();
}

}  // namespace

NativeCameraMetadata::NativeCameraMetadata(SharedStorage storage) : storage_(std::move(storage)) {}

NativeCameraMetadata::NativeCameraMetadata() : storage_(MakeStorage(nullptr)) {}

NativeCameraMetadata::NativeCameraMetadata(size_t entry_capacity, size_t data_capacity)
    : storage_(MakeStorage(entry_capacity > 0 && data_capacity > 0
                               ? allocate_camera_metadata(entry_capacity, data_capacity)
                               : nullptr)) {}

// Only the buffer is cloned. The mutex and the finalized flag start afresh, so a copy of finalized
// metadata can be written to.
NativeCameraMetadata::NativeCameraMetadata(const NativeCameraMetadata& other)
    : storage_(MakeStorage(clone_camera_metadata(other.GetRawCameraMetadata()))) {}

NativeCameraMetadata::NativeCameraMetadata(const CameraMetadata& other) {
  if (other.GetImplementationType() == kNative) {
    storage_ = MakeStorage(clone_camera_metadata(BufferOf(other)));
    return;
  }
  // Both capacities are computed from the source up front, so the inserts below fit exactly,
  // provided that the source does not change meanwhile.
  storage_ = MakeStorage(allocate_camera_metadata(other.GetEntryCount(), GetRequiredDataCapacity(other)));
  for (const auto& [tag, entry] : other) {
    const InsertOrUpdateResult result = NativeCameraMetadata::InsertOrUpdate(tag, entry, other.GetTagType(tag));
    // kUpdated would mean that the source listed the tag twice and the second entry replaced the
    // first.
    CHECK(result == InsertOrUpdateResult::kInserted)
        << "Duplicated insertion is detected for tag " << MetadataTagToStringSafe(tag);
  }
}

// `other` gets a new storage without buffer instead of a null pointer, so its methods still work.
// The finalized flag is not carried over. No lock is taken, so no other thread may be using
// `other`.
NativeCameraMetadata::NativeCameraMetadata(NativeCameraMetadata&& other)
    : storage_(std::exchange(other.storage_, MakeStorage(nullptr))) {}

NativeCameraMetadata NativeCameraMetadata::Clone(const camera_metadata_t* raw) {
  return Adopt(clone_camera_metadata(raw));
}

// The storage takes ownership first and the entries are then dropped in place, so `raw` itself is
// modified. Clone does this to its copy and leaves the caller's buffer as it was.
NativeCameraMetadata NativeCameraMetadata::Adopt(camera_metadata_t* raw) {
  SharedStorage storage = MakeStorage(raw);
  storage->DropInvalidEntries();
  return NativeCameraMetadata(std::move(storage));
}

const camera_metadata_t* NativeCameraMetadata::GetRawCameraMetadata() const { return storage_->metadata(); }

// Unlike Clear, this takes the buffer out of the shared storage. Large entries handed out before
// still point into it, and the caller may free it at any time.
camera_metadata_t* NativeCameraMetadata::Release() {
  const MutexLock lock(mutex_);
  return storage_->Release();
}

int NativeCameraMetadata::Append(const NativeCameraMetadata& other) {
  const MutexLock lock(mutex_);
  CHECK(!finalized_) << "Append is called after the metadata is finalized";
  const camera_metadata_t* source = other.GetRawCameraMetadata();
  if (source == nullptr) return OK;

  const size_t entry_count = get_camera_metadata_entry_count(source);
  const size_t data_count = get_camera_metadata_data_count(source);
  // With no buffer yet there is no capacity to exceed, so one is made to the source's measure. An
  // existing buffer never grows, and too little room is fatal.
  if (storage_->metadata() == nullptr) {
    storage_ = MakeStorage(allocate_camera_metadata(entry_count, data_count));
  } else if (Overflows(storage_->metadata(), entry_count, data_count)) {
    LOG(ERROR) << "Dumping metadata to append...";
    LOG(ERROR) << MetadataToString(other);
    LOG(FATAL) << "Failed to append the metadata due to the size overflow";
  }
  return storage_->Append(source);
}

EntryVariant NativeCameraMetadata::GetEntry(uint32_t tag) const {
  const Place* place = storage_->Find(tag);
  if (place == nullptr) return {};
  return ShareValues(storage_->At(place->index), storage_);
}

// Returns 0 for an absent tag or another type, kNotCopied for values that are too large, and
// otherwise the number of values. An entry that exists but is empty also gives 0. Size counts
// bytes and count counts values: 8 and 1 for a single int64.
size_t NativeCameraMetadata::CopyInlineValues(uint32_t tag, int type, void* values) const {
  const Place* place = storage_->Find(tag);
  if (place == nullptr || place->type != type) return 0;
  if (place->size > kMaxInlineBytes) return kNotCopied;
  CopyValueBytes(values, place->values, place->size);
  return place->count;
}

// Answered from the platform's tag definitions and not from the buffer, so an absent tag has a
// type too.
int NativeCameraMetadata::GetTagType(uint32_t tag) const { return get_camera_metadata_tag_type(tag); }

bool NativeCameraMetadata::Exists(uint32_t tag) const { return storage_->Find(tag) != nullptr; }

size_t NativeCameraMetadata::GetEntryCount() const { return get_camera_metadata_entry_count(storage_->metadata()); }

bool NativeCameraMetadata::IsEmpty() const { return GetEntryCount() == 0; }

// Sums the plain value bytes without padding. One byte, seven int32 and one int64 make 1 + 28 + 8
// = 37, where GetRequiredDataCapacity gives 40.
size_t NativeCameraMetadata::GetDataSize() const {
  size_t size = 0;
  for (size_t index = 0; index < GetEntryCount(); ++index) {
    const camera_metadata_ro_entry_t entry = storage_->At(index);
    size += entry.count * camera_metadata_type_size[entry.type];
  }
  return size;
}

// Allowed after Finalize, and does not reset the flag, so later inserts are still fatal. Existing
// iterators and large entries keep the old storage alive.
void NativeCameraMetadata::Clear() {
  const MutexLock lock(mutex_);
  storage_ = MakeStorage(nullptr);
}

bool NativeCameraMetadata::Erase(uint32_t tag) {
  const MutexLock lock(mutex_);
  if (finalized_) FailOnWriteAfterFinalize("Erase", tag);
  const Place* place = storage_->Find(tag);
  if (place == nullptr) return false;
  // The platform closes the gap by moving later entries down, so indexes and iterators obtained
  // before no longer match.
  CHECK_EQ(storage_->Delete(place->index), OK) << "Unable to erase metadata entry " << PlatformTagText(tag);
  return true;
}

int NativeCameraMetadata::GetImplementationType() const { return kNative; }

void NativeCameraMetadata::Finalize() {
  const MutexLock lock(mutex_);
  finalized_ = true;
}

std::unique_ptr<MetadataIterator> NativeCameraMetadata::Begin() const {
  return std::make_unique<NativeMetadataIterator>(storage_, 0);
}

std::unique_ptr<MetadataIterator> NativeCameraMetadata::Find(uint32_t tag) const {
  const Place* place = storage_->Find(tag);
  // For an absent tag the position is the entry count, which is the iterator's end.
  return std::make_unique<NativeMetadataIterator>(storage_, place != nullptr ? place->index : GetEntryCount());
}

InsertOrUpdateResult NativeCameraMetadata::InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) {
  // Compares the entry with the type the caller states. Whether the tag accepts that type is
  // checked further down, in WriteThroughPlatform.
  CheckEntryHasType(entry, type);
  return NativeCameraMetadata::InsertOrUpdateRaw(tag, ToRawValues(entry));
}

InsertOrUpdateResult NativeCameraMetadata::InsertOrUpdateRaw(uint32_t tag, RawValues values) {
  const MutexLock lock(mutex_);
  if (finalized_) FailOnWriteAfterFinalize("InsertOrUpdate", tag);
  const Place* place = storage_->Find(tag);
  // The direct write is for a small entry whose type and count stay the same. It leaves the
  // buffer's layout alone, so it needs no capacity check and no platform call. One int64 over
  // another copies 8 bytes; two values over one take the other path.
  if (place == nullptr || place->type != values.type || place->count != values.count || place->size > kMaxInlineBytes) {
    return WriteThroughPlatform(tag, values);
  }
  CopyValueBytes(place->values, values.data, place->size);
  return InsertOrUpdateResult::kUpdated;
}

InsertOrUpdateResult NativeCameraMetadata::WriteThroughPlatform(uint32_t tag, RawValues values) {
  const auto [data, count, type] = values;
  // Comes before the sizes are computed and before a buffer is allocated, so an unknown tag or a
  // wrong type ends the process with nothing changed.
  CheckTagHasType(tag, get_camera_metadata_tag_type(tag), type);
  if (storage_->metadata() == nullptr) {
    storage_ = MakeStorage(allocate_camera_metadata(1, calculate_camera_metadata_entry_data_size(type, count)));
  }
  const camera_metadata_t* buffer = storage_->metadata();
  // An update that changes the size moves data within the buffer before copying, which could shift
  // the source values from under `data`.
  if (LiesInside(data, buffer)) LOG(FATAL) << "Update attempted with data from the same metadata buffer!";

  // Looked up here because the storage may just have been replaced.
  const Place* place = storage_->Find(tag);
  const bool is_new = place == nullptr;
  // An entry that keeps its count or shrinks needs no further room: two values over seven skip the
  // check.
  if (is_new || place->count < count) CheckRoomForEntry(buffer, is_new, tag, type, count);
  const int result = is_new ? storage_->Add(tag, data, count) : storage_->Update(place->index, data, count);
  if (result != OK) {
    // Platform results are negated errno values, hence the sign change for strerror.
    LOG(FATAL) << "Unable to insert/update metadata entry " << PlatformTagText(tag) << ": " << std::strerror(-result)
               << "(" << result << ")";
  }
  return is_new ? InsertOrUpdateResult::kInserted : InsertOrUpdateResult::kUpdated;
}

// A native source already knows its packed data count. For others the padded sizes are added up: a
// byte adds 0, seven int32 add 32 and an int64 adds 8, so 40 in total.
size_t GetRequiredDataCapacity(const CameraMetadata& metadata) {
  if (metadata.GetImplementationType() == CameraMetadata::kNative) {
    return get_camera_metadata_data_count(BufferOf(metadata));
  }
  size_t capacity = 0;
  ForEachEntry(metadata, [&](uint32_t, RawValues values) {
    capacity += calculate_camera_metadata_entry_data_size(values.type, values.count);
  });
  return capacity;
}

}  // namespace rezaz
