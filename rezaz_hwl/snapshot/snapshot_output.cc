/*
 * Turns one chosen input frame into the outputs of a snapshot request. GenerateOutput() looks up
 * the input's stream and runs an OutputGenerator, which first lets the library write up to three
 * outputs and the thumbnail if there is a node and the frame is large enough. Then it goes through
 * the outputs in order: YUV ones the library did not write are copied or scaled from the input,
 * and BLOB ones are compressed from the enhanced frame or, failing that, the input itself. The
 * wrapped frames are members, so their memory lasts until the last output is done.
 */
#include "rezaz_hwl/snapshot/snapshot_output.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/image/semi_planar_scaler.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/jpeg_compressor/sw_jpeg_compressor_controller.h"
#include "rezaz/memory/framework_buffer.h"
#include "rezaz/metadata/native_camera_metadata.h"
#include "rezaz/murlane/mur_metadata_info.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz/utils/jpeg_trailer.h"
#include "rezaz_hwl/conversion/metadata_conversions.h"
#include "rezaz_hwl/conversion/type_conversions.h"
#include "rezaz_hwl/conversion/yuv_planes.h"
#include "rezaz_hwl/session/power_hal_slot.h"
#include "rezaz_hwl/snapshot/mur_frame_wrapper.h"

namespace rezaz {
namespace {

using android::ui::PixelFormat;

constexpr uint32_t kMinEnhancedSide = 1000;
constexpr size_t kOutputPorts = 4;
constexpr size_t kMaxEnhancedOutputs = kOutputPorts - 1;  // one is for the thumbnail
constexpr uint8_t kDefaultJpegQuality = 95;
constexpr uint8_t kDefaultThumbnailQuality = 75;
// At this limit a thumbnail frame takes 2048 * 2048 + 2048 * 1024 = 6291456 bytes.
constexpr int32_t kMaxThumbnailSide = 2048;  // far beyond what an EXIF segment holds

// A failure gets `text` before its own.
Status Introduce(std::string_view text, const Status& status) {
  return status.ok() ? status : Status(status.code(), StrCat(text, status.ToString()));
}

int32_t QualityOf(const zch::HalCameraMetadata& settings, uint32_t tag, uint8_t otherwise) {
  const std::span<const uint8_t> quality = settings.Get<uint8_t>(tag);
  return quality.empty() ? otherwise : quality[0];
}

StatusOr<OwnedMurFrame> MakeThumbnailFrame(const zch::HalCameraMetadata& settings) {
  if (!settings.Contains(ANDROID_JPEG_THUMBNAIL_SIZE)) return InvalidArgumentError("No thumbnail requested");
  const std::span<const int32_t> size = settings.Get<int32_t>(ANDROID_JPEG_THUMBNAIL_SIZE);
  if (size.size() != 2) return InternalError("Unexpected count for JPEG_THUMBNAIL_SIZE");
  // Android asks for no thumbnail with 0 x 0, which ends here like any other impossible size. The
  // check of the count above keeps min() and max() off an empty span.
  if (std::ranges::min(size) < 1 || std::ranges::max(size) > kMaxThumbnailSide) {
    return InvalidArgumentError("Invalid thumbnail width/height");
  }
  return MakeHeapMurFrame(size[0], size[1], kMurFormatNv12);
}

// The lower of the two chroma addresses starts the interleaved plane. If cb is 1000 and cr 1001,
// the view starts at 1000 with cr_first false; with the two swapped it is true.
SemiPlanarView ViewOf(const LockedBuffer& buffer) {
  const android_ycbcr& planes = buffer.planes();
  return {.size = buffer.size(),
          .luma = static_cast<uint8_t*>(planes.y),
          .chroma = static_cast<uint8_t*>(std::min(planes.cb, planes.cr)),
          .luma_stride = static_cast<int32_t>(planes.ystride),
          .chroma_stride = static_cast<int32_t>(planes.cstride),
          .cr_first = planes.cr < planes.cb};
}

// Only for a frame described by addresses, as plane_address is read without a look at memory_kind;
// the thumbnail, made on the heap, is one.
SemiPlanarView ViewOfHeapFrame(const MurFrame& frame) {
  return {.size = {static_cast<int32_t>(frame.width[0]), static_cast<int32_t>(frame.height[0])},
          .luma = reinterpret_cast<uint8_t*>(frame.plane_address[0]),
          .chroma = reinterpret_cast<uint8_t*>(frame.plane_address[1]),
          .luma_stride = static_cast<int32_t>(frame.stride[0]),
          .chroma_stride = static_cast<int32_t>(frame.stride[1]),
          .cr_first = frame.format == kMurFormatNv21};
}

// The camera has noted in the buffer which colours the picture has.
std::optional<DataSpace> ReadDataSpace(buffer_handle_t buffer) {
  android::ui::Dataspace noted{};
  DataSpace data_space;
  // A missing note, or one that cannot be converted, leaves the images without a data space rather
  // than failing the request.
  if (buffer == nullptr || android::GraphicBufferMapper::get().getDataspace(buffer, &noted) != OK ||
      ConvertDataSpaceFromZch(noted, &data_space) != OK) {
    return std::nullopt;
  }
  return data_space;
}

// The frames of one request, which stay mapped until all its outputs are made.
class OutputGenerator {
 public:
  // Both arguments are kept by reference and have to outlive the generator.
  OutputGenerator(const SnapshotJob& job, const zch::Stream& input_stream) : job_(job), input_stream_(input_stream) {}

