#include "rezaz/core/face_detection/face_geometry.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace rezaz {
namespace {

using rezaz_api::DetectedFace;

// Published landmarks stay so far within the face's box.
constexpr float kLandmarkMargin = 1;
constexpr size_t kPublishedLandmarks[] = {0, 1, 3};

struct ArrayMapping {
  PointF Map(float x, float y) const { return {x * scale.x + offset.x, y * scale.y + offset.y}; }

  // The square around the same centre that is as large as the box is on average.
  RectF MapToSquare(const RectF& box) const {
    const PointF a = Map(box.left(), box.top());
    const PointF b = Map(box.right(), box.bottom());
    const float side = (std::abs(a.x - b.x) + std::abs(a.y - b.y)) / 2;
    const float left = (a.x + b.x - side) / 2;
    const float top = (a.y + b.y - side) / 2;
    return {left, top, left + side, top + side};
  }

  void MapFaces(std::vector<DetectedFace>& faces) const {
    for (DetectedFace& face : faces) {
      for (DetectedFace::Landmark& landmark : face.landmarks) {
        const PointF mapped = Map(landmark.x, landmark.y);
        landmark.x = mapped.x;
        landmark.y = mapped.y;
      }
      face.rectangle = MapToSquare(face.rectangle);
      if (face.uncovered_rectangle) face.uncovered_rectangle = MapToSquare(*face.uncovered_rectangle);
    }
  }

  PointF scale;
  PointF offset;
};

// `high` wins where a small box leaves no room.
float ClampTo(float value, float low, float high) { return std::min(std::max(value, low), high); }

void CutToRegion(const RectF& region, std::vector<DetectedFace>& faces) {
  std::erase_if(faces, [&](const DetectedFace& face) {
    const RectF& box = face.rectangle;
    return !(box.left() < region.right() && box.right() > region.left() && box.top() < region.bottom() &&
             box.bottom() > region.top());
  });
  for (DetectedFace& face : faces) {
    const RectF box = {std::max(face.rectangle.left(), region.left()), std::max(face.rectangle.top(), region.top()),
                       std::min(face.rectangle.right(), region.right()),
                       std::min(face.rectangle.bottom(), region.bottom())};
    face.rectangle = box;
    for (const size_t index : kPublishedLandmarks) {
      if (index >= face.landmarks.size()) break;
      DetectedFace::Landmark& landmark = face.landmarks[index];
      landmark.x = ClampTo(landmark.x, box.left() + kLandmarkMargin, box.right() - kLandmarkMargin);
      landmark.y = ClampTo(landmark.y, box.top() + kLandmarkMargin, box.bottom() - kLandmarkMargin);
    }
  }
}

}  // namespace

RectF GetOutputRegion(Size active_array, std::optional<Size> aspect_ratio) {
  const auto [width, height] = active_array;
  if (!aspect_ratio || aspect_ratio->width <= 0 || aspect_ratio->height <= 0) {
    return RectF(0, 0, width, height);
  }
  const auto [across, down] = *aspect_ratio;
  if (int64_t{across} * height <= int64_t{down} * width) {
    const int32_t used = int64_t{height} * across / down;
    const int32_t left = (width - used) / 2;
    return RectF(left, 0, left + used, height);
  }
  const int32_t used = int64_t{width} * down / across;
  const int32_t top = (height - used) / 2;
  return RectF(0, top, width, top + used);
}

FaceDetections MapToActiveArray(FaceDetections found, Size image, const NormalizedCrop& crop, Size active_array,
                                const RectF& region) {
  const ArrayMapping mapping = {
      .scale = {crop.width() * active_array.width / image.width, crop.height() * active_array.height / image.height},
      .offset = {crop.x() * active_array.width, crop.y() * active_array.height}};
  for (auto* const faces : {&found.faces, &found.heads, &found.cats, &found.dogs}) mapping.MapFaces(*faces);
  for (auto* const faces : {&found.faces, &found.cats, &found.dogs}) CutToRegion(region, *faces);
  return found;
}

}  // namespace rezaz
