// Metadata as the bytes that cross to and from a remote camera: a marshalled parcel in which the metadata lies as the
// platform writes it, that is the size of a blob, its kind, the blob, and where in it the metadata begins.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Null metadata becomes a blob of size 0.
StatusOr<std::vector<uint8_t>> SerializeMetadata(const camera_metadata_t* metadata);
StatusOr<std::vector<uint8_t>> SerializeMetadata(const CameraMetadata& metadata);

// The bytes may come from anywhere. Entries with a tag that is unknown here, or of another type than their tag's, are
// left out: a vendor tag of another device means nothing on this one.
StatusOr<std::shared_ptr<CameraMetadata>> DeserializeMetadata(const std::vector<uint8_t>& bytes);

}  // namespace rezaz
