/*
 * Allocates the grid and curves of local tone mapping, sets them to identity and reduces them to
 * one global table of gains. The grid holds a slope and a bias for each luma bin of each cell.
 * GetGlobalToneMap averages the cells bin by bin, then takes each luma through the guide curve to
 * a place between bins, applies the slope and bias found there and sends the result through the
 * post curve if it has entries. Sizes and strides given in the options are checked before
 * allocation, since the loops index by them without further tests.
 */
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <limits>
#include <utility>
#include <vector>

#include "platform/android/utils.h"
#include "platform/processor/widest_vectors.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/half.h"

namespace rezaz {
namespace {

using android::half;
using Curve = LocalToneMappingDataV1::Curve;
using CurveDesc = LocalToneMappingDataV1::CurveDesc;
using Grid = LocalToneMappingDataV1::Grid;
using GridDesc = LocalToneMappingDataV1::GridDesc;

// Used when the options name a size instead of giving numbers. It takes 16 * 12 * 8 * 2 = 3072
// halves, or 6144 bytes.
constexpr XylGridSizes kDefaultGridSizes = {.x = 16, .y = 12, .l = 8};
constexpr int32_t kNumComponents = 2;
constexpr int32_t kSlope = 0;
constexpr int32_t kBias = 1;
// With scaled-down dezori the grid holds an eighth of the real gains.
constexpr float kDezoriScale = 8;

// A grid or curve in zeroed memory of its own.
template <typename Base, typename Entry>
class OnHeap final : public Base {
 public:
  // Rounds up to whole entries, so 5 bytes would take 2 floats.
  explicit OnHeap(const auto& desc)
      : Base(desc), entries_((desc.GetBufferSize() + sizeof(Entry) - 1) / sizeof(Entry)) {}

  void* GetData() override { return entries_.data(); }
  const void* GetData() const override { return entries_.data(); }

 private:
  std::vector<Entry> entries_;
};

// Calls visit(index of the slope, index of the bias) for every luma bin of every cell.
template <typename Visit>
void ForEachBin(const GridDesc& desc, Visit visit) {
  const auto [columns, rows, bins, components] = desc.sizes;
  const auto [column_stride, row_stride, bin_stride, component_stride] = desc.strides;
  for (int32_t bin = 0; bin < bins; ++bin) {
    for (int32_t row = 0; row < rows; ++row) {
      for (int32_t column = 0; column < columns; ++column) {
        // Strides count entries, not bytes. In the default grid, column 1 of row 1 in bin 1 has
        // its slope at 2 + 32 + 384 = 418 and its bias at 419.
        const int32_t index = column * column_stride + row * row_stride + bin * bin_stride;
        visit(index + kSlope * component_stride, index + kBias * component_stride);
      }
    }
  }
}

bool HoldsAffineHalves(const GridDesc& desc) {
  // More than two components are accepted, but only the first two are read or written.
  return desc.bytes_per_entry == sizeof(half) && desc.sizes[3] >= kNumComponents;
}

void SetIdentityCurve(Curve& curve) {
  auto* entries = static_cast<float*>(curve.GetData());
  if (entries == nullptr) return;
  const int32_t count = curve.GetDesc().num_entries;
  // A straight line from 0 to 1: five entries become 0, 0.25, 0.5, 0.75 and 1. The max() keeps a
  // single entry from dividing 0 by 0.
  for (int32_t i = 0; i < count; ++i) entries[i] = static_cast<float>(i) / std::max(count - 1, 1);
}

// Between two neighbouring values, and beyond the ends at the last of them.
float Interpolate(const float* values, int32_t count, float position) {
  // Keep 0 as the first argument of max(): a NaN then compares false and becomes 0, so the index
  // stays inside the table. count must be at least 1.
  const float inside = std::min(std::max(0.0F, position), static_cast<float>(count - 1));
  const int32_t below = static_cast<int32_t>(inside);
  const int32_t above = std::min(below + 1, count - 1);
  // At position 2.25, between the values 4 and 8, this gives 4 + 0.25 * 4 = 5. At the last entry
  // both indices are the same and the difference is 0.
  return values[below] + (inside - static_cast<float>(below)) * (values[above] - values[below]);
}

// Evenly spaced over the lumas from 0 to 1.
struct FloatTable {
  float Evaluate(float luma) const { return Interpolate(values, count, luma * static_cast<float>(count - 1)); }

