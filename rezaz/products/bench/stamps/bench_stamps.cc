#include "rezaz/products/bench/stamps/bench_stamps.h"

#include <algorithm>
#include <initializer_list>

#include "rezaz/api/status/status_builder.h"

namespace rezaz::bench {
namespace {

constexpr int kSquare = 8;

// The first value goes into the square with that index, the others into those beside it.
Status Stamp(const Image& image, int first_square, std::initializer_list<int32_t> values) {
  ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(image, BufferAccessMode::kReadWrite));
  ASSIGN_OR_RETURN(const MappedComponent luma, GetComponentFor(*mapped, ImageFormat::ComponentContent::kLuma));
  const ImageFormat::Component& layout = luma.component;
  const int end = (first_square + static_cast<int>(values.size())) * kSquare;
  if (layout.bits_per_pixel != 8 || layout.pixel_stride != 1 || layout.size.width < end ||
      layout.size.height < kSquare) {
    return InvalidArgumentErrorBuilder() << "No stamps fit into " << image.DebugStr();
  }
  int x = first_square * kSquare;
  for (const int32_t value : values) {
    for (int y = 0; y < kSquare; ++y) {
      std::fill_n(luma.address + layout.pixel_phase + y * layout.row_stride_bytes + x, kSquare,
                  static_cast<uint8_t>(std::clamp(value, 0, 255)));
    }
    x += kSquare;
  }
  return OkStatus();
}

class BlendingStamps : public BlendingContext {
 public:
  Status Process(const BlendingInput& input) override {
    if (input.image == nullptr) return OkStatus();
    RETURN_IF_ERROR(Stamp(*input.image, 0,
                          {64 + 16 * static_cast<int32_t>(input.camera_id), input.lens_changes_next ? 255 : 0,
                           input.mask != nullptr ? 255 : 0}));
    input.image->SignalFences(OkStatus());
    return OkStatus();
  }
};

class NibbeStamps : public NibbeProcessingContext {
 public:
  Status Process(const NibbeProcessingInput& input, const std::shared_ptr<Image>& output) override {
    const Status status = Stamp(*output, 3, {input.operation_mode});
    output->SignalFences(status);
    return status;
  }
};

}  // namespace

StatusOr<std::unique_ptr<BlendingContext>> BenchBlending::CreateContext(const BlendingRequirements&) {
  return std::unique_ptr<BlendingContext>(std::make_unique<BlendingStamps>());
}

StatusOr<std::unique_ptr<NibbeProcessingContext>> BenchNibbeProcessing::CreateContext(const CameraId&, Size) {
  return std::unique_ptr<NibbeProcessingContext>(std::make_unique<NibbeStamps>());
}

}  // namespace rezaz::bench
