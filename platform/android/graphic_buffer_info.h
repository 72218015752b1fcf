// What the second descriptor of a graphics buffer says about the buffer, and the memory layout that
// follows from it. Shared by the allocator and the mappers; not for their callers.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/android/graphics.h"

namespace platform {

inline constexpr int kPixelFdIndex = 0;
inline constexpr int kInfoFdIndex = 1;
inline constexpr int kGraphicBufferFdCount = 2;

struct GraphicBufferInfo {
  static constexpr uint64_t kSignature = 0x3146554258464700;

  uint64_t signature = kSignature;
  uint32_t width = 0;
  uint32_t height = 0;
  int32_t format = 0;
  int32_t dataspace = 0;
  uint64_t usage = 0;
  int64_t compression = 0;  // 0: none
  uint64_t vendor_value = 0;
};

// Nothing when `handle` is not a graphics buffer.
std::optional<GraphicBufferInfo> ReadBufferInfo(buffer_handle_t handle);

// Each writes only its own field, so writers of different fields do not disturb each other. False
// when `handle` is not a graphics buffer.
bool WriteBufferDataspace(buffer_handle_t handle, int32_t dataspace);
bool WriteBufferVendorValue(buffer_handle_t handle, uint64_t value);

struct GraphicBufferLayout {
  std::vector<android::ui::PlaneLayout> planes;
  std::vector<int64_t> header_sizes;  // per plane, directly before its pixels; 0 uncompressed
  int64_t total_size = 0;
  uint32_t stride = 0;  // as the allocator reports it
  uint32_t four_cc = 0;
};

// Nothing for an empty buffer, or one too large for any memory.
std::optional<GraphicBufferLayout> LayOutBuffer(const GraphicBufferInfo& info);

}  // namespace platform
