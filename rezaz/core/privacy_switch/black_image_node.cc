#include "rezaz/core/privacy_switch/black_image_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/fill_image_with_black.h"
#include "rezaz/memory/request_stream_allocation.h"
#include "rezaz/utils/jpeg_blob.h"

namespace rezaz {
namespace {

constexpr Size kNominalBlobSize = {2048, 1};  // the framework's buffer has a size of its own
constexpr int64_t kDefaultFrameDuration = 30'000'000;
constexpr int64_t kLongestFrameDuration = 1'000'000'000;  // a flush waits for it
constexpr int32_t kQuality = 90;

Duration GetFrameDuration(const RequestPayload& request) {
  int64_t duration = kDefaultFrameDuration;
  if (request.request_metadata() != nullptr) {
    duration = request.request_metadata()->GetFirst<int64_t>(ANDROID_SENSOR_FRAME_DURATION).value_or(duration);
  }
  return Nanoseconds(std::clamp<int64_t>(duration, 0, kLongestFrameDuration));
}

StatusOr<std::shared_ptr<const Image>> MakeBlackImage(Allocator& allocator, Size size) {
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(size, HalPixelFormat::YCBCR_420_888));
  ASSIGN_OR_RETURN(const auto image,
                   AllocateImage(allocator, GetSoftwareFenceFactory(), {},
                                 {format, kAllocJpegInput | kAllocIpcSharable}, {"BlackImageNode::Make"}));
  RETURN_IF_ERROR(FillImageWithBlack(*image));
  image->SignalFences(OkStatus());
  return image;
}

}  // namespace

StatusOr<std::shared_ptr<BlackImageNode>> BlackImageNode::Make(std::string_view name,
                                                               std::shared_ptr<Allocator> allocator, Size size,
                                                               HalPixelFormat format, int32_t stream_id,
                                                               const DeviceContext& device_context) {
  std::shared_ptr<const Image> black_image;
  std::shared_ptr<JpegCompressorController> compressor;
  if (format == HalPixelFormat::BLOB) {
    ASSIGN_OR_RETURN(compressor, device_context.GetController<JpegCompressorController>(),
                     "No JPEG compressor controller in DeviceContext.");
    ASSIGN_OR_RETURN(black_image, MakeBlackImage(*allocator, size));
    size = kNominalBlobSize;
  }
  ASSIGN_OR_RETURN(const ImageFormat output_format, ImageFormat::Make(size, format));
  return std::make_shared<BlackImageNode>(name, std::move(allocator), output_format, stream_id, std::move(black_image),
                                          std::move(compressor));
}

BlackImageNode::BlackImageNode(std::string_view name, std::shared_ptr<Allocator> allocator,
                               const ImageFormat& output_format, int32_t stream_id,
                               std::shared_ptr<const Image> black_image,
                               std::shared_ptr<JpegCompressorController> compressor)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      output_format_(output_format),
      stream_id_(stream_id),
      black_image_(std::move(black_image)),
      compressor_(std::move(compressor)),
      output_image_("output_image", input_request_,
                    FrameTypePattern::ForImage(FrameTypePattern::Formats{output_format.GetHalPixelFormat()})
                        .AddTransport(BufferTransport::kDmaBuf)) {
  AddInputGroup({&input_request_}, {&output_image_});
}

Status BlackImageNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, input_request_);
  const RequestPayload* const request = run.Get(input_request_);
  if (request == nullptr || !request->requested_output_streams().contains(stream_id_)) return run.Finish();
  const StatusOr<std::shared_ptr<Image>> image = MakeOutput(*request);
  SleepFor(GetFrameDuration(*request));
  if (!image.ok()) return run.Finish(image.status());
  run.Send(output_image_, *image);
  return run.Finish();
}

StatusOr<std::shared_ptr<Image>> BlackImageNode::MakeOutput(const RequestPayload& request) const {
  ASSIGN_OR_RETURN(auto image,
                   AllocateImage(*GetAllocator(), GetSoftwareFenceFactory(), {},
                                 AllocateForRequestStream(request.request_id(), stream_id_, output_format_, 0),
                                 {"BlackImageNode::ProcessInput"}),
                   "Unable to allocate output buffer");
  const Status status = Fill(*image);
  image->SignalFences(status);
  RETURN_IF_ERROR(status);
  return image;
}

Status BlackImageNode::Fill(const Image& image) const {
  if (compressor_ == nullptr) return FillImageWithBlack(image);
  return FillJpegBlob(image, [this](Buffer& room) {
    return compressor_->Compress(*black_image_, room,
                                 {.quality = kQuality, .thumbnail_quality = 100, .embed_icc_profile = true});
  });
}

}  // namespace rezaz
