#include "rezaz/core/data_types/af_frame_data.h"

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {

std::optional<std::vector<uint8_t>> AfFrameData::FromMetadata(const CameraMetadata* metadata) {
  if (metadata == nullptr) return std::nullopt;
  const auto blob = metadata->GetEntryData<uint8_t>(rezaz_vendor_tags::kAfFrameBlob);
  return blob.empty() ? std::nullopt : std::optional(std::vector(blob.begin(), blob.end()));
}

float AfFrameData::focus_distance() const {
  return metadata != nullptr ? metadata->GetFirst<float>(ANDROID_LENS_FOCUS_DISTANCE).value_or(0) : 0;
}

absl::flat_hash_set<uint32_t> AfFrameData::GetMetadataTags() const {
  return metadata != nullptr ? GetTagsFromMetadata(*metadata) : absl::flat_hash_set<uint32_t>();
}

}  // namespace rezaz
