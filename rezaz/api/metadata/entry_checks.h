// The fatal checks with which every metadata store guards a write.

#pragma once

#include <cstdint>

#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

// There must be an entry, and of `type` unless that is kNoMetadataType.
void CheckEntryHasType(const CameraMetadata::EntryVariant& entry, int type);

// The tag must be known, and declared with the type that is about to be written.
void CheckTagHasType(uint32_t tag, int tag_type, int expected_type);

}  // namespace rezaz
