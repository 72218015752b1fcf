// The fatal checks with which every metadata store guards a write.

#pragma once

#include <cstdint>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

// There must be an entry, and of `type` unless that is kNoMetadataType.
inline void CheckEntryHasType(const CameraMetadata::EntryVariant& entry, int type) {
  const int entry_type = GetEntryType(entry);
  if (entry_type == kNoMetadataType || (type != kNoMetadataType && type != entry_type)) [[unlikely]] {
    LOG(FATAL) << "Invalid entry variant for the given type";
  }
}

// The tag must be known, and declared with the type that is about to be written.
void CheckTagHasType(uint32_t tag, int tag_type, int expected_type);

// Out of line, so that a write does not set up the message that it hardly ever needs.
[[noreturn]] void FailOnWriteAfterFinalize(const char* operation, uint32_t tag);

}  // namespace rezaz
