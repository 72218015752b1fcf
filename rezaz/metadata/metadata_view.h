// Read access to the declared tags of metadata that others share. Nodes get views instead of the producer's metadata,
// so that one that asks for a tag it did not declare, or tries to write, ends the process at once.
// Copies no data and adds no lock.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/metadata/metadata_access_list.h"

namespace rezaz {

class MetadataView : public CameraMetadata {
 public:
  explicit MetadataView(std::shared_ptr<const CameraMetadata> source, MetadataAccessList access_list = {});

  // For whoever makes a view of every request: the list is shared, not copied. Null allows every tag.
  MetadataView(std::shared_ptr<const CameraMetadata> source, std::shared_ptr<const MetadataAccessList> access_list);

  EntryVariant GetEntry(uint32_t tag) const override;
  int GetTagType(uint32_t tag) const override;
  bool Exists(uint32_t tag) const override;
  size_t GetEntryCount() const override;
  bool IsEmpty() const override;
  size_t GetDataSize() const override;
  void Clear() override;
  bool Erase(uint32_t tag) override;
  int GetImplementationType() const override;
  void Finalize() override;
  std::unique_ptr<MetadataIterator> Begin() const override;
  std::unique_ptr<MetadataIterator> Find(uint32_t tag) const override;
  InsertOrUpdateResult InsertOrUpdate(uint32_t tag, const EntryVariant& entry, int type) override;
  size_t CopyInlineValues(uint32_t tag, int type, void* values) const override;

 private:
  void CheckAccess(uint32_t tag) const;
  bool SourceHas(uint32_t tag) const;

  std::shared_ptr<const CameraMetadata> source_;
  std::shared_ptr<const MetadataAccessList> shared_access_list_;  // null: every tag
  const MetadataAccessList& access_list_;
};

}  // namespace rezaz
