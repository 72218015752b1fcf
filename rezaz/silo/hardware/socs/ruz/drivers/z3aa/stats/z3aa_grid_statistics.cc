#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_grid_statistics.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_window.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

struct B0MotionHeader {
  uint8_t frame_id[4];
  uint8_t unused_4[4];
  uint8_t grid_height;
  uint8_t unused_9;
  uint8_t filter_shift;
  uint8_t luma_r, luma_gr, luma_gb, luma_b;
  std::array<uint8_t, 19> filter_coefficients;
};
static_assert(offsetof(B0MotionHeader, filter_coefficients) == 15);

}  // namespace

StatusOr<std::shared_ptr<Z3aaMotionMeteringStatistics>> Z3aaMotionMeteringStatistics::Create(
    std::shared_ptr<Z3aaDmaBuffer> window, int32_t width, int32_t height) {
  RETURN_IF_ERROR(CheckGridFits("Motion metering", kMotionCells, width, height));
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), kMotionCells.End()));
  return std::make_shared<Z3aaMotionMeteringStatistics>(Buffer::Sigil(), std::move(window), width, height);
}

Z3aaMotionMeteringStatistics::Z3aaMotionMeteringStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window,
                                                           size_t width, size_t height)
    : window_(std::move(window)), width_(width), height_(height) {
  programmed_.filter_coefficients.resize(GetZ3aaConstants().motion_filter_size);
}

void Z3aaMotionMeteringStatistics::SetConfiguration(const MotionMeteringConfigValue& config) {
  programmed_.roi_x = config.GetSwMotionRoiX();
  programmed_.roi_y = config.GetSwMotionRoiY();
  programmed_.grid_width = config.GetSwMotionRoiGridWidth();
  programmed_.grid_height = config.GetSwMotionRoiGridHeight();
  programmed_.downscale = config.GetSwMotionDownscale();
  programmed_.filter_shift = config.GetSwMotionFilterShift();
  programmed_.luma_r = config.GetSwMotionLumaCoeffR();
  programmed_.luma_gr = config.GetSwMotionLumaCoeffGr();
  programmed_.luma_gb = config.GetSwMotionLumaCoeffGb();
  programmed_.luma_b = config.GetSwMotionLumaCoeffB();
  for (int i = 0; int32_t& coefficient : programmed_.filter_coefficients)
    coefficient = config.GetSwMotionFilterCoeff(i++);
}

Status Z3aaMotionMeteringStatistics::Validate() const {
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  if (layout.is_pro()) {
    const auto [width, height] = ReadStatsValue<StatsHeaderSize>(window_->GetData(), layout.grid_size);
    if (width == width_ && height == height_) return OkStatus();
    return InvalidArgumentError(
        fmt::format("Invalid motion metering grid size {} x {}. Expected: {} x {}", width, height, width_, height_));
  }
  const size_t height = ReadStatsValue<B0MotionHeader>(window_->GetData(), 0).grid_height;
  if (height == height_) return OkStatus();
  return InvalidArgumentError(fmt::format("Invalid motion metering grid height {}. Expected: {}", height, height_));
}

uint16_t Z3aaMotionMeteringStatistics::GetValue(size_t column, size_t row) const {
  return ReadStatsValue<uint16_t>(window_->GetMappedData(), kMotionCells.Offset(column, row));
}

rezaz_api::StatsBuffer Z3aaMotionMeteringStatistics::GetMotionMeteringStatsBuffer() const {
  return {window_->GetData().data(), GetZ3aaStatsLayout().motion_code};
}

rezaz_api::MotionMeteringMetadata Z3aaMotionMeteringStatistics::GetMotionMeteringMetadata() const {
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  const std::span<const uint8_t> window = window_->GetMappedData();
  rezaz_api::MotionMeteringMetadata metadata = programmed_;
  metadata.frame_id = ReadStatsValue<uint32_t>(window, layout.frame_id);
  if (layout.is_pro()) {
    const auto grid = ReadStatsValue<StatsHeaderSize>(window, layout.grid_size);
    metadata.grid_width = grid.width;
    metadata.grid_height = grid.height;
    return metadata;
  }
  const auto header = ReadStatsValue<B0MotionHeader>(window, 0);
  metadata.filter_shift = header.filter_shift;
  metadata.luma_r = header.luma_r;
  metadata.luma_gr = header.luma_gr;
  metadata.luma_gb = header.luma_gb;
  metadata.luma_b = header.luma_b;
  metadata.filter_coefficients.assign(header.filter_coefficients.begin(), header.filter_coefficients.end());
  return metadata;
}

StatusOr<std::shared_ptr<Z3aaUnclippedAeStatistics>> Z3aaUnclippedAeStatistics::Create(int32_t width, int32_t height) {
  RETURN_IF_ERROR(CheckGridFits("UAE", kUaeCells, width, height));
  return std::make_shared<Z3aaUnclippedAeStatistics>(Buffer::Sigil(), width, height);
}

Z3aaUnclippedAeStatistics::Z3aaUnclippedAeStatistics(Buffer::Sigil, size_t width, size_t height)
    : width_(width), height_(height), cells_(width * height) {}

