#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "platform/algorithms/murlane/murlane.h"

namespace rezaz {
namespace {

// A dark, coloured person before stripes of two colours, each 1/240 of the height wide.
class Portrait {
 public:
  explicit Portrait(int height) : width_(height * 4 / 3), height_(height), samples_(stride_ * height * 3 / 2) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width_; ++x) {
        const int side = x / (height / 240) % 2 == 0 ? 1 : -1;
        const bool is_person = IsNearPerson(x, y, 0);
        Luma(x, y) = is_person ? 40 : 150 + 20 * side;
        Chroma(x, y)[0] = is_person ? 90 : 128 + 10 * side;
        Chroma(x, y)[1] = is_person ? 190 : 128 - 10 * side;
      }
    }
  }

  // Blurs it in place, as a frame through that lens, of which there are thirty a second.
  void PassThrough(void* node, int64_t number, bool has_face = true, float focal_length = 5) {
    enum Tag : CameraMetadataTagId { kSensorCrop = 1, kFocalLength = 21, kStartOfExposure = 54, kFaceRects = 66 };
    constexpr int32_t kCrop[] = {400, 300, 1600, 1200};
    constexpr float kFace[] = {960, 660, 1440, 1140};
    const int64_t start_of_exposure = number * 33'333'333;
    EXPECT_TRUE(SendDataToMurNode(node, kSensorCrop, MetadataType::Int32, 4, 0, number, kCrop));
    EXPECT_TRUE(SendDataToMurNode(node, kFocalLength, MetadataType::Float, 1, 0, number, &focal_length));
    EXPECT_TRUE(SendDataToMurNode(node, kStartOfExposure, MetadataType::Int64, 1, 0, number, &start_of_exposure));
    if (has_face) EXPECT_TRUE(SendDataToMurNode(node, kFaceRects, MetadataType::Float, 4, 0, number, kFace));
    const MurFrame frame = Describe();
    EXPECT_TRUE(MurNodeBindFrame(node, "yuv_primary", number, &frame));
    EXPECT_TRUE(MurNodeBindFrame(node, "yuv_output", number, &frame));
    MurNodeHALCallProcessFrame(node, number);
  }

  // How far a sample lies from the stripes' mean at most, at least so far from the person.
  int GetUnevenness(float distance) {
    int most = 0;
    for (int y = 0; y < height_; ++y) {
      for (int x = width_ / 16; x < width_ * 15 / 16; ++x) {
        if (IsNearPerson(x, y, distance)) continue;
        const uint8_t* const chroma = Chroma(x, y);
        most = std::max({most, std::abs(Luma(x, y) - 150), std::abs(chroma[0] - 128), std::abs(chroma[1] - 128)});
      }
    }
    return most;
  }

 private:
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

  // This and all below in heights of the picture.
  bool IsNearPerson(int x, int y, float distance) const {
    const float across = std::abs((x + 0.5f) / height_ - 2.f / 3);
    const float down = (y + 0.5f) / height_ - 0.5f;
    return std::hypot(across, down) < 0.25f + distance || (across < 0.35f + distance && down > 0.25f - distance);
  }
  uint8_t& Luma(int x, int y) { return samples_[y * stride_ + x]; }
  uint8_t* Chroma(int x, int y) { return &samples_[(height_ + y / 2) * stride_ + x / 2 * 2]; }

  int width_;
  int height_;
  int stride_ = width_ + 64;
  std::vector<uint8_t> samples_;
};

class VideoBokehNodeTest : public testing::Test {
 protected:
  ~VideoBokehNodeTest() override { MurNodeDestroy(node_); }

  void* const node_ = MurNodeCreate(MurNodeType::kVideoBokehNode);
};

TEST_F(VideoBokehNodeTest, StripesMergeWithEachOtherButNotWithThePerson) {
  for (const int height : {480, 1920}) {
    Portrait portrait(height);
    portrait.PassThrough(node_, height);
    EXPECT_LT(portrait.GetUnevenness(0.005f), 25) << height;
    EXPECT_LT(portrait.GetUnevenness(0.1f), 6) << height;
  }
}

TEST_F(VideoBokehNodeTest, TheBlurFadesInAndOutWithTheFaceButNotAfterAPauseOrWithAnotherLens) {
  int64_t number = 0;
  const auto get_unevenness = [&](bool has_face, float focal_length) {
    Portrait portrait(480);
    portrait.PassThrough(node_, number++, has_face, focal_length);
    return portrait.GetUnevenness(0.1f);
  };
  constexpr int kSharp = 20, kMostBlurred = 5, kMostChange = 6;
  constexpr float kLens = 5, kOtherLens = 2;
  int last = get_unevenness(false, kLens);
  EXPECT_EQ(last, kSharp);
  for (const bool has_face : {true, false}) {
    for (int i = 0; i < 20; ++i) {
      const int unevenness = get_unevenness(has_face, kLens);
      EXPECT_NEAR(unevenness, last, kMostChange);
      last = unevenness;
    }
    EXPECT_TRUE(has_face ? last <= kMostBlurred : last == kSharp) << last;
  }
  EXPECT_LE(get_unevenness(true, kOtherLens), kMostBlurred);
  EXPECT_EQ(get_unevenness(false, kLens), kSharp);
  number += 60;
  EXPECT_LE(get_unevenness(true, kLens), kMostBlurred);
}

}  // namespace
}  // namespace rezaz
