// Copies the back end's 12-bit pictures into the 10-bit buffers of a video.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/format_converter/format_converter_controller.h"

namespace rezaz::bench {

class BenchFormatConverter : public FormatConverterController {
 public:
  std::string GetName() const override { return "BenchFormatConverter"; }
  // Unimplemented for compressed pictures.
  StatusOr<std::shared_ptr<FormatConverterContext>> CreateContext(const FormatConverterRequest& request) override;
};

}  // namespace rezaz::bench
