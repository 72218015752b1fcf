#include "platform/android/hardware_buffer.h"

#include "platform/android/graphics.h"

using android::GraphicBufferAllocator;
using android::GraphicBufferMapper;

struct AHardwareBuffer : android::RefBase {
  // Where the handle came from, and so where it goes back to.
  enum class Origin { kAllocator, kMapper, kCaller };

  AHardwareBuffer(const AHardwareBuffer_Desc& desc, buffer_handle_t handle, Origin origin)
      : desc(desc), handle(handle), origin(origin) {}

  ~AHardwareBuffer() override {
    switch (origin) {
      case Origin::kAllocator: GraphicBufferAllocator::get().free(handle); break;
      case Origin::kMapper: GraphicBufferMapper::get().freeBuffer(handle); break;
      case Origin::kCaller:
        native_handle_close(handle);
        native_handle_delete(const_cast<native_handle_t*>(handle));
        break;
    }
  }

  const AHardwareBuffer_Desc desc;
  const buffer_handle_t handle;
  const Origin origin;
};

namespace {

// The caller gets one reference.
AHardwareBuffer* Wrap(const AHardwareBuffer_Desc& desc, buffer_handle_t handle, AHardwareBuffer::Origin origin) {
  const auto buffer = android::sp<AHardwareBuffer>::make(desc, handle, origin);
  AHardwareBuffer_acquire(buffer.get());
  return buffer.get();
}

}  // namespace

int AHardwareBuffer_allocate(const AHardwareBuffer_Desc* desc, AHardwareBuffer** buffer) {
  if (desc == nullptr || buffer == nullptr) return android::BAD_VALUE;
  AHardwareBuffer_Desc allocated = *desc;
  buffer_handle_t handle = nullptr;
  const android::status_t status =
      GraphicBufferAllocator::get().allocate(desc->width, desc->height, desc->format, desc->layers, desc->usage,
                                             &handle, &allocated.stride, "AHardwareBuffer");
  if (status != android::OK) return status;
  *buffer = Wrap(allocated, handle, AHardwareBuffer::Origin::kAllocator);
  return android::OK;
}

int AHardwareBuffer_createFromHandle(const AHardwareBuffer_Desc* desc, const native_handle_t* handle, int32_t method,
                                     AHardwareBuffer** buffer) {
  if (desc == nullptr || handle == nullptr || buffer == nullptr) return android::BAD_VALUE;
  if (method == AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_REGISTER) {
    *buffer = Wrap(*desc, handle, AHardwareBuffer::Origin::kCaller);
    return android::OK;
  }
  if (method != AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_CLONE) return android::BAD_VALUE;
  buffer_handle_t clone = nullptr;
  const android::status_t status = GraphicBufferMapper::get().importBufferNoValidate(handle, &clone);
  if (status != android::OK) return status;
  *buffer = Wrap(*desc, clone, AHardwareBuffer::Origin::kMapper);
  return android::OK;
}

void AHardwareBuffer_acquire(AHardwareBuffer* buffer) {
  if (buffer != nullptr) buffer->incStrong(buffer);
}

void AHardwareBuffer_release(AHardwareBuffer* buffer) {
  if (buffer != nullptr) buffer->decStrong(buffer);
}

void AHardwareBuffer_describe(const AHardwareBuffer* buffer, AHardwareBuffer_Desc* desc) {
  if (buffer != nullptr && desc != nullptr) *desc = buffer->desc;
}

const native_handle_t* AHardwareBuffer_getNativeHandle(const AHardwareBuffer* buffer) {
  return buffer != nullptr ? buffer->handle : nullptr;
}

int32_t AHardwareBuffer_getDataSpace(const AHardwareBuffer* buffer) {
  auto dataspace = android::ui::Dataspace::UNKNOWN;
  GraphicBufferMapper::get().getDataspace(AHardwareBuffer_getNativeHandle(buffer), &dataspace);
  return static_cast<int32_t>(dataspace);
}
