#include "platform/algorithms/pixels/find_oval.h"

#include <functional>
#include <vector>

#include "gtest/gtest.h"

namespace platform {
namespace {

constexpr int kWidth = 320;
constexpr int kHeight = 240;
constexpr int kStride = 384;
constexpr Oval kFace = {120, 60, 80, 112};

// The chroma plane of a picture under a slight cast, coloured where `covers` says so.
std::vector<uint8_t> Draw(const std::function<bool(int x, int y)>& covers, bool cr_first) {
  std::vector<uint8_t> chroma(kStride * kHeight / 2, 0xFF);  // the padding has the strongest colour
  for (int y = 0; y < kHeight / 2; ++y) {
    for (int x = 0; x < kWidth; x += 2) {
      const bool colored = covers(x, 2 * y);
      uint8_t* const pair = &chroma[y * kStride + x];
      pair[cr_first] = colored ? 110 : 126;
      pair[!cr_first] = colored ? 150 : 134;
    }
  }
  return chroma;
}

TEST(FindOvalTest, FindsOnlyAnUprightOval) {
  const auto box = [](Oval area) {
    return [area](int x, int y) {
      return x >= area.left && y >= area.top && x < area.left + area.width && y < area.top + area.height;
    };
  };
  const auto oval = [](Oval area) { return [area](int x, int y) { return area.Contains(x, y); }; };
  const struct {
    const char* name;
    std::function<bool(int x, int y)> covers;
    bool found;
  } kCases[] = {
      {"upright oval", oval(kFace), true},
      {"lying oval", oval({100, 60, 112, 80}), false},
      {"box", box(kFace), false},
      {"two ovals", [&](int x, int y) { return kFace.Contains(x, y) || kFace.Contains(x + 100, y + 40); }, false},
      {"nothing", [](int, int) { return false; }, false},
  };
  for (const auto& [name, covers, found] : kCases) {
    for (const bool cr_first : {false, true}) {
      SCOPED_TRACE(name);
      const std::vector<uint8_t> chroma = Draw(covers, cr_first);
      const std::optional<Oval> result = FindOval(chroma.data(), kStride, kWidth, kHeight);
      ASSERT_EQ(result.has_value(), found);
      if (!found) continue;
      EXPECT_NEAR(result->left + result->width / 2, kFace.left + kFace.width / 2, 2);
      EXPECT_NEAR(result->top + result->height / 2, kFace.top + kFace.height / 2, 2);
      EXPECT_NEAR(result->width, kFace.width, 4);
      EXPECT_NEAR(result->height, kFace.height, 4);
    }
  }
}

TEST(FindOvalTest, FindsNothingInATinyImage) {
  const uint8_t chroma[64] = {};
  for (const int side : {0, 1, 7, 8}) EXPECT_FALSE(FindOval(chroma, 8, side, side));
}

}  // namespace
}  // namespace platform
