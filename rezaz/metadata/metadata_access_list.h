// The tags that a reader declares it reads, such as a node for its request input:
//
//   MetadataAccessList({ANDROID_CONTROL_MODE, ANDROID_CONTROL_AF_MODE})

#pragma once

#include <cstdint>
#include <optional>

#include "absl/container/flat_hash_set.h"
#include "platform/android/metadata/camera_metadata_tags.h"

namespace rezaz {

// What a later request may change in an earlier one under the zoom settings override.
inline constexpr uint32_t kOverridableTags[] = {ANDROID_SCALER_CROP_REGION, ANDROID_CONTROL_ZOOM_RATIO,
                                                ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_AF_REGIONS,
                                                ANDROID_CONTROL_AWB_REGIONS};

struct MetadataAccessList {
  // Every tag.
  MetadataAccessList() = default;
  explicit MetadataAccessList(absl::flat_hash_set<uint32_t> tags, bool allows_override = true);

  bool IsAccessible(uint32_t tag) const { return !tags.has_value() || tags->contains(tag); }

  std::optional<absl::flat_hash_set<uint32_t>> tags;  // absent: every tag
  bool has_overridable_tags = false;                  // the set holds one of kOverridableTags
  bool allows_override = true;                        // false: the reader always gets the request as it was sent
};

}  // namespace rezaz
