// Gets a scaler node the images of a request: the framework's buffers, and images of its own for internal outputs.
// For batches it keeps a placeholder for each output, since the hardware writes an output in all frames or in none.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/scaler_request.h"

namespace rezaz {

using ScalerImages = std::vector<std::shared_ptr<Image>>;  // one for each output; null: not produced

struct ScalerOutputAllocationParams {
  const ScalerRequest& scaler_request;
  Image::Sideband sideband;
};

// Skips null entries.
void SignalScalerImages(const ScalerImages& images, const Status& status);

// Not thread-safe.
class ScalerOutputImageAllocator {
 public:
  struct Config {
    int32_t max_num_outputs = 0;
    bool use_placeholder_images = false;
  };

  explicit ScalerOutputImageAllocator(const Config& config);

  // The fences of the images are pending. After a failure those that were obtained have been signalled with it.
  StatusOr<ScalerImages> Allocate(Allocator& allocator, const ScalerOutputAllocationParams& params,
                                  const AllocationLogMetadata& log_metadata);

  // Null until that output has been allocated once, and without placeholders.
  const std::shared_ptr<Image>& GetPlaceholderImage(size_t output) const { return placeholder_images_.at(output); }

 private:
  Status AllocateOutput(Allocator& allocator, const ScalerOutputAllocationParams& params, size_t output,
                        const AllocationLogMetadata& log_metadata, std::shared_ptr<Image>& image);

  const Config allocator_config_;
  const bool enable_color_space_logs_;
  ScalerImages placeholder_images_;
};

}  // namespace rezaz
