// The C interface of the graphics mapper, through which vendor metadata of a buffer is reached.
//
// Metadata types:
//   "android.hardware.graphics.common.StandardMetadataType", 12
//       The compression: the type's name, 12, the name of the enumeration, the value (0: none).
//       Numbers are int64; a name is its int64 length and its text.
//   "android.hardware.graphics.common.OrlexMetadataType", 0x7FFFFFFFFFFF0002
//       Of a compressed buffer only. Four int64 a plane: header offset and size, pixel offset and
//       size.
//   "android.hardware.graphics.common.OrlexMetadataType", 0x7FFFFFFFFFFF0005
//       Write only: eight bytes that are kept with the buffer.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/android/native_handle.h"

enum AIMapper_Error : int32_t {
  AIMAPPER_ERROR_NONE = 0,
  AIMAPPER_ERROR_BAD_BUFFER = 2,
  AIMAPPER_ERROR_BAD_VALUE = 3,
  AIMAPPER_ERROR_NO_RESOURCES = 5,
  AIMAPPER_ERROR_UNSUPPORTED = 7,
};

struct AIMapper_MetadataType {
  const char* name;
  int64_t value;
};

struct AIMapperV5 {
  // The size of the value in bytes, or a negated AIMapper_Error. Nothing is written when
  // `destination` is null or too small.
  int32_t (*getMetadata)(buffer_handle_t buffer, AIMapper_MetadataType type, void* destination, size_t size);
  AIMapper_Error (*setMetadata)(buffer_handle_t buffer, AIMapper_MetadataType type, const void* source, size_t size);
};

struct AIMapper {
  uint32_t version;  // 5
  AIMapperV5 v5;
};

extern "C" AIMapper_Error AIMapper_loadIMapper(AIMapper** mapper);

// A `dlopen` handle, or null. "mapper.orlex.so" opens the module that holds
// `AIMapper_loadIMapper`; any other name goes to `dlopen` as it is.
extern "C" void* android_load_sphal_library(const char* name, int flags);

namespace platform {

// What was written with type 0x7FFFFFFFFFFF0005; 0 before that, and for a foreign handle.
uint64_t BufferMetadataValue(buffer_handle_t buffer);

}  // namespace platform
