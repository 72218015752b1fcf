/*
 * Turns pictures into figures that tests can compare. The functions that look at an area go
 * through ForEachPixel, which makes whole pixels of fractions and returns the count to divide by,
 * or get their columns and rows from ChartPatchArea, which follows the zoom. MeasureSpiral instead
 * samples a ring through InterpolateLuma and lets FindRisingEdge find where it turns bright.
 * Nothing is kept between calls.
 */
#include "host/test_support/measure.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <vector>

#include "platform/android/log.h"
#include "platform/imaging_driver/chart.h"

namespace host {
namespace {

// Returns the number of pixels. The area is rounded to whole Bayer cells.
double ForEachPixel(const Image& image, const Area& area, auto visit) {
  // Halves, rounds and doubles, so that edges fall on even pixels: 33 becomes 34. MeasurePatch
  // relies on it to meet each colour of a raw cell equally often.
  const auto even = [](double position) { return 2 * static_cast<int>(std::lround(position / 2)); };
  const int left = even(area.left * image.width), right = even((area.left + area.width) * image.width);
  const int top = even(area.top * image.height), bottom = even((area.top + area.height) * image.height);
  // An area so small that its edges round to the same pixel is fatal too, which keeps the count
  // that callers divide by above 0.
  CHECK(0 <= left && left < right && right <= image.width && 0 <= top && top < bottom && bottom <= image.height)
      << "The area leaves the picture";
  for (int y = top; y < bottom; ++y) {
    for (int x = left; x < right; ++x) visit(x, y);
  }
  return 1. * (right - left) * (bottom - top);
}

// A pixel's centre lies at its index plus a half.
double InterpolateLuma(const Image& image, double x, double y) {
  // A raw picture is sampled once per cell of 2x2 pixels. For x = 10 in a colour picture u is 9.5,
  // half-way between pixels 9 and 10.
  const int cell = image.channels == 1 ? 2 : 1;
  const double u = x / cell - 0.5, v = y / cell - 0.5;
  // Truncation rounds down only from 0 on, so the point must lie at least half a cell inside the
  // picture, and have neighbours to the right and below.
  const int column = u, row = v;
  const auto along_row = [&](int at) {
    return std::lerp(image.Luma(column * cell, at * cell), image.Luma((column + 1) * cell, at * cell), u - column);
  };
  return std::lerp(along_row(row), along_row(row + 1), v - row);
}

// The index at which `values`, taken as a ring, change from mostly below 0 to mostly above. Noise at the edge, which
// crosses 0 several times, does not mislead it.
double FindRisingEdge(const std::vector<double>& values) {
  // The running sum falls while values are negative, so it is least just before the rise: 1, -1,
  // -1, 1 sums to 1, 0, -1, 0 and gives 3. The values should add up to about 0, or it would matter
  // where the ring is cut. The result may be values.size(), which is index 0 again.
  double sum = 0, least = 0;
  size_t edge = 0;
  for (size_t i = 0; i < values.size(); ++i) {
    sum += values[i];
    if (sum < least) least = sum, edge = i + 1;
  }
  return edge;
}

}  // namespace

Area ChartPatchArea(int index, double zoom) {
  const imaging_driver::ChartPatch patch = imaging_driver::GetChartPatch(index);
  return {0.5 + (patch.left + patch.width / 4 - 0.5) * zoom, 0.5 + (patch.top + patch.height / 4 - 0.5) * zoom,
          patch.width / 2 * zoom, patch.height / 2 * zoom};
}

Patch MeasurePatch(const Image& image, const Area& area) {
  Patch sum;
  double squares = 0;
  const bool raw = image.channels == 1;
  const double count = ForEachPixel(image, area, [&](int x, int y) {
    // Each pixel of a raw cell reads the cell's own red and blue and its row's green, so that
    // dividing by all pixels still gives means.
    sum.red += raw ? image.At(x | 1, y | 1) : image.At(x, y, 0);
    sum.green += raw ? image.At((x & ~1) + 1 - y % 2, y) : image.At(x, y, 1);
    sum.blue += raw ? image.At(x & ~1, y & ~1) : image.At(x, y, 2);
    const double luma = image.Luma(x, y);
    sum.luma += luma;
    squares += luma * luma;
  });
  const double luma = sum.luma / count;
  // Rounding can bring the variance of a flat area just below 0, where the root would be NaN.
  return {sum.red / count, sum.green / count, sum.blue / count, luma,
          std::sqrt(std::max(0., squares / count - luma * luma))};
}

double MeasureSharpness(const Image& image, const Area& area) {
  double sum = 0, squares = 0;
  const double count = ForEachPixel(image, area, [&](int x, int y) {
    const double luma = image.Luma(x, y);
    const double across = image.Luma(std::min(x + 2, image.width - 1), y) - luma;
    const double down = image.Luma(x, std::min(y + 2, image.height - 1)) - luma;
    sum += luma;
    squares += (across * across + down * down) / 2;
  });
  return sum > 0 ? std::sqrt(squares / count) / (sum / count) : 0;
}

double MeasureWhiteEdge(const Image& image, double zoom) {
  constexpr double kInsidePatch = 0.17;
  const Area patch = ChartPatchArea(kWhitePatch, zoom);
  const int top = patch.top * image.height, bottom = (patch.top + patch.height) * image.height;
  const auto get_luma = [&](int x) {
    double sum = 0;
    for (int y = top; y < bottom; ++y) sum += image.Luma(x, y);
    return sum / (bottom - top);
  };
  int x = (0.5 + (kInsidePatch - 0.5) * zoom) * image.width;
  const double edge = get_luma(x) / 2;
  double inside = get_luma(x), outside = inside;
  while (outside > edge && x + 2 < image.width) {
    inside = outside;
    outside = get_luma(++x);
  }
  // The edge lies between the last two columns: with means of 200 and 50 and the edge at 100, it
  // is a third of a pixel before x.
  const double column = x - (edge - outside) / std::max(inside - outside, 1e-9);
  return 0.5 + ((column + 0.5) / image.width - 0.5) / zoom;
}

double MeasureWhiteEdgeRise(const Image& image) {
  const Area white = ChartPatchArea(kWhitePatch);
  const int top = std::lround(white.top * image.height), bottom = top + std::lround(white.height * image.height);
  const auto green = [&](int x) {
    double sum = 0;
    for (int y = top; y < bottom; ++y) sum += image.At(x, y, 1);
    return sum / (bottom - top);
  };
  double steepest = 0;
  // The area is the middle half of the patch, whose own edge thus lies half the area's width to
  // its left, in the middle of this search.
  for (int x = std::lround((white.left - white.width) * image.width); x < white.left * image.width; ++x)
    steepest = std::max(steepest, green(x + 2) - green(x));
  return steepest;
}

double MeasureDifference(const Image& a, const Image& b, const Area& area) {
  CHECK(a.width == b.width && a.height == b.height);
  double sum = 0;
  const double count = ForEachPixel(a, area, [&](int x, int y) { sum += std::abs(a.Luma(x, y) - b.Luma(x, y)); });
  return sum / count;
}

// Only skin is much redder than blue, and not just in single pixels as at sharp edges. An ellipse, which it nearly is,
// is four standard deviations of its pixels wide.
Area MeasureFace(const Image& image) {
  constexpr double kLeastShare = 0.005;
  constexpr int kStep = 3;
  const auto is_red = [&image](int x, int y) {
    int sum = 0;
    for (const int dy : {-kStep, 0, kStep}) {
      for (const int dx : {-kStep, 0, kStep}) {
        const int column = std::clamp(x + dx, 0, image.width - 1), row = std::clamp(y + dy, 0, image.height - 1);
        sum += image.At(column, row, 0) - image.At(column, row, 2);
      }
    }
    // The nine differences must average a tenth of the maximum: at 255 their sum must reach 229.
    return sum >= 9 * image.maximum / 10;
  };
  double count = 0, x_sum = 0, y_sum = 0, x_squares = 0, y_squares = 0;
  const double pixels = ForEachPixel(image, {}, [&](int x, int y) {
    if (!is_red(x, y)) return;
    ++count;
    x_sum += x;
    y_sum += y;
    x_squares += double{1} * x * x;
    y_squares += double{1} * y * y;
  });
  // Also keeps a count of 0 from being divided by.
  if (count < kLeastShare * pixels) return {.width = 0, .height = 0};
  const auto side = [&](double sum, double squares) {
    return 4 * std::sqrt(squares / count - sum / count * (sum / count));
  };
  const double width = side(x_sum, x_squares);
  const double height = side(y_sum, y_squares);
  return {(x_sum / count + 0.5 - width / 2) / image.width, (y_sum / count + 0.5 - height / 2) / image.height,
          width / image.width, height / image.height};
}

SpiralZoom MeasureSpiral(const Image& image) {
  constexpr int kSteps = 7200;
  constexpr double kFactorOfATurn = 64;
  constexpr double kLeastZoom = 0.35;
  const double radius = 3. / 8 * image.height;
  std::vector<double> ring(kSteps);
  for (int i = 0; i < kSteps; ++i) {
    const double angle = 2 * std::numbers::pi * (i + 0.5) / kSteps;
    ring[i] = InterpolateLuma(image, image.width / 2. + radius * std::cos(angle),
                              image.height / 2. + radius * std::sin(angle));
  }
  // Half the ring is bright, so its mean lies half-way between bright and dark.
  const double threshold = std::reduce(ring.begin(), ring.end()) / kSteps;
  // One turn of the edge is a factor of 64, so an angle gives the zoom only up to that factor, and
  // the result is brought into 0.35 to 22.4. At 640x480 a quarter turn gives 0.5625 / 2.83 =
  // 0.199, hence 12.7.
  const auto zoom_at = [&](double turns) {
    double zoom = 2 * radius / image.width / std::pow(kFactorOfATurn, turns);
    while (zoom < kLeastZoom) zoom *= kFactorOfATurn;
    return zoom < kLeastZoom * kFactorOfATurn ? zoom : zoom / kFactorOfATurn;
  };
  for (double& value : ring) value -= threshold;
  const double rising = FindRisingEdge(ring) / kSteps;
  for (double& value : ring) value = -value;
  // Half the ring is bright, so the falling edge lies half a turn past the rising one.
  return {zoom_at(rising), zoom_at(FindRisingEdge(ring) / kSteps - 0.5)};
}

}  // namespace host
