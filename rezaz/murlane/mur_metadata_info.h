// The tags under which data goes to and comes from the nodes of the capture-pipeline library.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/algorithms/murlane/murlane.h"

namespace rezaz {

namespace mur_tags {

inline constexpr CameraMetadataTagId kCameraId = 13;
inline constexpr CameraMetadataTagId kActiveSensorArraySize = 24;
inline constexpr CameraMetadataTagId kTotalGain = 60;
inline constexpr CameraMetadataTagId kScalerCropRegion = 61;
inline constexpr CameraMetadataTagId kProductId = 218;

}  // namespace mur_tags

// What the program sends as mur_tags::kProductId. The library has one set of parameters, so this is the first.
inline constexpr uint32_t kMurProductId = 0;

struct MurMetadataInfo {
  std::string_view name;
  MetadataType type;
  uint32_t max_count;  // of values in one item
};

// Fatal for a tag that does not exist.
const MurMetadataInfo& GetMurMetadataInfo(CameraMetadataTagId tag);

}  // namespace rezaz
