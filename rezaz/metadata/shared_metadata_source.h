// What a node sends on a metadata port: metadata that frames share, and the camera it tells about.

#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/metadata/metadata_source.h"

namespace rezaz {

class SharedMetadataSource : public MetadataSource {
 public:
  // `metadata` may be null.
  SharedMetadataSource(CameraId camera_id, std::shared_ptr<const CameraMetadata> metadata)
      : camera_id_(camera_id), metadata_(std::move(metadata)) {}

  const CameraId& camera_id() const { return camera_id_; }
  std::shared_ptr<const CameraMetadata> GetMetadata() const override { return metadata_; }
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

 private:
  CameraId camera_id_;
  std::shared_ptr<const CameraMetadata> metadata_;
};

}  // namespace rezaz
