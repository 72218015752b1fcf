#include "rezaz/core/jpeg_compressor/jpeg_compressor_node.h"

#include <utility>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/jpeg_compressor/jpeg_dump.h"
#include "rezaz/core/node_utils/thumbnail_size.h"
#include "rezaz/memory/request_stream_allocation.h"
#include "rezaz/memory/semi_planar/mapped_semi_planar.h"
#include "rezaz/utils/jpeg_blob.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;
using Formats = FrameTypePattern::Formats;

constexpr int32_t kDefaultQuality = 90;
constexpr int32_t kFittingQuality = 90;       // at which even noise takes less room than the framework gives
constexpr Size kNominalBlobSize = {2048, 1};  // the framework's buffer has a size of its own

FrameTypePattern MakeSourcePattern() { return FrameTypePattern::ForImage(Formats{YV12, YCBCR_420_888}); }

int32_t ReadQuality(const CameraMetadata& settings, Tag<uint8_t> tag) {
  const int32_t quality = settings.GetFirst(tag).value_or(0);
  return quality >= 1 && quality <= 100 ? quality : kDefaultQuality;
}

}  // namespace

StatusOr<std::shared_ptr<JpegCompressorNode>> JpegCompressorNode::Make(std::string_view name,
                                                                       const DeviceContext& device_context,
                                                                       std::shared_ptr<Allocator> allocator,
                                                                       uint32_t stream_id,
                                                                       const JpegCompressorNodeOptions& options) {
  const PerfTrace trace(0, "JpegCompressorNode::Make");
  ASSIGN_OR_RETURN(auto compressor, device_context.GetController<JpegCompressorController>(),
                   "No JPEG compressor controller in DeviceContext.");
  std::shared_ptr<UltraHdrEncoderController> ultrahdr;
  if (options.enable_gainmap) {
    ASSIGN_OR_RETURN(ultrahdr, device_context.GetController<UltraHdrEncoderController>(),
                     "No UltraHDR encoder controller in DeviceContext");
  }
  return std::make_shared<JpegCompressorNode>(name, std::move(compressor), std::move(ultrahdr), std::move(allocator),
                                              stream_id, options);
}

JpegCompressorNode::JpegCompressorNode(std::string_view name, std::shared_ptr<JpegCompressorController> compressor,
                                       std::shared_ptr<UltraHdrEncoderController> ultrahdr,
                                       std::shared_ptr<Allocator> allocator, uint32_t stream_id,
                                       const JpegCompressorNodeOptions& options)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      jpeg_compressor_controller_(std::move(compressor)),
      ultrahdr_controller_(std::move(ultrahdr)),
      stream_id_(stream_id),
      options_(options),
      request_("request",
               MetadataAccessList({ANDROID_JPEG_QUALITY, ANDROID_JPEG_THUMBNAIL_QUALITY, ANDROID_JPEG_THUMBNAIL_SIZE,
                                   ANDROID_LENS_FOCAL_LENGTH, ANDROID_JPEG_GPS_COORDINATES,
                                   ANDROID_JPEG_GPS_PROCESSING_METHOD, ANDROID_JPEG_GPS_TIMESTAMP,
                                   ANDROID_JPEG_ORIENTATION, ANDROID_LENS_APERTURE, ANDROID_SENSOR_EXPOSURE_TIME,
                                   ANDROID_SENSOR_SENSITIVITY, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST,
                                   ANDROID_FLASH_STATE, ANDROID_CONTROL_AWB_MODE, rezaz_vendor_tags::kMulticamState})),
      image_("image", MakeSourcePattern()),
      thumbnail_("thumbnail", MakeSourcePattern()),
      gainmap_("gainmap", FrameTypePattern::ForImage(Formats{Y8})),
      jpeg_("jpeg", image_, FrameTypePattern::ForImage(Formats{BLOB})) {
  const SchedulingParams scheduling = {.thread_config = {.cpu_affinity = CpuAffinity::kBigCore}};
  AddInputGroup(EnabledInputs({{&request_},
                               {&metadata_},
                               {&image_},
                               {&thumbnail_, options.has_thumbnail},
                               {&early_metadata_, options.use_early_metadata},
                               {&gainmap_, options.enable_gainmap},
                               {&gainmap_metadata_, options.enable_gainmap}}),
                {&jpeg_}, scheduling);
  if (options.enable_cam_data_dump) AddInputGroup({&dump_request_}, {&cam_data_dump_}, scheduling);
}

Status JpegCompressorNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.frames.contains(&dump_request_)) return ProcessDumpRequest(inputs);
  NodeRun run(*this, inputs, request_);
  if (!HasRequiredInputs(run)) return run.Finish();
  const StatusOr<std::shared_ptr<Image>> jpeg = AllocateJpeg(run);
  if (!jpeg.ok()) return run.Finish(jpeg.status());
  const Status status = WriteJpeg(run, **jpeg);
  (*jpeg)->SignalFences(status);
  if (!status.ok()) return run.Finish(status);
  run.Send(jpeg_, *jpeg);
  return run.Finish();
}

Status JpegCompressorNode::ProcessDumpRequest(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, dump_request_);
  const RequestPayload* const request = run.Get(dump_request_);
  if (request != nullptr && request->requested_output_streams().contains(static_cast<int32_t>(stream_id_))) {
    run.Send(cam_data_dump_, MakeJpegDump(*request->request_metadata()));
  }
  return run.Finish();
}

