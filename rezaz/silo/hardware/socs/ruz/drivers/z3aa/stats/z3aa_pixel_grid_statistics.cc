/*
 * Serves two statistics grids of a frame region by region, decoding a cell from the hardware's
 * memory when a caller asks for it. Create bounds the region count and the window size up front,
 * so a later read needs only the grid width from the header to turn a region number into a row and
 * a column. Validate compares that header with the count once the hardware has written it. Both
 * classes share this scheme, the helpers at the top and the chip's layout table. On Pro,
 * SetConfiguration has to come before any metadata read that needs the start or the thresholds.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_pixel_grid_statistics.h"

#include <string_view>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_window.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

using rezaz_api::RggbRegionStatsV1;
using rezaz_api::RggbRegionStatsV2;
using rezaz_api::RggbRegionStatsV2Extended;

// The limit is the capacity of the hardware's array, for exposure 64 x 48 = 3072 cells. The count
// alone does not show that a grid fits: 3072 regions could also be one row of 3072, which
// ValidateGrid refuses by its sides.
Status CheckRegionCount(const CellArray& cells, size_t num_regions) {
  const size_t limit = cells.max_columns * cells.max_rows;
  if (num_regions <= limit) return OkStatus();
  return InvalidArgumentError(
      fmt::format("Maximum supported number of regions is {} but the supplied value is {}", limit, num_regions));
}

Status ValidateGrid(std::string_view name, const Z3aaDmaBuffer& window, const CellArray& cells, size_t num_regions) {
  const auto [width, height] = ReadStatsValue<StatsHeaderSize>(window.GetData(), GetZ3aaStatsLayout().grid_size);
  // Each side is checked before the product, because 1x3072 has the right number of regions but
  // far too many rows. A zero width would leave a region number without a row or column.
  if (width == 0 || height == 0 || !cells.Holds(width, height)) {
    return InvalidArgumentError(fmt::format("Invalid {} Stats grid dimensions {}x{}", name, width, height));
  }
  // A grid can fit the array and still not be the one asked for: 64x47 gives 3008 regions where
  // 3072 were allocated.
  if (num_regions == size_t{width} * height) return OkStatus();
  return InvalidArgumentError(
      fmt::format("The allocated {} Stats rezaz buffer size ({}) is different from HW output size {}x{}", name,
                  num_regions, width, height));
}

// Fills the fields that both metadata types have in common and leaves the others at their
// defaults. The header is taken as it stands, so call Validate first if the dimensions matter.
template <typename Metadata>
Metadata ReadGridHeader(std::span<const uint8_t> window) {
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  const auto grid = ReadStatsValue<StatsHeaderSize>(window, layout.grid_size);
  const auto cell = ReadStatsValue<StatsHeaderSize>(window, layout.cell_size);
  Metadata metadata;
  metadata.frame_id = ReadStatsValue<uint32_t>(window, layout.frame_id);
  metadata.grid_width = grid.width;
  metadata.grid_height = grid.height;
  metadata.cell_width = cell.width;
  metadata.cell_height = cell.height;
  return metadata;
}

}  // namespace

StatusOr<std::shared_ptr<Z3aaAeStatistics>> Z3aaAeStatistics::Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                     size_t num_regions) {
  RETURN_IF_ERROR(CheckRegionCount(GetZ3aaStatsLayout().ae_cells, num_regions));
  // The window must have the full size of the hardware's output even for a single region, since a
  // cell's offset depends on the array's fixed row length and not on the count. The window is
  // dereferenced here, so it must not be null.
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), GetZ3aaConstants().ae_stats_size));
  return std::make_shared<Z3aaAeStatistics>(Buffer::Sigil(), std::move(window), num_regions);
}

// The layout is looked up once and kept by reference, so an object stays with the layout it was
// built with.
Z3aaAeStatistics::Z3aaAeStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions)
    : CommonPixelGridStatistics(num_regions, {RggbRegionStatsV1::type_id}),
      window_(std::move(window)),
      layout_(GetZ3aaStatsLayout()) {}

Status Z3aaAeStatistics::Validate() const { return ValidateGrid("AE", *window_, layout_.ae_cells, GetNumRegions()); }

RggbRegionStatsV1 Z3aaAeStatistics::GetRggbRegionStatsV1(size_t region) const {
  CHECK_LT(region, GetNumRegions());
  // The width in the header decides where a region lies. With 10 columns, region 23 is row 2,
  // column 3, and the same number lands elsewhere under another width.
  const uint8_t* cell = FindRegion(window_->GetMappedData(), layout_.ae_cells, layout_.grid_size, region);
  return cell != nullptr ? DecodeAeCell(layout_, cell) : RggbRegionStatsV1();
}

rezaz_api::AeStatsMetadata Z3aaAeStatistics::GetAeStatsMetadata() const {
  return ReadGridHeader<rezaz_api::AeStatsMetadata>(window_->GetMappedData());
}

// Hands out the address of the raw window, not decoded regions, together with the code that tells
// a reader the layout. The memory belongs to the buffer that window_ shares.
rezaz_api::StatsBuffer Z3aaAeStatistics::GetAeStatsBuffer() const {
  return {window_->GetData().data(), layout_.grid_code};
}

StatusOr<std::shared_ptr<Z3aaAwbLscStatistics>> Z3aaAwbLscStatistics::Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                             size_t num_regions) {
  RETURN_IF_ERROR(CheckRegionCount(GetZ3aaStatsLayout().awb_cells, num_regions));
  RETURN_IF_ERROR(CheckWindowSize(window->Size(), GetZ3aaConstants().awb_lsc_stats_size));
  return std::make_shared<Z3aaAwbLscStatistics>(Buffer::Sigil(), std::move(window), num_regions);
}

// The extended type is listed on both chips, so ask HasV2ExtendedData before reading it.
Z3aaAwbLscStatistics::Z3aaAwbLscStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions)
    : CommonPixelGridStatistics(num_regions, {RggbRegionStatsV2::type_id, RggbRegionStatsV2Extended::type_id}),
      window_(std::move(window)),
      layout_(GetZ3aaStatsLayout()) {}

// Both overloads write the same four values, so the later call wins. B0 metadata ignores them and
// uses the header.
void Z3aaAwbLscStatistics::SetConfiguration(const AwbStatsConfigValue& config) {
  programmed_ = {config.GetSwAwbStatsParamRoiStartX(), config.GetSwAwbStatsParamRoiStartY(),
                 config.GetSwAwbStatsParamSaturationThreshold(), config.GetSwAwbStatsParamDarkThreshold()};
}

void Z3aaAwbLscStatistics::SetConfiguration(const LscStatsConfigValue& config) {
  programmed_ = {config.GetSwLscStatsParamRoiStartX(), config.GetSwLscStatsParamRoiStartY(),
                 config.GetSwLscStatsParamSaturationThreshold(), config.GetSwLscStatsParamDarkThreshold()};
}

Status Z3aaAwbLscStatistics::Validate() const {
  return ValidateGrid("Awb/Lsc", *window_, layout_.awb_cells, GetNumRegions());
}

void Z3aaAwbLscStatistics::CheckCoverage(Size bayer_size) const {
  const rezaz_api::AwbLscStatsMetadata roi = GetAwbLscStatsMetadata();
  // The products are widened to 64 bits, as two 16-bit sides can overflow an int. A grid that ends
  // exactly at the image's edge is accepted: start 16 with 4 cells of 62 ends at 264. On Pro the
  // start is the programmed one, which is 0 until SetConfiguration is called.
  if (roi.start_x + int64_t{roi.grid_width} * roi.cell_width <= bayer_size.width &&
      roi.start_y + int64_t{roi.grid_height} * roi.cell_height <= bayer_size.height) {
    return;
  }
  LOG(WARNING) << fmt::format(
      "The Bayer size {}x{} is smaller than the allocated Awb/Lsc Stats roi size, grid_width: {}x{}, cell: {}x{}, "
      "start: {}x{}",
      bayer_size.width, bayer_size.height, roi.grid_width, roi.grid_height, roi.cell_width, roi.cell_height,
      roi.start_x, roi.start_y);
}

// Inline, as users read thousands of cells one by one.
[[gnu::always_inline]] inline const uint8_t* Z3aaAwbLscStatistics::FindCell(size_t region) const {
  CHECK(region < GetNumRegions());
  return FindRegion(window_->GetMappedData(), layout_.awb_cells, layout_.grid_size, region);
}

RggbRegionStatsV2 Z3aaAwbLscStatistics::GetRggbRegionStatsV2(size_t region) const {
  const uint8_t* cell = FindCell(region);
  return cell != nullptr ? DecodeAwbCell(layout_, cell) : RggbRegionStatsV2();
}

void Z3aaAwbLscStatistics::ReadRggbRegionStatsV2(size_t first, std::span<RggbRegionStatsV2> regions) const {
  // Subtracting after the first test cannot wrap, whereas first + size could. An empty span at the
  // very end is allowed.
  CHECK(first <= GetNumRegions() && regions.size() <= GetNumRegions() - first);
  const std::span<const uint8_t> window = window_->GetMappedData();
  const CellArray& cells = layout_.awb_cells;
  // The straight walk below holds only for rows that fill the array. Narrower grids have unused
  // cells after each row, so the base class handles them.
  if (ReadStatsValue<StatsHeaderSize>(window, layout_.grid_size).width != cells.max_columns) {
    return CommonPixelGridStatistics::ReadRggbRegionStatsV2(first, regions);
  }
  // Rows as long as this leave no gap between them.
  const uint8_t* cell = window.data() + cells.Offset(first, 0);
  for (RggbRegionStatsV2& region : regions) {
    region = DecodeAwbCell(layout_, cell);
    cell += cells.cell_size;
  }
}

bool Z3aaAwbLscStatistics::HasV2ExtendedData() const { return layout_.is_pro(); }

RggbRegionStatsV2Extended Z3aaAwbLscStatistics::GetRggbRegionStatsV2Extended(size_t region) const {
  // Fatal rather than zeros, since B0 cells have no extension and their bytes would be decoded as
  // something else.
  if (!HasV2ExtendedData()) LOG(FATAL) << "GetRggbRegionStatsV2Extended should only be called on Pro";
  const uint8_t* cell = FindCell(region);
  return cell != nullptr ? DecodeProAwbExtension(cell) : RggbRegionStatsV2Extended();
}

rezaz_api::AwbLscStatsMetadata Z3aaAwbLscStatistics::GetAwbLscStatsMetadata() const {
  const std::span<const uint8_t> window = window_->GetMappedData();
  Programmed programmed = programmed_;
  // B0 writes these values into its header, so they belong to this very frame and replace the
  // programmed ones. The thresholds are signed, the start is not.
  if (!layout_.is_pro()) {
    programmed = {ReadStatsValue<uint16_t>(window, b0_awb_header::kStartX),
                  ReadStatsValue<uint16_t>(window, b0_awb_header::kStartY),
                  ReadStatsValue<int16_t>(window, b0_awb_header::kSaturationThreshold),
                  ReadStatsValue<int16_t>(window, b0_awb_header::kDarkThreshold)};
  }
  auto metadata = ReadGridHeader<rezaz_api::AwbLscStatsMetadata>(window);
  metadata.start_x = programmed.start_x;
  metadata.start_y = programmed.start_y;
  metadata.saturation_threshold = programmed.saturation_threshold;
  metadata.dark_threshold = programmed.dark_threshold;
  metadata.is_valid = true;
  return metadata;
}

rezaz_api::StatsBuffer Z3aaAwbLscStatistics::GetAwbLscStatsBuffer() const {
  return {window_->GetData().data(), layout_.grid_code};
}

}  // namespace rezaz
