#include "platform/imaging_driver/scene.h"

#include <gtest/gtest.h>

#include <unistd.h>
#include <zlib.h>

#include <complex>
#include <numbers>
#include <numeric>

#include "platform/android/properties.h"
#include "platform/android/utils.h"
#include "rezaz/api/algo/three_a/white_balance_metadata.h"

namespace imaging_driver {
namespace {

using namespace std::chrono_literals;
using platform::ScopedProperty;

constexpr SensorWindow kWindow = {0, 0, 3280, 2464, 820, 616};
constexpr Exposure kBright = {1.f / 15};  // white just saturates

const uint16_t& At(const RawFrame& frame, int x, int y) { return frame.pixels[y * frame.width + x]; }

struct Moments {
  double mean = 0;  // above black
  double variance = 0;
};

Moments MeasureInside(const RawFrame& frame, const ChartPatch& area, int color) {
  double count = 0, sum = 0, squares = 0;
  for (int y = area.top * frame.height + 2; y < (area.top + area.height) * frame.height - 2; ++y) {
    for (int x = area.left * frame.width + 2; x < (area.left + area.width) * frame.width - 2; ++x) {
      if (BayerColor(x, y, static_cast<BayerOrder>(frame.order)) != color) continue;
      const double value = frame.pixels[y * frame.width + x] - kBlackLevel;
      count += 1, sum += value, squares += value * value;
    }
  }
  return {sum / count, squares / count - (sum / count) * (sum / count)};
}

TEST(Scene, PatchesFollowTheLightAndTheExposure) {
  const RawFramePtr frame = Scene({.lux = 200, .shading = false}).Capture(kWindow, {1.f / 60, 2, 2}, 1, {}, {});
  for (int index = 0; index < kNumChartPatches; ++index) {
    const ChartPatch patch = GetChartPatch(index);
    for (int color = 0; color < 3; ++color) {
      const double signal = 959 * patch.reflectance[color] * Rgb{0.5f, 1, 0.62f}[color] * 200 / 60 * 4 / 26.7;
      const double variance = 0.05 * signal * 4 + 0.1 * 16 + 4;
      const Moments measured = MeasureInside(*frame, patch, color);
      EXPECT_NEAR(measured.mean, signal, 1.5) << "patch " << index << ", colour " << color;
      EXPECT_NEAR(measured.variance, variance, 0.2 * variance) << "patch " << index << ", colour " << color;
    }
  }
}

TEST(Scene, EveryColourOrderShowsTheSamePictureEitherWayRound) {
  Scene scene({.shading = false});
  for (const BayerOrder order : {kGrbg, kRggb, kBggr, kGbrg}) {
    for (const bool is_mirrored : {false, true}) {
      SensorWindow window = kWindow;
      window.order = order;
      window.is_mirrored = is_mirrored;
      const RawFramePtr frame = scene.Capture(window, kBright, 1, {}, {});
      EXPECT_EQ(frame->order, order);
      for (int index = 0; index < kNumChartPatches; ++index) {
        ChartPatch patch = GetChartPatch(index);
        if (is_mirrored) patch.left = 1 - patch.left - patch.width;
        for (int color = 0; color < 3; ++color) {
          const double white = 959 * Rgb{0.5f, 1, 0.62f}[color];
          EXPECT_NEAR(MeasureInside(*frame, patch, color).mean / white, patch.reflectance[color], 0.01)
              << "order " << order << ", patch " << index << ", colour " << color;
        }
      }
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
  const Pixels pixels = first->pixels;
  EXPECT_FALSE(scene.Capture(kWindow, {}, 8, {}, {})->pixels == pixels);
  EXPECT_TRUE(scene.Capture(kWindow, {}, 7, {}, {})->pixels == pixels);
  EXPECT_TRUE(first->pixels == pixels);
}

TEST(Scene, WithoutShadingTheChartsFramesNeverChange) {
  const RawFramePtr frame =
      Scene({.shading = false}).Capture({0, 308, 3280, 1848, 1640, 924}, {0.02f, 2, 1.5f}, 7, {}, {});
  EXPECT_EQ(crc32(0, reinterpret_cast<const Bytef*>(frame->pixels.data()), frame->pixels.size() * 2), 4106586684u);
}

TEST(Scene, CrosstalkIsUndoneByTheDefaultColourTransform) {
  const RawFramePtr mixed = Scene({}).Capture(kWindow, kBright, 1, {}, {});
  const RawFramePtr grey = Scene({.scene = "grey"}).Capture(kWindow, kBright, 1, {}, {});
  for (const int index : {8, 9, 14, 15}) {
    const ChartPatch patch = GetChartPatch(index);
    for (int row = 0; row < 3; ++row) {
      double corrected = 0;
      for (int color = 0; color < 3; ++color) {
        const double reflectance =
            0.18 * MeasureInside(*mixed, patch, color).mean / MeasureInside(*grey, patch, color).mean;
        corrected += rezaz::kDefaultColorTransform.matrix[row * 3 + color] * reflectance;
      }
      EXPECT_NEAR(corrected, patch.reflectance[row], 0.005) << "patch " << index << ", colour " << row;
    }
  }
}

TEST(Scene, LightAndLensScaleEachColour) {
  constexpr ChartPatch kCentre = {0.46f, 0.46f, 0.08f, 0.08f};
  constexpr ChartPatch kCorner = {0, 0, 0.04f, 0.04f};
  constexpr float kR2 = 0.96f * 0.96f;
  const Rgb flash = IlluminantResponse(5500);
  const Rgb warm = IlluminantResponse(3000);
  const struct {
    const char* property;
    const char* value;
    Optics optics;
    ChartPatch area;
    Rgb factor;
  } kCases[] = {
      {"shading", "1", {}, kCorner, {1 / (1 + 1.3f * kR2), 1 / (1 + kR2), 1 / (1 + 0.8f * kR2)}},
      {"shading", "1", {}, kCentre, {1, 1, 1}},
      {"tint", "0.2", {}, kCorner, {std::exp(-0.2f * kR2), 1, 1}},
      {"lux", "200", {}, kCentre, {0.5, 0.5, 0.5}},
      {"lux", "bright", {}, kCentre, {1, 1, 1}},
      {"color_temperature", "3000", {}, kCentre, {warm[0] / 0.5f, 1, warm[2] / 0.62f}},
      {"lux", "0", {.flash_milliamps = 100}, kCentre, {flash[0] / 0.5f / 2, 0.5, flash[2] / 0.62f / 2}},
      {"lux", "", {.lens = {.f_number = 3.4f}}, kCentre, {0.25, 0.25, 0.25}},
  };
  const MachineOptions grey = {.scene = "grey", .shading = false};
  const RawFramePtr plain = Scene(grey).Capture(kWindow, kBright, 1, {}, {});
  for (const auto& row : kCases) {
    const ScopedProperty property(std::string("vendor.camera.sim.") + row.property, row.value);
    const RawFramePtr frame = Scene(grey).Capture(kWindow, kBright, 1, {}, {}, row.optics);
    for (int color = 0; color < 3; ++color) {
      EXPECT_NEAR(MeasureInside(*frame, row.area, color).mean / MeasureInside(*plain, row.area, color).mean,
                  row.factor[color], 0.015)
          << row.property << "=" << row.value << ", colour " << color;
    }
  }
}

TEST(Scene, EachColourSitsOnItsOwnBlackLevel) {
  for (const auto& [order, levels] :
       {std::pair(kBggr, std::tuple(70, 66, 64, 60)), {kRggb, {60, 64, 66, 70}}, {kGrbg, {64, 60, 70, 66}}}) {
    SensorWindow window = kWindow;
    window.order = order;
    const RawFramePtr dark = Scene({}).Capture(window, {0, 0, 0}, 1, {}, {}, {.black_levels = {70, 66, 64, 60}});
    EXPECT_EQ(std::tuple(At(*dark, 0, 0), At(*dark, 1, 0), At(*dark, 0, 1), At(*dark, 1, 1)), levels);
  }
}

TEST(Scene, MainsMakeBandsUnlessTheExposureSpansWholeSwings) {
  const ScopedProperty mains("vendor.camera.sim.mains_hz", "50");
  Scene scene({.scene = "grey", .lux = 4000, .shading = false});
  for (const auto [seconds, depth] : {std::pair{0.005f, 0.3 * 2 / std::numbers::pi}, {0.01f, 0.0}}) {
    // Rows take 0.1 ms, and the first one's exposure is centred on a crest.
    const Nanoseconds start = 7s + Nanoseconds(std::llround(seconds * 1e9 / 2));
    const RawFramePtr frame = scene.Capture(kWindow, {seconds}, 1, start, start + 616 * 100us);
    const auto row_signal = [&](int y) {
      return std::accumulate(&At(*frame, 0, y), &At(*frame, 0, y + 1), 0.0) / frame->width - kBlackLevel;
    };
    EXPECT_NEAR(row_signal(100) / row_signal(150), (1 + depth) / (1 - depth), 0.02) << seconds;
  }
}

TEST(Scene, TheTextureFadesAndTheDisparityGrowsWithTheFocusError) {
  Scene scene({.scene = "grey", .shading = false});
  for (const auto [lens, depth, disparity] : {std::tuple{2.f, 0.4, 0}, {0.f, 0.4 / 3, -2}, {10.f, 0.4 / 9, 5}}) {
    const RawFramePtr frame = scene.Capture(kWindow, kBright, 1, {}, {}, {.has_phase_detection = true, .lens = {lens}});
    double sums[2] = {};
    for (int y = 0; y < 608; ++y) {
      for (int x = 0; x < 816; ++x) sums[(x / 8 + y / 8) % 2] += At(*frame, x, y) - kBlackLevel;
    }
    EXPECT_NEAR((sums[0] - sums[1]) / (sums[0] + sums[1]), depth, 0.002);
    EXPECT_EQ(frame->pd_disparity, disparity);
  }
  EXPECT_EQ(scene.Capture(kWindow, kBright, 1, {}, {})->pd_disparity, std::nullopt);
}

struct Point {
  double x = 0;
  double y = 0;
};

Point MiddleOfSkin(int width, int height, const auto& is_skin) {
  double count = 0, x_sum = 0, y_sum = 0;
  for (int y = 1; y < height; y += 2) {
    for (int x = 1; x < width; x += 2) {
      if (is_skin(x, y)) count += 1, x_sum += x + 0.5, y_sum += y + 0.5;
    }
  }
  return {x_sum / count, y_sum / count};
}

TEST(Scene, ThePersonSwingsAndShakesAndTheOisHoldsThem) {
  constexpr SensorWindow kHalf = {0, 0, 3280, 2464, 1640, 1232};
  constexpr float kRed = 0.345f;  // only skin is as red
  const Picture person = DrawPerson();
  ASSERT_EQ(person.width, kHalf.out_width);
  const Point resting = MiddleOfSkin(person.width, person.height,
                                     [&](int x, int y) { return person.pixels[y * person.width + x][0] > kRed; });
  // The angles are at +1 and +0.707 of their amplitude.
  const Nanoseconds start = 5s + 125ms + Nanoseconds(std::llround(kBright.seconds * 1e9 / 2));
  const struct {
    uint32_t number;
    const char* shake;
    bool stabilising;
    double right, down;
  } kCases[] = {{60, "0", false, 0, 0},
                {15, "0", false, 82, 0},
                {60, "20", false, 22, 16},
                {60, "20", true, 14, 8},
                {60, "4", true, 0, 0}};
  Scene scene({.scene = "portrait", .shading = false});
  for (const auto& row : kCases) {
    const ScopedProperty shake("vendor.camera.sim.shake", row.shake);
    const RawFramePtr frame =
        scene.Capture(kHalf, kBright, row.number, start, start, {.lens = {.stabilising = row.stabilising}});
    const Point middle = MiddleOfSkin(frame->width, frame->height,
                                      [&](int x, int y) { return At(*frame, x, y) - kBlackLevel > kRed * 0.5 * 959; });
    EXPECT_NEAR(middle.x, resting.x + row.right, 0.6) << row.shake;
    EXPECT_NEAR(middle.y, resting.y + row.down, 0.6) << row.shake;
  }
}

// Half-way up their hair the person begins left of what a long lens sees, and swings to the right into it.
TEST(Scene, BehindAPersonWhoSwingsAwayFromTheEdgeIsTheBackground) {
  Scene scene({.scene = "portrait", .shading = false});
  for (const bool is_mirrored : {false, true}) {
    SensorWindow window = kWindow;
    window.magnification = 4;
    window.is_mirrored = is_mirrored;
    for (const auto& [number, reflectance] : {std::pair(60, 0.04), {15, 0.24}}) {
      const RawFramePtr frame = scene.Capture(window, kBright, number, {}, {});
      EXPECT_NEAR(MeasureInside(*frame, {is_mirrored ? 0.97f : 0, 0.04f, 0.03f, 0.05f}, 1).mean / 959, reflectance,
                  0.01)
          << "frame " << number << (is_mirrored ? ", mirrored" : "");
    }
  }
}

TEST(Scene, TheSpiralsEdgeTellsTheMagnification) {
  Scene scene({.scene = "spiral", .shading = false});
  for (const float magnification : {0.5f, 1.f, 2.f, 4.f}) {
    const RawFramePtr frame =
        scene.Capture({0, 0, 2560, 1920, 1280, 960, 2560, 1920, magnification}, kBright, 1, {}, {});
    const auto is_bright = [&](double turns) {
      const std::complex<double> point = std::polar(360.0, 2 * std::numbers::pi * turns);
      const int y = 480 + point.imag();
      return At(*frame, (static_cast<int>(640 + point.real()) & ~1) + 1 - y % 2, y) - kBlackLevel > 0.25 * 959;
    };
    double turns = 0;
    while (is_bright(turns)) turns += 1e-4;
    while (!is_bright(turns)) turns += 1e-4;
    const double zoom = 2 * 360.0 / 1280 / std::pow(64, turns);
    EXPECT_NEAR((zoom < 0.35 ? zoom * 64 : zoom) / magnification, 1, 0.01);
  }
}

TEST(Scene, ThinLinesAreGreyWhetherTheSensorBinsOrNot) {
  const std::string path = testing::TempDir() + "lines." + std::to_string(getpid()) + ".ppm";
  std::string picture = "P6 656 496 255 ";
  for (int y = 0; y < 496; ++y) {
    for (int x = 0; x < 656; ++x) picture.append(3, x % 8 < 3 || y % 8 < 3 ? '\0' : '\xFF');
  }
  ASSERT_TRUE(android::base::WriteStringToFile(picture, path));
  Scene scene({.scene = path, .shading = false});
  for (const int binning : {1, 2}) {
    const RawFramePtr frame =
        scene.Capture({0, 0, 656, 496, 656 / binning, 496 / binning, 656, 496}, kBright, 1, {}, {});
    for (int color = 0; color < 3; ++color) {
      const double white = 959 * Rgb{0.5f, 1, 0.62f}[color];
      EXPECT_NEAR(MeasureInside(*frame, {0, 0, 1, 1}, color).mean / white, 0.625 * 0.625, 0.01) << binning << color;
    }
  }
  unlink(path.c_str());
}

TEST(Scene, APictureMayHaveAnySize) {
  const std::string path = testing::TempDir() + "any_size." + std::to_string(getpid()) + ".ppm";
  for (const auto& [width, height] : {std::pair(1, 1), {2, 1}, {1, 3000}, {3000, 1}, {2000, 1999}}) {
    ASSERT_TRUE(android::base::WriteStringToFile("P6 " + std::to_string(width) + " " + std::to_string(height) +
                                                     " 255 " + std::string(3 * width * height, '\xFF'),
                                                 path));
    Scene scene({.scene = path, .shading = false});
    for (const float magnification : {0.5f, 1.0f, 8.0f}) {
      const RawFramePtr frame = scene.Capture({0, 0, 656, 496, 82, 62, 656, 496, magnification}, kBright, 1, {}, {});
      EXPECT_NEAR(MeasureInside(*frame, {0, 0, 1, 1}, 1).mean, 959, 10) << width << "x" << height << magnification;
    }
  }
  unlink(path.c_str());
}

TEST(Scene, AMagnifiedViewShowsTheMiddleOfThePicture) {
  SensorWindow window = kWindow;
  window.magnification = 2;
  const RawFramePtr frame = Scene({.shading = false}).Capture(window, kBright, 1, {}, {});
  const ChartPatch patch = GetChartPatch(8);
  const ChartPatch seen = {2 * patch.left - 0.5f, 2 * patch.top - 0.5f, 2 * patch.width, 2 * patch.height};
  EXPECT_NEAR(MeasureInside(*frame, seen, 1).mean, 959 * patch.reflectance[1], 3);
}

}  // namespace
}  // namespace imaging_driver
