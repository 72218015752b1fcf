#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Pointers are valid for the call.
struct JpegCompressionOptions {
  // What the EXIF entries are made from.
  struct ExifMetadata {
    const CameraMetadata* request_metadata = nullptr;
    const CameraMetadata* early_metadata = nullptr;  // may be null
    const CameraMetadata* result_metadata = nullptr;
    bool add_maker_note = false;
    bool flash_available = false;
  };

  int32_t quality = 0;               // 1 to 100
  const Image* thumbnail = nullptr;  // null: none
  int32_t thumbnail_quality = 0;
  std::optional<ExifMetadata> exif_metadata;
  bool embed_icc_profile = false;                       // of the data space that the image names; sRGB without one
  NodePerformanceAnalyzer performance{nullptr, {}, 0};  // is told how long the image itself takes, as "encode"
};

// Turns a YUV 4:2:0 or grey image into a baseline JPEG.
class JpegCompressorController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kJpegCompressor;

  // Writes from the buffer's first byte on and gives the number of bytes. A JPEG that does not fit is an error, after
  // which the buffer may hold a part of it.
  virtual StatusOr<size_t> Compress(const Image& image, Buffer& output, const JpegCompressionOptions& options) = 0;
};

}  // namespace rezaz
