#include "rezaz/api/metadata/camera_metadata_implementation.h"

#include <cstring>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/entry_checks.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using EntryVariant = CameraMetadata::EntryVariant;

EntryVariant CopyValues(std::monostate) { return {}; }

// A large entry may point into a platform buffer that changes later.
template <typename T>
EntryVariant CopyValues(const CameraMetadata::Entry<T>& entry) {
  return EntryVariant(std::in_place_type<CameraMetadata::Entry<T>>, entry.size(), entry.data());
}

size_t CopyIfInline(std::monostate, void*) { return 0; }

template <typename T>
size_t CopyIfInline(const CameraMetadata::Entry<T>& entry, void* values) {
  if (entry.size() > entry.kMaxInlineCount) return CameraMetadata::kNotCopied;
  std::memcpy(values, entry.data(), CameraMetadata::kMaxInlineBytes);
  return entry.size();
}

void Overwrite(std::monostate, EntryVariant&) {}

template <typename T>
void Overwrite(const CameraMetadata::Entry<T>& entry, EntryVariant& stored) {
  std::get<CameraMetadata::Entry<T>>(stored) = CameraMetadata::Entry<T>(entry.size(), entry.data());
}

}  // namespace

// Holds a position and a copy of the entry there, so that other threads may write meanwhile.
class CameraMetadataImplementation::Iterator : public MetadataIterator {
 public:
  // `metadata` is locked by the caller.
  Iterator(const CameraMetadataImplementation& metadata, size_t position) : metadata_(metadata), position_(position) {
    Load();
  }

  void Next() override {
    ++position_;
    const std::lock_guard lock(metadata_.mutex_);
    Load();
  }

  bool Equals(const MetadataIterator& other) const override {
    const auto* peer = dynamic_cast<const Iterator*>(&other);
    if (peer == nullptr || &peer->metadata_ != &metadata_) return false;
    return AtEnd() ? peer->AtEnd() : peer->position_ == position_;
  }

  const TagEntry& Get() override { return current_; }
  bool AtEnd() const override { return current_.tag == kInvalidMetadataTag; }

 private:
  void Load() { current_ = position_ < metadata_.entries_.size() ? metadata_.entries_[position_] : TagEntry(); }

  const CameraMetadataImplementation& metadata_;
  size_t position_;
  TagEntry current_;
};

CameraMetadataImplementation::CameraMetadataImplementation(size_t expected_entries) {
  entries_.reserve(expected_entries);
  positions_.reserve(expected_entries);
}

EntryVariant CameraMetadataImplementation::GetEntry(uint32_t tag) const {
  const std::lock_guard lock(mutex_);
  const auto position = positions_.find(tag);
  if (position == positions_.end()) return {};
  return entries_[position->second].entry;
}

size_t CameraMetadataImplementation::CopyInlineValues(uint32_t tag, int type, void* values) const {
  const std::lock_guard lock(mutex_);
  const auto position = positions_.find(tag);
  if (position == positions_.end()) return 0;
  const EntryVariant& entry = entries_[position->second].entry;
  if (GetEntryType(entry) != type) return 0;
  return std::visit([values](const auto& stored) { return CopyIfInline(stored, values); }, entry);
}

int CameraMetadataImplementation::GetTagType(uint32_t tag) const {
  if (tag >= platform::kFirstVendorTag) {
    const rezaz_vendor_tags::VendorTagMap& vendor_tags = *rezaz_vendor_tags::GetTagMap();
    if (const auto info = vendor_tags.find(tag); info != vendor_tags.end()) return info->second.type;
  }
  return get_camera_metadata_tag_type(tag);
}

bool CameraMetadataImplementation::Exists(uint32_t tag) const {
  const std::lock_guard lock(mutex_);
  return positions_.contains(tag);
}

size_t CameraMetadataImplementation::GetEntryCount() const {
  const std::lock_guard lock(mutex_);
  return entries_.size();
}

bool CameraMetadataImplementation::IsEmpty() const { return GetEntryCount() == 0; }

size_t CameraMetadataImplementation::GetDataSize() const {
  const std::lock_guard lock(mutex_);
  size_t size = 0;
  for (const TagEntry& item : entries_) size += GetEntryDataSize(item.entry);
  return size;
}

void CameraMetadataImplementation::Clear() {
  const std::lock_guard lock(mutex_);
  entries_.clear();
  positions_.clear();
}

bool CameraMetadataImplementation::Erase(uint32_t tag) {
  const std::lock_guard lock(mutex_);
  CHECK(!finalized_) << "Erase is called after the metadata is finalized, tag: " << MetadataTagToStringSafe(tag);
  const auto erased = positions_.extract(tag);
  if (erased.empty()) return false;
  entries_.erase(entries_.begin() + erased.mapped());
  for (auto& [other_tag, position] : positions_) {
    if (position > erased.mapped()) --position;
  }
  return true;
}

void CameraMetadataImplementation::Finalize() {
  const std::lock_guard lock(mutex_);
  finalized_ = true;
}

std::unique_ptr<MetadataIterator> CameraMetadataImplementation::Begin() const {
  const std::lock_guard lock(mutex_);
  return std::make_unique<Iterator>(*this, 0);
}

std::unique_ptr<MetadataIterator> CameraMetadataImplementation::Find(uint32_t tag) const {
  const std::lock_guard lock(mutex_);
  const auto position = positions_.find(tag);
  return std::make_unique<Iterator>(*this, position != positions_.end() ? position->second : entries_.size());
}

InsertOrUpdateResult CameraMetadataImplementation::InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) {
  CheckEntryHasType(entry, type);
  const std::lock_guard lock(mutex_);
  CHECK(!finalized_) << "InsertOrUpdate is called after the metadata is finalized, tag: "
                     << MetadataTagToStringSafe(tag);
  const auto position = positions_.find(tag);
  if (position == positions_.end()) {
    CheckTagHasType(tag, GetTagType(tag), GetEntryType(entry));
    positions_.emplace(tag, entries_.size());
    entries_.push_back({tag, std::visit([](const auto& values) { return CopyValues(values); }, entry)});
    return InsertOrUpdateResult::kInserted;
  }
  EntryVariant& stored = entries_[position->second].entry;
  if (stored.index() != entry.index()) CheckTagHasType(tag, GetEntryType(stored), GetEntryType(entry));
  std::visit([&stored](const auto& values) { Overwrite(values, stored); }, entry);
  return InsertOrUpdateResult::kUpdated;
}

}  // namespace rezaz
