#include "rezaz/controllers/ultrahdr/ultrahdr_encoder_controller.h"

#include <algorithm>

#include "platform/algorithms/ultrahdr/jpegr.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr uint64_t kMinImageBufferSize = 256 * 1024;  // the EXIF block with its thumbnail takes up to 64 KiB of it
constexpr uint64_t kMinGainmapBufferSize = 4800;

int32_t ToLibraryGamut(UltraHdrEncodeOptions::ColorGamut gamut) {
  constexpr int32_t kUnspecified = -1;
  const auto value = static_cast<uint32_t>(gamut);
  if (value <= static_cast<uint32_t>(UltraHdrEncodeOptions::ColorGamut::kBt2100)) return value;
  LOG(ERROR) << "Unknown color gamut " << value;
  return kUnspecified;
}

ultrahdr::ultrahdr_metadata_struct ToLibraryMetadata(const GainmapMetadata& metadata) {
  return {.version = "1.0",
          .maxContentBoost = metadata.max_content_boost,
          .minContentBoost = metadata.min_content_boost,
          .gamma = metadata.gamma,
          .offsetSdr = metadata.offset_sdr,
          .offsetHdr = metadata.offset_hdr,
          .hdrCapacityMin = metadata.hdr_capacity_min,
          .hdrCapacityMax = metadata.hdr_capacity_max};
}

}  // namespace

StatusOr<size_t> UltraHdrEncoderController::Encode(const Image& image, const Image& gainmap,
                                                   const GainmapMetadata& metadata, Buffer& output,
                                                   Allocator& allocator, const UltraHdrEncodeOptions& options) {
  if (gainmap.GetHalPixelFormat() != HalPixelFormat::R_8)
    return InvalidArgumentError("gainmap must be provided as R_8");
  if (options.transfer_function != UltraHdrEncodeOptions::TransferFunction::kSrgb) {
    return InvalidArgumentError("only sRGB transfer function supported");
  }
  const uint64_t image_room = std::max(uint64_t{3} * image.GetSize().area() / 2, kMinImageBufferSize);
  const uint64_t gainmap_room = std::max<uint64_t>(gainmap.GetSize().area(), kMinGainmapBufferSize);
  ASSIGN_OR_RETURN(const auto image_jpeg,
                   CompressIntoNewBuffer(image, options.jpeg_options, allocator, {image_room, options.allocation_flags},
                                         "UltraHdrEncoderController::Encode_jpeg"));
  ASSIGN_OR_RETURN(const auto gainmap_jpeg, CompressIntoNewBuffer(gainmap, {.quality = options.gainmap_quality},
                                                                  allocator, {gainmap_room, options.allocation_flags},
                                                                  "UltraHdrEncoderController::Encode_gainmap"));
  ASSIGN_OR_RETURN(const auto file, output.Map(0, output.GetSize(), BufferAccessMode::kWrite));

  ultrahdr::jpegr_compressed_struct first = {.data = image_jpeg->GetData(),
                                             .length = image_jpeg->GetSize(),
                                             .colorGamut = ToLibraryGamut(options.color_gamut)};
  ultrahdr::jpegr_compressed_struct second = {.data = gainmap_jpeg->GetData(), .length = gainmap_jpeg->GetSize()};
  ultrahdr::jpegr_compressed_struct destination = {.data = file->GetData(), .maxLength = file->GetSize()};
  ultrahdr::ultrahdr_metadata_struct description = ToLibraryMetadata(metadata);
  const int32_t result = ultrahdr::JpegR().encodeJPEGR(&first, &second, &description, &destination);
  if (result == ultrahdr::kBufferTooSmall) return FailedPreconditionError("UltraHDR buffer is too small");
  if (result != ultrahdr::kOk) return InternalErrorBuilder() << "UltraHDR encoding failed (status " << result << ")";
  return destination.length;
}

StatusOr<std::unique_ptr<BufferMapping>> UltraHdrEncoderController::CompressIntoNewBuffer(
    const Image& image, const JpegCompressionOptions& options, Allocator& allocator, const AllocationSpec& spec,
    const char* name) {
  ASSIGN_OR_RETURN(const std::shared_ptr<Buffer> buffer, AllocateBuffer(allocator, spec, {name}));
  ASSIGN_OR_RETURN(const size_t length, jpeg_compressor_->Compress(image, *buffer, options));
  return buffer->Map(0, length, BufferAccessMode::kRead);
}

}  // namespace rezaz
