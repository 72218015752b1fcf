#include "rezaz/metadata/aggregate_metadata.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/raw_values.h"

namespace rezaz {

AggregateMetadata::AggregateMetadata(std::unique_ptr<CameraMetadata> inner,
                                     const rezaz_vendor_tags::VendorTagMap* vendor_tag_map)
    : inner_(std::move(inner)), vendor_tag_map_(vendor_tag_map) {}

void AggregateMetadata::Add(std::shared_ptr<const CameraMetadata> metadata, bool skip_flagged_vendor_tags,
                            MergePolicy policy) {
  CHECK(metadata != nullptr);
  ForEachEntry(*metadata, [&](uint32_t tag, RawValues values) {
    CHECK(tag != kInvalidMetadataTag) << "Added metadata contains invalid tag";
    if (skip_flagged_vendor_tags && IsDebugTag(tag)) return;
    if (policy == MergePolicy::kKeepExisting && Exists(tag)) return;
    const InsertOrUpdateResult result = inner_->InsertOrUpdateRaw(tag, values);
    if (policy == MergePolicy::kUnique && result == InsertOrUpdateResult::kUpdated) {
      LOG(FATAL) << MetadataTagToStringSafe(tag) << " already exists.";
    }
  });
}

bool AggregateMetadata::IsDebugTag(uint32_t tag) const {
  const auto info = vendor_tag_map_->find(tag);
  return info != vendor_tag_map_->end() && info->second.is_debug;
}

void ForEachEntry(const CameraMetadata& metadata, absl::FunctionRef<void(uint32_t tag, RawValues values)> visit) {
  switch (metadata.GetImplementationType()) {
    case CameraMetadata::kStandalone: return static_cast<const CameraMetadataImplementation&>(metadata).ForEach(visit);
    case CameraMetadata::kAggregate:
      return ForEachEntry(static_cast<const AggregateMetadata&>(metadata).inner(), visit);
    default:
      for (const auto& [tag, entry] : metadata) visit(tag, ToRawValues(entry));
  }
}

}  // namespace rezaz
