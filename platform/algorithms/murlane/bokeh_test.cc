#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "platform/algorithms/murlane/murlane.h"

namespace rezaz {
namespace {

// A dark, coloured oval before stripes of two colours, each 1/240 of the height wide.
class Portrait {
 public:
  explicit Portrait(int height, bool has_subject = true)
      : width_(height * 4 / 3), height_(height), samples_(stride_ * height * 3 / 2) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width_; ++x) {
        const int side = x / (height / 240) % 2 == 0 ? 1 : -1;
        const bool is_subject = has_subject && IsInOval(x, y, 1);
        Luma(x, y) = is_subject ? 40 : 150 + 20 * side;
        Chroma(x, y)[0] = is_subject ? 90 : 128 + 10 * side;
        Chroma(x, y)[1] = is_subject ? 190 : 128 - 10 * side;
      }
    }
  }

  MurFrame Describe() {
    const uint32_t width = width_;
    const uint32_t height = height_;
    const uint32_t stride = stride_;
    return {.format = kMurFormatNv12,
            .memory_kind = kMurMemoryAddresses,
            .num_planes = 2,
            .width = {width, width},
            .height = {height, height / 2},
            .stride = {stride, stride},
            .plane_address = {reinterpret_cast<uintptr_t>(&Luma(0, 0)), reinterpret_cast<uintptr_t>(Chroma(0, 0))},
            .plane_size = {stride * height, stride * height / 2}};
  }

  // How far a sample lies from the stripes' mean at most, outside an oval that is `size` times as large as the subject.
  int GetUnevenness(float size) {
    int most = 0;
    for (int y = 0; y < height_; ++y) {
      for (int x = width_ / 16; x < width_ * 15 / 16; ++x) {
        if (IsInOval(x, y, size)) continue;
        const uint8_t* const chroma = Chroma(x, y);
        most = std::max({most, std::abs(Luma(x, y) - 150), std::abs(chroma[0] - 128), std::abs(chroma[1] - 128)});
      }
    }
    return most;
  }

 private:
  bool IsInOval(int x, int y, float size) const {
    const float across = (x + 0.5f - width_ * 0.5f) / (0.2f * height_ * size);
    const float down = (y + 0.5f - height_ * 0.5f) / (0.3f * height_ * size);
    return across * across + down * down <= 1;
  }
  uint8_t& Luma(int x, int y) { return samples_[y * stride_ + x]; }
  uint8_t* Chroma(int x, int y) { return &samples_[(height_ + y / 2) * stride_ + x / 2 * 2]; }

  int width_;
  int height_;
  int stride_ = width_ + 64;
  std::vector<uint8_t> samples_;
};

TEST(VideoBokehNode, StripesMergeWithEachOtherButNotWithTheSubject) {
  void* const node = MurNodeCreate(MurNodeType::kVideoBokehNode);
  for (const int height : {480, 1920}) {
    Portrait portrait(height);
    const MurFrame frame = portrait.Describe();
    ASSERT_TRUE(MurNodeBindFrame(node, "yuv_primary", height, &frame));
    ASSERT_TRUE(MurNodeBindFrame(node, "yuv_output", height, &frame));
    MurNodeHALCallProcessFrame(node, height);
    EXPECT_LT(portrait.GetUnevenness(1.02f), 25) << height;
    EXPECT_LT(portrait.GetUnevenness(1.2f), 6) << height;
  }
  MurNodeDestroy(node);
}

TEST(VideoBokehNode, TheBackgroundStaysBlurredWhenTheSubjectIsMissedInAFewFrames) {
  void* const node = MurNodeCreate(MurNodeType::kVideoBokehNode);
  const auto blurs = [&](int64_t number, float focal_length, bool has_subject) {
    constexpr CameraMetadataTagId kFocalLength = 21;
    Portrait portrait(480, has_subject);
    const MurFrame frame = portrait.Describe();
    EXPECT_TRUE(SendDataToMurNode(node, kFocalLength, MetadataType::Float, 1, 0, number, &focal_length));
    EXPECT_TRUE(MurNodeBindFrame(node, "yuv_primary", number, &frame));
    EXPECT_TRUE(MurNodeBindFrame(node, "yuv_output", number, &frame));
    MurNodeHALCallProcessFrame(node, number);
    return portrait.GetUnevenness(1.2f) < 6;
  };
  constexpr float kLens = 5, kOtherLens = 2;
  EXPECT_FALSE(blurs(0, kLens, false));
  EXPECT_TRUE(blurs(1, kLens, true));
  EXPECT_TRUE(blurs(11, kLens, false));
  EXPECT_FALSE(blurs(12, kLens, false));
  EXPECT_TRUE(blurs(13, kLens, true));
  EXPECT_FALSE(blurs(14, kOtherLens, false));  // through which the subject is elsewhere
  MurNodeDestroy(node);
}

}  // namespace
}  // namespace rezaz
