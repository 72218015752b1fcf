#include "platform/android/graphics.h"

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "platform/android/dma_buffer.h"
#include "platform/android/graphic_buffer_info.h"
#include "platform/android/sync.h"
#include "platform/thread/mutex.h"

namespace android {
namespace {

using ::aidl::android::hardware::graphics::common::BufferUsage;
using ::aidl::android::hardware::graphics::common::PlaneLayoutComponentType;
using platform::GraphicBufferInfo;
using platform::GraphicBufferLayout;
using platform::ReadBufferInfo;

constexpr std::string_view kCompressionOption = "orlex.gralloc.compression";

struct HandleCloser {
  void operator()(native_handle_t* handle) const {
    native_handle_close(handle);
    native_handle_delete(handle);
  }
};
using OwnedHandle = std::unique_ptr<native_handle_t, HandleCloser>;

// The handles that this process has been given, and the mappings of those that are locked.
class HandleTable {
 public:
  enum class Origin { kAllocated, kImported };

  // Never destroyed: buffers may be freed while the process exits.
  static HandleTable& Get() {
    static auto* table = new HandleTable;
    return *table;
  }

  buffer_handle_t Add(OwnedHandle handle, Origin origin) {
    const buffer_handle_t key = handle.get();
    platform::MutexLock lock(mutex_);
    handles_.emplace(key, Entry{std::move(handle), origin});
    return key;
  }

  // Closes the handle; a mapping goes with it.
  status_t Free(buffer_handle_t handle, Origin origin) {
    Handles::node_type entry;
    Mappings::node_type mapping;
    platform::MutexLock lock(mutex_);
    const auto found = handles_.find(handle);
    if (found == handles_.end() || found->second.origin != origin) return BAD_VALUE;
    entry = handles_.extract(found);
    mapping = mappings_.extract(handle);
    return OK;
  }

  status_t Lock(buffer_handle_t handle, size_t size, void** address) {
    platform::MutexLock lock(mutex_);
    auto found = mappings_.find(handle);
    if (found == mappings_.end()) {
      void* mapped = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, handle->data[platform::kPixelFdIndex], 0);
      if (mapped == MAP_FAILED) return NO_MEMORY;
      found = mappings_.emplace(handle, Mapping{{mapped, Unmapper{size}}}).first;
    }
    ++found->second.locks;
    *address = found->second.address.get();
    return OK;
  }

  status_t Unlock(buffer_handle_t handle) {
    Mappings::node_type mapping;  // unmapped after the mutex is released
    platform::MutexLock lock(mutex_);
    const auto found = mappings_.find(handle);
    if (found == mappings_.end()) return BAD_VALUE;
    if (--found->second.locks == 0) mapping = mappings_.extract(found);
    return OK;
  }

 private:
  struct Entry {
    OwnedHandle handle;
    Origin origin;
  };
  struct Unmapper {
    size_t size;
    void operator()(void* address) const { munmap(address, size); }
  };
  struct Mapping {
    std::unique_ptr<void, Unmapper> address;
    int locks = 0;
  };
  using Handles = std::unordered_map<buffer_handle_t, Entry>;
  using Mappings = std::unordered_map<buffer_handle_t, Mapping>;

