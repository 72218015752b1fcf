#include "rezaz/core/fe/test_support/front_end_inputs.h"

#include <utility>
#include <vector>

#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

std::shared_ptr<CameraMetadata> MakeFrontEndSettings() {
  constexpr uint8_t kOff = 0;
  constexpr uint8_t kFast = 1;
  auto settings = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_CONTROL_MODE, kOff, settings.get());
  UpdateMetadataOrDie(ANDROID_BLACK_LEVEL_LOCK, kOff, settings.get());
  UpdateMetadataOrDie(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, 100, settings.get());
  constexpr Tag<uint8_t> kModes[] = {ANDROID_SHADING_MODE, ANDROID_HOT_PIXEL_MODE, ANDROID_TONEMAP_MODE,
                                     ANDROID_EDGE_MODE, ANDROID_NOISE_REDUCTION_MODE};
  for (const Tag<uint8_t> tag : kModes) UpdateMetadataOrDie(tag, kFast, settings.get());
  return settings;
}

RequestPayload MakeFrontEndRequest(uint32_t id, absl::flat_hash_set<int32_t> streams,
                                   std::shared_ptr<const CameraMetadata> settings) {
  return RequestPayload(std::make_shared<GraphRequestParam>(GraphRequestParam{
      .frame_number = id, .requested_output_streams = std::move(streams), .request_settings = std::move(settings)}));
}

std::shared_ptr<AwbFrameData> MakeDaylightAwbData() {
  struct Daylight : AwbFrameData {
    float GetCct() const override { return 5000; }
    const rezaz_api::ColorCorrectionTransformParams& GetColorCorrectionTransform() const override { return identity; }
    rezaz_api::ColorCorrectionTransformParams identity;
  };
  return std::make_shared<Daylight>();
}

std::shared_ptr<Buffer> MakeEmptyDmaBuffer(uint64_t size, const FenceFactory& fence_factory) {
  struct EmptyBuffer : Buffer {
    EmptyBuffer(uint64_t size, const FenceFactory& factory)
        : Buffer(size, {.transport = BufferTransport::kDmaBuf}, factory) {}
    StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t, uint64_t, BufferAccessMode) override {
      return FailedPreconditionError("no memory");
    }
  };
  return std::make_shared<EmptyBuffer>(size, fence_factory);
}

StreamAllocator::StreamAllocator(ImageFormat stream_format, std::shared_ptr<Allocator> parent)
    : Allocator({}, GetSoftwareFenceFactory()), stream_format_(std::move(stream_format)), parent_(std::move(parent)) {}

StatusOr<Allocation> StreamAllocator::Allocate(const AllocationSpec& wanted, const AllocationLogMetadata& metadata,
                                               SourceLocation location) {
  if (++calls == failing_call) return UnavailableError("no buffer");
  const AllocationSpec spec =
      wanted.flags().has_value() ? wanted : AllocationSpec(stream_format_, kAllocDefault, FenceFactoryFor(wanted));
  if (parent_ != nullptr) return parent_->Allocate(spec, metadata, location);
  const ImageFormat* const format = spec.image_format();
  return Allocation({MakeEmptyDmaBuffer(*spec.GetSize(), FenceFactoryFor(spec))},
                    format != nullptr ? std::optional(*format) : std::nullopt);
}

}  // namespace rezaz
