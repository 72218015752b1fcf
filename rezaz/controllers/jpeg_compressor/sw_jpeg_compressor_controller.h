#pragma once

#include <cstddef>
#include <string>

#include "rezaz/api/controllers/jpeg_compressor_controller.h"

namespace rezaz {

// Compresses with libjpeg. A thumbnail that does not fit the EXIF segment is tried at lower qualities, and then left
// out. Has no state; any number of threads may compress at once.
class SwJpegCompressorController : public JpegCompressorController {
 public:
  std::string GetName() const override { return "Software JPEG Compressor"; }
  StatusOr<size_t> Compress(const Image& image, Buffer& output, const JpegCompressionOptions& options) override;
};

}  // namespace rezaz