  Status Run() {
    // The longer side decides: 1280 x 720 goes to the library, 640 x 480 does not. This has to
    // come before the loop, which relies on enhanced_ to know what is already written.
    if (job_.mur_node != nullptr && std::max(input_stream_.width, input_stream_.height) >= kMinEnhancedSide) {
      RETURN_IF_ERROR(ProcessFrame());
    }
    for (size_t i = 0; i < job_.outputs.size(); ++i) {
      const zch::StreamBuffer& output = job_.outputs[i];
      ASSIGN_OR_RETURN(const zch::Stream* stream, StreamOf(output));
      const bool enhanced = i < enhanced_.size();
      if (stream->format == PixelFormat::YCBCR_420_888 && !enhanced) {
        RETURN_IF_ERROR(CopyYuvBuffer(output)) << "CopyYuvBuffer failed";
      } else if (stream->format == PixelFormat::BLOB) {
        // input_ is already set after ProcessFrame() or an earlier BLOB output, so the input is
        // wrapped and the thumbnail scaled once at most.
        if (!input_) RETURN_IF_ERROR(PrepareJpegWithoutLibrary());
        RETURN_IF_ERROR(Introduce("CompressJpeg failed: ", CompressJpeg(output, enhanced ? enhanced_[i] : *input_)));
      }
    }
    return OkStatus();
  }

 private:
  StatusOr<const zch::Stream*> StreamOf(const zch::StreamBuffer& output) const {
    const auto found = job_.streams.find(output.stream_id);
    if (found == job_.streams.end()) return NotFoundError("Missing Stream for output buffer");
    return &found->second;
  }

  // The thumbnail is still blank; a request that asks for none, or for an impossible one, gets none.
  Status MakeInputAndThumbnailFrames() {
    StatusOr<OwnedMurFrame> input = WrapStreamBuffer(job_.input, input_stream_);
    RETURN_IF_ERROR(Introduce("Cannot wrap input buffer; ", input.status()));
    input_ = *std::move(input);
    // The error is not passed on: the JPEG then simply carries no thumbnail.
    if (auto thumbnail = MakeThumbnailFrame(job_.settings); thumbnail.ok()) thumbnail_ = *std::move(thumbnail);
    return OkStatus();
  }

  Status PrepareJpegWithoutLibrary() {
    RETURN_IF_ERROR(MakeInputAndThumbnailFrames());
    if (!thumbnail_) return OkStatus();
    // Wrapping may have left the input as a bare descriptor, so it is locked here to give the
    // scaler addresses to read.
    ASSIGN_OR_RETURN(const LockedBuffer input, LockedBuffer::LockYCbCr(job_.input.buffer, kCpuReadUsage));
    ScaleSemiPlanar(ViewOf(input), ViewOfHeapFrame(*thumbnail_));
    return OkStatus();
  }

  // The picture for a JPEG of the input's size is made in place.
  StatusOr<OwnedMurFrame> MakeOutputFrame(const zch::StreamBuffer& output) const {
    ASSIGN_OR_RETURN(const zch::Stream* stream, StreamOf(output));
    PixelFormat format{};
    android::GraphicBufferMapper::get().getPixelFormatRequested(output.buffer, &format);
    // If the input is held by address, the alias is refused and the JPEG's picture gets a heap
    // frame of its own from WrapStreamBuffer().
    if (format == PixelFormat::BLOB && stream->width == input_->width[0] && stream->height == input_->height[0]) {
      if (auto alias = MakeAliasedMurFrame(*input_); alias.ok()) return alias;
    }
    return WrapStreamBuffer(output, *stream);
  }

