/*
 * Builds an image from a client's graphics buffer, with one Buffer for each memory descriptor in
 * its handle. Kind, protection and format are checked before MakeBuffer duplicates a descriptor,
 * measures the memory and books it against the share of all clients. A booking is tied to the
 * cleanup of its Buffer, and returns when that is gone.
 */
#include "rezaz/services/image_processing_hal/conversion/to_rezaz_image.h"

#include <unistd.h>

#include <atomic>
#include <utility>
#include <vector>

#include "platform/android/binder.h"
#include "platform/android/graphics.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/utils/hardware_buffer_utils.h"

namespace rezaz {
namespace {

using aidl::android::hardware::graphics::common::BufferUsage;

constexpr int64_t kClientsShare =
    512 << 20;  // bytes, of the 4 GiB that a device can address; the cameras need the rest

std::atomic<int64_t> bytes_of_clients = 0;

StatusOr<std::shared_ptr<Buffer>> MakeBuffer(int client_fd, uint64_t size, const FenceFactory& fence_factory) {
  ndk::ScopedFileDescriptor fd(dup(client_fd));
  // Asks the kernel for the size rather than the description. A failed dup ends here too, as
  // seeking on -1 fails.
  const off_t real_size = lseek(fd.get(), 0, SEEK_END);
  if (real_size < 0) return InvalidArgumentError("Invalid file descriptor");
  if (static_cast<uint64_t>(real_size) < size) {
    return InvalidArgumentErrorBuilder() << "The buffer has " << real_size << " bytes, and its image " << size;
  }
  // A device maps the whole of it.
  const std::shared_ptr<void> share(nullptr, [real_size](void*) { bytes_of_clients -= real_size; });
  // Adds first and compares the new total, so parallel calls cannot both take the last of the
  // share. With 500 MiB booked, 20 more make 520 and are refused, and the deleter of the share,
  // which runs even for a null pointer, takes them off again.
  if ((bytes_of_clients += real_size) > kClientsShare) {
    return ResourceExhaustedError("The clients of the service hold too many pictures");
  }
  ASSIGN_OR_RETURN(std::shared_ptr<Buffer> buffer, MakeHwBufferFromFd(fd.get(), size, BufferSecurity::kNonSecure,
                                                                      BufferCached::kCached, fence_factory));
  // The buffer takes over the duplicate, which closes by itself on the earlier returns. The lambda
  // also carries a copy of the share, so the bytes stay booked while the descriptor is open.
  buffer->AddCleanup([share, owned = fd.release()](Buffer&) { close(owned); }, /*of_memory=*/false);
  return buffer;
}

}  // namespace

StatusOr<std::shared_ptr<Image>> ToRezazImage(const aidl::android::hardware::HardwareBuffer& hardware_buffer,
                                              const FenceFactory& fence_factory) {
  if (hardware_buffer.get() == nullptr) return InvalidArgumentError("Buffer must be non-null");
  const native_handle_t* const handle = AHardwareBuffer_getNativeHandle(hardware_buffer.get());
  // One descriptor for each buffer of the image, then that of the description.
  if (handle == nullptr || handle->numFds < 2) return InvalidArgumentError("The buffer is no graphics buffer");
  uint64_t usage = 0;
  android::GraphicBufferMapper::get().getUsage(handle, &usage);
  if ((usage & static_cast<uint64_t>(BufferUsage::PROTECTED)) != 0)
    return InvalidArgumentError("The buffer is protected");
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormatFromNativeHandle(handle));
  // Keeps the loop below within the handle's memory descriptors: an image of two buffers needs
  // three descriptors.
  if (format.GetNumComponents() == 0 || format.GetNumBuffers() != handle->numFds - 1) {
    return InvalidArgumentErrorBuilder() << "The buffer does not hold an image of " << format.DebugStr();
  }
  std::vector<std::shared_ptr<Buffer>> buffers;
  for (int i = 0; i < format.GetNumBuffers(); ++i) {
    ASSIGN_OR_RETURN(buffers.emplace_back(), MakeBuffer(handle->data[i], format.GetBufferSizes()[i], fence_factory));
  }
  return MakeImage(format, {}, std::move(buffers));
}

}  // namespace rezaz