  platform::Mutex mutex_;
  Handles handles_ ABSL_GUARDED_BY(mutex_);
  Mappings mappings_ ABSL_GUARDED_BY(mutex_);
};

OwnedHandle MakeBuffer(const std::string& name, const GraphicBufferInfo& info, int64_t size) {
  OwnedHandle handle(native_handle_create(platform::kGraphicBufferFdCount, 0));
  if (handle == nullptr) return nullptr;
  const int pixel_fd = platform::AllocateDmaBuffer(name.c_str(), size);
  const int info_fd = platform::AllocateDmaBuffer("buffer info", sizeof(info));
  handle->data[platform::kPixelFdIndex] = pixel_fd;
  handle->data[platform::kInfoFdIndex] = info_fd;
  if (pixel_fd < 0 || info_fd < 0 || pwrite(info_fd, &info, sizeof(info), 0) != sizeof(info)) {
    return nullptr;
  }
  return handle;
}

std::optional<GraphicBufferLayout> ReadLayout(buffer_handle_t handle) {
  const auto info = ReadBufferInfo(handle);
  return info ? platform::LayOutBuffer(*info) : std::nullopt;
}

template <typename T, typename Field>
status_t ReadField(buffer_handle_t handle, Field GraphicBufferInfo::* field, T* value) {
  const auto info = ReadBufferInfo(handle);
  if (!info) return BAD_VALUE;
  *value = static_cast<T>((*info).*field);
  return OK;
}

int64_t ByteOffsetOf(const ui::PlaneLayout& plane, PlaneLayoutComponentType type) {
  const auto component =
      std::ranges::find(plane.components, static_cast<int64_t>(type), [](const auto& c) { return c.type.value; });
  return plane.offsetInBytes + component->offsetInBits / 8;
}

}  // namespace

GraphicBufferAllocator& GraphicBufferAllocator::get() {
  static GraphicBufferAllocator allocator;
  return allocator;
}

status_t GraphicBufferAllocator::allocate(uint32_t width, uint32_t height, int32_t format, uint32_t layerCount,
                                          uint64_t usage, buffer_handle_t* handle, uint32_t* stride,
                                          std::string requestorName) {
  return allocate({.importBuffer = true,
                   .width = width,
                   .height = height,
                   .format = format,
                   .layerCount = layerCount,
                   .usage = usage,
                   .requestorName = std::move(requestorName),
                   .extras = {}},
                  handle, stride);
}

status_t GraphicBufferAllocator::allocate(const AllocationRequest& request, buffer_handle_t* handle, uint32_t* stride) {
  if (request.width == 0 || request.height == 0 || request.layerCount != 1) return BAD_VALUE;
  GraphicBufferInfo info = {
      .width = request.width, .height = request.height, .format = request.format, .usage = request.usage};
  for (const AdditionalOptions& option : request.extras) {
    if (option.name == nullptr || option.name != kCompressionOption) return BAD_VALUE;
    info.compression = option.value;
  }
  const auto layout = platform::LayOutBuffer(info);
  if (!layout) return NO_MEMORY;
  OwnedHandle buffer = MakeBuffer(request.requestorName, info, layout->total_size);
  if (buffer == nullptr) return NO_MEMORY;
  *handle = HandleTable::Get().Add(std::move(buffer), HandleTable::Origin::kAllocated);
  if (stride != nullptr) *stride = layout->stride;
  return OK;
}

status_t GraphicBufferAllocator::free(buffer_handle_t handle) {
  return HandleTable::Get().Free(handle, HandleTable::Origin::kAllocated);
}

GraphicBufferMapper& GraphicBufferMapper::get() {
  static GraphicBufferMapper mapper;
  return mapper;
}

status_t GraphicBufferMapper::importBufferNoValidate(const native_handle_t* raw, buffer_handle_t* handle) {
  if (!ReadBufferInfo(raw)) return BAD_VALUE;
  OwnedHandle clone(native_handle_clone(raw));
  if (clone == nullptr) return NO_MEMORY;
  *handle = HandleTable::Get().Add(std::move(clone), HandleTable::Origin::kImported);
  return OK;
}

status_t GraphicBufferMapper::freeBuffer(buffer_handle_t handle) {
  return HandleTable::Get().Free(handle, HandleTable::Origin::kImported);
}

status_t GraphicBufferMapper::lock(buffer_handle_t handle, uint64_t /*usage*/, const Rect& /*bounds*/, void** address) {
  const auto info = ReadBufferInfo(handle);
  if (!info) return BAD_VALUE;
  if (info->usage & static_cast<uint64_t>(BufferUsage::PROTECTED)) return INVALID_OPERATION;
  // The description may come from another process: it must not promise more than is there.
  const auto layout = platform::LayOutBuffer(*info);
  struct stat memory;
  if (!layout || fstat(handle->data[platform::kPixelFdIndex], &memory) != 0 || memory.st_size < layout->total_size) {
    return BAD_VALUE;
  }
  return HandleTable::Get().Lock(handle, memory.st_size, address);
}