  // Lets the library write the first outputs and the thumbnail.
  Status ProcessFrame() {
    RETURN_IF_ERROR(MakeInputAndThumbnailFrames());
    // All frames are stored before the first one is bound, since a growing vector moves its
    // elements and would invalidate addresses already handed over.
    for (size_t i = 0; i < std::min(job_.outputs.size(), kMaxEnhancedOutputs); ++i) {
      StatusOr<OwnedMurFrame> frame = MakeOutputFrame(job_.outputs[i]);
      RETURN_IF_ERROR(Introduce("Cannot wrap output buffer; ", frame.status()));
      enhanced_.push_back(*std::move(frame));
    }

    MurNodeWrapper& node = *job_.mur_node;
    RETURN_IF_ERROR(Introduce("Unable to bind input frame: ", node.BindFrame("frame_in", job_.frame_number, &*input_)));
    const MurFrame unused;
    // Every port gets a frame. With two outputs, ports 0 and 1 take them, 2 the thumbnail and 3
    // the empty frame; without a thumbnail port 2 is empty too.
    for (size_t i = 0; i < kOutputPorts; ++i) {
      const MurFrame* frame = &unused;
      if (i < enhanced_.size()) frame = &enhanced_[i];
      if (i == enhanced_.size() && thumbnail_) frame = &*thumbnail_;
      RETURN_IF_ERROR(Introduce("Unable to bind output frame: ",
                                node.BindFrame(StrCat("frame_out_", i).c_str(), job_.frame_number, frame)));
    }
    // The data carries the same frame number as the bound frames and is sent before processing
    // starts.
    RETURN_IF_ERROR(Introduce("MurNodeWrapper::SendData failed: ", SendFrameData()));

    PerfTrace trace(0, "SnapshotProcessBlock::ProcessFrame");
    MurNodeHALCallProcessFrame(node.node(), job_.frame_number);
    return OkStatus();
  }

  Status SendFrameData() const {
    // The input is declared to be the whole sensor array with no crop: a 4000 x 3000 frame gives a
    // size of 4000, 3000 and a crop of 0, 0, 4000, 3000.
    const int32_t size[] = {static_cast<int32_t>(input_->width[0]), static_cast<int32_t>(input_->height[0])};
    const int32_t crop[] = {0, 0, size[0], size[1]};
    const uint32_t camera_id = GetActivePhysicalCameraId(job_.input_metadata, job_.camera_id);
    const float total_gain = GetTotalGain(job_.input_metadata);
    const MurMetadataItem items[] = {
        {mur_tags::kActiveSensorArraySize, std::size(size), size},
        {mur_tags::kScalerCropRegion, std::size(crop), crop},
        {mur_tags::kCameraId, 1, &camera_id},
        {mur_tags::kTotalGain, 1, &total_gain},
        {mur_tags::kProductId, 1, &kMurProductId},
    };
    return job_.mur_node->SendData(items, job_.frame_number);
  }

  Status CopyYuvBuffer(const zch::StreamBuffer& output) const {
    LOG(INFO) << "Entered CopyYuvBuffer";
    // Only the input needs its format checked, as Run() calls this for YUV outputs alone.
    if (input_stream_.format != PixelFormat::YCBCR_420_888) {
      return InvalidArgumentError("Attempting to copy non-YUV buffers.");
    }
    if (job_.input.buffer == nullptr) return InvalidArgumentError("Input buffer is null in CopyYuvBuffer");
    if (output.buffer == nullptr) return InvalidArgumentError("Output buffer is null in CopyYuvBuffer");
    ASSIGN_OR_RETURN(const LockedBuffer from, LockedBuffer::LockYCbCr(job_.input.buffer, kCpuReadUsage),
                     "Could not lock input buffer with lockYCbCr");
    ASSIGN_OR_RETURN(const LockedBuffer to, LockedBuffer::LockYCbCr(output.buffer, kCpuWriteUsage),
                     "Could not lock output buffer for writing");

    const auto [width, height] = to.size();
    if (from.size() == to.size()) {
      CopyYuvPlanes(from.planes(), to.planes(), width, height);
    } else {
      LOG(INFO) << "YUV input and output dimensions mismatch. Input: " << from.size().width << "x" << from.size().height
                << " vs Output: " << width << "x" << height;
      ScaleSemiPlanar(ViewOf(from), ViewOf(to));
    }
    LOG(INFO) << "Finished YUV buffer copy: " << width << " x " << height;
    return OkStatus();
  }

