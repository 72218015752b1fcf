#include "platform/algorithms/z3a/saliency.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "rezaz/api/status/status_builder.h"

namespace rezaz::z3a {
namespace {

using zova::face::driver::DetectorOutput;
using zova::face::driver::EnsembleDetector;
using zova::face::driver::Track;

constexpr size_t kRegions = 3;  // raw, and what two filters make of it

constexpr int kImagesPerLook = 4;  // what draws the eye seldom changes

// In fractions of the array, of which the image shows `seen`.
std::optional<NormalizedCrop> FindNearest(const Image& image, const Image::MappedImage& mapped,
                                          const NormalizedCrop& seen, EnsembleDetector& detector) {
  constexpr float kMargin = 1.f / 5;  // of a track's box, on each side
  const auto [width, height] = image.GetSize();
  const DetectorOutput found = detector.Detect({.width = width,
                                                .height = height,
                                                .luma = mapped.GetPointer(0),
                                                .luma_stride = image.format().components()[0].row_stride_bytes},
                                               {});
  const auto get_size = [](const Track& face) { return face.x1 - face.x0; };
  const auto nearest = std::ranges::max_element(found.faces, {}, get_size);
  if (nearest == found.faces.end()) return std::nullopt;
  const float size = get_size(*nearest);
  const float x_scale = seen.width() / width;
  const float y_scale = seen.height() / height;
  return NormalizedCrop(seen.x() + (nearest->x0 + kMargin * size) * x_scale,
                        seen.y() + (nearest->y0 + kMargin * size) * y_scale, (1 - 2 * kMargin) * size * x_scale,
                        (1 - 2 * kMargin) * size * y_scale);
}

// Empty or inverted when they share nothing.
NormalizedCrop Intersect(const NormalizedCrop& a, const NormalizedCrop& b) {
  const float left = std::max(a.x(), b.x());
  const float top = std::max(a.y(), b.y());
  return NormalizedCrop(left, top, std::min(a.x() + a.width(), b.x() + b.width()) - left,
                        std::min(a.y() + a.height(), b.y() + b.height()) - top);
}

// Marks the oval in a box on a map, in elements of `bits`. The box is in fractions of the map.
void Mark(const NormalizedCrop& box, Size map, int bits, std::span<uint8_t> data) {
  for (int y = 0; y < map.height; ++y) {
    for (int x = 0; x < map.width; ++x) {
      const float across = ((x + 0.5f) / map.width - box.x()) / box.width();
      const float down = ((y + 0.5f) / map.height - box.y()) / box.height();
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
  const NormalizedCrop seen = image.GetSideband().crop_region.value_or(NormalizedCrop());
  std::optional<NormalizedCrop> face;
  {
    const platform::MutexLock lock(session->mutex);
    if (session->images++ % kImagesPerLook == 0) session->face = FindNearest(image, *picture, seen, *session->detector);
    face = session->face;
  }
  if (!face) return OkStatus();
  const NormalizedCrop box = Intersect(*face, seen);
  if (box.width() <= 0 || box.height() <= 0) return OkStatus();

  const NormalizedCrop place = face->RelativeTo(seen);
  Mark(place, data.heat_map_size(), 8, data.GetSaliencyHeatMapBuffer());
  Mark(place, data.segmentation_mask_size(), 8, data.GetSaliencySegmentationMaskBuffer());
  Mark(place, data.simplified_heat_map_size(), 4, data.GetSimplifiedSaliencyHeatMapBuffer());
  Mark(place, data.simplified_segmentation_mask_size(), 1, data.GetSimplifiedSaliencySegmentationMaskBuffer());

  data.SetRegionsOfInterest({kRegions, {.rect = box.ToRectF(session->active_array), .weight = 1}});
  data.summary = {box.x(), box.y(), box.width(), box.height()};
  data.id = next_id_++;
  return OkStatus();
}

}  // namespace rezaz::z3a
