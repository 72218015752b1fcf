// Converts the back end's 12-bit YUV pictures into those of a video stream. A product that has such a converter
// registers it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"

namespace rezaz {

struct FormatConverterSpec {
  bool enable_input_stream_compression = false;
  bool enable_output_stream_compression = false;
};

struct FormatConverterRequest {
  CameraId camera_id;
  Size source_image_size;
  FormatConverterSpec spec;
};

class FormatConverterContext {
 public:
  virtual ~FormatConverterContext() = default;

  // Returns when the outputs are written, and does not signal them. Both entries of a skipped frame are null.
  virtual Status Process(int64_t first_frame_number, const std::vector<std::shared_ptr<Image>>& inputs,
                         const std::vector<std::shared_ptr<Image>>& outputs) = 0;

  // May come while another thread processes.
  virtual void Flush() = 0;
};

class FormatConverterController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFormatConverter;

  virtual StatusOr<std::shared_ptr<FormatConverterContext>> CreateContext(const FormatConverterRequest& request) = 0;
};

}  // namespace rezaz
