// Local tone mapping, which brightens the dark parts of a picture, and the correction of lens shading within it.
#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/android/utils.h"

namespace rezaz::murlane {
namespace {

enum Tag : CameraMetadataTagId {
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

class ToneMapper : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    const MappedFrame* const image = inputs.GetPort("frame_in");
    if (image == nullptr) return;
    const std::array<float, kCells> means = MeasureCells(*image);
    std::vector<uint16_t> grid(2 * kBins * kCells, ToHalf(0));
    for (size_t cell = 0; cell < kCells; ++cell) {
      const uint16_t slope = ToHalf(GetSlope(means[cell]));
      for (size_t bin = 0; bin < kBins; ++bin) grid[SlopeIndex(cell, bin)] = slope;
    }
    std::vector<float> curve(kCurveEntries);
    for (size_t i = 0; i < curve.size(); ++i) curve[i] = static_cast<float>(i) / (kCurveEntries - 1);
    answers.Set<uint16_t>(kAffineGrid, grid);
    answers.Set<float>(kGuideCurve, curve);
  }

 private:
  // Of all colours, as parts of full scale. Goes through the image as it lies in memory.
  static std::array<float, kCells> MeasureCells(const MappedFrame& image) {
    constexpr float kFullScale = 32768;
    const MurFrame& frame = image.description();
    const size_t width = frame.width[0] / kColumns;
    const size_t height = frame.height[0] / kRows;
    std::array<uint64_t, kCells> sums{};
    for (size_t plane = 0; plane < 3; ++plane) {
      for (size_t y = 0; y < kRows * height; ++y) {
        const auto* pixels = reinterpret_cast<const uint16_t*>(image.plane(plane) + y * frame.stride[plane]);
        uint64_t* const row = &sums[y / height * kColumns];
        for (size_t column = 0; column < kColumns; ++column, pixels += width) {
          row[column] += std::accumulate(pixels, pixels + width, uint32_t{0});  // 64 bits would be slower
        }
      }
    }
    std::array<float, kCells> means;
    std::ranges::transform(sums, means.begin(), [&](uint64_t sum) {
      return static_cast<float>(sum) / static_cast<float>(3 * width * height) / kFullScale;
    });
    return means;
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
    std::vector<uint16_t> grid(sent_grid.begin(), sent_grid.end());
    for (size_t cell = 0; cell < kCells; ++cell) {
      for (size_t bin = 0; bin < kBins; ++bin) {
        uint16_t& slope = grid[SlopeIndex(cell, bin)];
        slope = ToHalf(FromHalf(slope) * gains[cell]);
      }
    }
    answers.Set<uint16_t>(kCorrectedAffineGrid, grid);
    answers.Set<float>(kCorrectedGuideCurve, inputs.data.Get<float>(kGuideCurve));
  }
};

}  // namespace

const NodeKind kLocalToneMapping = {.accepts = AcceptsImages, .make = MakeAlgorithm<ToneMapper>};
const NodeKind kAdaptiveLensShading = {.accepts = AcceptsNothing, .make = MakeAlgorithm<ShadingCorrector>};

}  // namespace rezaz::murlane
