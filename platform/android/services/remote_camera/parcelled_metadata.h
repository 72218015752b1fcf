// Metadata as it crosses between devices: the size of a blob, its kind (0), the blob, and where in it the metadata
// begins.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/android/metadata/camera_metadata.h"

namespace platform {

struct MetadataDeleter {
  void operator()(camera_metadata_t* metadata) const { free_camera_metadata(metadata); }
};
using MetadataPtr = std::unique_ptr<camera_metadata_t, MetadataDeleter>;

std::vector<uint8_t> ParcelMetadata(const camera_metadata_t* metadata);

// Null for bytes that hold none.
MetadataPtr UnparcelMetadata(const std::vector<uint8_t>& bytes);

}  // namespace platform
