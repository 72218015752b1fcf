/*
 * Wraps CompressImage with the making of the EXIF segment. Compress first builds the APP1 bytes
 * from the metadata and the thumbnail, which is itself a JPEG made by CompressImage, then maps the
 * output and encodes the picture with those bytes in front. A thumbnail that fails costs only the
 * thumbnail, whereas failing metadata or a failing main picture is returned as an error.
 */
#include "rezaz/controllers/jpeg_compressor/sw_jpeg_compressor_controller.h"

#include <memory>
#include <span>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/jpeg_compressor/compress_image.h"
#include "rezaz/utils/exif/exif_from_metadata.h"
#include "rezaz/utils/exif/exif_utils.h"

namespace rezaz {
namespace {

constexpr size_t kThumbnailBufferSize = 64536;
constexpr int32_t kThumbnailQualityStep = 10;

// A thumbnail that fits its buffer may still be too much beside the other entries, so that is part of each attempt.
Status GenerateApp1WithThumbnail(const JpegCompressionOptions& options, ExifUtils& exif) {
  const Size size = options.thumbnail->GetSize();
  std::vector<uint8_t> buffer(kThumbnailBufferSize);
  // Returned as it is when the first quality is already below 1 and the loop does not run.
  Status status = UnknownError("");
  // A start at 25 tries 25, 15 and 5 and then gives up.
  for (int32_t quality = options.thumbnail_quality; quality >= 1; quality -= kThumbnailQualityStep) {
    const StatusOr<size_t> length = CompressImage(*options.thumbnail, quality, {}, buffer, options.embed_icc_profile);
    // Success leaves the finished segment in `exif`, where BuildApp1 picks it up.
    status = length.ok() ? exif.GenerateApp1(buffer.data(), static_cast<uint32_t>(*length)) : length.status();
    if (status.ok()) {
      LOG(INFO) << "Image thumbnail: " << size << " compressed to jpeg with: " << *length
                << " bytes, at quality: " << quality << ", with a total buffer size: " << buffer.size();
      break;
    }
    LOG(WARNING) << "Image thumbnail: " << size << " failed to compress at quality: " << quality
                 << ", with a total buffer size: " << buffer.size() << ", error: " << status;
  }
  return status;
}

// Empty when there is nothing to tell. The bytes belong to `exif`.
StatusOr<std::span<const uint8_t>> BuildApp1(Size size, const JpegCompressionOptions& options, ExifUtils& exif) {
  if (const auto& source = options.exif_metadata) {
    // Comes before the thumbnail so that the segment generated with it already counts these
    // entries.
    RETURN_IF_ERROR(SetExifFromMetadata(&exif, *source->request_metadata, source->early_metadata,
                                        *source->result_metadata, Now(), size.width, size.height,
                                        source->add_maker_note, source->flash_available))
        << "Error converting metadata to exif data";
  }
  if (options.thumbnail != nullptr) {
    const Status status = GenerateApp1WithThumbnail(options, exif);
    if (status.ok()) return std::span(exif.GetApp1Buffer(), exif.GetApp1Length());
    LOG(WARNING) << "Error processing jpeg thumbnail: " << status;
  }
  // Without metadata the thumbnail was the only reason for a segment, so its loss leaves none.
  if (!options.exif_metadata) return std::span<const uint8_t>();
  // Generates the segment again without a thumbnail, so that the metadata survives when the
  // thumbnail is missing or failed.
  RETURN_IF_ERROR(exif.GenerateApp1(nullptr, 0)) << "Error generating App1 buffer";
  return std::span(exif.GetApp1Buffer(), exif.GetApp1Length());
}

}  // namespace

StatusOr<size_t> SwJpegCompressorController::Compress(const Image& image, Buffer& output,
                                                      const JpegCompressionOptions& options) {
  // Owns the bytes that `app1` refers to, so it has to live until the picture is compressed.
  ASSIGN_OR_RETURN(const std::unique_ptr<ExifUtils> exif, ExifUtils::Create());
  ASSIGN_OR_RETURN(const std::span<const uint8_t> app1, BuildApp1(image.GetSize(), options, *exif));
  ASSIGN_OR_RETURN(const auto mapping, output.Map(0, output.GetSize(), BufferAccessMode::kWrite));

  // Starts after the segment is built, so the time for the thumbnail is not part of "encode".
  const auto timer = options.performance.StartScopedTimer("encode");
  StatusOr<size_t> length =
      CompressImage(image, options.quality, app1, {mapping->GetData(), mapping->GetSize()}, options.embed_icc_profile);
  if (length.ok()) {
    LOG(INFO) << "Image: " << image.GetSize() << " compressed to jpeg with: " << *length
              << " bytes, at quality: " << options.quality << ", with total output buffer size: " << output.GetSize();
  } else {
    // No warning: the caller may have a lower quality to try, and reports a picture that is lost.
    LOG(INFO) << "Image: " << image.GetSize() << " failed jpeg compression at quality: " << options.quality
              << ", with total output buffer size: " << output.GetSize() << ", error: " << length.status()
              << " !! PLEASE FILE A BUG !! as this may be hard to reproduce";
  }
  return length;
}

}  // namespace rezaz
