#include "platform/algorithms/murlane/people_mask.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace rezaz::murlane {
namespace {

constexpr uint32_t kWidth = 2 * PeopleMask::kColumns;
constexpr uint32_t kHeight = 2 * PeopleMask::kRows;

// Grey, with the luma that `paint` gives for a place in widths of the face, from its middle.
template <typename Paint>
PeopleMask MarkPainted(const Paint& paint) {
  constexpr float kFaceWidth = 60;
  constexpr float kX = kWidth / 2.f;
  constexpr float kY = kHeight / 2.f;
  constexpr float kFace[] = {kX - kFaceWidth / 2, kY - kFaceWidth / 2, kX + kFaceWidth / 2, kY + kFaceWidth / 2};
  std::vector<uint8_t> samples(kWidth * kHeight * 3 / 2, 128);
  for (uint32_t y = 0; y < kHeight; ++y) {
    for (uint32_t x = 0; x < kWidth; ++x) samples[y * kWidth + x] = paint((x - kX) / kFaceWidth, (y - kY) / kFaceWidth);
  }
  const auto luma = reinterpret_cast<uintptr_t>(samples.data());
  const auto picture = MappedFrame::Map({.format = kMurFormatNv12,
                                         .memory_kind = kMurMemoryAddresses,
                                         .num_planes = 2,
                                         .width = {kWidth, kWidth},
                                         .height = {kHeight, kHeight / 2},
                                         .stride = {kWidth, kWidth},
                                         .plane_address = {luma, luma + kWidth * kHeight},
                                         .plane_size = {kWidth * kHeight, kWidth * kHeight / 2}});
  return MarkPeople(*picture, kFace, {.width = kWidth, .height = kHeight});
}

TEST(PeopleMaskTest, ABlackHatBelongsToWhoeverWearsItBeforeAWhiteWall) {
  const auto is_hat = [](float across, float down) { return std::abs(across) < 1.1f && std::abs(down + 0.6f) < 0.3f; };
  const PeopleMask mask = MarkPainted([&](float across, float down) {
    if (is_hat(across, down)) return 0;
    return std::hypot(across, down) < 0.6f || (down > 0.7f && std::abs(across) < 1.2f) ? 130 : 255;
  });
  const auto at = [&](float across, float down) {
    return mask.cells[std::lround(PeopleMask::kRows / 2. + down * 30) * PeopleMask::kColumns +
                      std::lround(PeopleMask::kColumns / 2. + across * 30)];
  };
  for (const float side : {-1.f, 1.f}) {
    EXPECT_GT(at(side * 0.95f, -0.6f), 200);
    EXPECT_LT(at(side * 1.4f, -0.6f), 50);
  }
}

}  // namespace
}  // namespace rezaz::murlane
