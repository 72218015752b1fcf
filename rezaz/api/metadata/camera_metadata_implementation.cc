/*
 * Stores metadata as a vector of slots in insertion order, with a hash map from each tag to its
 * index in that vector; one mutex guards both, and they must change together. A write goes through
 * InsertOrUpdateRaw, which overwrites the tag's slot or has Insert append one. Readers get copies
 * of small values and shared ownership of large ones, so what they hold stays valid after the lock
 * is released. After Finalize, inserting, updating and erasing are fatal.
 */
#include "rezaz/api/metadata/camera_metadata_implementation.h"

#include <cstring>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/entry_checks.h"
#include "rezaz/api/metadata/raw_values.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using EntryVariant = CameraMetadata::EntryVariant;

// The memory of large values, aligned for every type.
struct alignas(int64_t) Word {
  std::byte bytes[sizeof(int64_t)];
};

}  // namespace

// Always a copy: a large entry may point into a platform buffer that changes later.
void CameraMetadataImplementation::Slot::Assign(RawValues values) {
  type = values.type;
  count = values.count;
  size = static_cast<uint32_t>(values.size_in_bytes());
  // Counts whole words, with one extra to cover a remainder: 25 bytes take 25 / 8 + 1 = 4 words.
  // The memory stays uninitialized because the copy follows at once.
  const auto large = size > kMaxInlineBytes ? std::make_shared_for_overwrite<Word[]>(size / sizeof(Word) + 1) : nullptr;
  CopyValueBytes(large != nullptr ? static_cast<void*>(large.get()) : inline_values, values.data, size);
  // Swaps the block instead of writing into it, as readers may still share the old one. Null for
  // small values, which makes values() choose the inline bytes.
  large_values = large;
}

// Passing the owner lets a large entry share the block rather than copy it under the lock.
EntryVariant CameraMetadataImplementation::Slot::ToEntry() const { return ToEntryVariant(values(), large_values); }

// Holds a position and a copy of the entry there, so that other threads may write meanwhile.
class CameraMetadataImplementation::Iterator : public MetadataIterator {
 public:
  // `metadata` is locked by the caller.
  Iterator(const CameraMetadataImplementation& metadata, size_t position) : metadata_(metadata), position_(position) {
    Load();
  }

  void Next() override {
    ++position_;
    // Taken only for the load; position_ belongs to this iterator alone.
    const MutexLock lock(metadata_.mutex_);
    Load();
  }

  bool Equals(const MetadataIterator& other) const override {
    const auto* peer = dynamic_cast<const Iterator*>(&other);
    if (peer == nullptr || &peer->metadata_ != &metadata_) return false;
    // All end positions are equal, whatever their index, since the store may have grown or shrunk
    // between them.
    return AtEnd() ? peer->AtEnd() : peer->position_ == position_;
  }

  const TagEntry& Get() override { return current_; }
  bool AtEnd() const override { return current_.tag == kInvalidMetadataTag; }

 private:
  void Load() {
    metadata_.mutex_.AssertHeld();
    const std::vector<Slot>& slots = metadata_.entries_;
    current_ = position_ < slots.size() ? TagEntry{slots[position_].tag, slots[position_].ToEntry()} : TagEntry();
  }

  const CameraMetadataImplementation& metadata_;
  // An index, which stays usable when entries_ reallocates, unlike a pointer or a vector iterator.
  size_t position_;
  TagEntry current_;
};

CameraMetadataImplementation::CameraMetadataImplementation(size_t expected_entries) {
  entries_.reserve(expected_entries);
  positions_.reserve(expected_entries);
}

EntryVariant CameraMetadataImplementation::GetEntry(uint32_t tag) const {
  const MutexLock lock(mutex_);
  const auto position = positions_.find(tag);
  if (position == positions_.end()) return {};
  return entries_[position->second].ToEntry();
}

// Answers 0 both for an absent tag and for another type, which GetEntryData turns into an empty
// entry. After kNotCopied the caller takes the lock again in GetEntry, so the entry may have
// changed in between.
size_t CameraMetadataImplementation::CopyInlineValues(uint32_t tag, int type, void* values) const {
  const MutexLock lock(mutex_);
  const auto position = positions_.find(tag);
  if (position == positions_.end()) return 0;
  const Slot& slot = entries_[position->second];
  if (slot.type != type) return 0;
  if (slot.size > kMaxInlineBytes) return kNotCopied;
  // Copies all 24 bytes whatever the count, as a fixed length needs no loop. `values` must have
  // room for them, and those past the count mean nothing.
  std::memcpy(values, slot.inline_values, kMaxInlineBytes);
  return slot.count;
}