bool JpegCompressorNode::HasRequiredInputs(const NodeRun& run) const {
  for (const auto& [port, window] : run.inputs().frames) {
    if (port != &thumbnail_ && !run.GetFrame(*port)->IsUsable()) return false;
  }
  return true;
}

StatusOr<std::shared_ptr<Image>> JpegCompressorNode::AllocateJpeg(const NodeRun& run) {
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(kNominalBlobSize, BLOB));
  const auto timer = NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number())
                         .StartScopedTimer("allocate-image");
  ASSIGN_OR_RETURN(
      auto image,
      AllocateImage(*GetAllocator(), GetSoftwareFenceFactory(), {},
                    AllocateForRequestStream(run.Get(request_)->request_id(), stream_id_, format, kAllocDefault),
                    {"JpegCompressorNode::ProcessInput", run.frame_number()}),
      "Error allocating image for jpeg data");
  return image;
}

Status JpegCompressorNode::WriteJpeg(const NodeRun& run, const Image& jpeg) {
  return FillJpegBlob(jpeg, [&](Buffer& room) -> StatusOr<size_t> {
    StatusOr<size_t> length = Compress(run, room);
    if (length.ok()) return length;
    return InternalErrorBuilder() << "Failed jpeg compression: " << length.status()
                                  << " !! PLEASE FILE A BUG !! as this may be hard to reproduce";
  });
}

// Null: none. The scaler's may be larger than the request's, and the hardware takes one only in the chroma order of its
// picture. That of an UltraHDR picture holds HLG codes, which viewers would take for sRGB: it is made from the picture.
StatusOr<std::shared_ptr<Image>> JpegCompressorNode::MakeThumbnail(const NodeRun& run) {
  const std::shared_ptr<Image> thumbnail = run.GetShared(thumbnail_);
  if (thumbnail == nullptr || !IsSemiPlanar(thumbnail->format())) return thumbnail;
  const Image& image = *run.Get(image_);
  const auto& own_order = thumbnail->format().GetInterleavedChromaOrder();
  const auto& picture_order = image.format().GetInterleavedChromaOrder();
  const auto& order = picture_order ? picture_order : own_order;
  const Size size = ReadThumbnailSize(run.Get(request_)->request_metadata().get()).value_or(thumbnail->GetSize());
  if (!options_.enable_gainmap && size == thumbnail->GetSize() && order == own_order) return thumbnail;
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(size, YCBCR_420_888, order));
  const AllocationFlags flags = image.GetTransport() == BufferTransport::kHeap ? kAllocHeap : kAllocDefault;
  ASSIGN_OR_RETURN(const auto copy, AllocateImage(*GetAllocator(), {}, {format, flags, GetDoneFenceFactory()},
                                                  {"JpegCompressorNode::MakeThumbnail", run.frame_number()}));
  const Image& source = options_.enable_gainmap ? image : *thumbnail;
  ASSIGN_OR_RETURN(const auto from, MappedSemiPlanar::Make(source, BufferAccessMode::kRead));
  ASSIGN_OR_RETURN(const auto to, MappedSemiPlanar::Make(*copy, BufferAccessMode::kWrite));
  ScaleSemiPlanar(from, to);
  return copy;
}

StatusOr<size_t> JpegCompressorNode::Compress(const NodeRun& run, Buffer& output) {
  const CameraMetadata* const settings = run.Get(request_)->request_metadata().get();
  const auto result = run.Get(metadata_)->GetMetadata();
  const auto early_result = options_.use_early_metadata ? run.Get(early_metadata_)->GetMetadata() : nullptr;
  if (settings == nullptr || result == nullptr) return InvalidArgumentError("The request has no settings or no result");
  const std::shared_ptr<Image> thumbnail =
      MakeThumbnail(run).value_or(nullptr);  // no picture is lost for its thumbnail
  JpegCompressionOptions options = {
      .quality = ReadQuality(*settings, ANDROID_JPEG_QUALITY),
      .thumbnail = thumbnail.get(),
      .thumbnail_quality = ReadQuality(*settings, ANDROID_JPEG_THUMBNAIL_QUALITY),
      .exif_metadata = {{.request_metadata = settings,
                         .early_metadata = early_result.get(),
                         .result_metadata = result.get(),
                         .add_maker_note = options_.exif_maker_note,
                         .flash_available = options_.exif_flash_info}},
      .embed_icc_profile = !options_.enable_gainmap,
      .performance = {performance_analyzer(), run.inputs().key, run.frame_number()},
  };
  const auto compress = [&]() -> StatusOr<size_t> {
    const Image& image = *run.Get(image_);
    if (!options_.enable_gainmap) return jpeg_compressor_controller_->Compress(image, output, options);
    return ultrahdr_controller_->Encode(image, *run.Get(gainmap_), *run.Get(gainmap_metadata_), output, *GetAllocator(),
                                        {.jpeg_options = options});
  };
  StatusOr<size_t> length = compress();
  if (length.ok() || options.quality <= kFittingQuality) return length;
  // Most likely the picture is noisy, and at this quality larger than its buffer.
  LOG(INFO) << "The picture is compressed once more, at quality " << kFittingQuality << " instead of "
            << options.quality << ": " << length.status();
  options.quality = kFittingQuality;
  return compress();
}

}  // namespace rezaz
