#pragma once

#include <memory>

#include "platform/android/hardware_buffer.h"
#include "rezaz/api/memory/image.h"

namespace rezaz {

// An image over the client's memory, which keeps descriptors of its own. The client can go on writing to the buffer and
// to its description, so the latter is read once and the image relies on nothing else. InvalidArgument for what is no
// graphics buffer, smaller than it says, or protected: what is copied out of that could be read by anybody.
// ResourceExhausted while the images of all clients take more than their share of what a device can address.
StatusOr<std::shared_ptr<Image>> ToRezazImage(const aidl::android::hardware::HardwareBuffer& hardware_buffer,
                                              const FenceFactory& fence_factory);

}  // namespace rezaz
