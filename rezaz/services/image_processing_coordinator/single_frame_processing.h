// What clients of the image-processing coordinator ask for, and the images that they pass.
#pragma once

#include <cstdint>
#include <memory>
#include <variant>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"

namespace rezaz {

struct ScalingConfig {
  Size input_size;
  std::vector<Size> output_sizes;  // exactly one
};

// Of whole images. The format of each output says how.
struct CompressionConfig {
  Size input_size;
};

enum class BlendingMode : int32_t { kNone = 0, kAlphaBlending = 1, kLinearCombination = 2 };

struct BlendingConfig {
  BlendingMode blending_mode = BlendingMode::kNone;
};

enum class ProcessingPriority : int32_t { kBoosted = 1, kNormal = 2 };

struct SingleFrameProcessingConfig {
  ProcessingPriority priority = ProcessingPriority::kNormal;
  std::variant<ScalingConfig, CompressionConfig, BlendingConfig> config;
};

struct BlendingInputExtras {};  // its maps are not taken in, as no session blends

using InputExtra = std::variant<Rect, BlendingInputExtras>;  // a crop in pixels of the input image

struct SingleFrameRequest {
  std::vector<std::shared_ptr<Image>> images;  // the first one is processed
  std::vector<InputExtra> input_extras;        // the first one counts, where images are scaled
};

struct SingleFrameResponse {
  std::vector<std::shared_ptr<Image>> images;  // the first one is written
};

}  // namespace rezaz