void CameraMetadataImplementation::ForEach(absl::FunctionRef<void(uint32_t tag, RawValues values)> visit) const {
  const MutexLock lock(mutex_);
  // The values point into the slot itself, so `visit` must copy what it wants to keep.
  for (const Slot& slot : entries_) visit(slot.tag, slot.values());
}

// Insert calls this with mutex_ held, so it must not lock; it reads no guarded member.
int CameraMetadataImplementation::GetTagType(uint32_t tag) const {
  if (tag >= platform::kFirstVendorTag) {
    const rezaz_vendor_tags::VendorTagMap& vendor_tags = *rezaz_vendor_tags::GetTagMap();
    if (const auto info = vendor_tags.find(tag); info != vendor_tags.end()) return info->second.type;
  }
  return get_camera_metadata_tag_type(tag);
}

bool CameraMetadataImplementation::Exists(uint32_t tag) const {
  const MutexLock lock(mutex_);
  return positions_.contains(tag);
}

size_t CameraMetadataImplementation::GetEntryCount() const {
  const MutexLock lock(mutex_);
  return entries_.size();
}

bool CameraMetadataImplementation::IsEmpty() const { return GetEntryCount() == 0; }

size_t CameraMetadataImplementation::GetDataSize() const {
  const MutexLock lock(mutex_);
  size_t size = 0;
  for (const Slot& slot : entries_) size += slot.size;
  return size;
}

void CameraMetadataImplementation::Clear() {
  const MutexLock lock(mutex_);
  entries_.clear();
  positions_.clear();
}

bool CameraMetadataImplementation::Erase(uint32_t tag) {
  const MutexLock lock(mutex_);
  if (finalized_) FailOnWriteAfterFinalize("Erase", tag);
  const auto erased = positions_.extract(tag);
  if (erased.empty()) return false;
  entries_.erase(entries_.begin() + erased.mapped());
  // Closes the gap in the index: with tags at 0, 1 and 2, erasing the one at 1 moves the last to
  // 1. This makes Erase linear in the number of entries.
  for (auto& [other_tag, position] : positions_) {
    if (position > erased.mapped()) --position;
  }
  return true;
}

void CameraMetadataImplementation::Finalize() {
  const MutexLock lock(mutex_);
  finalized_ = true;
}

std::unique_ptr<MetadataIterator> CameraMetadataImplementation::Begin() const {
  const MutexLock lock(mutex_);
  // The constructor loads the first entry and needs the lock held here.
  return std::make_unique<Iterator>(*this, 0);
}

std::unique_ptr<MetadataIterator> CameraMetadataImplementation::Find(uint32_t tag) const {
  const MutexLock lock(mutex_);
  const auto position = positions_.find(tag);
  // The size is one past the last slot, which the iterator loads as its end.
  return std::make_unique<Iterator>(*this, position != positions_.end() ? position->second : entries_.size());
}

InsertOrUpdateResult CameraMetadataImplementation::InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) {
  CheckEntryHasType(entry, type);
  // The qualified name bypasses virtual dispatch, so an override of InsertOrUpdateRaw that
  // forwards to InsertOrUpdate cannot recurse.
  return CameraMetadataImplementation::InsertOrUpdateRaw(tag, ToRawValues(entry));
}

InsertOrUpdateResult CameraMetadataImplementation::InsertOrUpdateRaw(uint32_t tag, RawValues values) {
  const MutexLock lock(mutex_);
  if (finalized_) FailOnWriteAfterFinalize("InsertOrUpdate", tag);
  const auto position = positions_.find(tag);
  if (position == positions_.end()) return Insert(tag, values);

  Slot& slot = entries_[position->second];
  // Insert has checked the slot's type against the tag, so a comparison of two numbers spares the
  // lookup of the declared type.
  if (slot.type != values.type) CheckTagHasType(tag, slot.type, values.type);
  // Equal type and count mean equal size, so 3 floats (12 bytes) are overwritten in place. 10
  // floats (40 bytes) get a new block even when the count is unchanged, because readers may share
  // the old one.
  if (slot.count == values.count && slot.size <= kMaxInlineBytes) {
    CopyValueBytes(slot.inline_values, values.data, slot.size);
  } else {
    slot.Assign(values);
  }
  return InsertOrUpdateResult::kUpdated;
}

InsertOrUpdateResult CameraMetadataImplementation::Insert(uint32_t tag, RawValues values) {
  // Comes before any change to the containers.
  CheckTagHasType(tag, GetTagType(tag), values.type);
  // Must precede emplace_back: the size before the append is the index of the new slot.
  positions_.emplace(tag, entries_.size());
  entries_.emplace_back(tag).Assign(values);
  return InsertOrUpdateResult::kInserted;
}

}  // namespace rezaz
