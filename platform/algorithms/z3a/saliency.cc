#include "platform/algorithms/z3a/saliency.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "rezaz/api/status/status_builder.h"

namespace rezaz::z3a {
namespace {

constexpr size_t kRegions = 3;  // raw, and what two filters make of it

// A look takes half as long as a frame, and what draws the eye seldom changes.
constexpr int kImagesPerLook = 8;

std::optional<RectF> FindNearest(const Image& image, const Image::MappedImage& mapped,
                                 zova::face::FrontalFaceFinder& finder) {
  const auto faces = finder.Find(mapped.GetPointer(0), image.format().components()[0].row_stride_bytes,
                                 image.GetSize().width, image.GetSize().height);
  if (faces.empty()) return std::nullopt;
  const auto& [x, y, side, confidence] = std::ranges::max(faces, {}, &zova::face::FrontalFace::side);
  return RectF(x - side / 2, y - side / 2, x + side / 2, y + side / 2);
}

// Marks the oval in a box on a map that shows the whole image, in elements of `bits`.
void Mark(const RectF& box, Size image, Size map, int bits, std::span<uint8_t> data) {
  for (int y = 0; y < map.height; ++y) {
    for (int x = 0; x < map.width; ++x) {
      const float across = ((x + 0.5f) * image.width / map.width - box.left()) / box.width();
      const float down = ((y + 0.5f) * image.height / map.height - box.top()) / box.height();
      if (std::hypot(across - 0.5f, down - 0.5f) > 0.5f) continue;
      const int first_bit = (y * map.width + x) * bits;
      data[first_bit / 8] |= ((1 << bits) - 1) << first_bit % 8;
    }
  }
}

}  // namespace

Status Saliency::ConfigureForSession(const SaliencySessionConfig& config) {
  if (config.sensor_mode == nullptr) return InvalidArgumentError("Saliency needs a sensor mode");
  const platform::MutexLock lock(mutex_);
  sessions_[config.camera_id] = std::make_shared<Session>(config.sensor_mode->active_array_size);
  return OkStatus();
}

void Saliency::EndSession(uint32_t camera_id) {
  const platform::MutexLock lock(mutex_);
  sessions_.erase(camera_id);
}

Status Saliency::ProcessAsyncOutputFrame(const SaliencyControllerInput& input, SaliencyData& data) {
  std::shared_ptr<Session> session;
  {
    const platform::MutexLock lock(mutex_);
    const auto found = sessions_.find(input.camera_id);
    if (found == sessions_.end()) return FailedPreconditionError("Saliency has no session of this camera");
    session = found->second;
  }
  if (input.synchronized_input.empty()) return InvalidArgumentError("Saliency needs a frame");
  const SaliencySynchronizedInput& frame = *input.synchronized_input.front().input;
  if (frame.image == nullptr) return InvalidArgumentError("Saliency needs an image");
  data.timestamp = frame.start_of_exposure;

  const Image& image = *frame.image;
  ASSIGN_OR_RETURN(const auto picture, Image::MappedImage::Make(image));
  const Size size = image.GetSize();
  std::optional<RectF> face;
  {
    const platform::MutexLock lock(session->mutex);
    if (session->images++ % kImagesPerLook == 0) session->face = FindNearest(image, *picture, session->finder);
    face = session->face;
  }
  if (!face) return OkStatus();

  Mark(*face, size, data.heat_map_size(), 8, data.GetSaliencyHeatMapBuffer());
  Mark(*face, size, data.segmentation_mask_size(), 8, data.GetSaliencySegmentationMaskBuffer());
  Mark(*face, size, data.simplified_heat_map_size(), 4, data.GetSimplifiedSaliencyHeatMapBuffer());
  Mark(*face, size, data.simplified_segmentation_mask_size(), 1, data.GetSimplifiedSaliencySegmentationMaskBuffer());

  const NormalizedCrop seen = image.GetSideband().crop_region.value_or(NormalizedCrop());
  const float x_scale = seen.width() / size.width;
  const float y_scale = seen.height() / size.height;
  const float left = std::max(face->left(), 0.f);
  const float top = std::max(face->top(), 0.f);
  const float width = std::min<float>(face->right(), size.width) - left;
  const float height = std::min<float>(face->bottom(), size.height) - top;
  const NormalizedCrop box(seen.x() + left * x_scale, seen.y() + top * y_scale, width * x_scale, height * y_scale);
  data.SetRegionsOfInterest({kRegions, {.rect = box.ToRectF(session->active_array), .weight = 1}});
  data.summary = {box.x(), box.y(), box.width(), box.height()};
  data.id = next_id_++;
  return OkStatus();
}

}  // namespace rezaz::z3a
