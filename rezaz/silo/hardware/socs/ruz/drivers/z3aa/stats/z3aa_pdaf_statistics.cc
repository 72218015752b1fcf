#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_pdaf_statistics.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_window.h"

namespace rezaz {
namespace {

using rezaz_api::PdafGridSize;
using rezaz_api::PdafRoi;
using rezaz_api::PdafStatsConfig;
using rezaz_api::PdafStatsSetting;
using Values = rezaz_api::WindowedGridStatistics::Values;

constexpr char kNotConverted[] = "Getter is called but stats is not converted";

constexpr PdafGridSize kFullFrameGrid = {32, 24};

// B0 measures each cell of a requested grid as 2 x 2 cells.
constexpr int kB0CellsPerRequestedCell = 2;

// From one disparity's value to the next.
constexpr size_t kDisparityStride = 8;

namespace b0_cell {
constexpr size_t kNumerators = 0;
constexpr size_t kLeftDenominator = 80;  // one for all disparities
constexpr size_t kRightDenominators = 88;
}  // namespace b0_cell

namespace pro_cell {
constexpr size_t kLeftSum = 200;
constexpr size_t kRightSum = 208;
constexpr size_t kPixelCount = 216;
constexpr size_t kNumerators = 224;
constexpr size_t kLeftDenominators = 320;
constexpr size_t kRightDenominators = 416;
}  // namespace pro_cell

void CheckConfig(const PdafStatsConfig& config) {
  CHECK_GE(config.rois.size(), 1u) << "Invalid PDAF ROI size";
  CHECK_GE(config.setting.disparity_range_extent, 0) << "Invalid PDAF disparity range";
  CHECK_LE(config.setting.disparity_range_extent, int{GetZ3aaLmpConstants().pdaf_max_disparity_range})
      << "Invalid PDAF disparity range";
}

PdafRoi FullFrameRoi(const PdafStatsConfig& config, Size bayer_size, int cells_per_requested_cell) {
  PdafRoi roi = config.rois.front();
  roi.grid_width = kFullFrameGrid.width / cells_per_requested_cell;
  roi.grid_height = kFullFrameGrid.height / cells_per_requested_cell;
  roi.cell_width = bayer_size.width / roi.grid_width;
  roi.cell_height = bayer_size.height / (roi.grid_height / 2);
  return roi;
}

std::vector<PdafRoi> WindowRois(const PdafStatsConfig& config) { return {config.rois.begin() + 1, config.rois.end()}; }

std::vector<PdafGridSize> GridSizes(const std::vector<PdafRoi>& rois, int cells_per_requested_cell) {
  std::vector<PdafGridSize> sizes;
  sizes.reserve(rois.size());
  for (const PdafRoi& roi : rois) {
    sizes.push_back({static_cast<uint32_t>(roi.grid_width * cells_per_requested_cell),
                     static_cast<uint32_t>(roi.grid_height * cells_per_requested_cell)});
  }
  return sizes;
}

// Grids of the shape of `first` follow each other directly.
CellArray NthGrid(CellArray first, size_t index) {
  first.origin = first.Offset(0, index * first.max_rows);
  return first;
}

Status FillLists(const uint8_t* window, const CellArray& first_grid, rezaz_api::WindowedGridStatistics& data) {
  for (const PdafGridSize& size : data.grid_sizes())
    RETURN_IF_ERROR(CheckGridFits("PDAF", first_grid, size.width, size.height));

  std::vector<uint32_t> numerator, left, right;
  for (std::vector<uint32_t>* list : {&numerator, &left, &right}) list->reserve(data.data_size());
  for (size_t index = 0; const PdafGridSize& size : data.grid_sizes()) {
    const CellArray cells = NthGrid(first_grid, index++);
    for (int disparity = 0; disparity < data.GetDisparityRangeExtent(); ++disparity) {
      cells.ForEachRegion(window, size.width * size.height, size.width, [&](size_t, const uint8_t* cell) {
        numerator.push_back(LoadStatsValue<uint32_t>(cell, b0_cell::kNumerators + disparity * kDisparityStride));
        left.push_back(LoadStatsValue<uint32_t>(cell, b0_cell::kLeftDenominator));
        right.push_back(LoadStatsValue<uint32_t>(cell, b0_cell::kRightDenominators + disparity * kDisparityStride));
      });
    }
  }
  RETURN_IF_ERROR(data.SetNumerator(std::move(numerator)));
  RETURN_IF_ERROR(data.SetDenominatorLeft(std::move(left)));
  return data.SetDenominatorRight(std::move(right));
}

}  // namespace

StatusOr<std::shared_ptr<Z3aaPdafStatistics>> Z3aaPdafStatistics::CreateWindows(const PdafStatsConfig& config) {
  CheckConfig(config);
  const std::vector<PdafRoi> rois = WindowRois(config);
  return std::make_shared<Z3aaPdafStatistics>(Buffer::Sigil(), GridSizes(rois, kB0CellsPerRequestedCell), rois,
                                              config.setting);
}

Z3aaPdafStatistics::Z3aaPdafStatistics(Buffer::Sigil, const std::vector<PdafGridSize>& grid_sizes,
                                       const std::vector<PdafRoi>& rois, const PdafStatsSetting& setting)
    : data_(grid_sizes, rois, {}, {}, {}, setting.disparity_range_base, setting.disparity_range_extent) {}

StatusOr<std::shared_ptr<Z3aaPdafFullFrameStatistics>> Z3aaPdafFullFrameStatistics::Create(
    const PdafStatsConfig& config, Size bayer_size, std::shared_ptr<Z3aaDmaBuffer> window) {
  CheckConfig(config);
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), GetZ3aaConstants().pdaf_stats_size));
  return std::make_shared<Z3aaPdafFullFrameStatistics>(
      Buffer::Sigil(), FullFrameRoi(config, bayer_size, kB0CellsPerRequestedCell), config.setting, std::move(window));
}

