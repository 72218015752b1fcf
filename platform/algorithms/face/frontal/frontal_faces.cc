#include "platform/algorithms/face/frontal/frontal_faces.h"

#include "platform/algorithms/face/frontal/dlib_without_lapack.h"

#include <dlib/image_processing/object_detector.h>
#include <dlib/image_processing/scan_fhog_pyramid.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>

#include "platform/algorithms/face/frontal/face_filters.h"

namespace zova::face {
namespace {

using Scanner = dlib::scan_fhog_pyramid<dlib::pyramid_down<6>>;
using Filter = Scanner::feature_vector_type;

// The detector places a face in steps of a tenth of its side and a fifth of its size, and is the surer the closer a
// step comes. So the mean of all steps that see the same face, by how sure they are, says more precisely where it is.
constexpr double kReach = 0.5;     // how much less sure a step may be
constexpr double kSameFace = 0.5;  // the shared part of both squares
constexpr double kOverlap = 0.2;

dlib::object_detector<Scanner> MakeDetector() {
  Scanner scanner;
  scanner.set_detection_window_size(FrontalFaceFinder::kLeastSide, FrontalFaceFinder::kLeastSide);
  scanner.set_padding(0);
  scanner.set_cell_size(8);
  std::vector<Filter> filters;
  for (const auto& weights : kFaceFilters) {
    Filter& filter = filters.emplace_back(std::size(weights));
    std::ranges::copy(weights, filter.begin());
  }
  const dlib::test_box_overlap keep_all(1, 1);
  return {scanner, keep_all, filters};
}

}  // namespace

struct FrontalFaceFinder::Detector {
  dlib::object_detector<Scanner> find = MakeDetector();
  dlib::array2d<uint8_t> image = {};
  std::vector<dlib::rect_detection> steps = {};  // the surest first
};

FrontalFaceFinder::FrontalFaceFinder() : detector_(std::make_unique<Detector>()) {}
FrontalFaceFinder::~FrontalFaceFinder() = default;

std::vector<FrontalFace> FrontalFaceFinder::Find(const uint8_t* luma, int stride, int width, int height,
                                                 float least_confidence) {
  auto& [find, image, steps] = *detector_;
  if (width < kLeastSide || height < kLeastSide) return {};
  image.set_size(height, width);
  for (int y = 0; y < height; ++y) std::memcpy(&image[y][0], luma + ptrdiff_t{y} * stride, width);
  find(image, steps, least_confidence - kReach);

  std::vector<FrontalFace> faces;
  std::vector<dlib::rectangle> taken;
  for (const auto& best : steps) {
    if (best.detection_confidence < least_confidence) break;
    const auto overlap = [&best](const dlib::rectangle& other) {
      return box_intersection_over_union(best.rect, other);
    };
    if (std::ranges::any_of(taken, [&](const auto& other) { return overlap(other) > kOverlap; })) continue;
    taken.push_back(best.rect);
    double sum = 0, x = 0, y = 0, size = 0;
    for (const auto& step : steps) {
      const double weight = step.detection_confidence - (least_confidence - kReach);
      if (overlap(step.rect) < kSameFace) continue;
      sum += weight;
      x += weight * (step.rect.left() + step.rect.right() + 1) / 2;
      y += weight * (step.rect.top() + step.rect.bottom() + 1) / 2;
      size += weight * std::log(step.rect.width());
    }
    faces.push_back({static_cast<float>(x / sum), static_cast<float>(y / sum), static_cast<float>(std::exp(size / sum)),
                     static_cast<float>(best.detection_confidence)});
  }
  return faces;
}

}  // namespace zova::face
