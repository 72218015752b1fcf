// Where the framework's own image buffers come from.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/android/graphics.h"

namespace android::vorivu_camera_hal {

struct BufferDescriptor {
  uint32_t width = 0;
  uint32_t height = 0;
  ui::PixelFormat format{};
  uint64_t usage = 0;
  uint32_t count = 0;
  std::vector<std::pair<std::string, int64_t>> vendor_options;
};

class IHalBufferAllocator {
 public:
  virtual ~IHalBufferAllocator() = default;

  // Appends all the buffers, or none.
  virtual status_t AllocateBuffers(const BufferDescriptor& descriptor, std::vector<buffer_handle_t>* buffers) = 0;
  virtual void FreeBuffers(const std::vector<buffer_handle_t>& buffers) = 0;
};

// An allocator that a camera library may offer in place of the platform's.
class CameraBufferAllocatorHwl {
 public:
  virtual ~CameraBufferAllocatorHwl() = default;

  virtual status_t AllocateBuffers(const BufferDescriptor& descriptor, std::vector<buffer_handle_t>* buffers) = 0;
  virtual void FreeBuffers(const std::vector<buffer_handle_t>& buffers) = 0;
};

// Allocates through the camera library's allocator, which must outlive it.
class HwlBufferAllocator : public IHalBufferAllocator {
 public:
  // Null for a null argument.
  static std::unique_ptr<HwlBufferAllocator> Create(CameraBufferAllocatorHwl* allocator_hwl);

  explicit HwlBufferAllocator(CameraBufferAllocatorHwl& allocator_hwl) : allocator_hwl_(allocator_hwl) {}

  status_t AllocateBuffers(const BufferDescriptor& descriptor, std::vector<buffer_handle_t>* buffers) override;
  void FreeBuffers(const std::vector<buffer_handle_t>& buffers) override;

 private:
  CameraBufferAllocatorHwl& allocator_hwl_;
};

// Allocates graphics buffers.
class PlatformBufferAllocator : public IHalBufferAllocator {
 public:
  status_t AllocateBuffers(const BufferDescriptor& descriptor, std::vector<buffer_handle_t>* buffers) override;
  void FreeBuffers(const std::vector<buffer_handle_t>& buffers) override;
};

// What a request processor needs to add streams of its own. Not `rezaz::InternalStreamManager`.
class InternalStreamManager {
 public:
  // The allocator may be null.
  static std::unique_ptr<InternalStreamManager> Create(IHalBufferAllocator* buffer_allocator,
                                                       int partial_result_count = 1);

  InternalStreamManager(IHalBufferAllocator* buffer_allocator, int partial_result_count)
      : buffer_allocator_(buffer_allocator), partial_result_count_(partial_result_count) {}

  IHalBufferAllocator* buffer_allocator() const { return buffer_allocator_; }
  int partial_result_count() const { return partial_result_count_; }

 private:
  IHalBufferAllocator* buffer_allocator_;
  int partial_result_count_;
};

}  // namespace android::vorivu_camera_hal
