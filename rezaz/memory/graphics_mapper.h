// Reads metadata of graphics buffers through the vendor's mapper library.
#pragma once

#include <optional>
#include <string>

#include "platform/android/mapper5.h"

namespace rezaz {

// Loaded once in the process. Null, with a log line, when there is none.
AIMapper* LoadMapper();

// The encoded value; none without a mapper, or when the buffer has no such metadata.
std::optional<std::string> ReadBufferMetadata(buffer_handle_t handle, AIMapper_MetadataType type);

}  // namespace rezaz
