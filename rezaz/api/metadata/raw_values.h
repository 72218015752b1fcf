// For the metadata stores, which keep bytes: the ways between an entry and its untyped values.

#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>

#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

// Points into `entry`. No entry gives kNoMetadataType.
RawValues ToRawValues(const CameraMetadata::EntryVariant& entry);

// Values that do not fit inline stay where they are when `owner` keeps them alive, and are copied otherwise.
CameraMetadata::EntryVariant ToEntryVariant(RawValues values, std::shared_ptr<const void> owner = nullptr);

// Most entries hold one value, which is not worth the call that a copy of unknown length takes.
inline void CopyValueBytes(void* to, const void* from, size_t size) {
  if (size == sizeof(int32_t)) {
    std::memcpy(to, from, sizeof(int32_t));
  } else if (size == sizeof(uint8_t)) {
    std::memcpy(to, from, sizeof(uint8_t));
  } else if (size > 0) {
    std::memcpy(to, from, size);
  }
}

}  // namespace rezaz
