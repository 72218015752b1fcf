// Bridges between buffers of the platform's graphics allocator and images.
#pragma once

#include <cstdint>

#include "platform/android/hardware_buffer.h"
#include "platform/android/native_handle.h"
#include "rezaz/api/memory/image.h"

namespace rezaz {

// Of the first plane; 0 without one.
int64_t GetStrideInBytes(const native_handle_t* handle);

// The layout that the mapper reports. Fails for a handle that is no graphics buffer.
StatusOr<ImageFormat> ImageFormatFromNativeHandle(const native_handle_t* handle);

// For handing the image to another process; the result holds a copy of the handle. InvalidArgument unless the image
// lies in one graphics buffer of its own format, size and stride.
StatusOr<aidl::android::hardware::HardwareBuffer> WrapImageInHardwareBuffer(const Image& image);

}  // namespace rezaz
