#include "rezaz/core/face_detection/face_geometry.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

constexpr Size kArray = {4032, 3024};

TEST(FaceGeometryTest, AnOutputShowsTheMiddleOfTheArray) {
  EXPECT_EQ(GetOutputRegion(kArray, std::nullopt), RectF(0, 0, 4032, 3024));
  EXPECT_EQ(GetOutputRegion(kArray, Size(640, 480)), RectF(0, 0, 4032, 3024));
  EXPECT_EQ(GetOutputRegion(kArray, Size(1920, 1080)), RectF(0, 378, 4032, 2646));
  EXPECT_EQ(GetOutputRegion(kArray, Size(1000, 1000)), RectF(504, 0, 3528, 3024));
}

TEST(FaceGeometryTest, CutsFacesButNotHeads) {
  const RectF region = GetOutputRegion(kArray, Size(1920, 1080));
  const auto map = [&](const RectF& box) {
    const rezaz_api::DetectedFace face = {.landmarks = {{box.left(), box.top()}, {box.right(), box.bottom()}, {}, {}},
                                          .rectangle = box};
    return MapToActiveArray({.faces = {face}, .heads = {face}}, kArray, {}, kArray, region);
  };
  EXPECT_TRUE(map({100, 278, 200, 378}).faces.empty()) << "it only touches the region";

  const FaceDetections found = map({100, 300, 200, 400});
  ASSERT_EQ(found.faces.size(), 1u);
  EXPECT_EQ(found.faces[0].rectangle, RectF(100, 378, 200, 400));
  EXPECT_EQ(found.faces[0].landmarks[0].x, 101);
  EXPECT_EQ(found.faces[0].landmarks[0].y, 379);
  EXPECT_EQ(found.faces[0].landmarks[1].y, 399);
  EXPECT_EQ(found.heads.at(0).rectangle, RectF(100, 300, 200, 400));
}

}  // namespace
}  // namespace rezaz
