// Compresses an SDR picture and its gain map with the device's JPEG compressor, and joins them into an UltraHDR file.
// For the JPEG node. Has no state.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/controllers/jpeg_compressor_controller.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/core/data_types/gainmap_metadata.h"

namespace rezaz {

struct UltraHdrEncodeOptions {
  enum class ColorGamut : int32_t { kBt709 = 0, kDisplayP3 = 1, kBt2100 = 2 };
  enum class TransferFunction : int32_t { kLinear = 0, kHlg = 1, kPq = 2, kSrgb = 3 };

  JpegCompressionOptions jpeg_options;  // of the picture
  int32_t gainmap_quality = 85;
  ColorGamut color_gamut = ColorGamut::kDisplayP3;
  TransferFunction transfer_function = TransferFunction::kSrgb;  // the only one that is served
  AllocationFlags allocation_flags = kAllocIpcSharable;          // of the two buffers in between
};

class UltraHdrEncoderController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kUltraHdrEncoder;

  explicit UltraHdrEncoderController(std::shared_ptr<JpegCompressorController> jpeg_compressor)
      : jpeg_compressor_(std::move(jpeg_compressor)) {}

  std::string GetName() const override { return "UltraHdr Encoder"; }

  // Writes from the buffer's first byte on and gives the number of bytes. The gain map is R_8.
  StatusOr<size_t> Encode(const Image& image, const Image& gainmap, const GainmapMetadata& metadata, Buffer& output,
                          Allocator& allocator, const UltraHdrEncodeOptions& options);

 private:
  // The mapping has the length of the JPEG.
  StatusOr<std::unique_ptr<BufferMapping>> CompressIntoNewBuffer(const Image& image,
                                                                 const JpegCompressionOptions& options,
                                                                 Allocator& allocator, const AllocationSpec& spec,
                                                                 const char* name);

  const std::shared_ptr<JpegCompressorController> jpeg_compressor_;
};

}  // namespace rezaz
