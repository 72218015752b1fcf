/*
 * Serves buffer metadata through the mapper's C interface. A caller opens the module with
 * android_load_sphal_library(), gets the function table from AIMapper_loadIMapper() and calls
 * GetMetadata() or SetMetadata() through it. Both identify the value by type name and number;
 * reading encodes what ReadBufferInfo() returns, and writing stores a vendor value that
 * BufferMetadataValue() later reads back.
 */
#include "platform/android/mapper5.h"

#include <dlfcn.h>
#include <link.h>

#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "platform/android/graphic_buffer_info.h"

namespace {

using platform::GraphicBufferInfo;

constexpr std::string_view kMapperLibrary = "mapper.orlex.so";
constexpr char kStandardTypes[] = "android.hardware.graphics.common.StandardMetadataType";
constexpr char kVendorTypes[] = "android.hardware.graphics.common.OrlexMetadataType";
constexpr AIMapper_MetadataType kCompression = {kStandardTypes, 12};
constexpr AIMapper_MetadataType kCompressedPlanes = {kVendorTypes, 0x7FFFFFFFFFFF0002};
constexpr AIMapper_MetadataType kVendorValue = {kVendorTypes, 0x7FFFFFFFFFFF0005};

bool IsType(AIMapper_MetadataType type, AIMapper_MetadataType wanted) {
  // Names are compared by text, since a caller passes its own copy of the string.
  return type.value == wanted.value && type.name != nullptr && std::strcmp(type.name, wanted.name) == 0;
}

void AppendNumber(int64_t number, std::string& bytes) {
  bytes.append(reinterpret_cast<const char*>(&number), sizeof(number));
}

void AppendText(std::string_view text, std::string& bytes) {
  AppendNumber(text.size(), bytes);
  bytes += text;
}

// Nothing is padded or terminated: with names of 53 and 44 characters the result is 8 + 53 + 8 + 8
// + 44 + 8 = 129 bytes.
std::string EncodeCompression(const GraphicBufferInfo& info) {
  std::string bytes;
  AppendText(kCompression.name, bytes);
  AppendNumber(kCompression.value, bytes);
  AppendText("android.hardware.graphics.common.Compression", bytes);
  AppendNumber(info.compression, bytes);
  return bytes;
}

std::optional<std::string> EncodeCompressedPlanes(const GraphicBufferInfo& info) {
  const auto layout = platform::LayOutBuffer(info);
  if (!layout || info.compression == 0) return std::nullopt;
  std::string bytes;
  for (size_t i = 0; i < layout->planes.size(); ++i) {
    const auto& plane = layout->planes[i];
    // A plane's header lies directly before its pixels: with pixels at 4096 and a header of 1024
    // bytes, the header starts at 3072.
    AppendNumber(plane.offsetInBytes - layout->header_sizes[i], bytes);
    AppendNumber(layout->header_sizes[i], bytes);
    AppendNumber(plane.offsetInBytes, bytes);
    AppendNumber(plane.totalSizeInBytes, bytes);
  }
  return bytes;
}

int32_t GetMetadata(buffer_handle_t buffer, AIMapper_MetadataType type, void* destination, size_t size) {
  const auto info = platform::ReadBufferInfo(buffer);
  if (!info) return -AIMAPPER_ERROR_BAD_BUFFER;
  std::optional<std::string> bytes;
  if (IsType(type, kCompression)) bytes = EncodeCompression(*info);
  if (IsType(type, kCompressedPlanes)) bytes = EncodeCompressedPlanes(*info);
  if (!bytes) return -AIMAPPER_ERROR_UNSUPPORTED;
  // The size is returned even if nothing is copied, so a caller can ask with a null destination
  // first and then call again with enough room.
  if (destination != nullptr && size >= bytes->size()) {
    std::memcpy(destination, bytes->data(), bytes->size());
  }
  return bytes->size();
}

AIMapper_Error SetMetadata(buffer_handle_t buffer, AIMapper_MetadataType type, const void* source, size_t size) {
  if (!IsType(type, kVendorValue)) return AIMAPPER_ERROR_UNSUPPORTED;
  uint64_t value;
  if (source == nullptr || size != sizeof(value)) return AIMAPPER_ERROR_BAD_VALUE;
  // Copied bytewise, as the source need not be aligned for a uint64_t.
  std::memcpy(&value, source, sizeof(value));
  return platform::WriteBufferVendorValue(buffer, value) ? AIMAPPER_ERROR_NONE : AIMAPPER_ERROR_BAD_BUFFER;
}

}  // namespace

extern "C" AIMapper_Error AIMapper_loadIMapper(AIMapper** mapper) {
  // One table shared by all callers, who must not free it.
  static AIMapper instance = {.version = 5, .v5 = {GetMetadata, SetMetadata}};
  if (mapper == nullptr) return AIMAPPER_ERROR_BAD_VALUE;
  *mapper = &instance;
  return AIMAPPER_ERROR_NONE;
}

extern "C" void* android_load_sphal_library(const char* name, int flags) {
  // The null test comes first because a string_view cannot be built from null.
  if (name == nullptr || name != kMapperLibrary) return dlopen(name, flags);
  Dl_info symbol;
  link_map* module = nullptr;
  // The address of a function in this module leads to the module's link map, and so to the name it
  // was loaded under.
  if (dladdr1(reinterpret_cast<void*>(&GetMetadata), &symbol, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP) ==
      0) {
    return nullptr;
  }
  // Linked statically, the module is the program itself, which has no name.
  return dlopen(module->l_name[0] != '\0' ? module->l_name : nullptr, flags);
}

namespace platform {

uint64_t BufferMetadataValue(buffer_handle_t buffer) {
  const auto info = ReadBufferInfo(buffer);
  return info ? info->vendor_value : 0;
}

}  // namespace platform
