#include "platform/algorithms/z3a/saliency.h"

#include <algorithm>
#include <optional>
#include <span>

#include "platform/algorithms/pixels/find_oval.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz::z3a {
namespace {

constexpr size_t kRegions = 3;  // raw, and what two filters make of it

// Marks the oval on a map that shows the whole image, in elements of `bits`.
void Mark(const platform::Oval& oval, Size image, Size map, int bits, std::span<uint8_t> data) {
  for (int y = 0; y < map.height; ++y) {
    for (int x = 0; x < map.width; ++x) {
      const int image_x = (2 * x + 1) * image.width / (2 * map.width);
      const int image_y = (2 * y + 1) * image.height / (2 * map.height);
      if (!oval.Contains(image_x, image_y)) continue;
      const int first_bit = (y * map.width + x) * bits;
      data[first_bit / 8] |= ((1 << bits) - 1) << first_bit % 8;
    }
  }
}

}  // namespace

Status Saliency::ConfigureForSession(const SaliencySessionConfig& config) {
  if (config.sensor_mode == nullptr) return InvalidArgumentError("Saliency needs a sensor mode");
  const platform::MutexLock lock(mutex_);
  active_arrays_[config.camera_id] = config.sensor_mode->active_array_size;
  return OkStatus();
}

void Saliency::EndSession(uint32_t camera_id) {
  const platform::MutexLock lock(mutex_);
  active_arrays_.erase(camera_id);
}

Status Saliency::ProcessAsyncOutputFrame(const SaliencyControllerInput& input, SaliencyData& data) {
  Size array;
  {
    const platform::MutexLock lock(mutex_);
    const auto session = active_arrays_.find(input.camera_id);
    if (session == active_arrays_.end()) return FailedPreconditionError("Saliency has no session of this camera");
    array = session->second;
  }
  if (input.synchronized_input.empty()) return InvalidArgumentError("Saliency needs a frame");
  const SaliencySynchronizedInput& frame = *input.synchronized_input.front().input;
  if (frame.image == nullptr) return InvalidArgumentError("Saliency needs an image");
  data.timestamp = frame.start_of_exposure;

  const Image& image = *frame.image;
  if (image.format().components().size() < 2) return InvalidArgumentError("Saliency needs an image with colours");
  ASSIGN_OR_RETURN(const auto picture, Image::MappedImage::Make(image));
  const Size size = image.GetSize();
  const auto oval = platform::FindOval(picture->GetPointer(1), image.format().components()[1].row_stride_bytes,
                                       size.width, size.height);
  if (!oval) return OkStatus();

  Mark(*oval, size, data.heat_map_size(), 8, data.GetSaliencyHeatMapBuffer());
  Mark(*oval, size, data.segmentation_mask_size(), 8, data.GetSaliencySegmentationMaskBuffer());
  Mark(*oval, size, data.simplified_heat_map_size(), 4, data.GetSimplifiedSaliencyHeatMapBuffer());
  Mark(*oval, size, data.simplified_segmentation_mask_size(), 1, data.GetSimplifiedSaliencySegmentationMaskBuffer());

  const NormalizedCrop seen = image.GetSideband().crop_region.value_or(NormalizedCrop());
  const float x_scale = seen.width() / size.width;
  const float y_scale = seen.height() / size.height;
  // A subject may reach beyond the picture.
  const int left = std::max(oval->left, 0);
  const int top = std::max(oval->top, 0);
  const int width = std::min(oval->left + oval->width, size.width) - left;
  const int height = std::min(oval->top + oval->height, size.height) - top;
  const NormalizedCrop box(seen.x() + left * x_scale, seen.y() + top * y_scale, width * x_scale, height * y_scale);
  data.SetRegionsOfInterest({kRegions, {.rect = box.ToRectF(array), .weight = 1}});
  data.summary = {box.x(), box.y(), box.width(), box.height()};
  data.id = next_id_++;
  return OkStatus();
}

}  // namespace rezaz::z3a
