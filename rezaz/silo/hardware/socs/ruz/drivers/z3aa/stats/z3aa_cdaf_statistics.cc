#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_cdaf_statistics.h"

#include <array>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_window.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

using rezaz_api::CdafMetaDataV1;
using rezaz_api::CdafStatsV1;

constexpr int kMaxWindows = 8;

struct B0CdafHeader {
  uint32_t frame_id;
  uint16_t active_x, active_y, active_width, active_height;
  uint16_t roi_x, roi_y, grid_width, grid_height, cell_width, cell_height;
  uint16_t window_count;
  std::array<uint16_t, kMaxWindows> window_x, window_y, window_width, window_height;
  uint16_t saturation_threshold;
};
static_assert(offsetof(B0CdafHeader, grid_width) == kB0StatsLayout.cdaf_grid_size &&
              offsetof(B0CdafHeader, saturation_threshold) == 90);

CdafMetaDataV1 ToMetadata(const B0CdafHeader& header) {
  CdafMetaDataV1 metadata = {header.frame_id,
                             header.active_x,
                             header.active_y,
                             header.active_width,
                             header.active_height,
                             header.roi_x,
                             header.roi_y,
                             header.grid_width,
                             header.grid_height,
                             header.cell_width,
                             header.cell_height,
                             header.window_count,
                             header.saturation_threshold,
                             {}};
  if (header.window_count > kMaxWindows) return metadata;
  for (int i = 0; i < header.window_count; ++i) {
    metadata.windows.push_back(
        {header.window_x[i], header.window_y[i], header.window_width[i], header.window_height[i]});
  }
  return metadata;
}

}  // namespace

Z3aaCdafStatistics::Z3aaCdafStatistics(std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions)
    : CdafCommonStatistics(num_regions), window_(std::move(window)) {}

void Z3aaCdafStatistics::SetConfiguration(const CdafStatsConfigValue& config) {
  programmed_.roi_x = config.GetSwCdafStatsRoiX();
  programmed_.roi_y = config.GetSwCdafStatsRoiY();
  programmed_.roi_cell_width = config.GetSwCdafStatsCellWidth();
  programmed_.roi_cell_height = config.GetSwCdafStatsCellHeight();
  programmed_.window_count = config.GetSwCdafStatsNumWin();
  programmed_.windows.clear();
  if (programmed_.window_count > kMaxWindows) return;
  for (int i = 0; i < programmed_.window_count; ++i) {
    programmed_.windows.push_back({config.GetSwCdafStatsWinX(i), config.GetSwCdafStatsWinY(i),
                                   config.GetSwCdafStatsWinWidth(i), config.GetSwCdafStatsWinHeight(i)});
  }
}

CdafMetaDataV1 Z3aaCdafStatistics::GetCdafMetaDataV1() const {
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  const std::span<const uint8_t> bytes = window_->GetMappedData();
  if (!layout.is_pro()) return ToMetadata(ReadStatsValue<B0CdafHeader>(bytes, 0));

  const auto grid = ReadStatsValue<StatsHeaderSize>(bytes, layout.cdaf_grid_size);
  CdafMetaDataV1 metadata = programmed_;
  metadata.frame_id = ReadStatsValue<uint32_t>(bytes, layout.frame_id);
  metadata.roi_grid_width = grid.width;
  metadata.roi_grid_height = grid.height;
  return metadata;
}

rezaz_api::StatsBuffer Z3aaCdafStatistics::GetCdafStatsBuffer() const {
  return {window_->GetData().data(), GetZ3aaStatsLayout().grid_code};
}

StatusOr<std::shared_ptr<Z3aaCdafRoiStatistics>> Z3aaCdafRoiStatistics::Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                               int32_t grid_width,
                                                                               int32_t grid_height) {
  RETURN_IF_ERROR(CheckGridFits("CDAF", GetZ3aaStatsLayout().cdaf_cells, grid_width, grid_height));
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), GetZ3aaConstants().cdaf_stats_size));
  return std::make_shared<Z3aaCdafRoiStatistics>(Buffer::Sigil(), std::move(window), grid_width * grid_height);
}

Z3aaCdafRoiStatistics::Z3aaCdafRoiStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions)
    : Z3aaCdafStatistics(std::move(window), num_regions) {}

Status Z3aaCdafRoiStatistics::Validate() const {
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  const auto [width, height] = ReadStatsValue<StatsHeaderSize>(window().GetData(), layout.cdaf_grid_size);
  if (width == 0 || height == 0 || !layout.cdaf_cells.Holds(width, height)) {
    LOG(ERROR) << "Invalid CDAF Stats ROI grid dimensions: " << width << "x" << height;
    return InvalidArgumentError(fmt::format("Invalid Cdaf Stats ROI grid dimensions {}x{}", width, height));
  }
  if (GetNumRegions() == size_t{width} * height) return OkStatus();
  LOG(ERROR) << "Allocated Cdaf Stats rezaz buffer size " << GetNumRegions() << " is different from HW output size "
             << width << "x" << height;
  return InvalidArgumentError(
      fmt::format("The allocated Cdaf Stats rezaz buffer size ({}) is different from HW output size {}x{}",
                  GetNumRegions(), width, height));
}

CdafStatsV1 Z3aaCdafRoiStatistics::GetCdafStatsV1(size_t region) const {
  CHECK_LT(region, GetNumRegions());
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  const uint8_t* entry = FindRegion(window().GetMappedData(), layout.cdaf_cells, layout.cdaf_grid_size, region);
  return entry != nullptr ? DecodeCdafEntry(layout, layout.cdaf_cells, entry) : CdafStatsV1();
}

StatusOr<std::shared_ptr<Z3aaCdafWindowStatistics>> Z3aaCdafWindowStatistics::Create(
    std::shared_ptr<Z3aaDmaBuffer> window, int32_t window_count) {
  RETURN_IF_ERROR(CheckGridFits("CDAF window", GetZ3aaStatsLayout().cdaf_windows, window_count, 1));
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), GetZ3aaConstants().cdaf_stats_size));
  return std::make_shared<Z3aaCdafWindowStatistics>(Buffer::Sigil(), std::move(window), window_count);
}

Z3aaCdafWindowStatistics::Z3aaCdafWindowStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window,
                                                   size_t window_count)
    : Z3aaCdafStatistics(std::move(window), window_count) {}

CdafStatsV1 Z3aaCdafWindowStatistics::GetCdafStatsV1(size_t window_id) const {
  CHECK_LT(window_id, GetNumRegions());
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  const std::span<const uint8_t> bytes = window().GetMappedData();
  if (bytes.empty()) return {};
  return DecodeCdafEntry(layout, layout.cdaf_windows, bytes.data() + layout.cdaf_windows.Offset(window_id, 0));
}

}  // namespace rezaz
