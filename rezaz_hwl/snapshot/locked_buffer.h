// CPU access to the framework's graphics buffers, for the snapshot path.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/android/graphics.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

inline constexpr uint64_t kCpuReadUsage = 0x03;
inline constexpr uint64_t kCpuWriteUsage = 0x30;
inline constexpr uint64_t kAllCpuUsage = 0xFF;

// 0 x 0 for a handle that is no graphics buffer. A BLOB buffer is its size in bytes by 1.
Size GetGraphicBufferSize(buffer_handle_t handle);

// A whole graphics buffer, locked for as long as this lives.
class LockedBuffer {
 public:
  // Internal with the mapper's status.
  static StatusOr<LockedBuffer> Lock(buffer_handle_t handle, uint64_t usage);
  static StatusOr<LockedBuffer> LockYCbCr(buffer_handle_t handle, uint64_t usage);

  Size size() const { return size_; }
  uint8_t* data() const { return static_cast<uint8_t*>(planes_.y); }
  const android_ycbcr& planes() const { return planes_; }  // after LockYCbCr()

 private:
  struct Unlocker {
    void operator()(buffer_handle_t handle) const { android::GraphicBufferMapper::get().unlock(handle); }
  };

  static StatusOr<LockedBuffer> Lock(buffer_handle_t handle, uint64_t usage, bool as_planes);

  std::unique_ptr<const native_handle_t, Unlocker> handle_;
  Size size_;
  android_ycbcr planes_{};
};

}  // namespace rezaz