status_t GraphicBufferMapper::lockAsync(buffer_handle_t handle, uint64_t usage, const Rect& bounds, void** address,
                                        int fence_fd) {
  if (fence_fd >= 0) {
    if (sync_wait(fence_fd, -1) != 0) return BAD_VALUE;  // not a descriptor
    close(fence_fd);
  }
  return lock(handle, usage, bounds, address);
}

status_t GraphicBufferMapper::lockYCbCr(buffer_handle_t handle, uint64_t usage, const Rect& bounds,
                                        android_ycbcr* planes) {
  const auto layout = ReadLayout(handle);
  if (!layout || layout->planes.size() != 2) return BAD_VALUE;
  void* address = nullptr;
  if (const status_t status = lock(handle, usage, bounds, &address); status != OK) return status;

  auto* base = static_cast<uint8_t*>(address);
  const ui::PlaneLayout& luma = layout->planes[0];
  const ui::PlaneLayout& chroma = layout->planes[1];
  *planes = {.y = base + luma.offsetInBytes,
             .cb = base + ByteOffsetOf(chroma, PlaneLayoutComponentType::CB),
             .cr = base + ByteOffsetOf(chroma, PlaneLayoutComponentType::CR),
             .ystride = static_cast<size_t>(luma.strideInBytes),
             .cstride = static_cast<size_t>(chroma.strideInBytes),
             .chroma_step = static_cast<size_t>(chroma.sampleIncrementInBits / 8)};
  return OK;
}

status_t GraphicBufferMapper::unlock(buffer_handle_t handle) { return HandleTable::Get().Unlock(handle); }

status_t GraphicBufferMapper::getWidth(buffer_handle_t handle, uint64_t* width) {
  return ReadField(handle, &GraphicBufferInfo::width, width);
}

status_t GraphicBufferMapper::getHeight(buffer_handle_t handle, uint64_t* height) {
  return ReadField(handle, &GraphicBufferInfo::height, height);
}

status_t GraphicBufferMapper::getUsage(buffer_handle_t handle, uint64_t* usage) {
  return ReadField(handle, &GraphicBufferInfo::usage, usage);
}

status_t GraphicBufferMapper::getPixelFormatRequested(buffer_handle_t handle, ui::PixelFormat* format) {
  return ReadField(handle, &GraphicBufferInfo::format, format);
}

status_t GraphicBufferMapper::getPixelFormatFourCC(buffer_handle_t handle, uint32_t* four_cc) {
  const auto layout = ReadLayout(handle);
  if (!layout) return BAD_VALUE;
  *four_cc = layout->four_cc;
  return OK;
}

status_t GraphicBufferMapper::getPixelFormatModifier(buffer_handle_t handle, uint64_t* modifier) {
  constexpr uint64_t kLinear = 0;
  if (!ReadBufferInfo(handle)) return BAD_VALUE;
  *modifier = kLinear;
  return OK;
}

status_t GraphicBufferMapper::getPlaneLayouts(buffer_handle_t handle, std::vector<ui::PlaneLayout>* layouts) {
  auto layout = ReadLayout(handle);
  if (!layout) return BAD_VALUE;
  *layouts = std::move(layout->planes);
  return OK;
}

status_t GraphicBufferMapper::getDataspace(buffer_handle_t handle, ui::Dataspace* dataspace) {
  return ReadField(handle, &GraphicBufferInfo::dataspace, dataspace);
}

status_t GraphicBufferMapper::setDataspace(buffer_handle_t handle, ui::Dataspace dataspace) {
  return platform::WriteBufferDataspace(handle, static_cast<int32_t>(dataspace)) ? OK : BAD_VALUE;
}

GraphicBuffer::GraphicBuffer(const GraphicBufferAllocator::AllocationRequest& request) {
  status_ = GraphicBufferAllocator::get().allocate(request, &handle, &stride);
}

GraphicBuffer::~GraphicBuffer() {
  if (handle != nullptr) GraphicBufferAllocator::get().free(handle);
}

}  // namespace android
