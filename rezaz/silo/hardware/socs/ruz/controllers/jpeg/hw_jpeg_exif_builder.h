// Fills the record from which the hardware encoder writes the EXIF block of a still capture.
#pragma once

#include "platform/algorithms/hwjpeg/hwjpeg_exif.h"
#include "rezaz/api/controllers/jpeg_compressor_controller.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// Fails when there is nothing to tell, for a position of fewer than three values, and when make or model cannot be
// read. A position that makes no sense is left out.
StatusOr<HwJpegExif> BuildHwJpegExif(Size image_size, const JpegCompressionOptions& options, Time capture_time);

}  // namespace rezaz
