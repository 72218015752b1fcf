#include "platform/algorithms/pdaf/pdaf2_core.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <limits>
#include <memory>
#include <optional>

namespace rezaz {
namespace {

constexpr int32_t kDone = 0;
constexpr int32_t kFailure = 1;

struct Area {
  float left, top, right, bottom;  // fractions of the picture
};

// Writes the values of one call, in order, into the caller's lists.
class Results {
 public:
  Results(const PdafInitConfig& config, const PdafOutputDescriptor& output) : slope_(config.slope), output_(output) {}

  // Without a disparity nothing could be measured, which has no confidence.
  void Add(const Area& cell, std::optional<int> disparity) {
    const auto value = static_cast<float>(disparity.value_or(0));
    for (const PdafValues* const values : {&output_.primary, &output_.secondary}) {
      if (count_ >= values->count) continue;
      if (values->disparity != nullptr) values->disparity[count_] = value;
      if (values->confidence != nullptr) values->confidence[count_] = disparity ? 1 : 0;
      if (values->defocus != nullptr) values->defocus[count_] = value * SlopeAt(cell);
    }
    if (count_++ == 0) first_disparity_ = disparity.value_or(0);
    measured_ += disparity.has_value();
  }

  void WriteDebugWords() const {
    constexpr int kFractions = 16;
    const uint32_t words[] = {measured_, static_cast<uint32_t>(first_disparity_ * kFractions)};
    if (output_.debug != nullptr)
      std::copy_n(words, std::min<size_t>(std::size(words), output_.debug_words), output_.debug);
  }

 private:
  float SlopeAt(const Area& cell) const {
    const auto place = [](float from, float to, uint32_t entries) {
      return std::min(static_cast<uint32_t>(std::clamp((from + to) / 2, 0.0f, 1.0f) * entries), entries - 1);
    };
    if (slope_.data == nullptr || slope_.width == 0 || slope_.height == 0) return 0;
    return slope_
        .data[place(cell.top, cell.bottom, slope_.height) * slope_.width + place(cell.left, cell.right, slope_.width)];
  }

  const PdafMap slope_;
  const PdafOutputDescriptor& output_;
  uint32_t count_ = 0;
  uint32_t measured_ = 0;
  int first_disparity_ = 0;
};

// Calls visit(column, row, columns, rows, cell) for each cell of one grid over the window.
template <typename Visitor>
void ForEachCellOf(const PdafWindowDescriptor& window, uint32_t columns, uint32_t rows, const Visitor& visit) {
  const float width = (window.right - window.left) / columns;
  const float height = (window.bottom - window.top) / rows;
  for (uint32_t row = 0; row < rows; ++row) {
    for (uint32_t column = 0; column < columns; ++column) {
      const float left = window.left + column * width;
      const float top = window.top + row * height;
      visit(column, row, columns, rows, Area{left, top, left + width, top + height});
    }
  }
}

template <typename Visitor>
void ForEachCell(const PdafWindowDescriptor& window, const Visitor& visit) {
  if (window.has_sub_grids == 0 || window.include_base_grid != 0)
    ForEachCellOf(window, window.grid_width, window.grid_height, visit);
  if (window.has_sub_grids == 0) return;
  for (uint32_t i = 0; i < window.num_sub_grids; ++i)
    ForEachCellOf(window, window.sub_grid_first[i], window.sub_grid_second[i], visit);
}

// The layout of the statistics engine's buffer: cells that hold, among others, a sum for each disparity.
constexpr size_t kCellBytes = 512;
constexpr size_t kFirstSum = 224;
constexpr size_t kSumStride = 8;
constexpr int kMostDisparities = 12;
constexpr uint32_t kFullFrameColumns = 32;
constexpr uint32_t kFullFrameRows = 24;
constexpr size_t kFirstWindow = kCellBytes * kFullFrameColumns * kFullFrameRows;
constexpr uint32_t kWindowColumns = 5;
constexpr uint32_t kWindowRows = 6;

// Where the two views fit best. Nothing stands out in a cell without contrast.
std::optional<int> FindPeak(const std::byte* cell, int first_disparity, int disparities) {
  int best = 0;
  uint32_t highest = 0, lowest = std::numeric_limits<uint32_t>::max();
  for (int i = 0; i < std::clamp(disparities, 0, kMostDisparities); ++i) {
    uint32_t sum;
    std::memcpy(&sum, cell + kFirstSum + i * kSumStride, sizeof(sum));
    if (sum > highest) best = i;
    highest = std::max(highest, sum);
    lowest = std::min(lowest, sum);
  }
  return highest > lowest ? std::optional(first_disparity + best) : std::nullopt;
}

// A raw image, in which the samples of the left and the right view alternate.
class InterleavedViews {
 public:
  InterleavedViews(const PdafInitConfig& config, const void* image)
      : packed_(config.is_10_bit != 0),
        stride_((packed_ ? config.pd_width * 2 * 5 / 4 : config.pd_width * 4) + config.calibration_word),
        width_(config.pd_width),
        height_(config.pd_height),
        image_(static_cast<const uint8_t*>(image)) {}

