#include <gtest/gtest.h>

#include <algorithm>

#include "host/test_support/measure.h"
#include "host/test_support/steadiness.h"

namespace host {
namespace {

// How far the middle of the face goes from side to side, in fractions of the picture.
double MeasureWay(const std::vector<Photo>& photos, int stream) {
  double left = 1, right = 0;
  for (const Photo& photo : photos) {
    const Area face = MeasureFace(photo.image(stream));
    EXPECT_GT(face.width, 0) << photo.number;
    left = std::min(left, face.left + face.width / 2);
    right = std::max(right, face.left + face.width / 2);
  }
  return right - left;
}

TEST(FaceStabilisationTest, InAFrontVideoTheFaceMovesLessThanInThePreview) {
  LoadedDevice device(kTablet, {"vendor.camera.sim.scene=portrait"});
  const auto session = OpenVideo(device, 1, /*stabilised=*/true);
  session->Skip(60);  // until it is known where the face is on the average
  const std::vector<Photo> photos = session->TakeSeries(60);
  const double preview = MeasureWay(photos, kPreviewStream);
  EXPECT_GT(preview, 0.08);
  EXPECT_LT(MeasureWay(photos, kVideoStream), preview / 2);
}

}  // namespace
}  // namespace host
