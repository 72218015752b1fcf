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
  static constexpr int kLeastSide = 80;  // pixels

  FrontalFaceFinder();
  ~FrontalFaceFinder();

  // Of faces that overlap only the surest. Good to a hundredth of their sides.
  std::vector<FrontalFace> Find(const uint8_t* luma, int stride, int width, int height, float least_confidence = 0);

 private:
  struct Detector;

  const std::unique_ptr<Detector> detector_;
};

}  // namespace zova::face
