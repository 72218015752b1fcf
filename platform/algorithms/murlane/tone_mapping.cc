// Local tone mapping, which brightens the dark parts of a picture, and the correction of lens shading within it.
#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/android/utils.h"
#include "platform/processor/widest_vectors.h"

namespace rezaz::murlane {
namespace {

enum Tag : CameraMetadataTagId {
  kShortExposure = 93,
  kLongExposure = 94,
  kGuideCurve = 116,
  kAffineGrid = 117,
  kCorrectedGuideCurve = 136,
  kCorrectedAffineGrid = 137,
  kShadingGainPointer = 138,
  kShadingGainSize = 139,
};

constexpr size_t kCurveEntries = 128;
constexpr size_t kColumns = 16;
constexpr size_t kRows = 12;
constexpr size_t kCells = kColumns * kRows;
constexpr size_t kBins = 8;

uint16_t ToHalf(float value) { return std::bit_cast<uint16_t>(static_cast<android::half>(value)); }
float FromHalf(uint16_t value) { return static_cast<float>(std::bit_cast<android::half>(value)); }

// A slope and a bias for each cell; then the next luma bin.
size_t SlopeIndex(size_t cell, size_t bin) { return 2 * (bin * kCells + cell); }

bool AcceptsImages(std::string_view port, const MurFrame* frame) {
  if (port == "segmentation_mask_in") return frame == nullptr || frame->format == kMurFormatGray8;
  return port == "frame_in" && (frame == nullptr || (frame->format == kMurFormatPlanarRgb16 && frame->num_planes == 3 &&
                                                     frame->width[0] >= kColumns && frame->height[0] >= kRows));
}

WIDEST_VECTORS void AddColors(const uint16_t* red, const uint16_t* green, const uint16_t* blue, size_t width,
                              uint32_t* sums) {
  for (size_t x = 0; x < width; ++x) sums[x] += red[x] + green[x] + blue[x];
}

class ToneMapper : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    const MappedFrame* const image = inputs.GetPort("frame_in");
    if (image == nullptr) return;
    const std::array<float, kCells> means = MeasureCells(*image);
    std::array<uint16_t, 2 * kCells> slopes{};  // of one bin, with its biases of 0
    const float gain = GetGain(inputs.data);
    for (size_t cell = 0; cell < kCells; ++cell)
      slopes[SlopeIndex(cell, 0)] = ToHalf(gain * GetSlope(gain * means[cell]));
    const std::span<uint16_t> grid = answers.Make<uint16_t>(kAffineGrid, kBins * slopes.size());
    for (size_t bin = 0; bin < kBins; ++bin) std::ranges::copy(slopes, &grid[SlopeIndex(0, bin)]);
    const std::span<float> curve = answers.Make<float>(kGuideCurve, kCurveEntries);
    for (size_t i = 0; i < curve.size(); ++i) curve[i] = static_cast<float>(i) / (kCurveEntries - 1);
  }

 private:
  // Of all colours, as parts of full scale. Adds up whole rows, which is faster than a few pixels at a time.
  static std::array<float, kCells> MeasureCells(const MappedFrame& image) {
    constexpr float kFullScale = 32768;
    const MurFrame& frame = image.description();
    const size_t width = frame.width[0] / kColumns;
    const size_t height = frame.height[0] / kRows;
    std::array<float, kCells> means;
    std::vector<uint32_t> sums(kColumns * width);  // over the height of a row of cells
    for (size_t row = 0; row < kRows; ++row) {
      std::ranges::fill(sums, 0);
      for (size_t y = row * height; y < (row + 1) * height; ++y) {
        const auto pixels = [&](size_t plane) {
          return reinterpret_cast<const uint16_t*>(image.plane(plane) + y * frame.stride[plane]);
        };
        AddColors(pixels(0), pixels(1), pixels(2), sums.size(), sums.data());
      }
      for (size_t column = 0; column < kColumns; ++column) {
        const uint64_t sum = std::accumulate(&sums[column * width], &sums[column * width] + width, uint64_t{0});
        means[row * kColumns + column] = static_cast<float>(sum) / static_cast<float>(3 * width * height) / kFullScale;
      }
    }
    return means;
  }

  // The picture has the short exposure, and is to look as if it had the long one.
  static float GetGain(const TaggedValues& data) {
    const float had = data.GetFirst<float>(kShortExposure).value_or(0);
    const float wanted = data.GetFirst<float>(kLongExposure).value_or(0);
    return had > 0 && wanted > had ? wanted / had : 1;
  }

  static float GetSlope(float mean) {
    constexpr float kDark = 1.0f / 8;
    constexpr float kMostBoost = 0.25f;
    return 1 + kMostBoost * std::max(1 - mean / kDark, 0.0f);
  }
};

bool AcceptsNothing(std::string_view, const MurFrame*) { return false; }

class ShadingCorrector : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    const auto sent_grid = inputs.data.Get<uint16_t>(kAffineGrid);
    const auto address = inputs.data.GetFirst<uint64_t>(kShadingGainPointer);
    if (sent_grid.size() != 2 * kBins * kCells || !address ||
        inputs.data.GetFirst<uint32_t>(kShadingGainSize) != kCells)
      return;
    const auto* const gains = reinterpret_cast<const float*>(*address);
    const std::span<uint16_t> grid = answers.Make<uint16_t>(kCorrectedAffineGrid, sent_grid.size());
    std::ranges::copy(sent_grid, grid.begin());
    for (size_t bin = 0; bin < kBins; ++bin) {
      for (size_t cell = 0; cell < kCells; ++cell) {
        uint16_t& slope = grid[SlopeIndex(cell, bin)];
        slope = ToHalf(FromHalf(slope) * gains[cell]);
      }
    }
    answers.Set<float>(kCorrectedGuideCurve, inputs.data.Get<float>(kGuideCurve));
  }
};

}  // namespace

const NodeKind kLocalToneMapping = {.accepts = AcceptsImages, .make = MakeAlgorithm<ToneMapper>};
const NodeKind kAdaptiveLensShading = {.accepts = AcceptsNothing, .make = MakeAlgorithm<ShadingCorrector>};

}  // namespace rezaz::murlane
