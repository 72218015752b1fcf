/*
 * Supplies image buffers either from a camera library's allocator, to which HwlBufferAllocator
 * forwards, or from the platform's GraphicBufferAllocator. InternalStreamManager merely carries an
 * allocator pointer and a result count.
 */
#include "platform/camera_framework/buffer_allocator.h"

namespace android::vorivu_camera_hal {

// Null is caught here because the constructor takes a reference.
std::unique_ptr<HwlBufferAllocator> HwlBufferAllocator::Create(CameraBufferAllocatorHwl* allocator_hwl) {
  return allocator_hwl != nullptr ? std::make_unique<HwlBufferAllocator>(*allocator_hwl) : nullptr;
}

status_t HwlBufferAllocator::AllocateBuffers(const BufferDescriptor& descriptor,
                                             std::vector<buffer_handle_t>* buffers) {
  return allocator_hwl_.AllocateBuffers(descriptor, buffers);
}

void HwlBufferAllocator::FreeBuffers(const std::vector<buffer_handle_t>& buffers) {
  allocator_hwl_.FreeBuffers(buffers);
}

status_t PlatformBufferAllocator::AllocateBuffers(const BufferDescriptor& descriptor,
                                                  std::vector<buffer_handle_t>* buffers) {
  GraphicBufferAllocator::AllocationRequest request = {
      .importBuffer = true,
      .width = descriptor.width,
      .height = descriptor.height,
      .format = static_cast<int32_t>(descriptor.format),
      .layerCount = 1,
      .usage = descriptor.usage,
      .requestorName = "camera framework",
      .extras = {},
  };
  // Bound by reference, so c_str() points into the descriptor and not into a copy that ends with
  // the round.
  for (const auto& [name, value] : descriptor.vendor_options) {
    request.extras.push_back({name.c_str(), value});
  }

  // Handles gather here first, so a failure leaves the caller's vector untouched: with a count of
  // 3 and a failure on the third, two are freed and the status is returned. A count of 0 gives OK
  // and adds nothing.
  std::vector<buffer_handle_t> allocated;
  while (allocated.size() < descriptor.count) {
    buffer_handle_t handle = nullptr;
    uint32_t stride = 0;
    const status_t status = GraphicBufferAllocator::get().allocate(request, &handle, &stride);
    if (status != OK) {
      FreeBuffers(allocated);
      return status;
    }
    allocated.push_back(handle);
  }
  buffers->insert(buffers->end(), allocated.begin(), allocated.end());
  return OK;
}

void PlatformBufferAllocator::FreeBuffers(const std::vector<buffer_handle_t>& buffers) {
  for (const buffer_handle_t buffer : buffers) GraphicBufferAllocator::get().free(buffer);
}

// The pointer is stored but not owned, so the allocator must outlive its use through the manager.
std::unique_ptr<InternalStreamManager> InternalStreamManager::Create(IHalBufferAllocator* buffer_allocator,
                                                                     int partial_result_count) {
  return std::make_unique<InternalStreamManager>(buffer_allocator, partial_result_count);
}

}  // namespace android::vorivu_camera_hal
