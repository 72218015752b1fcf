#include "rezaz/core/bench/deep_yuv_node.h"

#include <algorithm>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/scaler_crop.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/scaler/scaler_utils.h"

namespace rezaz::bench {
namespace {

using enum HalPixelFormat;

constexpr int kUnusedBits = 4;  // a P010 sample stands in the upper bits of 16

FrameTypePattern PatternOf(HalPixelFormat format) {
  return FrameTypePattern::ForImage(FrameTypePattern::Formats{format});
}

// Rows of samples, `step` of which are interleaved.
struct Plane {
  // Of 16 bits each.
  Plane Crop(const Rect& part) const {
    const ptrdiff_t offset = ptrdiff_t{part.top()} * stride + ptrdiff_t{2} * part.left() * step;
    return {start + offset, stride, {part.width(), part.height()}, step};
  }

  uint8_t* start;
  int stride;  // bytes
  Size size;   // groups of `step` samples
  int step;
};

Plane PlaneOf(const Image::MappedImage& image, int component, int step) {
  const ImageFormat::Component& layout = image.format().components()[component];
  return {image.GetPointer(component), layout.row_stride_bytes, layout.size, step};
}

// Where the source samples of output sample `index` begin; they end where the next one's begin, but there is always
// one.
int SourceOf(int index, int from, int to) { return static_cast<int>(int64_t{index} * from / to); }

// Each output sample is the mean of the source samples that it covers.
void ShrinkRow(const Plane& source, int top, int bottom, std::vector<uint16_t>& row) {
  const int width = static_cast<int>(row.size()) / source.step;
  for (int x = 0; x < width; ++x) {
    const int left = SourceOf(x, source.size.width, width);
    const int right = std::max(left + 1, SourceOf(x + 1, source.size.width, width));
    for (int phase = 0; phase < source.step; ++phase) {
      uint32_t sum = 0;
      for (int y = top; y < bottom; ++y) {
        const auto* const samples = reinterpret_cast<const uint16_t*>(source.start + ptrdiff_t{y} * source.stride);
        for (int from = left; from < right; ++from) sum += samples[from * source.step + phase] >> kUnusedBits;
      }
      row[x * source.step + phase] = static_cast<uint16_t>(sum / ((right - left) * (bottom - top)));
    }
  }
}

// Two samples to three bytes.
void PackRow(const std::vector<uint16_t>& row, uint8_t* out) {
  for (size_t i = 0; i + 2 <= row.size(); i += 2, out += 3) {
    out[0] = static_cast<uint8_t>(row[i]);
    out[1] = static_cast<uint8_t>(row[i] >> 8 | row[i + 1] << 4);
    out[2] = static_cast<uint8_t>(row[i + 1] >> 4);
  }
}

void ConvertPlane(const Plane& source, const Plane& target) {
  std::vector<uint16_t> row(size_t{1} * target.size.width * target.step);
  for (int y = 0; y < target.size.height; ++y) {
    const int top = SourceOf(y, source.size.height, target.size.height);
    ShrinkRow(source, top, std::max(top + 1, SourceOf(y + 1, source.size.height, target.size.height)), row);
    PackRow(row, target.start + ptrdiff_t{y} * target.stride);
  }
}

// `part` of the source, in whole cells of its colours.
Status ConvertImage(const Image& source, const Rect& part, const Image& target) {
  const Rect colours(part.left() / 2, part.top() / 2, part.right() / 2, part.bottom() / 2);
  ASSIGN_OR_RETURN(const auto from, Image::MappedImage::Make(source));
  ASSIGN_OR_RETURN(const auto to, Image::MappedImage::Make(target, BufferAccessMode::kWrite));
  ConvertPlane(PlaneOf(*from, 0, 1).Crop(part), PlaneOf(*to, 0, 1));
  ConvertPlane(PlaneOf(*from, 1, 2).Crop(colours), PlaneOf(*to, 1, 2));
  return OkStatus();
}

}  // namespace

DeepYuvNode::DeepYuvNode(std::string_view name, Size active_array, Size output_size,
                         std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      active_array_(active_array),
      output_size_(output_size),
      request_("request", MetadataAccessList({ANDROID_SCALER_CROP_REGION})),
      yuv_image_("yuv_image", PatternOf(YCBCR_P010)),
      deep_yuv_image_("deep_yuv_image", yuv_image_, PatternOf(YCBCR_422_12)) {
  AddInputGroup({&request_, &yuv_image_}, {&deep_yuv_image_});
}

Status DeepYuvNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, yuv_image_);
  return run.Finish(Convert(run));
}

Status DeepYuvNode::Convert(NodeRun& run) {
  const std::shared_ptr<Image> source = run.GetShared(yuv_image_);
  const RequestPayload* const request = run.Get(request_);
  if (source == nullptr || request == nullptr || request->request_metadata() == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const Rect part, FindShownPart(*source, *request));
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(output_size_, YCBCR_422_12));
  OutputImages images(*GetAllocator(), "DeepYuvNode::ProcessInput");
  ASSIGN_OR_RETURN(const auto target, images.Allocate({format, kAllocDefault}, source->GetSideband()));
  RETURN_IF_ERROR(images.Complete(ConvertImage(*source, part, *target)));
  run.Send(deep_yuv_image_, target);
  return OkStatus();
}

// In the video's shape. Beside other streams, the sensor's picture may have another; and of what an application names,
// it may show nothing.
StatusOr<Rect> DeepYuvNode::FindShownPart(const Image& source, const RequestPayload& request) const {
  constexpr PixelAlignment kColourCell{.crop_start = 2, .size = 2};
  constexpr int32_t kLeastSide = 16;
  const NormalizedCrop seen = source.GetSideband().crop_region.value_or(NormalizedCrop());
  const NormalizedCrop wanted = ReadCropRegion(*request.request_metadata(), active_array_).RelativeTo(seen);
  Rect region = NormalizedRect::ToPixelRect(ClampToFrame(wanted), source.GetSize());
  if (std::min(region.width(), region.height()) < kLeastSide)
    region = Rect(0, 0, source.GetSize().width, source.GetSize().height);
  ASSIGN_OR_RETURN(const Rect part, CropToAspectRatio({region.width(), region.height()}, output_size_, kColourCell));
  const int32_t left = region.left() / 2 * 2 + part.left();
  const int32_t top = region.top() / 2 * 2 + part.top();
  return Rect(left, top, left + part.width(), top + part.height());
}

}  // namespace rezaz::bench
