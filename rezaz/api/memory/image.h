// Pixels in buffers, with their format and what else a consumer must know of them. An image does not change once it is
// shared; the memory of its buffers does, until their fences are signalled.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/image/color_filter_arrangement.h"
#include "rezaz/api/image/data_space.h"
#include "rezaz/api/image/image_format.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/thread/fenced_optional.h"

namespace rezaz {

class Image : public FencedObject {
 public:
  // Travels from an image to the images made of it.
  struct Sideband {
    std::optional<ColorFilterArrangement> color_filter_arrangement = {};
    std::optional<NormalizedCrop> crop_region = {};  // of the active array
    // For nodes that leave word for the consumer of a framework buffer; none does yet.
    std::optional<uint64_t> buffer_metadata = {};  // written into the framework's buffer when it goes out
    // Boot clock. Its fence says nothing about the pixels.
    std::shared_ptr<FencedOptional<int64_t>> start_of_exposure = std::make_shared<FencedOptional<int64_t>>();
    std::optional<DataSpace> data_space = {};
    std::optional<rezaz_api::DynamicRangeProfile> dynamic_range_profile = {};
    std::optional<Point> global_motion = {};
    bool warp_crop_applied = false;

    std::string DebugStr() const;
  };

  // All buffers of an image, mapped for the CPU while this lives.
  class MappedImage {
   public:
    // Fails with the status of the buffer that cannot be mapped or is too small for the format.
    static StatusOr<std::unique_ptr<MappedImage>> Make(const Image& image,
                                                       BufferAccessMode mode = BufferAccessMode::kRead);
    MappedImage(ImageFormat format, std::vector<std::unique_ptr<BufferMapping>> mappings);

    const ImageFormat& format() const { return format_; }
    // The start of the plane of format().components()[component].
    uint8_t* GetPointer(int component) const;

   private:
    ImageFormat format_;
    std::vector<std::unique_ptr<BufferMapping>> mappings_;
  };

  // InvalidArgument unless there is a buffer for each one that the format names. Their sizes are not looked at.
  static StatusOr<std::shared_ptr<Image>> Make(ImageFormat format, Sideband sideband,
                                               std::vector<std::shared_ptr<Buffer>> buffers);
  Image(Buffer::Sigil, ImageFormat format, Sideband sideband, std::vector<std::shared_ptr<Buffer>> buffers);
  // Shares the buffers and their fences.
  Image(const Image&) = default;

  const ImageFormat& format() const { return format_; }
  Size GetSize() const { return format_.GetSize(); }
  int GetWidth() const { return format_.GetWidth(); }
  int GetHeight() const { return format_.GetHeight(); }
  HalImageFormat GetHalImageFormat() const { return format_.GetHalImageFormat(); }
  HalPixelFormat GetHalPixelFormat() const { return format_.GetHalPixelFormat(); }
  uint64_t GetSizeInBytes() const { return format_.GetSizeInBytes(); }
  // Of the pixel format: buffers of internal allocations carry none.
  BufferCompression GetBufferCompression() const;
  // Of the first buffer.
  BufferTransport GetTransport() const;

  const std::vector<std::shared_ptr<Buffer>>& buffers() const { return buffers_; }
  int GetNumBuffers() const { return static_cast<int>(buffers_.size()); }
  // Fatal unless there is exactly one.
  Buffer& GetSingleBuffer() const;

  const Sideband& GetSideband() const { return sideband_; }
  // Only before the image is shared.
  void SetSideband(Sideband sideband);

  // Done when all buffers are, with the first error among them. Null, which counts as done, when no buffer has a fence.
  Fence* GetFence() const override;
  bool IsSignalable() const override;
  void Signal(const Status& status) override { SignalFences(status); }
  // Gives the status to every buffer whose fence can still be signalled.
  void SignalFences(const Status& status);

  std::string DebugStr() const;

 private:
  ImageFormat format_;
  Sideband sideband_;
  std::vector<std::shared_ptr<Buffer>> buffers_;
  std::shared_ptr<Fence> merged_fence_;  // null while one fence speaks for all buffers
};

struct MappedComponent {
  ImageFormat::Component component;
  uint8_t* address;  // of the component's plane, without its pixel_phase
};
StatusOr<MappedComponent> GetComponentFor(const Image::MappedImage& image, ImageFormat::ComponentContent content);

// Fails with the allocator's error, or with InvalidArgument when the allocation comes without a format.
StatusOr<std::shared_ptr<Image>> AllocateImage(Allocator& allocator, const Image::Sideband& sideband,
                                               const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                               SourceLocation location = SourceLocation::current());
// Gives every buffer a new fence of the factory, also the framework's buffers, which a spec's factory does not reach.
StatusOr<std::shared_ptr<Image>> AllocateImage(Allocator& allocator, const FenceFactory& fence_factory,
                                               const Image::Sideband& sideband, const AllocationSpec& spec,
                                               const AllocationLogMetadata& metadata,
                                               SourceLocation location = SourceLocation::current());

}  // namespace rezaz
