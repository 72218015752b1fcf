/*
 * Gets graphics buffers from the platform's allocator and gives them back. Allocate narrows the
 * usage, allocates, measures the pixels and files the handle in BufferTable under a number; Free
 * takes the handle out by that number and frees it. The table is one for the whole process, so its
 * numbers are shared between proxies. GrallocSupportsCompression stands apart: it allocates a
 * probe buffer and reads from its metadata which compression it really got.
 */
#include "rezaz/memory/gralloc_proxy_impl.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <limits>
#include <optional>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "platform/android/graphics.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/memory/graphics_mapper.h"

namespace rezaz {
namespace {

using ::aidl::android::hardware::graphics::common::BufferUsage;

// Other usage bits do not reach the platform.
constexpr uint64_t kForwardedUsage = kUsageCpuReadRarely | kUsageCpuReadOften | kUsageGpuTexture | kUsageProtected |
                                     kUsageCameraInput | kUsageCpuWriteRarely | kUsageCpuWriteOften | kUsageJpegInput |
                                     kUsageNoCompression;

constexpr AIMapper_MetadataType kCompressionMetadata = {"android.hardware.graphics.common.StandardMetadataType", 12};

// How the platform is asked for a buffer of a tile format.
struct TileFormat {
  HalPixelFormat format;
  android::ui::PixelFormat platform_format;
  // Requested for the probe and expected back in its metadata. Two tile formats share each
  // platform format, so this value is what separates them.
  int64_t compression;
};
constexpr TileFormat kTileFormats[] = {
    {HalPixelFormat::YCBCR_420_TILE_6, android::ui::PixelFormat::YCBCR_420_888, 6},
    {HalPixelFormat::YCBCR_420_TILE_9, android::ui::PixelFormat::YCBCR_420_888, 9},
    {HalPixelFormat::YCBCR_P010_TILE_6, android::ui::PixelFormat::YCBCR_P010, 6},
    {HalPixelFormat::YCBCR_P010_TILE_9, android::ui::PixelFormat::YCBCR_P010, 9},
};

// Maps numbers to handles without owning them: whoever takes a handle out has to free it.
class BufferTable {
 public:
  // Never destroyed: buffers may end while the process exits.
  static BufferTable& Get() {
    [[clang::no_destroy]] static BufferTable table;
    return table;
  }

  // The counter wraps to 0 after 4294967295, when early buffers may still be out, so numbers in
  // use are skipped. With 0 and 1 taken, a counter at 0 moves on to 2, returns it and stands at 3.
  uint32_t Add(buffer_handle_t handle) {
    MutexLock lock(mutex_);
    while (!handles_.try_emplace(next_id_, handle).second) ++next_id_;
    return next_id_++;
  }

  // Null for an unknown buffer.
  buffer_handle_t Take(uint32_t id) {
    MutexLock lock(mutex_);
    // Finding and removing are one step under the lock, so of two calls with the same number just
    // one gets the handle.
    const auto entry = handles_.extract(id);
    return entry.empty() ? nullptr : entry.mapped();
  }

