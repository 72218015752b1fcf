// Finds the faces in a picture that look roughly at the camera and stand upright, with dlib.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace zova::face {

// A square from the brows to the chin, in pixels.
struct FrontalFace {
  float x = 0;  // of its middle
  float y = 0;
  float side = 0;
  float confidence = 0;  // beyond what it takes to be a face; seldom more than 2
};

// One call at a time.
class FrontalFaceFinder {
 public:
  static constexpr int kLeastSide = 80;       // pixels, of what Find finds
  static constexpr int kLeastRoughSide = 40;  // of what Glance finds
  static constexpr int kAnySize = 1000;

  FrontalFaceFinder();
  ~FrontalFaceFinder();

  // Both look for `sizes` sizes, from the least on, each larger than the one before by a fifth. The rows of
  // `luma` have no gap between them.

  // Of faces that overlap only the surest. Good to a hundredth of their sides.
  std::vector<FrontalFace> Find(const uint8_t* luma, int width, int height, int sizes, float least_confidence);

  // Where faces may be, in a quarter of the time. Find must have the last word, also on
  // which of two that overlap it is.
  std::vector<FrontalFace> Glance(const uint8_t* luma, int width, int height, int sizes);

 private:
  class Detector;

  // Made when they are first used, since that takes two milliseconds.
  std::unique_ptr<Detector> thorough_;
  std::unique_ptr<Detector> rough_;
};

}  // namespace zova::face
