// What the 3A debug GUI is to see of a camera's graph and to feed into it. The subgraph builder fills this in, and asks
// whether it calls for a node at all.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/image/hal_pixel_format.h"

namespace rezaz {

struct Z3aguiNodeOptions {
  // Of the images that the GUI injects in place of the sensor's.
  struct OutputFormat {
    HalPixelFormat format = HalPixelFormat::RAW10;
    int32_t width = 0;
    int32_t height = 0;
  };

  bool network_enabled = false;    // without it the GUI is shown no images
  bool yuv_input_enabled = false;  // the output of the back-end core
  bool scaler_input_enabled = false;
  bool raw_input_enabled = false;                                   // an output of the camera interface
  bool pd_raw_input_enabled = false;                                // an output of the camera interface
  std::optional<OutputFormat> raw_output_format = std::nullopt;     // none: nothing is injected
  std::optional<OutputFormat> pd_raw_output_format = std::nullopt;  // none: nothing is injected
  int32_t camera_id = 0;
};

// Injection needs no network: its images can come from files.
inline bool ShouldMakeZ3aguiNode(const Z3aguiNodeOptions& options) {
  const bool shows_images = options.yuv_input_enabled || options.scaler_input_enabled || options.raw_input_enabled ||
                            options.pd_raw_input_enabled;
  return (options.network_enabled && shows_images) || options.raw_output_format.has_value() ||
         options.pd_raw_output_format.has_value();
}

}  // namespace rezaz
