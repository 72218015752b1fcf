/*
 * Answers an empty tag set for null metadata, which the constructor allows.
 */
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

absl::flat_hash_set<uint32_t> SharedMetadataSource::GetMetadataTags() const {
  if (metadata_ == nullptr) return {};
  return GetTagsFromMetadata(*metadata_);
}

}  // namespace rezaz