  const float* values;
  int32_t count;
};

FloatTable EntriesOf(const Curve& curve) {
  const auto* entries = static_cast<const float*>(curve.GetData());
  // A count of 0 marks a curve without data. GetGlobalToneMap refuses such a guide, and FillGains
  // leaves out such a post curve.
  return {entries, entries != nullptr ? std::max(curve.GetDesc().num_entries, 0) : 0};
}

// Adds the rows to each other. Takes their halves as numbers, since a vector of halves would be converted one by one.
WIDEST_VECTORS void AddUpRows(const uint16_t* halves, int32_t rows, int32_t row_stride, int32_t width, float* sums) {
  for (int32_t row = 0; row < rows; ++row, halves += row_stride) {
    // Each place in the row has its own sum, so no addition waits for the one before and the loop
    // can run in vectors.
    for (int32_t i = 0; i < width; ++i) sums[i] += ToFloat(std::bit_cast<half>(halves[i]));
  }
}

// Per luma bin, over all cells.
struct MeanBins {
  std::vector<float> slopes;
  std::vector<float> biases;
};

MeanBins AverageCells(const Grid& grid) {
  const auto [columns, rows, bins, components] = grid.GetDesc().sizes;
  const auto [column_stride, row_stride, bin_stride, component_stride] = grid.GetDesc().strides;
  const auto* entries = static_cast<const uint16_t*>(grid.GetData());
  // True when slopes and biases alternate without gaps, as FromXyl lays them out. A whole row can
  // then be added in one go; gaps between rows do no harm.
  const bool has_dense_rows = column_stride == kNumComponents && component_stride == 1;
  MeanBins mean = {std::vector<float>(bins), std::vector<float>(bins)};
  std::vector<float> sums(size_t{kNumComponents} * columns);  // each slope beside its bias
  for (int32_t bin = 0; bin < bins; ++bin) {
    const uint16_t* const cells = entries + bin * bin_stride;
    std::ranges::fill(sums, 0);
    if (has_dense_rows) {
      AddUpRows(cells, rows, row_stride, sums.size(), sums.data());
    } else {
      // Any other layout is summed one column and component at a time: i = 5 is the bias of column
      // 2. The sums end up in the same order either way, so the loop below serves both.
      for (int32_t i = 0; i < std::ssize(sums); ++i)
        AddUpRows(cells + i / 2 * column_stride + i % 2 * component_stride, rows, row_stride, 1, &sums[i]);
    }
    for (int32_t i = 0; i < std::ssize(sums); i += kNumComponents) {
      mean.slopes[bin] += sums[i + kSlope];
      mean.biases[bin] += sums[i + kBias];
    }
    // Each total covers columns * rows cells, 192 in the default grid.
    mean.slopes[bin] /= columns * rows;
    mean.biases[bin] /= columns * rows;
  }
  return mean;
}

// For evenly spaced lumas. The first, which is 0, has none of its own.
WIDEST_VECTORS void FillGains(FloatTable guide, const float* slopes, const float* biases, int32_t bins,
                              FloatTable post_curve, float scale, int32_t count, float* __restrict gains) {
#pragma clang loop vectorize(enable)  // half the instructions, although the tables are read one value at a time
  for (int32_t i = 1; i < count; ++i) {
    const float luma = static_cast<float>(i) / static_cast<float>(count - 1);
    // Bins have their centres at half steps. With 8 bins, a guide value of 0.5 lands at 3.5,
    // halfway between bins 3 and 4, and values below 1/16 fall on bin 0.
    const float bin = guide.Evaluate(luma) * static_cast<float>(bins) - 0.5F;
    float output = Interpolate(slopes, bins, bin) * luma + Interpolate(biases, bins, bin);
    // The post curve sees the output before it is scaled, and holds its end values outside 0 to 1.
    if (post_curve.count > 0) output = post_curve.Evaluate(output);
    // A gain is output over input, so identity data gives about 1. Negative results become 0.
    gains[i] = std::max(0.0F, scale * output / luma);
  }
}

Status CheckBufferSize(std::array<int32_t, 4> sizes, int32_t bytes_per_entry) {
  if (std::ranges::min(sizes) < 1 || bytes_per_entry < 1)
    return InvalidArgumentError("XYL grid sizes must be greater than 0");
  int64_t bytes = bytes_per_entry;
  for (int32_t size : sizes) {
    // Tested after each factor, so the product of two 32-bit values always fits in 64 bits. Once
    // this passes, GetBufferSize() can multiply in 32 bits.
    bytes *= size;
    if (bytes > std::numeric_limits<int32_t>::max()) return InvalidArgumentError("Grid size is too large");
  }
  return OkStatus();
}

// For a descriptor whose sizes are known to be good.
Status CheckStrides(const GridDesc& desc) {
  int64_t last_index = 0;
  // The last entry of each axis gives the highest index, provided that no stride is negative.
  // Sizes 2, 2, 1, 2 with strides 2, 4, 8, 1 reach 2 + 4 + 0 + 1 = 7, which fits in 8 entries.
  for (size_t axis = 0; axis < desc.sizes.size(); ++axis)
    last_index += int64_t{desc.sizes[axis] - 1} * desc.strides[axis];
  if (std::ranges::min(desc.strides) < 0 || last_index >= desc.GetBufferSize() / desc.bytes_per_entry) {
    return InvalidArgumentError("Grid strides reach outside the grid");
  }
  return OkStatus();
}

}  // namespace

GridDesc GridDesc::FromGridSize(LocalToneMappingGridSize) {
  return FromXyl(kDefaultGridSizes.x, kDefaultGridSizes.y, kDefaultGridSizes.l);
}

// Puts each bias right after its slope, then columns, rows and bins without gaps. The sizes are
// taken as they come; GetGridDescFromOptions checks them first.
GridDesc GridDesc::FromXyl(int32_t x, int32_t y, int32_t l) {
  return {.sizes = {x, y, l, kNumComponents},
          .strides = {kNumComponents, kNumComponents * x, kNumComponents * x * y, 1},
          .bytes_per_entry = sizeof(half)};
}

int32_t GridDesc::GetBufferSize() const { return sizes[0] * sizes[1] * sizes[2] * sizes[3] * bytes_per_entry; }

LocalToneMappingDataV1::LocalToneMappingDataV1(std::shared_ptr<Grid> grid, std::shared_ptr<Curve> guide_curve,
                                               std::shared_ptr<Curve> post_global_tone_curve)
    : grid_(std::move(grid)),
      guide_curve_(std::move(guide_curve)),
      post_global_tone_curve_(std::move(post_global_tone_curve)) {
  // The methods use all three without a null test. A post curve that is not wanted is an object
  // with a default descriptor, not a null pointer.
  CHECK(grid_ != nullptr && guide_curve_ != nullptr && post_global_tone_curve_ != nullptr);
}

void LocalToneMappingDataV1::SetIdentity() {
  auto* entries = static_cast<half*>(grid_->GetData());
  // A grid without memory or in another format stays as it is, while the curves and the flag are
  // still set.
  if (entries != nullptr && HoldsAffineHalves(grid_->GetDesc())) {
    ForEachBin(grid_->GetDesc(), [entries](int32_t slope, int32_t bias) {
      entries[slope] = 1;
      entries[bias] = 0;
    });
  }
  SetIdentityCurve(*guide_curve_);
  SetIdentityCurve(*post_global_tone_curve_);
  // The slopes of 1 are real gains, not eighths. With the flag left on, GetGlobalToneMap would
  // return 8 for identity.
  is_scaled_down_dezori_enabled_ = false;
}

Status LocalToneMappingDataV1::GetGlobalToneMap(int count, float* gains) const {
  // Lumas are spaced by 1 / (count - 1), and the first gain is copied from the second, so fewer
  // than two cannot work.
  if (count < 2 || gains == nullptr) return InvalidArgumentError("A global tone map needs room for two gains");
  if (!HoldsAffineHalves(grid().GetDesc()))
    return InvalidArgumentError("Grid entries are not half-precision slopes and biases");
  const FloatTable guide = EntriesOf(guide_curve());
  if (grid().GetData() == nullptr || grid().GetDesc().GetBufferSize() <= 0 || guide.count == 0)
    return FailedPreconditionError("Local tone mapping has no grid or no guide curve");
  const MeanBins mean = AverageCells(grid());
  FillGains(guide, mean.slopes.data(), mean.biases.data(), mean.slopes.size(), EntriesOf(post_global_tone_curve()),
            is_scaled_down_dezori_enabled_ ? kDezoriScale : 1, count, gains);
  gains[0] = gains[1];
  return OkStatus();
}

StatusOr<GridDesc> GetGridDescFromOptions(const LtmDataV1AllocationOptions& options) {
  const auto& descriptor = options.grid_dimensions_descriptor;
  if (const auto* xyl = std::get_if<XylGridSizes>(&descriptor)) {
    RETURN_IF_ERROR(CheckBufferSize({xyl->x, xyl->y, xyl->l, kNumComponents}, sizeof(half)));
    return GridDesc::FromXyl(xyl->x, xyl->y, xyl->l);
  }
  if (const auto* desc = std::get_if<GridDesc>(&descriptor)) {
    // Sizes come first: CheckStrides divides by bytes_per_entry and calls GetBufferSize(), so it
    // needs them positive and free of overflow.
    RETURN_IF_ERROR(CheckBufferSize(desc->sizes, desc->bytes_per_entry));
    RETURN_IF_ERROR(CheckStrides(*desc));
    return *desc;
  }
  return GridDesc::FromGridSize(std::get<LocalToneMappingGridSize>(descriptor));
}

StatusOr<std::unique_ptr<LocalToneMappingDataV1>> HeapAllocateLocalToneMappingDataV1() {
  return HeapAllocateLocalToneMappingDataV1({});
}

StatusOr<std::unique_ptr<LocalToneMappingDataV1>> HeapAllocateLocalToneMappingDataV1(
    const LtmDataV1AllocationOptions& options) {
  ASSIGN_OR_RETURN(const GridDesc grid_desc, GetGridDescFromOptions(options));
  const CurveDesc post_desc = options.allocate_post_global_tone_curve ? kLtmPostGlobalToneCurveDesc : CurveDesc();
  // The entries start at zero, which gives gains of 0, so call SetIdentity() or fill in real
  // values before use.
  return std::make_unique<LocalToneMappingDataV1>(std::make_shared<OnHeap<Grid, half>>(grid_desc),
                                                  std::make_shared<OnHeap<Curve, float>>(kLtmGuideCurveDesc),
                                                  std::make_shared<OnHeap<Curve, float>>(post_desc));
}

}  // namespace rezaz