  StatusOr<std::shared_ptr<Image>> MakeImage(const MurFrame& frame) const {
    ASSIGN_OR_RETURN(std::shared_ptr<Image> image, MurFrameToImage(frame));
    // Picture and thumbnail both get the colours noted in the input buffer.
    image->SetSideband({.data_space = data_space_});
    return image;
  }

  Status CompressJpeg(const zch::StreamBuffer& output, const MurFrame& source) const {
    PerfTrace trace(0, "CompressJpeg");
    std::shared_ptr<Image> thumbnail;
    if (thumbnail_) {
      ASSIGN_OR_RETURN(thumbnail, MakeImage(*thumbnail_));
    }
    ASSIGN_OR_RETURN(const std::shared_ptr<Image> image, MakeImage(source));

    ASSIGN_OR_RETURN(const LockedBuffer blob, LockedBuffer::Lock(output.buffer, kAllCpuUsage),
                     "Unable to lock output buffer");
    // The trailer takes the last bytes of the buffer, wherever the JPEG ends, so the compressor is
    // offered only what lies before it. The product is formed in 64 bits because two int32_t sides
    // could overflow.
    const int64_t capacity = int64_t{blob.size().width} * blob.size().height - int64_t{sizeof(JpegTrailer)};
    if (capacity <= 0) return InternalError("Unable to compress JPEG");
    ASSIGN_OR_RETURN(const auto buffer, FrameworkBuffer::Make(output.buffer->data[0], capacity, {}, output.buffer));

    // The options hold bare pointers to both clones and to the thumbnail, so these locals have to
    // live until Compress() returns.
    const auto request = NativeCameraMetadata::Clone(job_.settings.GetRawCameraMetadata());
    const auto result = NativeCameraMetadata::Clone(job_.input_metadata.GetRawCameraMetadata());
    const JpegCompressionOptions options = {
        .quality = QualityOf(job_.settings, ANDROID_JPEG_QUALITY, kDefaultJpegQuality),
        .thumbnail = thumbnail.get(),
        .thumbnail_quality = QualityOf(job_.settings, ANDROID_JPEG_THUMBNAIL_QUALITY, kDefaultThumbnailQuality),
        .exif_metadata = {{.request_metadata = &request,
                           .result_metadata = &result,
                           .flash_available = job_.flash_available}},
        .embed_icc_profile = true,
    };
    ASSIGN_OR_RETURN(const size_t size, SwJpegCompressorController().Compress(*image, *buffer, options));

    const JpegTrailer trailer = {.jpeg_size = static_cast<uint32_t>(size)};
    // The trailer goes in last because it needs the final size; blob is still locked here, which
    // keeps its address valid.
    std::memcpy(blob.data() + capacity, &trailer, sizeof(trailer));
    return OkStatus();
  }

  const SnapshotJob& job_;
  const zch::Stream& input_stream_;
  // Initialised from job_, so it has to be declared after it.
  const std::optional<DataSpace> data_space_ = ReadDataSpace(job_.input.buffer);
  std::optional<OwnedMurFrame> input_;
  std::optional<OwnedMurFrame> thumbnail_;
  std::vector<OwnedMurFrame> enhanced_;  // for the first outputs, which the library has written
};

}  // namespace

Status GenerateOutput(const SnapshotJob& job) {
  PerfTrace trace(0, "GenerateOutput");
  const std::shared_ptr<CameraPowerHal> power_hal = GetProcessPowerHal();
  // Without the service the snapshot is still made, only without the boost.
  if (power_hal != nullptr) {
    power_hal->SetPowerBoost(kShotBoost, kShotBoostMs);
  } else {
    LOG(ERROR) << "CameraPowerHal not initialized!";
  }

  const auto input_stream = job.streams.find(job.input.stream_id);
  if (input_stream == job.streams.end()) return NotFoundError("Missing Stream for input buffer");
  // The generator is a temporary, so its frames and locks are gone before the boost is cancelled.
  RETURN_IF_ERROR(OutputGenerator(job, input_stream->second).Run());

  if (power_hal != nullptr) power_hal->CancelPowerBoost(kShotBoost);
  return OkStatus();
}

}  // namespace rezaz
