// Reference-counted graphics buffers, as binder interfaces pass them. Results are 0 or a negative
// errno. Thread-safe.
#pragma once

#include <cstdint>
#include <utility>

#include "platform/android/native_handle.h"

struct AHardwareBuffer;

struct AHardwareBuffer_Desc {
  uint32_t width;
  uint32_t height;
  uint32_t layers;
  uint32_t format;
  uint64_t usage;
  uint32_t stride;  // in samples; chosen by `AHardwareBuffer_allocate`
  uint32_t rfu0;
  uint64_t rfu1;
};

enum {
  AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_REGISTER = 2,  // takes the handle over on success
  AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_CLONE = 3,     // copies it
};

// Both give the caller one reference. The description of an existing handle is kept as given.
int AHardwareBuffer_allocate(const AHardwareBuffer_Desc* desc, AHardwareBuffer** buffer);
int AHardwareBuffer_createFromHandle(const AHardwareBuffer_Desc* desc, const native_handle_t* handle, int32_t method,
                                     AHardwareBuffer** buffer);

void AHardwareBuffer_acquire(AHardwareBuffer* buffer);
void AHardwareBuffer_release(AHardwareBuffer* buffer);

void AHardwareBuffer_describe(const AHardwareBuffer* buffer, AHardwareBuffer_Desc* desc);
// Lives as long as the buffer.
const native_handle_t* AHardwareBuffer_getNativeHandle(const AHardwareBuffer* buffer);
int32_t AHardwareBuffer_getDataSpace(const AHardwareBuffer* buffer);

namespace aidl::android::hardware {

// One reference to a hardware buffer, or none, as binder records carry it.
class HardwareBuffer {
 public:
  HardwareBuffer() = default;
  HardwareBuffer(HardwareBuffer&& other) noexcept : buffer_(other.release()) {}
  HardwareBuffer& operator=(HardwareBuffer&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~HardwareBuffer() { reset(); }

  // Takes the caller's reference over.
  void reset(AHardwareBuffer* buffer = nullptr) {
    if (buffer_ != nullptr) AHardwareBuffer_release(buffer_);
    buffer_ = buffer;
  }

  AHardwareBuffer* get() const { return buffer_; }
  [[nodiscard]] AHardwareBuffer* release() { return std::exchange(buffer_, nullptr); }

 private:
  AHardwareBuffer* buffer_ = nullptr;
};

}  // namespace aidl::android::hardware
