// Metadata merged from several sources, such as the result of a request from what each node reported.
// Built by one thread, then read.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "absl/functional/function_ref.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {

// What happens to a tag that an earlier source has supplied.
enum class MergePolicy {
  kOverwrite = 0,
  kUnique = 1,  // fatal
  kKeepExisting = 2,
};

class AggregateMetadata : public CameraMetadata {
 public:
  // `inner` holds the merged entries. `vendor_tag_map` tells which tags are for debugging and must outlive this object.
  AggregateMetadata(std::unique_ptr<CameraMetadata> inner, const rezaz_vendor_tags::VendorTagMap* vendor_tag_map);

  // Copies the entries of one source, without the debug-only vendor tags when `skip_flagged_vendor_tags` is set.
  void Add(std::shared_ptr<const CameraMetadata> metadata, bool skip_flagged_vendor_tags, MergePolicy policy);

  const CameraMetadata& inner() const { return *inner_; }

  EntryVariant GetEntry(uint32_t tag) const override { return inner_->GetEntry(tag); }
  int GetTagType(uint32_t tag) const override { return inner_->GetTagType(tag); }
  bool Exists(uint32_t tag) const override { return inner_->Exists(tag); }
  size_t GetEntryCount() const override { return inner_->GetEntryCount(); }
  bool IsEmpty() const override { return inner_->IsEmpty(); }
  size_t GetDataSize() const override { return inner_->GetDataSize(); }
  void Clear() override { inner_->Clear(); }
  bool Erase(uint32_t tag) override { return inner_->Erase(tag); }
  int GetImplementationType() const override { return kAggregate; }
  void Finalize() override { inner_->Finalize(); }
  std::unique_ptr<MetadataIterator> Begin() const override { return inner_->Begin(); }
  std::unique_ptr<MetadataIterator> Find(uint32_t tag) const override { return inner_->Find(tag); }
  InsertOrUpdateResult InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) override {
    return inner_->InsertOrUpdate(tag, entry, type);
  }
  InsertOrUpdateResult InsertOrUpdateRaw(uint32_t tag, RawValues values) override {
    return inner_->InsertOrUpdateRaw(tag, values);
  }
  size_t CopyInlineValues(uint32_t tag, int type, void* values) const override {
    return inner_->CopyInlineValues(tag, type, values);
  }

 private:
  bool IsDebugTag(uint32_t tag) const;

  std::unique_ptr<CameraMetadata> inner_;
  const rezaz_vendor_tags::VendorTagMap* vendor_tag_map_;
};

// For whoever reads all entries of every frame's metadata: where it was built by nodes, spares the copy that an
// iterator makes of each. `visit` may then run under the metadata's lock, so of that object it must call GetTagType
// only.
void ForEachEntry(const CameraMetadata& metadata, absl::FunctionRef<void(uint32_t tag, RawValues values)> visit);

}  // namespace rezaz
