// An allocator for the tests of the nodes that fill the framework's buffers, and requests for them.
#pragma once

#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

// Gives heap memory whatever the flags say, and stands in for the framework too.
class OutputAllocator : public Allocator {
 public:
  OutputAllocator() : Allocator({}, GetSoftwareFenceFactory()) {}

  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata&, SourceLocation) override {
    if (++calls == failing_call) return UnavailableError("injected");
    std::optional<ImageFormat> format;
    if (spec.image_format() != nullptr) format = *spec.image_format();
    if (const auto request = spec.GetFrameworkImageRequest(); request.ok()) format = streams.at(request->stream_id);
    const uint64_t size = format ? format->GetSizeInBytes() : *spec.GetSize();
    if (!reuses_buffers || buffers.empty() || buffers.back()->GetSize() != size) {
      buffers.push_back(std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), size, BufferCompression::kNone,
                                                              FenceFactoryFor(spec)));
    }
    return Allocation({buffers.back()}, format);
  }
  void DumpState(std::ostream&) override {}
  std::string GetInstanceName() const override { return "outputs"; }
  std::string DebugStr() const override { return "OutputAllocator"; }

  std::shared_ptr<Image> MakeFinishedImage(const ImageFormat& format) {
    return *AllocateImage(*this, GetDoneFenceFactory(), {}, {format, kAllocDefault}, {"test"});
  }

  std::map<int32_t, ImageFormat> streams;
  int calls = 0;
  int failing_call = 0;                          // counted from 1
  bool reuses_buffers = false;                   // gives the latest again while the size stays, for benchmarks
  std::vector<std::shared_ptr<Buffer>> buffers;  // all that were given out
};

// Builds the settings of a request, or a result: Settings().With(ANDROID_JPEG_QUALITY, uint8_t{95}).
struct Settings {
  template <typename T>
  Settings With(uint32_t tag, const T& value) const {
    UpdateMetadataOrDie(tag, value, metadata.get());
    return *this;
  }

  RequestPayload Request(absl::flat_hash_set<int32_t> streams = {}, absl::flat_hash_set<int32_t> inputs = {}) const {
    return RequestPayload(
        std::make_shared<GraphRequestParam>(GraphRequestParam{.requested_output_streams = std::move(streams),
                                                              .requested_input_streams = std::move(inputs),
                                                              .request_settings = metadata}));
  }

  std::shared_ptr<CameraMetadata> metadata = std::make_shared<CameraMetadataImplementation>();
};

inline ImageFormat Yuv420(Size size, std::optional<ImageFormat::InterleavedChromaOrder> order = std::nullopt) {
  return *ImageFormat::Make(size, HalPixelFormat::YCBCR_420_888, order);
}

// A sample of the first, second or third component of an image that lies on the heap.
template <typename Sample = uint8_t>
Sample& SampleOf(const Image& image, int component, int x, int y) {
  const ImageFormat::Component& layout = image.format().components()[component];
  uint8_t* const row = (*Image::MappedImage::Make(image))->GetPointer(component) + y * layout.row_stride_bytes;
  return reinterpret_cast<Sample*>(row + layout.pixel_phase)[x * layout.pixel_stride];
}

}  // namespace rezaz
