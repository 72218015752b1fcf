// A payload that can show itself as metadata. A frame that carries one answers AsMetadata and GetMetadataTags from it.

#pragma once

#include <cstdint>
#include <memory>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

class MetadataSource {
 public:
  virtual ~MetadataSource() = default;

  // May be null, and may block: a shutter notification waits for its time stamp.
  virtual std::shared_ptr<const CameraMetadata> GetMetadata() const = 0;

  // What GetMetadata can hold.
  virtual absl::flat_hash_set<uint32_t> GetMetadataTags() const = 0;
};

}  // namespace rezaz
