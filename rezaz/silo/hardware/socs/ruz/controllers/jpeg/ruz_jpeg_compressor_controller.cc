#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/ruz_jpeg_compressor_controller.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <span>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/encoder_image_info.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/hw_jpeg_exif_builder.h"
#include "rezaz/utils/exif/icc_profile.h"

namespace rezaz {
namespace {

constexpr int32_t kMinQuality = 1;
constexpr int32_t kMaxQuality = 100;

Status CheckQuality(int32_t quality) {
  if (quality >= kMinQuality && quality <= kMaxQuality) return OkStatus();
  return OutOfRangeErrorBuilder() << "Quality: " << quality << ", is not within valid range: [" << kMinQuality << ", "
                                  << kMaxQuality << "]";
}

Status Expect(int answer, const char* failure) { return answer == 0 ? OkStatus() : InternalError(failure); }

StatusOr<EncoderImageInfo> DescribeThumbnail(const JpegCompressionOptions& options, const EncoderImageInfo& image) {
  RETURN_IF_ERROR(CheckQuality(options.thumbnail_quality));
  ASSIGN_OR_RETURN(EncoderImageInfo info, EncoderImageInfo::Make(*options.thumbnail));
  if (info.fds.empty() != image.fds.empty()) {
    return InvalidArgumentError("Main image and thumbnail must both be dmabufs or heapbuffers");
  }
  if (info.format != image.format) return FailedPreconditionError("Main image and thumbnail must have the same format");
  return info;
}

HwJpegAppInfo::Segment MakeIccSegment(const Image& image) {
  constexpr std::string_view kFirstOfOne("ICC_PROFILE\0\1\1", 14);
  const std::span<const uint8_t> profile = GetIccProfile(image);
  return {.marker = 2, .data = std::string(kFirstOfOne).append(profile.begin(), profile.end())};
}

}  // namespace

StatusOr<size_t> RuzJpegCompressorController::Compress(const Image& image, Buffer& output,
                                                       const JpegCompressionOptions& options) {
  if (output.GetFd() >= 0 && output.GetOffset() != 0) return InvalidArgumentError("JPEG dmabuf must have offset 0");
  RETURN_IF_ERROR(CheckQuality(options.quality));
  ASSIGN_OR_RETURN(EncoderImageInfo info, EncoderImageInfo::Make(image));
  std::optional<EncoderImageInfo> thumbnail;
  if (options.thumbnail != nullptr) {
    ASSIGN_OR_RETURN(thumbnail, DescribeThumbnail(options, info));
  }
  StatusOr<HwJpegExif> exif = BuildHwJpegExif(image.GetSize(), options, Now());
  if (!exif.ok() && options.exif_metadata) LOG(WARNING) << "Encoding without EXIF: " << exif.status();
  HwJpegAppInfo segments;
  if (options.embed_icc_profile) segments.segments.push_back(MakeIccSegment(image));
  ASSIGN_OR_RETURN(const auto mapping, output.Map(0, output.GetSize(), BufferAccessMode::kReadWrite));
  char* destination = reinterpret_cast<char*>(mapping->GetData());
  int capacity = static_cast<int>(std::min<uint64_t>(output.GetSize(), std::numeric_limits<int>::max()));

  const MutexLock lock(encoder_);
  RETURN_IF_ERROR(SetImage(image.GetSize(), options.quality, info));
  if (thumbnail) RETURN_IF_ERROR(SetThumbnail(options.thumbnail->GetSize(), options.thumbnail_quality, *thumbnail));
  const auto timer = options.performance.StartScopedTimer("encode");
  const int refused = encoder_.encode(&capacity, exif.ok() ? &*exif : nullptr, output.GetFd(), &destination, &segments);
  const ssize_t length = refused == 0 ? encoder_.WaitForCompression() : -1;
  if (length < 0) return InternalError("Compression failed. See logs for error.");
  return static_cast<size_t>(length);
}

Status RuzJpegCompressorController::SetImage(Size size, int32_t quality, EncoderImageInfo& info) {
  encoder_.SetInputFormat(info.format);
  RETURN_IF_ERROR(Expect(encoder_.setJpegFormat(info.jpeg_format), "Unable to set output format"));
  if (quality != quality_ && !encoder_.GetCompressor().SetQuality(quality, 0)) {
    return InternalError("Unable to set quality");
  }
  quality_ = quality;
  encoder_.SetImageSize(size.width, size.height);
  RETURN_IF_ERROR(Expect(info.fds.empty() ? encoder_.setInBuf(info.addresses.data(), info.sizes.data())
                                          : encoder_.setInBuf(info.fds.data(), info.sizes.data()),
                         "Unable to set image buffer"));
  return Expect(encoder_.setPadding(info.padding.data(), info.padding.size()), "Unable to set padding");
}

Status RuzJpegCompressorController::SetThumbnail(Size size, int32_t quality, EncoderImageInfo& info) {
  RETURN_IF_ERROR(Expect(encoder_.setThumbnailSize(size.width, size.height), "Unable to set thumbnail image size"));
  RETURN_IF_ERROR(Expect(encoder_.setThumbnailQuality(quality), "Unable to set thumbnail quality"));
  RETURN_IF_ERROR(Expect(info.fds.empty() ? encoder_.setInBuf2(info.addresses.data(), info.sizes.data())
                                          : encoder_.setInBuf2(info.fds.data(), info.sizes.data()),
                         "Unable to set thumbnail buffer"));
  return Expect(encoder_.setThumbnailPadding(info.padding.data(), info.padding.size()), "Unable to set padding");
}

}  // namespace rezaz
