#include "platform/algorithms/z3a/exposure_forecast.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

namespace rezaz::z3a {
namespace {

// How bright red, green and blue are where the picture has the brightness `light`, from 0 to 1.
using Scene = std::function<std::array<double, 3>(double light)>;

ExposureForecast Photograph(const Scene& scene, double exposure) {
  constexpr int kPixels = 1000;
  ParsedRgbyHistogram::Region histogram;
  std::vector<uint32_t>* const colors[] = {&histogram.red, &histogram.green, &histogram.blue};
  for (auto* bins : colors) bins->resize(256);
  for (int i = 0; i < kPixels; ++i) {
    const std::array<double, 3> levels = scene(1.0 * i / kPixels);
    for (int color = 0; color < 3; ++color) ++(*colors[color])[std::min<size_t>(exposure * levels[color] * 256, 255)];
  }
  return ExposureForecast(histogram, 30000);
}

TEST(ExposureForecastTest, AColourThatIsNotWashedOutTellsHowBrightTheOthersAreUnlessBrightThingsHaveOtherColours) {
  const struct {
    const char* name;
    Scene scene;
    bool is_known;
  } cases[] = {
      {"by day", [](double light) { return std::array{0.5 * light, light, 0.6 * light}; }, true},
      {"by a lamp", [](double light) { return std::array{light, 0.9 * light, 0.3 * light}; }, true},
      {"a lawn below the sky",
       [](double light) {
         return light < 0.5 ? std::array{0.2 * light, 0.5 * light, 0.1 * light}
                            : std::array{0.3 * light, 0.5 * light, 1.6 * light};
       },
       false},
      {"a red wall", [](double light) { return std::array{1 + 0.1 * light, 0.2, 0.1}; }, false},
  };
  for (const auto& [name, scene, is_known] : cases) {
    SCOPED_TRACE(name);
    const ExposureForecast forecast = Photograph(scene, 1.8);
    const double darkest = forecast.Mean(0.5, 0), brightest = forecast.Mean(0.5, 1);
    const double real = Photograph(scene, 0.9).Mean(1);
    EXPECT_LT(darkest, 1.02 * real);
    EXPECT_GT(brightest, 0.98 * real);
    EXPECT_EQ(brightest < 1.04 * darkest, is_known);
  }
}

}  // namespace
}  // namespace rezaz::z3a
