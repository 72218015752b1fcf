#include "platform/android/graphics.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <array>
#include <filesystem>

#include "platform/android/hardware_buffer.h"
#include "platform/android/mapper5.h"

namespace android {
namespace {

using ui::PixelFormat;
using Request = GraphicBufferAllocator::AllocationRequest;

constexpr uint64_t kCpuUsage = 0x33;
constexpr uint64_t kProtectedUsage = 0x4000;
const Rect kBounds(100, 50);

Request MakeRequest(PixelFormat format) {
  return {true, 100, 50, static_cast<int32_t>(format), 1, kCpuUsage, "test", {}};
}

// No test may leave a descriptor open.
class GraphicsTest : public ::testing::Test {
 protected:
  ~GraphicsTest() override { EXPECT_EQ(CountDescriptors(), descriptors_); }

  static ptrdiff_t CountDescriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  }

  buffer_handle_t Allocate(const Request& request) {
    buffer_handle_t handle = nullptr;
    EXPECT_EQ(allocator_.allocate(request, &handle, &stride_), OK);
    return handle;
  }

  const ptrdiff_t descriptors_ = CountDescriptors();
  GraphicBufferAllocator& allocator_ = GraphicBufferAllocator::get();
  GraphicBufferMapper& mapper_ = GraphicBufferMapper::get();
  uint32_t stride_ = 0;
};

TEST_F(GraphicsTest, PlanesFollowEachOtherInsideTheMemory) {
  const struct {
    PixelFormat format;
    uint32_t stride;
    std::vector<int64_t> plane_sizes;
  } kCases[] = {
      {PixelFormat::BLOB, 100, {5000}},
      {PixelFormat::RAW10, 128, {6400}},
      {PixelFormat::RAW12, 192, {9600}},
      {PixelFormat::RAW16, 128, {12800}},
      {PixelFormat::YCBCR_420_888, 128, {6400, 3200}},
      {PixelFormat::YCBCR_P010, 128, {12800, 6400}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(static_cast<int>(c.format));
    const buffer_handle_t handle = Allocate(MakeRequest(c.format));
    EXPECT_EQ(stride_, c.stride);
    std::vector<ui::PlaneLayout> planes;
    ASSERT_EQ(mapper_.getPlaneLayouts(handle, &planes), OK);
    std::vector<int64_t> sizes;
    int64_t end = 0;
    for (const ui::PlaneLayout& plane : planes) {
      EXPECT_EQ(plane.offsetInBytes, end);
      end += sizes.emplace_back(plane.totalSizeInBytes);
    }
    EXPECT_EQ(sizes, c.plane_sizes);
    struct stat memory;
    ASSERT_EQ(fstat(handle->data[0], &memory), 0);
    EXPECT_GE(memory.st_size, end);
    EXPECT_EQ(allocator_.free(handle), OK);
  }
}

TEST_F(GraphicsTest, AnImportSharesPixelsAndDescriptionAndOutlivesTheOriginal) {
  const buffer_handle_t original = Allocate(MakeRequest(PixelFormat::YCBCR_420_888));
  buffer_handle_t imported = nullptr;
  ASSERT_EQ(mapper_.importBufferNoValidate(original, &imported), OK);
  android_ycbcr planes;
  ASSERT_EQ(mapper_.lockYCbCr(original, kCpuUsage, kBounds, &planes), OK);
  *static_cast<uint8_t*>(planes.cb) = 42;
  EXPECT_EQ(mapper_.unlock(original), OK);
  EXPECT_EQ(mapper_.setDataspace(original, ui::Dataspace::JFIF), OK);
  EXPECT_EQ(allocator_.free(imported), BAD_VALUE);
  EXPECT_EQ(allocator_.free(original), OK);

  void* pixels = nullptr;
  for (int i = 0; i < 2; ++i) ASSERT_EQ(mapper_.lock(imported, kCpuUsage, kBounds, &pixels), OK);
  EXPECT_EQ(mapper_.unlock(imported), OK);
  EXPECT_EQ(static_cast<uint8_t*>(pixels)[6400 + 1], 42) << "still locked once, and Cr comes first";
  EXPECT_EQ(mapper_.unlock(imported), OK);
  EXPECT_NE(mapper_.unlock(imported), OK);
  ui::Dataspace dataspace{};
  EXPECT_EQ(mapper_.getDataspace(imported, &dataspace), OK);
  EXPECT_EQ(dataspace, ui::Dataspace::JFIF);
  EXPECT_EQ(mapper_.freeBuffer(imported), OK);
}

TEST_F(GraphicsTest, RefusesWhatCannotBe) {
  void (*const kFaults[])(Request&) = {
      [](Request& r) { r.width = 0; },
      [](Request& r) { r.width = r.height = UINT32_MAX; },
      [](Request& r) { r.layerCount = 2; },
      [](Request& r) { r.extras = {{"unknown", 1}}; },
  };
  for (const auto spoil : kFaults) {
    Request request = MakeRequest(PixelFormat::RAW16);
    spoil(request);
    buffer_handle_t handle = nullptr;
    EXPECT_NE(allocator_.allocate(request, &handle, &stride_), OK);
  }

  native_handle_t* foreign = native_handle_create(2, 0);
  uint64_t width = 7;
  EXPECT_EQ(mapper_.getWidth(foreign, &width), BAD_VALUE);
  EXPECT_EQ(width, 7u);
  native_handle_delete(foreign);

  Request secret = MakeRequest(PixelFormat::RAW16);
  secret.usage = kProtectedUsage;
  const buffer_handle_t handle = Allocate(secret);
  void* pixels = nullptr;
  EXPECT_NE(mapper_.lock(handle, kCpuUsage, kBounds, &pixels), OK);
  allocator_.free(handle);
}

TEST_F(GraphicsTest, TheVendorMapperDescribesCompressedPlanes) {
  constexpr AIMapper_MetadataType kLayouts = {"android.hardware.graphics.common.OrlexMetadataType", 0x7FFFFFFFFFFF0002};
  const auto load = reinterpret_cast<decltype(&AIMapper_loadIMapper)>(
      dlsym(android_load_sphal_library("mapper.orlex.so", RTLD_NOW), "AIMapper_loadIMapper"));
  ASSERT_NE(load, nullptr);
  AIMapper* mapper = nullptr;
  ASSERT_EQ(load(&mapper), AIMAPPER_ERROR_NONE);

  Request request = MakeRequest(PixelFormat::YCBCR_420_888);
  request.extras = {{"orlex.gralloc.compression", 6}};
  const buffer_handle_t handle = Allocate(request);
  std::array<int64_t, 8> layouts = {};
  EXPECT_EQ(mapper->v5.getMetadata(handle, kLayouts, layouts.data(), sizeof(layouts) - 1), sizeof(layouts));
  EXPECT_EQ(layouts[1], 0) << "too little room";
  mapper->v5.getMetadata(handle, kLayouts, layouts.data(), sizeof(layouts));
  EXPECT_EQ(layouts, (std::array<int64_t, 8>{0, 832, 832, 6656, 7488, 448, 7936, 3584}));
  allocator_.free(handle);
}

TEST_F(GraphicsTest, AHardwareBufferLivesUntilItsLastReference) {
  const AHardwareBuffer_Desc description = {.width = 100, .height = 1, .layers = 1, .format = 33, .usage = kCpuUsage};
  AHardwareBuffer *original = nullptr, *clone = nullptr;
  ASSERT_EQ(AHardwareBuffer_allocate(&description, &original), 0);
  ASSERT_EQ(AHardwareBuffer_createFromHandle(&description, AHardwareBuffer_getNativeHandle(original),
                                             AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_CLONE, &clone),
            0);
  AHardwareBuffer_release(original);
  AHardwareBuffer_acquire(clone);
  AHardwareBuffer_release(clone);
  uint64_t width = 0;
  EXPECT_EQ(mapper_.getWidth(AHardwareBuffer_getNativeHandle(clone), &width), OK);
  EXPECT_EQ(width, 100u);
  AHardwareBuffer_release(clone);
}

}  // namespace
}  // namespace android