 private:
  Mutex mutex_;
  absl::flat_hash_map<uint32_t, buffer_handle_t> handles_ ABSL_GUARDED_BY(mutex_);
  uint32_t next_id_ ABSL_GUARDED_BY(mutex_) = 0;
};

// Of the pixels; none for a buffer that a GrallocAllocation cannot describe.
std::optional<int32_t> GetSizeInBytes(buffer_handle_t handle) {
  // The last descriptor holds the buffer's metadata.
  if (const int num_fds = handle->numFds - 1; num_fds != 1) {
    // A handle with two descriptors passes, as 2 - 1 leaves one for the pixels. With three, two
    // would be left, but Allocate reports a single descriptor and a single size.
    LOG(ERROR) << "Unsupported num_fds, " << num_fds;
    return std::nullopt;
  }
  std::vector<android::ui::PlaneLayout> planes;
  android::GraphicBufferMapper::get().getPlaneLayouts(handle, &planes);
  // Summed in 64 bits because the result has to fit an int32_t: 2147483647 bytes pass, and one
  // more is refused instead of wrapping.
  int64_t size = 0;
  for (const android::ui::PlaneLayout& plane : planes) size += plane.totalSizeInBytes;
  if (size <= std::numeric_limits<int32_t>::max()) return size;
  LOG(ERROR) << "Unsupported buffer size, " << size;
  return std::nullopt;
}

// The platform encodes a number as an int64, and a text as its length and its bytes. Both take theirs off the front.
std::optional<int64_t> TakeNumber(std::string_view& bytes) {
  int64_t number;
  if (bytes.size() < sizeof(number)) return std::nullopt;
  // Copied rather than cast, since after a text of odd length the number need not be aligned.
  std::memcpy(&number, bytes.data(), sizeof(number));
  bytes.remove_prefix(sizeof(number));
  return number;
}

std::optional<std::string_view> TakeText(std::string_view& bytes) {
  const std::optional<int64_t> length = TakeNumber(bytes);
  // Checked against what is left after the length itself. A negative or overlong one must stop
  // here, because remove_prefix past the end is undefined.
  if (!length.has_value() || *length < 0 || *length > std::ssize(bytes)) return std::nullopt;
  const std::string_view text = bytes.substr(0, *length);
  bytes.remove_prefix(*length);
  return text;
}

std::optional<int64_t> ReadCompression(buffer_handle_t handle) {
  const std::optional<std::string> metadata = ReadBufferMetadata(handle, kCompressionMetadata);
  if (!metadata.has_value()) return std::nullopt;
  std::string_view bytes = *metadata;
  // The metadata opens with the name and number of its type. A truncated text or number gives
  // nullopt, which equals neither, so broken data ends here too. The name has to be taken first,
  // as both calls advance the same view.
  if (TakeText(bytes) != kCompressionMetadata.name || TakeNumber(bytes) != kCompressionMetadata.value) {
    return std::nullopt;
  }
  // Before the value comes the name of its enumeration. What it says does not matter, but it has
  // to be taken off to reach the number.
  const bool names_its_enumeration = TakeText(bytes).has_value();
  return names_its_enumeration ? TakeNumber(bytes) : std::nullopt;
}

}  // namespace

int GrallocProxyImpl::Allocate(Size size, HalPixelFormat format, uint64_t usage, GrallocAllocation* allocation) {
  if (allocation == nullptr) {
    LOG(ERROR) << "allocation cannot be null";
    return -EINVAL;
  }
  auto& allocator = android::GraphicBufferAllocator::get();
  // Bits outside the mask are dropped without an error, and camera output is added whatever the
  // caller asked for. The converted bits are also what the caller gets back in usage.
  const uint64_t platform_usage = ConvertUsageFromRezazToZch((usage & kForwardedUsage) | kUsageCameraOutput);
  buffer_handle_t handle = nullptr;
  uint32_t stride = 0;
  const android::status_t result = allocator.allocate(size.width, size.height, EnumToValue(format), /*layerCount=*/1,
                                                      platform_usage, &handle, &stride, "Rezaz");
  if (result != android::OK || handle == nullptr) {
    LOG(ERROR) << "allocate call failed";
    return -ENOMEM;
  }
  const std::optional<int32_t> bytes = GetSizeInBytes(handle);
  // The handle is not in the table yet, so nobody could free it later. The caller's allocation is
  // left untouched.
  if (!bytes.has_value()) {
    allocator.free(handle);
    return -EINVAL;
  }
  *allocation = {.buffer_id = BufferTable::Get().Add(handle),
                 .width = static_cast<uint32_t>(size.width),
                 .height = static_cast<uint32_t>(size.height),
                 .stride = stride,
                 .buffer_sizes = {*bytes},
                 .fds = {handle->data[0]},
                 .handle = handle,
                 .usage = platform_usage};
  return 0;
}

int GrallocProxyImpl::Free(uint32_t buffer_id) {
  // Leaves the table before it is freed, so a second Free of the same number finds nothing and
  // returns -EINVAL, unless the number has been given out again.
  const buffer_handle_t handle = BufferTable::Get().Take(buffer_id);
  if (handle == nullptr) {
    LOG(ERROR) << "No buffer found for buffer_id " << buffer_id;
    return -EINVAL;
  }
  android::GraphicBufferAllocator::get().free(handle);
  return 0;
}

bool GrallocSupportsCompression(HalPixelFormat format, Size size, uint64_t usage) {
  const auto* tile = std::ranges::find(kTileFormats, format, &TileFormat::format);
  // Ends the process for a format outside the table, so callers may ask about the four tile
  // formats only.
  if (tile == std::end(kTileFormats)) LOG(FATAL) << "Received unsupported pixel format: " << FormatToString(format);

  // Asking for a compression does not show that it was granted, so a real buffer is made and its
  // metadata read. For YCBCR_P010_TILE_9 that is a YCBCR_P010 buffer asked for with 9, and the
  // answer is yes if 9 comes back. The probe is freed on return.
  const auto probe = android::sp<android::GraphicBuffer>::make(android::GraphicBufferAllocator::AllocationRequest{
      .importBuffer = true,
      .width = static_cast<uint32_t>(size.width),
      .height = static_cast<uint32_t>(size.height),
      .format = EnumToValue(tile->platform_format),
      .layerCount = 1,
      .usage = ConvertUsageFromRezazToZch(usage) | EnumToValue(BufferUsage::VENDOR_BIT_28),
      .requestorName = "",
      .extras = {{"orlex.gralloc.compression", tile->compression}}});
  // Metadata that is absent or unreadable gives nullopt, which never equals the requested value
  // and so counts as unsupported.
  if (ReadCompression(probe->handle) == tile->compression) return true;
  LOG(INFO) << "Gralloc doesn't support compression for format: " << FormatToString(format)
            << " with resolution : " << size.width << " x " << size.height
            << " and usage : " << GrallocUsageToString(usage);
  return false;
}

}  // namespace rezaz