  // By how many samples the right view lies to the right of the left one.
  std::optional<int> FindDisparity(const Area& area) const {
    constexpr int kMostShift = 6;
    constexpr int kRowStep = 4;
    const auto pixel = [](float fraction, int size) { return static_cast<int>(std::clamp(fraction, 0.f, 1.f) * size); };
    const int first = std::max(pixel(area.left, width_), kMostShift);
    const int end = std::min(pixel(area.right, width_), width_ - kMostShift);
    std::optional<int> best;
    int64_t least = std::numeric_limits<int64_t>::max(), most = 0;
    for (int step = 0; step <= 2 * kMostShift; ++step) {
      const int shift = step % 2 == 0 ? step / 2 : -(step + 1) / 2;  // the smallest first
      int64_t difference = 0;
      for (int y = pixel(area.top, height_); y < pixel(area.bottom, height_); y += kRowStep) {
        for (int x = first; x < end; ++x) difference += std::abs(At(2 * x, y) - At(2 * (x + shift) + 1, y));
      }
      if (difference < least) best = shift;
      least = std::min(least, difference);
      most = std::max(most, difference);
    }
    return most > least ? best : std::nullopt;
  }

 private:
  // Eight bits are enough.
  int At(int x, int y) const {
    const uint8_t* const row = image_ + static_cast<size_t>(y) * stride_;
    if (packed_) return row[x / 4 * 5 + x % 4];
    uint16_t sample;
    std::memcpy(&sample, row + 2 * x, sizeof(sample));
    return sample >> 2;
  }

  const bool packed_;
  const uint32_t stride_;
  const int width_;
  const int height_;
  const uint8_t* const image_;
};

const PdafInitConfig& ConfigOf(uint64_t handle) { return *reinterpret_cast<const PdafInitConfig*>(handle); }

}  // namespace

extern "C" {

void PdafStaticInitialize(uint32_t, uint32_t) {}
void PdafStaticDeinitialize() {}
void PdafSetLogLevel(uint32_t) {}

uint64_t PdafInitialize(const PdafInitConfig* config, const PdafInitConfig*) {
  return reinterpret_cast<uint64_t>(std::make_unique<PdafInitConfig>(*config).release());
}

void PdafDestroy(uint64_t handle) {
  const std::unique_ptr<PdafInitConfig> instance(reinterpret_cast<PdafInitConfig*>(handle));
}

int32_t PdafKelbProStatsToDefocus(uint64_t handle, const PdafStatsFrameInput* input,
                                  const PdafOutputDescriptor* output) {
  if (input->hw_buffer == nullptr) return kFailure;
  const bool full_frame = input->has_hardware_stats != 0;
  const uint32_t most_columns = full_frame ? kFullFrameColumns : kWindowColumns;
  const uint32_t most_rows = full_frame ? kFullFrameRows : kWindowRows;
  Results results(ConfigOf(handle), *output);
  for (uint32_t i = 0; i < input->num_windows; ++i) {
    const PdafWindowDescriptor& window = input->windows[i];
    const auto* const cells = static_cast<const std::byte*>(input->hw_buffer) +
                              (full_frame ? 0 : kFirstWindow + kCellBytes * kWindowColumns * kWindowRows * i);
    if (window.grid_width > most_columns || window.grid_height > most_rows) return kFailure;
    ForEachCell(window, [&](uint32_t column, uint32_t row, uint32_t columns, uint32_t rows, const Area& area) {
      // The engine's cell in the middle of this one.
      const uint32_t x = (2 * column + 1) * window.grid_width / (2 * columns);
      const uint32_t y = (2 * row + 1) * window.grid_height / (2 * rows);
      results.Add(area, FindPeak(cells + (y * most_columns + x) * kCellBytes, input->disparity_range_base,
                                 input->disparity_range_extent));
    });
  }
  results.WriteDebugWords();
  return kDone;
}

int32_t PdafFrameToDefocus(uint64_t handle, const PdafRawFrameInput* input, const PdafOutputDescriptor* output) {
  if (input->image == nullptr) return kFailure;
  const InterleavedViews views(ConfigOf(handle), input->image);
  Results results(ConfigOf(handle), *output);
  ForEachCell(input->window, [&](uint32_t, uint32_t, uint32_t, uint32_t, const Area& area) {
    results.Add(area, views.FindDisparity(area));
  });
  results.WriteDebugWords();
  return kDone;
}
}

}  // namespace rezaz
