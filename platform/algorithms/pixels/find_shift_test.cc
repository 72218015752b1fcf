#include "platform/algorithms/pixels/find_shift.h"

#include <random>
#include <vector>

#include "gtest/gtest.h"

namespace platform {
namespace {

constexpr int kWidth = 60;
constexpr int kHeight = 45;
constexpr int kStride = 64;

TEST(FindShiftTest, FindsWhereTheContentWas) {
  constexpr int kSide = 100;
  std::mt19937 random(1);
  std::vector<uint8_t> scene(kSide * kSide);
  for (uint8_t& sample : scene) sample = static_cast<uint8_t>(random());
  const auto view = [&](int left, int top) {  // of the scene, with a little noise
    std::vector<uint8_t> image(kStride * kHeight);
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) image[y * kStride + x] = scene[(top + y) * kSide + left + x] / 2 + random() % 8;
    }
    return image;
  };
  const std::vector<uint8_t> previous = view(20, 20);
  for (const Shift shift : {Shift{0, 0}, {-2, 1}, {4, 4}, {-4, -4}, {3, 0}, {0, -1}}) {
    const std::vector<uint8_t> current = view(20 + shift.x, 20 + shift.y);
    EXPECT_EQ(FindShift({current.data(), kStride}, {previous.data(), kStride}, kWidth, kHeight), shift);
  }
}

TEST(FindShiftTest, StaysWhereNothingCanBeTold) {
  const std::vector<uint8_t> grey(kStride * kHeight, 100);
  const GreyPlane plane{grey.data(), kStride};
  EXPECT_EQ(FindShift(plane, plane, kWidth, kHeight), Shift{});
  for (const int side : {0, 1, 2 * kMaxShift}) EXPECT_EQ(FindShift(plane, plane, side, side), Shift{});
}

}  // namespace
}  // namespace platform