Status Z3aaUnclippedAeStatistics::Convert(std::span<const uint8_t> window) {
  RETURN_IF_ERROR(CheckWindowSize(window.size(), kUaeCells.End()));
  const auto [width, height] = LoadStatsValue<std::array<int16_t, 2>>(window.data(), kB0StatsLayout.grid_size);
  if (std::cmp_not_equal(width, width_) || std::cmp_not_equal(height, height_)) {
    return InvalidArgumentError(
        fmt::format("Invalid UAE grid dimensions {}x{}. Expected: {}x{}", width, height, width_, height_));
  }
  kUaeCells.ForEachRegion(window.data(), cells_.size(), width_, [this](size_t region, const uint8_t* cell) {
    std::ranges::copy(LoadStatsValue<std::array<uint16_t, 6>>(cell, 0), cells_[region].begin());
  });
  return OkStatus();
}

const rezaz_api::UnclippedCell* Z3aaUnclippedAeStatistics::GetCell(size_t column, size_t row) const {
  CHECK(column < width_ && row < height_);
  return &cells_[column + width_ * row];
}

StatusOr<std::shared_ptr<Z3aaBgsStatistics>> Z3aaBgsStatistics::Create(int32_t width, int32_t height) {
  RETURN_IF_ERROR(CheckGridFits("Bilateral", kBgsCells, width, height));
  return std::make_shared<Z3aaBgsStatistics>(Buffer::Sigil(), width, height);
}

Z3aaBgsStatistics::Z3aaBgsStatistics(Buffer::Sigil, size_t width, size_t height)
    : width_(width), height_(height), cells_(width * height) {}

Status Z3aaBgsStatistics::Convert(std::span<const uint8_t> window) {
  RETURN_IF_ERROR(CheckWindowSize(window.size(), kBgsCells.End()));
  // Each half of a cell holds ten values and padding.
  using Half = std::array<uint16_t, 10>;
  kBgsCells.ForEachRegion(window.data(), cells_.size(), width_, [this](size_t region, const uint8_t* cell) {
    const auto middle = std::ranges::copy(LoadStatsValue<Half>(cell, 0), cells_[region].values.begin()).out;
    std::ranges::copy(LoadStatsValue<Half>(cell, kBgsCells.cell_size / 2), middle);
  });
  return OkStatus();
}

rezaz_api::BgsRegionStatsV1 Z3aaBgsStatistics::GetBgsRegionStatsV1(size_t column, size_t row) const {
  CHECK(column < width_ && row < height_);
  return cells_[column + width_ * row];
}

StatusOr<std::shared_ptr<Z3aaFlickerStatistics>> Z3aaFlickerStatistics::Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                               uint32_t num_values) {
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), kFlickerValuesOffset + num_values * sizeof(uint32_t)));
  return std::make_shared<Z3aaFlickerStatistics>(Buffer::Sigil(), std::move(window), num_values);
}

Z3aaFlickerStatistics::Z3aaFlickerStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_values)
    : window_(std::move(window)), num_values_(num_values) {}

uint32_t Z3aaFlickerStatistics::GetValue(size_t index) const {
  return ReadStatsValue<uint32_t>(window_->GetMappedData(), kFlickerValuesOffset + index * sizeof(uint32_t));
}

rezaz_api::StatsBuffer Z3aaFlickerStatistics::GetFlickerStatsBuffer() const {
  return {window_->GetData().data(), GetZ3aaStatsLayout().grid_code};
}

StatusOr<std::shared_ptr<Z3aaRgbyHistogram>> Z3aaRgbyHistogram::Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                       uint32_t num_bins, int bin_depth) {
  if (std::cmp_less(window->Size(), kHistogramBins.End())) {
    return InvalidArgumentError(
        fmt::format("Allocated HW buffer size {} for Histogram is smaller than required size of {}", window->Size(),
                    kHistogramBins.End()));
  }
  if (num_bins > kHistogramBins.max_columns) {
    return InvalidArgumentError(
        fmt::format("Requested number of bins {} for Histogram is greater than max num of bins of {}", num_bins,
                    kHistogramBins.max_columns));
  }
  return std::make_shared<Z3aaRgbyHistogram>(Buffer::Sigil(), std::move(window), num_bins, bin_depth);
}

Z3aaRgbyHistogram::Z3aaRgbyHistogram(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, int num_bins, int bin_depth)
    : window_(std::move(window)), num_bins_(num_bins), bin_depth_(bin_depth) {}

uint32_t Z3aaRgbyHistogram::GetBin(Channel channel, int bin_index) const {
  CHECK(bin_index >= 0 && bin_index < num_bins_);
  return ReadStatsValue<uint32_t>(window_->GetMappedData(), kHistogramBins.Offset(bin_index, channel));
}

rezaz_api::StatsBuffer Z3aaRgbyHistogram::GetHistogramStatsBuffer() const {
  return {window_->GetData().data(), kHistogramLayoutCode};
}

}  // namespace rezaz
