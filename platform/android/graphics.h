// Graphics buffers: their formats, their allocator, and the mapper that maps and describes them.
//
// A buffer is a handle with two descriptors, the pixels and a page that describes them, so every
// query also answers for a clone or an import, in any process. A handle of another shape gives
// BAD_VALUE and leaves the output as it was. Everything here is thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/android/native_handle.h"
#include "platform/android/ref_base.h"
#include "platform/android/utils.h"

// The planes of a locked buffer; strides and step in bytes.
struct android_ycbcr {
  void* y;
  void* cb;
  void* cr;
  size_t ystride;
  size_t cstride;
  size_t chroma_step;
};

namespace aidl::android::hardware::graphics::common {

enum class PlaneLayoutComponentType : int64_t {
  Y = 1,
  CB = 2,
  CR = 4,
  R = 1 << 10,
  G = 1 << 11,
  B = 1 << 12,
  RAW = 1 << 20,
  A = 1 << 30,
};

// A value together with the name of the enumeration that it belongs to.
struct ExtendableType {
  std::string name;
  int64_t value = 0;
};

struct PlaneLayoutComponent {
  ExtendableType type;       // a PlaneLayoutComponentType
  int64_t offsetInBits = 0;  // within a sample
  int64_t sizeInBits = 0;
};

struct PlaneLayout {
  std::vector<PlaneLayoutComponent> components;
  int64_t offsetInBytes = 0;
  int64_t sampleIncrementInBits = 0;
  int64_t strideInBytes = 0;
  int64_t widthInSamples = 0;
  int64_t heightInSamples = 0;
  int64_t totalSizeInBytes = 0;
  int64_t horizontalSubsampling = 0;
  int64_t verticalSubsampling = 0;
};

enum class BufferUsage : int64_t {
  CPU_READ_RARELY = 0x2,
  CPU_READ_OFTEN = 0x3,
  CPU_READ_MASK = 0xF,
  CPU_WRITE_RARELY = 0x20,
  CPU_WRITE_OFTEN = 0x30,
  CPU_WRITE_MASK = 0xF0,
  GPU_TEXTURE = 0x100,
  GPU_RENDER_TARGET = 0x200,
  COMPOSER_OVERLAY = 0x800,
  PROTECTED = 0x4000,
  VIDEO_ENCODER = 0x10000,
  CAMERA_OUTPUT = 0x20000,
  CAMERA_INPUT = 0x40000,
  SENSOR_DIRECT_DATA = 0x800000,
  VENDOR_BIT_28 = 0x10000000,
  VENDOR_BIT_29 = 0x20000000,
  VENDOR_BIT_30 = 0x40000000,
};

}  // namespace aidl::android::hardware::graphics::common

namespace android {
namespace ui {

using ::aidl::android::hardware::graphics::common::PlaneLayout;

// Holds vendor numbers as well.
enum class PixelFormat : int32_t {
  RGBA_8888 = 1,
  RGB_888 = 3,
  YCRCB_420_SP = 17,
  YCBCR_422_I = 20,
  RAW16 = 32,
  BLOB = 33,
  IMPLEMENTATION_DEFINED = 34,
  YCBCR_420_888 = 35,
  RAW_OPAQUE = 36,
  RAW10 = 37,
  RAW12 = 38,
  YCBCR_P010 = 54,
  Y8 = 0x20203859,
  Y16 = 0x20363159,
};

// Holds every combination of standard, transfer and range as well.
enum class Dataspace : int32_t {
  UNKNOWN = 0,
  ARBITRARY = 1,
  LEGACY_JFIF = 0x101,
  DEPTH = 0x1000,
  SENSOR = 0x1001,
  JPEG_R = 0x1005,
  JFIF = 0x8C20000,
};

}  // namespace ui

class GraphicBufferAllocator {
 public:
  // The only option is "orlex.gralloc.compression": it adds a header before each plane and can be
  // read back (mapper5.h); the pixels stay linear.
  struct AdditionalOptions {
    const char* name;
    int64_t value;
  };

  struct AllocationRequest {
    bool importBuffer;
    uint32_t width;
    uint32_t height;
    int32_t format;
    uint32_t layerCount;
    uint64_t usage;
    std::string requestorName;
    std::vector<AdditionalOptions> extras;
  };

  static GraphicBufferAllocator& get();

  // Zeroed memory. `*stride` is in samples; for RAW10, RAW12 and BLOB in bytes. BAD_VALUE for an
  // empty size, a layer count other than 1 or an unknown option; NO_MEMORY.
  status_t allocate(uint32_t width, uint32_t height, int32_t format, uint32_t layerCount, uint64_t usage,
                    buffer_handle_t* handle, uint32_t* stride, std::string requestorName);
  status_t allocate(const AllocationRequest& request, buffer_handle_t* handle, uint32_t* stride);

  // BAD_VALUE for a handle that `allocate` did not give out.
  status_t free(buffer_handle_t handle);
};

class GraphicBufferMapper {
 public:
  static GraphicBufferMapper& get();

  // Makes a handle of its own for the same buffer, to be given to `freeBuffer`.
  status_t importBufferNoValidate(const native_handle_t* raw, buffer_handle_t* handle);
  status_t freeBuffer(buffer_handle_t handle);

  // Map the whole pixel area, whatever the bounds, until as many `unlock`s of this handle have
  // followed. A protected buffer cannot be locked.
  status_t lock(buffer_handle_t handle, uint64_t usage, const Rect& bounds, void** address);
  // Takes `fence_fd` (-1: none) over, waits for it and closes it.
  status_t lockAsync(buffer_handle_t handle, uint64_t usage, const Rect& bounds, void** address, int fence_fd);
  // Refuses formats with a single plane.
  status_t lockYCbCr(buffer_handle_t handle, uint64_t usage, const Rect& bounds, android_ycbcr* planes);
  status_t unlock(buffer_handle_t handle);

  status_t getWidth(buffer_handle_t handle, uint64_t* width);
  status_t getHeight(buffer_handle_t handle, uint64_t* height);
  status_t getUsage(buffer_handle_t handle, uint64_t* usage);
  status_t getPixelFormatRequested(buffer_handle_t handle, ui::PixelFormat* format);
  // "NV21", "NV12" or "P010" for two planes, else 0.
  status_t getPixelFormatFourCC(buffer_handle_t handle, uint32_t* four_cc);
  // Always 0: linear.
  status_t getPixelFormatModifier(buffer_handle_t handle, uint64_t* modifier);
  status_t getPlaneLayouts(buffer_handle_t handle, std::vector<ui::PlaneLayout>* layouts);
  status_t getDataspace(buffer_handle_t handle, ui::Dataspace* dataspace);
  status_t setDataspace(buffer_handle_t handle, ui::Dataspace dataspace);
};

// An allocation that is freed with its last reference.
class GraphicBuffer : public RefBase {
 public:
  explicit GraphicBuffer(const GraphicBufferAllocator::AllocationRequest& request);

  status_t initCheck() const { return status_; }

  buffer_handle_t handle = nullptr;  // null when the allocation failed
  uint32_t stride = 0;

 protected:
  ~GraphicBuffer() override;

 private:
  status_t status_ = NO_MEMORY;
};

}  // namespace android
