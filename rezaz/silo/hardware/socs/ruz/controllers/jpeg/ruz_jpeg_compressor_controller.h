// Compresses with the chip's JPEG encoder, one picture at a time for all cameras. A picture whose EXIF block cannot be
// made is written without one.
#pragma once

#include <cstddef>
#include <string>

#include "platform/algorithms/hwjpeg/hwjpeg.h"
#include "rezaz/api/controllers/jpeg_compressor_controller.h"

namespace rezaz {

struct EncoderImageInfo;

class RuzJpegCompressorController : public JpegCompressorController {
 public:
  std::string GetName() const override { return "RUZ JPEG Compressor"; }

  // A thumbnail must have the format and the kind of memory of the image.
  StatusOr<size_t> Compress(const Image& image, Buffer& output, const JpegCompressionOptions& options) override;

 private:
  Status SetImage(Size size, int32_t quality, EncoderImageInfo& info);
  Status SetThumbnail(Size size, int32_t quality, EncoderImageInfo& info);

  HwJpegEncoderForCamera encoder_{/*back_to_back=*/true};
  int32_t quality_ = 0;  // that the encoder has; under its lock
};

}  // namespace rezaz
