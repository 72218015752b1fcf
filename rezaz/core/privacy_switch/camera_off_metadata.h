// The result of a frame that no camera has taken: neutral values for what every result should hold.
#pragma once

#include <memory>

#include "rezaz/api/metadata/metadata_source.h"

namespace rezaz {

class CameraOffMetadataSource : public MetadataSource {
 public:
  // The same object every time.
  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override { return GetTagsFromMetadata(*GetMetadata()); }
};

}  // namespace rezaz
