// What a caller asks of an allocator: so many bytes, an image of a format, or one of the framework's buffers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "rezaz/api/image/image_format.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

using AllocationFlags = uint32_t;
inline constexpr AllocationFlags kAllocDefault = 0;
inline constexpr AllocationFlags kAllocUncached = 0x1;
inline constexpr AllocationFlags kAllocSlcReservation = 0x8;  // a partition of the system-level cache
inline constexpr AllocationFlags kAllocSecure = 0x10;
inline constexpr AllocationFlags kAllocHeap = 0x20;
inline constexpr AllocationFlags kAllocIpcSharable = 0x40;
inline constexpr AllocationFlags kAllocFramework = 0x80;
inline constexpr AllocationFlags kAllocGpuAccess = 0x800;
inline constexpr AllocationFlags kAllocJpegInput = 0x40000000;

// "Default", or like "Uncached+ Secure".
std::string AllocationFlagsToString(AllocationFlags flags);

// The buffer that the framework supplies for one stream of one capture request.
struct FrameworkImageRequest {
  uint32_t request_id = 0;
  int32_t stream_id = 0;

  friend bool operator==(const FrameworkImageRequest&, const FrameworkImageRequest&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const FrameworkImageRequest& request) {
    return H::combine(std::move(state), request.request_id, request.stream_id);
  }
};

// Who asks, for the allocation tracker.
struct AllocationLogMetadata {
  std::string name;     // "RotateNode::Rotate"
  int64_t number = -1;  // the frame's, or -1
};

// The fence factory makes the buffers' done fences; when it is empty the allocator uses its own. It takes no part in
// equality and hash.
class AllocationSpec : public Printable {
 public:
  // Fatal for a size of 0 bytes.
  AllocationSpec(uint64_t size, AllocationFlags flags, FenceFactory fence_factory = {});
  AllocationSpec(ImageFormat image, AllocationFlags flags, FenceFactory fence_factory = {});
  explicit AllocationSpec(FrameworkImageRequest request, FenceFactory fence_factory = {});

  // Bytes of all buffers together; none for a framework request.
  std::optional<uint64_t> GetSize() const;

  // NotFound for a request of another kind.
  Status CheckSizeAvailable() const;
  StatusOr<AllocationFlags> GetFlags() const;
  StatusOr<ImageFormat> GetImageFormat() const;
  StatusOr<FrameworkImageRequest> GetFrameworkImageRequest() const;

  // The same for a frame's path, without a copy or an error text: none or null for a request of another kind.
  std::optional<AllocationFlags> flags() const;
  const ImageFormat* image_format() const;

  const FenceFactory& fence_factory() const { return fence_factory_; }

  std::string DebugStr() const override;

  friend bool operator==(const AllocationSpec& a, const AllocationSpec& b) { return a.request_ == b.request_; }
  template <typename H>
  friend H AbslHashValue(H state, const AllocationSpec& spec) {
    return H::combine(std::move(state), spec.Hash());
  }

 private:
  struct SizeRequest {
    uint64_t size;
    AllocationFlags flags;
    friend bool operator==(const SizeRequest&, const SizeRequest&) = default;
  };
  struct ImageRequest {
    ImageFormat image;
    AllocationFlags flags;
    friend bool operator==(const ImageRequest&, const ImageRequest&) = default;
  };

  size_t Hash() const;

  std::variant<SizeRequest, ImageRequest, FrameworkImageRequest> request_;
  FenceFactory fence_factory_;
};

}  // namespace rezaz
