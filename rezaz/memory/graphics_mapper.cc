/*
 * Finds the vendor's mapper at run time and reads buffer metadata through it; each failure along
 * the way ends in null or no value.
 */
#include "rezaz/memory/graphics_mapper.h"

#include <dlfcn.h>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

AIMapper* OpenMapperLibrary() {
  void* library = android_load_sphal_library("mapper.orlex.so", RTLD_NOW);
  if (library == nullptr) return nullptr;
  const auto load = reinterpret_cast<decltype(&AIMapper_loadIMapper)>(dlsym(library, "AIMapper_loadIMapper"));
  AIMapper* mapper = nullptr;
  if (load != nullptr) load(&mapper);
  return mapper;
}

}  // namespace

AIMapper* LoadMapper() {
  // Initialized once, even with several threads; a failed attempt is not repeated either.
  static AIMapper* const mapper = OpenMapperLibrary();
  if (mapper == nullptr) LOG(INFO) << "Mapper5 unavailable";
  return mapper;
}

std::optional<std::string> ReadBufferMetadata(buffer_handle_t handle, AIMapper_MetadataType type) {
  const AIMapper* mapper = LoadMapper();
  if (mapper == nullptr) return std::nullopt;
  // Without a destination the call only returns the size needed, or a negative error. The second
  // call fills the string.
  const int32_t size = mapper->v5.getMetadata(handle, type, nullptr, 0);
  if (size < 0) return std::nullopt;
  std::string value(size, '\0');
  if (mapper->v5.getMetadata(handle, type, value.data(), value.size()) < 0) return std::nullopt;
  return value;
}

}  // namespace rezaz