Z3aaPdafFullFrameStatistics::Z3aaPdafFullFrameStatistics(Buffer::Sigil sigil, const PdafRoi& roi,
                                                         const PdafStatsSetting& setting,
                                                         std::shared_ptr<Z3aaDmaBuffer> window)
    : Z3aaPdafStatistics(sigil, {kFullFrameGrid}, {roi}, setting), window_(std::move(window)) {}

rezaz_api::StatsBuffer Z3aaPdafFullFrameStatistics::GetHwBuffer() const {
  return {window_->GetData().data(), kB0StatsLayout.pdaf_code};
}

Status Z3aaPdafConversion::ConvertFullFrame(Z3aaPdafFullFrameStatistics& stats) {
  const uint8_t* window = stats.GetHwBuffer().data;
  if (window == nullptr) return InvalidArgumentError("PDAF hardware buffer is nullptr.");
  return FillLists(window, kB0StatsLayout.pdaf_full_frame, stats.data_);
}

Status Z3aaPdafConversion::ConvertWindows(Z3aaPdafStatistics& stats, std::span<const uint8_t> window) {
  if (window.empty()) return InvalidArgumentError("PDAF hardware buffer is nullptr.");
  RETURN_IF_ERROR(
      CheckWindowSize(window.size(), NthGrid(kB0StatsLayout.pdaf_first_window, stats.GetNumWindows()).origin));
  return FillLists(window.data(), kB0StatsLayout.pdaf_first_window, stats.data_);
}

Z3aaPdafHwGridStats::Z3aaPdafHwGridStats(const std::vector<PdafRoi>& rois, const PdafStatsSetting& setting,
                                         bool is_full_frame, std::shared_ptr<Z3aaDmaBuffer> window)
    : PdafStatisticsPerWindowsSetV2(GridSizes(rois, 1), rois, {}, {}, {}, setting.disparity_range_base,
                                    setting.disparity_range_extent),
      is_full_frame_(is_full_frame),
      window_(std::move(window)) {}

