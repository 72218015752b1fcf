#include "platform/imaging_driver/scene.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/utils.h"

namespace imaging_driver {
namespace {

constexpr SensorWindow kWindow = {0, 0, 3280, 2464, 820, 616};

struct Moments {
  double mean = 0;  // above black
  double variance = 0;
};

Moments MeasureInside(const RawFrame& frame, const ChartPatch& area, int color) {
  double count = 0, sum = 0, squares = 0;
  for (int y = area.top * frame.height + 2; y < (area.top + area.height) * frame.height - 2; ++y) {
    for (int x = area.left * frame.width + 2; x < (area.left + area.width) * frame.width - 2; ++x) {
      if (BayerColor(x, y) != color) continue;
      const double value = frame.pixels[y * frame.width + x] - kBlackLevel;
      count += 1, sum += value, squares += value * value;
    }
  }
  return {sum / count, squares / count - (sum / count) * (sum / count)};
}

TEST(Scene, PatchesFollowTheLightAndTheExposure) {
  const RawFramePtr frame = Scene({.lux = 200}).Capture(kWindow, {1.f / 60, 2, 2}, 1, {}, {});
  for (int index = 0; index < kNumChartPatches; ++index) {
    const ChartPatch patch = GetChartPatch(index);
    for (int color = 0; color < 3; ++color) {
      const double signal = 959 * patch.reflectance[color] * Rgb{0.5f, 1, 0.62f}[color] * 200 / 60 * 4 / 26.7;
      const double variance = 0.05 * signal * 4 + 16;
      const Moments measured = MeasureInside(*frame, patch, color);
      EXPECT_NEAR(measured.mean, signal, 1.5) << "patch " << index << ", colour " << color;
      EXPECT_NEAR(measured.variance, variance, 0.2 * variance) << "patch " << index << ", colour " << color;
    }
  }
}

TEST(Scene, WarmLightIsRedderAndLessBlue) {
  EXPECT_GT(IlluminantResponse(2800)[0], IlluminantResponse(7500)[0] * 1.5);
  EXPECT_LT(IlluminantResponse(2800)[2], IlluminantResponse(7500)[2] / 2);
}

TEST(Scene, RunsRepeatAndFramesInUseAreNotOverwritten) {
  Scene scene({});
  const RawFramePtr first = scene.Capture(kWindow, {}, 7, {}, {});
  const std::vector<uint16_t> pixels = first->pixels;
  EXPECT_FALSE(scene.Capture(kWindow, {}, 8, {}, {})->pixels == pixels);
  EXPECT_TRUE(scene.Capture(kWindow, {}, 7, {}, {})->pixels == pixels);
  EXPECT_TRUE(first->pixels == pixels);
}

TEST(ReadPpmPicture, LinearisesAndRefusesBrokenFiles) {
  using namespace std::string_literals;
  const std::string path = testing::TempDir() + "scene.ppm";
  std::string error;
  const auto read = [&](const std::string& content) {
    EXPECT_TRUE(android::base::WriteStringToFile(content, path));
    return ReadPpmPicture(path, &error);
  };
  for (const std::string& good : {"P6\n# note\n1 1\n255\n\x00\x76\xFF"s, "P6 1 1 1000 \x00\x00\x01\xCF\xFF\xFF"s}) {
    const std::optional<Picture> picture = read(good);
    ASSERT_TRUE(picture) << error;
    EXPECT_THAT(picture->pixels[0], testing::Pointwise(testing::FloatNear(0.005f), Rgb{0, 0.18f, 1}));
  }
  for (const char* bad : {"", "P5 1 1 255 abc", "P6 1 1 255", "P6 -1 1 255 abc", "P6 1 1 70000 abcdef",
                          "P6 2 1 255 abcde", "P6 2000000000 2000000000 255 abc"}) {
    EXPECT_FALSE(read(bad)) << bad;
    EXPECT_THAT(error, testing::HasSubstr("scene.ppm: "));
  }
}

}  // namespace
}  // namespace imaging_driver
