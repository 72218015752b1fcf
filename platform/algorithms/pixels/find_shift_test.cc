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

// Only the lines of the tiles tell that the camera has not moved, wherever they lie.
TEST(FindShiftTest, StillTilesStayBehindWhatMovesBeforeThem) {
  const auto view = [](int period, int first_line, int mover) {
    std::vector<uint8_t> image(kStride * kHeight, 110);
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        uint8_t& sample = image[y * kStride + x];
        if (y % period == first_line || x % period == 0) sample = 60;
        if (x >= mover && x < mover + 12 && y >= 25) sample = static_cast<uint8_t>(100 + 6 * (x - mover));
      }
    }
    return image;
  };
  for (int period = kMaxShift + 1; period <= 14; ++period) {  // shorter ones fit a shifted frame as well
    for (int first_line = 0; first_line < period; ++first_line) {
      const std::vector<uint8_t> previous = view(period, first_line, 20), current = view(period, first_line, 23);
      EXPECT_EQ(FindShift({current.data(), kStride}, {previous.data(), kStride}, kWidth, kHeight), Shift{})
          << period << ' ' << first_line;
    }
  }
}

}  // namespace
}  // namespace platform