const Values* Z3aaPdafHwGridStats::GetNumerators() const {
  CHECK(numerator_.has_value()) << kNotConverted;
  return &numerator_;
}
const Values* Z3aaPdafHwGridStats::GetDenominatorsLeft() const {
  CHECK(denominator_left_.has_value()) << kNotConverted;
  return &denominator_left_;
}
const Values* Z3aaPdafHwGridStats::GetDenominatorsRight() const {
  CHECK(denominator_right_.has_value()) << kNotConverted;
  return &denominator_right_;
}

uint32_t Z3aaPdafHwGridStats::GetLeftSum(int window, int column, int row) const {
  return ReadCell(window, column, row, pro_cell::kLeftSum);
}

uint32_t Z3aaPdafHwGridStats::GetRightSum(int window, int column, int row) const {
  return ReadCell(window, column, row, pro_cell::kRightSum);
}

uint32_t Z3aaPdafHwGridStats::GetPixelCount(int window, int column, int row) const {
  return ReadCell(window, column, row, pro_cell::kPixelCount);
}

uint32_t Z3aaPdafHwGridStats::GetNumerator(int window, int column, int row, int index) const {
  return ReadCell(window, column, row, pro_cell::kNumerators + index * kDisparityStride);
}

uint32_t Z3aaPdafHwGridStats::GetDenominatorRight(int window, int column, int row, int index) const {
  return ReadCell(window, column, row, pro_cell::kRightDenominators + index * kDisparityStride);
}

uint32_t Z3aaPdafHwGridStats::GetDenominatorLeft(int window, int column, int row, int index) const {
  return ReadCell(window, column, row, pro_cell::kLeftDenominators + index * kDisparityStride);
}

uint32_t Z3aaPdafHwGridStats::ReadCell(int window, int column, int row, size_t offset) const {
  if (is_full_frame_) {
    CHECK_EQ(window, 0) << "Full frame pdaf stats has only one window";
  } else if (window == 0) {
    CHECK(column == 0 && row == 0) << "Window 0 should be 1X1, rol and col index should be 0";
  }
  CHECK(window >= 0 && window < kMaxWindows && window < std::ssize(original_grids()));
  const PdafRoi& roi = original_grids()[window];
  CHECK(column >= 0 && column < roi.grid_width && row >= 0 && row < roi.grid_height);

  const CellArray cells =
      is_full_frame_ ? kProStatsLayout.pdaf_full_frame : NthGrid(kProStatsLayout.pdaf_first_window, window);
  return ReadStatsValue<uint32_t>(window_->GetMappedData(), cells.Offset(column, row) + offset);
}

StatusOr<std::shared_ptr<Z3aaPdafHwStatistics>> Z3aaPdafHwStatistics::CreateFullFrame(
    const PdafStatsConfig& config, Size bayer_size, std::shared_ptr<Z3aaDmaBuffer> window) {
  CheckConfig(config);
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), GetZ3aaConstants().pdaf_stats_size));
  return std::make_shared<Z3aaPdafHwStatistics>(Buffer::Sigil(), std::vector{FullFrameRoi(config, bayer_size, 1)},
                                                config.setting, /*is_full_frame=*/true, std::move(window));
}

StatusOr<std::shared_ptr<Z3aaPdafHwStatistics>> Z3aaPdafHwStatistics::CreateWindows(
    const PdafStatsConfig& config, std::shared_ptr<Z3aaDmaBuffer> window) {
  CheckConfig(config);
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), GetZ3aaConstants().pdaf_stats_size));
  return std::make_shared<Z3aaPdafHwStatistics>(Buffer::Sigil(), WindowRois(config), config.setting,
                                                /*is_full_frame=*/false, std::move(window));
}

Z3aaPdafHwStatistics::Z3aaPdafHwStatistics(Buffer::Sigil, const std::vector<PdafRoi>& rois,
                                           const PdafStatsSetting& setting, bool is_full_frame,
                                           std::shared_ptr<Z3aaDmaBuffer> window)
    : data_(rois, setting, is_full_frame, std::move(window)) {}

rezaz_api::StatsBuffer Z3aaPdafHwStatistics::GetHwBuffer() const {
  return {data_.window().GetData().data(), kProStatsLayout.pdaf_code};
}

}  // namespace rezaz
