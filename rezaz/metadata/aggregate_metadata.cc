#include "rezaz/metadata/aggregate_metadata.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

AggregateMetadata::AggregateMetadata(std::unique_ptr<CameraMetadata> inner,
                                     const rezaz_vendor_tags::VendorTagMap* vendor_tag_map)
    : inner_(std::move(inner)), vendor_tag_map_(vendor_tag_map) {}

void AggregateMetadata::Add(std::shared_ptr<const CameraMetadata> metadata, bool skip_flagged_vendor_tags,
                            MergePolicy policy) {
  CHECK(metadata != nullptr);
  for (const auto position = metadata->Begin(); !position->AtEnd(); position->Next()) {
    const auto& [tag, entry] = position->Get();
    CHECK(tag != kInvalidMetadataTag) << "Added metadata contains invalid tag";
    if (skip_flagged_vendor_tags && IsDebugTag(tag)) continue;
    if (policy == MergePolicy::kKeepExisting && Exists(tag)) continue;
    const InsertOrUpdateResult result = inner_->InsertOrUpdate(tag, entry, kNoMetadataType);
    if (policy == MergePolicy::kUnique && result == InsertOrUpdateResult::kUpdated) {
      LOG(FATAL) << MetadataTagToStringSafe(tag) << " already exists.";
    }
  }
}

bool AggregateMetadata::IsDebugTag(uint32_t tag) const {
  const auto info = vendor_tag_map_->find(tag);
  return info != vendor_tag_map_->end() && info->second.is_debug;
}

}  // namespace rezaz
