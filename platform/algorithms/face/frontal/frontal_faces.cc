#include "platform/algorithms/face/frontal/frontal_faces.h"

#include "platform/algorithms/face/frontal/dlib_without_lapack.h"

#include <dlib/image_processing/scan_fhog_pyramid.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "platform/algorithms/face/frontal/face_filters.h"

namespace zova::face {
namespace {

using Scanner = dlib::scan_fhog_pyramid<dlib::pyramid_down<6>>;

// The detector places a face in steps of a tenth of its side and a fifth of its size, and is the surer the closer a
// step comes. So the mean of all steps that see the same face, by how sure they are, says more precisely where it is.
constexpr double kReach = 0.8;     // how much less sure a step may be
constexpr double kSameFace = 0.4;  // the shared part of both squares
constexpr double kOverlap = 0.2;   // of faces behind one another

// What it takes to be worth a thorough look.
constexpr double kLeastRoughConfidence = -0.9;

struct Step {
  double confidence;
  dlib::rectangle square;
};

}  // namespace

// Compares each place of a picture with filters that are ten cells wide and high.
class FrontalFaceFinder::Detector {
 public:
  template <size_t kCount, size_t kWeights>
  Detector(const float (&filters)[kCount][kWeights], int least_side) {
    scanner_.set_detection_window_size(least_side, least_side);
    scanner_.set_min_pyramid_layer_size(least_side * 4 / 5, least_side * 4 / 5);  // the largest faces are cut off
    scanner_.set_padding(0);
    scanner_.set_cell_size(least_side / 10);
    for (const auto& filter : filters) {
      Scanner::feature_vector_type weights(kWeights);
      std::ranges::copy(filter, weights.begin());
      filters_.emplace_back(scanner_.build_fhog_filterbank(weights), filter[kWeights - 1]);
    }
  }

  // The surest first.
  std::vector<Step> Detect(const uint8_t* luma, int width, int height, int sizes, double least_confidence) {
    image_.set_size(height, width);
    std::copy_n(luma, size_t{1} * width * height, image_.begin());
    scanner_.set_max_pyramid_levels(sizes);
    scanner_.load(image_);
    std::vector<Step> steps;
    for (const auto& [filter, threshold] : filters_) {
      scanner_.detect(filter, found_, threshold + least_confidence);
      for (const auto& [score, square] : found_) steps.push_back({score - threshold, square});
    }
    std::ranges::sort(steps, std::greater(), &Step::confidence);
    return steps;
  }

 private:
  Scanner scanner_;
  std::vector<std::pair<Scanner::fhog_filterbank, double>> filters_;  // with what a face scores at least
  dlib::array2d<uint8_t> image_;
  std::vector<std::pair<double, dlib::rectangle>> found_;
};

namespace {

// Of squares that share more than `most_shared` only the surest, each as the mean of the steps around it.
std::vector<FrontalFace> Merge(const std::vector<Step>& steps, double least_confidence, double most_shared) {
  std::vector<FrontalFace> faces;
  std::vector<dlib::rectangle> taken;
  for (const Step& best : steps) {
    if (best.confidence < least_confidence) break;
    const auto overlap = [&best](const dlib::rectangle& other) {
      return box_intersection_over_union(best.square, other);
    };
    if (std::ranges::any_of(taken, [&](const auto& other) { return overlap(other) > most_shared; })) continue;
    taken.push_back(best.square);
    double sum = 0, x = 0, y = 0, size = 0;
    for (const auto& [confidence, square] : steps) {
      const double weight = confidence - (least_confidence - kReach);
      if (overlap(square) < kSameFace) continue;
      sum += weight;
      x += weight * (square.left() + square.right() + 1) / 2;
      y += weight * (square.top() + square.bottom() + 1) / 2;
      size += weight * std::log(square.width());
    }
    faces.push_back({static_cast<float>(x / sum), static_cast<float>(y / sum), static_cast<float>(std::exp(size / sum)),
                     static_cast<float>(best.confidence)});
  }
  return faces;
}

}  // namespace

FrontalFaceFinder::FrontalFaceFinder() = default;
FrontalFaceFinder::~FrontalFaceFinder() = default;

std::vector<FrontalFace> FrontalFaceFinder::Find(const uint8_t* luma, int width, int height, int sizes,
                                                 float least_confidence) {
  if (std::min(width, height) < kLeastSide) return {};
  if (thorough_ == nullptr) thorough_ = std::make_unique<Detector>(kFaceFilters, kLeastSide);
  return Merge(thorough_->Detect(luma, width, height, sizes, least_confidence - kReach), least_confidence, kOverlap);
}

std::vector<FrontalFace> FrontalFaceFinder::Glance(const uint8_t* luma, int width, int height, int sizes) {
  if (std::min(width, height) < kLeastRoughSide) return {};
  if (rough_ == nullptr) rough_ = std::make_unique<Detector>(kRoughFaceFilters, kLeastRoughSide);
  return Merge(rough_->Detect(luma, width, height, sizes, kLeastRoughConfidence), kLeastRoughConfidence, kSameFace);
}

}  // namespace zova::face
