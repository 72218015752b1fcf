// The size of the thumbnail that a request wants in its JPEG.
#pragma once

#include <algorithm>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

// Empty when it wants none, or one of a size that no 4:2:0 thumbnail can have. The settings may be null.
inline std::optional<Size> ReadThumbnailSize(const CameraMetadata* settings) {
  constexpr int32_t kMaxSide = 2048;  // far beyond what an EXIF segment holds
  if (settings == nullptr) return std::nullopt;
  const auto sides = settings->GetEntryData<int32_t>(ANDROID_JPEG_THUMBNAIL_SIZE);
  const auto is_possible = [](int32_t side) { return side > 0 && side <= kMaxSide && side % 2 == 0; };
  if (sides.size() != 2 || !std::ranges::all_of(sides, is_possible)) return std::nullopt;
  return Size{sides[0], sides[1]};
}

}  // namespace rezaz
