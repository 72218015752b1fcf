// The geometry of a camera while it took a frame, as applications get it with the result.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/metadata/metadata_source.h"

namespace rezaz {

struct CameraModelData : MetadataSource {
  std::array<float, 5> intrinsic_calibration{};  // fx, fy, cx, cy, skew; pixels
  std::array<float, 5> distortion{};
  std::array<float, 4> pose_rotation{};  // quaternion
  std::array<float, 3> pose_translation{};

  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;
};

}  // namespace rezaz
