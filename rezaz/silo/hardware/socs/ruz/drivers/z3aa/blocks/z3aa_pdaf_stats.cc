// The phase-detection statistics: a grid over the full frame, and windows. These are asked for in Bayer pixels, and
// programmed in those of the phase image after the unit has separated left and right and downsampled them.

#include <algorithm>

#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"

namespace rezaz {
namespace {

using Group = PdafStatsConfigValue;
using rezaz_api::PdafRoi;

// Left and right share each row, so one side has half the width of the phase image. The unit also
// reduces the height by four.
constexpr int kZ3aaLmpPdafImageWidthInterleaveFactor = 2;
constexpr int kZ3aaLmpPdafImageHeightDownsampleFactor = 4;
constexpr int kTileUnit = 16;  // tile sizes are in sixteenths of a pixel

// Saturates where a plain cast of an out-of-range floating-point value would be undefined.
int32_t Truncate(double value) { return SaturatingCast<int32_t>(value); }

// One direction of the windows.
struct WindowAxis {
  // SetWindows fills one of these for x and one for y, so that ConvertSpan can serve both. The
  // names go only into messages. The lengths and sizes are in pixels of the downsampled phase
  // image, the tile limits in sixteenths of them.
  std::string_view tiles_name;
  std::string_view coordinate;
  std::string_view dimension;
  float scale;     // from Bayer pixels
  int32_t length;  // where a window must end
  int32_t max_tiles;
  int32_t min_tile;  // sixteenths
  int32_t max_tile;
  int32_t max_size;
};

// One direction of a window as it goes into the registers. The tile size is in sixteenths of a
// pixel, except for the single-cell window on Pro, where it is in whole pixels.
struct WindowSpan {
  int32_t start;
  int32_t size;
  int32_t tiles;
  int32_t tile_size;
};

// What is out of range is programmed all the same, unless no cell size at all would fit.
StatusOr<WindowSpan> ConvertSpan(const WindowAxis& axis, int window, int32_t start, int32_t cells, int32_t cell) {
  const auto warn_outside = [&](std::string_view name, std::string_view suffix, int value, int min, int max) {
    if (min <= value && value <= max) return;
    LOG(WARNING) << fmt::format("Z3aaPdafStatsConfig:Windows {} {}{} {} is out of range. Expected range is [{},{}]",
                                window, name, suffix, value, min, max);
  };
  // A cell is split into this many tiles in both directions, although the constant is named for
  // the width.
  const int32_t tiles_per_cell = GetZ3aaLmpConstants().pdaf_width_downsample_factor;
  const WindowSpan span = {.start = Truncate(axis.scale * start),
                           .size = Truncate(axis.scale * cells * cell),
                           .tiles = tiles_per_cell * cells,
                           .tile_size = 0};
  // Has to come before the conversions below, which divide by the number of cells and of tiles.
  if (cells < 1) return InvalidArgumentErrorBuilder() << "PDAF window " << window << " has no cells";
  warn_outside(axis.tiles_name, "", span.tiles, 1, axis.max_tiles);
  warn_outside("window_roi_", axis.coordinate, span.start, 0, axis.length - 1);

  // These two go the other way, from a limit in the phase image to a cell size in Bayer pixels.
  // With scale 0.25 and two tiles per cell, a tile of 96 sixteenths corresponds to a cell of 96 *
  // 2 / (16 * 0.25) = 48.
  const auto cell_for_tile = [&](int32_t tile) { return Truncate(tile * tiles_per_cell / (kTileUnit * axis.scale)); };
  const auto cell_for_size = [&](float size) { return Truncate(size / (axis.scale * cells)); };
  // The cell must give the smallest tile and a window of at least one pixel. The last term matters
  // for a negative start: at -10 the window needs 11 pixels to reach into the image.
  const int32_t min = std::max({cell_for_tile(axis.min_tile), cell_for_size(1), cell_for_size(1.0f - span.start)});
  // The upper bound is the tightest of the largest tile, the largest window and the room left
  // after the start. A start beyond the image leaves negative room and so ends in the error below.
  const int32_t max = std::min({cell_for_tile(axis.max_tile), cell_for_size(axis.max_size),
                                cell_for_size(static_cast<float>(axis.length) - span.start)});
  if (min > max) {
    return InvalidArgumentError(fmt::format("PDAF window {0} does not fit: cell_{1}_min {2} > cell_{1}_max {3}", window,
                                            axis.dimension, min, max));
  }
  warn_outside("cell_", axis.dimension, cell, min, max);
  // The factor 1.0 makes this a floating-point calculation, so the product cannot overflow an
  // integer. With scale 0.25 and two tiles per cell, start 400 and 4 cells of 200 become start
  // 100, size 200 and 8 tiles of 200 * 16 / 8 = 400 sixteenths, or 25 pixels.
  return WindowSpan{span.start, span.size, span.tiles, Truncate(1.0 * span.size * kTileUnit / span.tiles)};
}

// Writes only the slot of the given window; other slots keep their contents.
void SetWindow(Group& group, int window, const WindowSpan& x, const WindowSpan& y) {
  group.SetSwPdafStatsWindowsRoiX(window, x.start);
  group.SetSwPdafStatsWindowsWidth(window, x.size);
  group.SetSwPdafStatsWindowsNumColTiles(window, x.tiles);
  group.SetSwPdafStatsWindowsTileWidth(window, x.tile_size);
  group.SetSwPdafStatsWindowsRoiY(window, y.start);
  group.SetSwPdafStatsWindowsHeight(window, y.size);
  group.SetSwPdafStatsWindowsNumRowTiles(window, y.tiles);
  group.SetSwPdafStatsWindowsTileHeight(window, y.tile_size);
}

// On Pro the first window is one cell, whose size is in whole pixels.
Status SetSingleCellWindow(Group& group, const PdafRoi& roi, float scale_x, float scale_y, Size pdaf_size) {
  // Here a violation is an error, whereas ConvertSpan mostly warns and goes on.
  if (roi.grid_width != 1 || roi.grid_height != 1) return InvalidArgumentError("PDAF window 0 must be 1X1");
  if ((roi.cell_width + roi.start_x) * scale_x > pdaf_size.width ||
      (roi.cell_height + roi.start_y) * scale_y > pdaf_size.height) {
    return InvalidArgumentErrorBuilder() << "PDAF window 0 is outside the PD image: " << roi;
  }
  const int32_t width = Truncate(scale_x * roi.cell_width);
  const int32_t height = Truncate(scale_y * roi.cell_height);
  // The single tile is the whole window, so size and tile size are the same number: a cell of 200
  // at scale 0.25 gives 50 for both.
  SetWindow(group, 0, {Truncate(scale_x * roi.start_x), width, 1, width},
            {Truncate(scale_y * roi.start_y), height, 1, height});
  return OkStatus();
}

Status SetWindows(Group& group, std::span<const PdafRoi> windows, const Z3aaRequirements& requirements,
                  int32_t downsample) {
  if (std::ssize(windows) > Z3aaPdafHwGridStats::kMaxWindows)
    return InvalidArgumentErrorBuilder() << "Too many PDAF windows: " << windows.size();
  group.SetSwPdafNumWindows(windows.size());
  // One bit for each window in use, from bit 0 up: three windows give 7, none gives 0.
  group.SetSwPdafEarlyWindow((1 << windows.size()) - 1);
  // Returning here means that a frame without windows does not need the Bayer size, and that
  // windows[0] below exists.
  if (windows.empty()) return OkStatus();
  const Size pdaf = requirements.pdaf_input_size;
  const Size bayer = requirements.bayer_input_size;
  // Both scales divide by the Bayer size.
  if (bayer.width <= 0 || bayer.height <= 0) return InvalidArgumentError("PDAF windows need the Bayer input size");

  const bool pro = IsZ3aaPro();
  // With a downsample of 2 the width shrinks by 4 in all. A phase image 2000 wide for a Bayer
  // image 4000 wide then gives a scale of 0.125 and a length of 500.
  const int32_t width_divisor = downsample * kZ3aaLmpPdafImageWidthInterleaveFactor;
  const WindowAxis x = {"num_col_tiles",
                        "x",
                        "width",
                        static_cast<float>(pdaf.width) / bayer.width / width_divisor,
                        pdaf.width / width_divisor,
                        pro ? 5 : 8,
                        pro ? 48 : 96,
                        4160,
                        520};
  // The length is read from the frame end that SetGrids writes, so SetGrids must have run on this
  // group with the current size.
  const WindowAxis y = {"num_row_tiles",
                        "y",
                        "height",
                        static_cast<float>(pdaf.height) / bayer.height / kZ3aaLmpPdafImageHeightDownsampleFactor,
                        group.GetSwPdafFrameEndY(),
                        pro ? 6 : 12,
                        96,
                        776,
                        97};
  if (pro) RETURN_IF_ERROR(SetSingleCellWindow(group, windows[0], x.scale, y.scale, pdaf));
  // On Pro, window 0 has been written by SetSingleCellWindow.
  for (int i = pro ? 1 : 0; i < std::ssize(windows); ++i) {
    const PdafRoi& roi = windows[i];
    ASSIGN_OR_RETURN(const WindowSpan columns, ConvertSpan(x, i, roi.start_x, roi.grid_width, roi.cell_width));
    ASSIGN_OR_RETURN(const WindowSpan rows, ConvertSpan(y, i, roi.start_y, roi.grid_height, roi.cell_height));
    SetWindow(group, i, columns, rows);
  }
  return OkStatus();
}

// The full-frame grid, and that of the unit's own lens shading, of 15 x 11 cells.
void SetGrids(Group& group, Size pdaf_size, int32_t downsample) {
  const Z3aaLmpConstants& chip = GetZ3aaLmpConstants();
  // Size of one side's image after separation and downsampling: a width of 2000 with a downsample
  // of 2 gives 500.
  const int32_t width = pdaf_size.width / kZ3aaLmpPdafImageWidthInterleaveFactor / downsample;
  const int32_t height = pdaf_size.height / kZ3aaLmpPdafImageHeightDownsampleFactor;
  // Last pixel covered by the tiles. The two terms are truncated separately, so the result can be
  // one less than from the whole product: 10 tiles of 37 sixteenths end at 2 + 20 - 1 = 21, not
  // 22.
  const auto end = [](int32_t tile, int32_t tiles) { return tile / kTileUnit + (tiles - 1) * tile / kTileUnit - 1; };
  // In units of 1/65536, so a cell of 33 gives 1985. The cap keeps a cell of 1 within 16 bits, and
  // a cell of 0 yields 0 instead of a division by zero.
  const auto reciprocal = [](int32_t cell) { return cell > 0 ? std::min(65536 / cell, 65535) : 0; };
  // Multiplied before dividing, to keep the fraction of a pixel that sixteenths can express.
  const int32_t tile_width = width * kTileUnit / chip.pdaf_grid_width;
  const int32_t tile_height = height * kTileUnit / chip.pdaf_grid_height;
  group.SetSwPdafFullFrameTileWidth(tile_width);
  group.SetSwPdafFullFrameTileHeight(tile_height);
  group.SetSwPdafFrameEndX(end(tile_width, chip.pdaf_grid_width));
  group.SetSwPdafFrameEndY(end(tile_height, chip.pdaf_grid_height));
  // These cells are whole pixels and the remainder is dropped: a width of 500 gives 33, which
  // covers 495.
  group.SetSwPdafLscGridCellWidth(width / 15);
  group.SetSwPdafLscGridCellHeight(height / 11);
  group.SetSwPdafLscGridCellWidthReciprocal(reciprocal(width / 15));
  group.SetSwPdafLscGridCellHeightReciprocal(reciprocal(height / 11));
}

// Equal gains everywhere. B0 has no such table.
void WriteFlatShadingTable(Z3aaBlockJob& job) {
  constexpr uint64_t kFirstGains = 0x10020040080100;
  constexpr uint32_t kLastGain = 0x400 << 2;
  // An entry is three 32-bit words, with the low half of the 64-bit value first.
  constexpr std::array<uint32_t, 3> kEntry = {kFirstGains & UINT32_MAX, kFirstGains >> 32, kLastGain};
  if (!IsZ3aaPro()) return;
  std::array<std::array<uint32_t, 3>, 48> table;
  table.fill(kEntry);
  job.WriteTable("pdaf_lut", z3aa::kPdafLut, table);
}

// Registers come either from Configure, which translates a frame's settings, or ready-made, in
// which case ConfigureFromRegisters adds only the shading table. SetTapouts reads the enable bit,
// so it must follow whichever of them ran.
struct Z3aaPdaf {
  static void SetDefaults(Group& group, const Z3aaRequirements& requirements) {
    group.SetSwPdafStatsEnable(requirements.pdaf_pipeline_enabled);
    // The inverse of the DMA setting, so exactly one of the two sources is selected.
    group.SetSwPdafOtfInputEn(!requirements.pdaf_input_dma);
    group.SetSwPdafDisparityRangeStart(-3);
    group.SetSwPdafDisparityRangeExtent(8);
    group.SetSwPdafImageWidth(requirements.pdaf_input_size.width);
    group.SetSwPdafImageHeight(requirements.pdaf_input_size.height);
    // A downsample of 2 is what code 0 stands for in Configure.
    SetGrids(group, requirements.pdaf_input_size, /*downsample=*/2);
    group.SetSwPdafDummyLines(GetZ3aaLmpConstants().pdaf_dummy_lines);
    group.SetSwPdafOverExposureFilterHalfWidth(2);
    group.SetSwPdafSpotlightFilterHalfWidth(15);
    group.SetSwPdafSpotlightThreshold(5406);
    group.SetSwPdafLscNormalizeFactor(8);
    group.SetSwPdafLscBlackLevel(512);
  }

  static Status Configure(Group& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // Replaces the default, so a frame without PDAF settings turns the unit off and leaves the
    // rest of the group alone.
    group.SetSwPdafStatsEnable(frame.pdaf.has_value());
    if (!frame.pdaf) return OkStatus();
    // The first region stands for the full frame and has to be there even if no windows are
    // wanted.
    CHECK(!frame.pdaf->rois.empty()) << "z3aa pdaf stats config should contain at least 1 roi for full frame.";
    const rezaz_api::PdafStatsSetting& setting = frame.pdaf->setting;
    // Only two bits are kept, so the codes 0 to 3 mean a downsample of 2, 4, 8 or 16, which is the
    // 2 << code below.
    const int32_t downsample_code = setting.width_downsample_factor_log2_minus_one & 3;
    group.SetSwPdafDisparityRangeStart(setting.disparity_range_base);
    group.SetSwPdafDisparityRangeExtent(setting.disparity_range_extent);
    group.SetSwPdafStatsDownsampleWidthLog2MinusOne(downsample_code);
    group.SetSwPdafOverExposureFilterHalfWidth(setting.overexposure_half_width);
    group.SetSwPdafSpotlightFilterHalfWidth(setting.spotlight_half_width);
    group.SetSwPdafSpotlightFilterHalfHeight(setting.spotlight_half_height);
    group.SetSwPdafSpotlightThreshold(setting.spotlight_threshold);
    group.SetSwPdafLscOffsetX(setting.lsc_offset_x);
    group.SetSwPdafLscOffsetY(setting.lsc_offset_y);
    group.SetSwPdafLscNormalizeFactor(setting.lsc_normalize_factor);
    group.SetSwPdafBlackLevelGlobal(setting.black_level);
    group.SetSwPdafLscBlackLevel(setting.lsc_black_level);
    group.SetSwPdafSobelInputSelect(setting.sobel_input_select);
    group.SetSwPdafTileSumInputSelect(setting.tile_sum_input_select);
    // Must precede SetWindows, which takes its vertical limit from the frame end written here.
    SetGrids(group, job.requirements.pdaf_input_size, 2 << downsample_code);
    // The full-frame region is skipped, so hardware window 0 is the second region of the request.
    RETURN_IF_ERROR(SetWindows(group, std::span(frame.pdaf->rois).subspan(1), job.requirements, 2 << downsample_code));
    WriteFlatShadingTable(job);
    return OkStatus();
  }

  // The registers are left as given. The shading table is written apart from the group, so it
  // still has to be supplied here.
  static Status ConfigureFromRegisters(Group&, Z3aaBlockJob& job) {
    WriteFlatShadingTable(job);
    return OkStatus();
  }

  static Status SetTapouts(Group& group, Z3aaBlockJob& job) {
    group.SetSwPdafTapoutBase(GetTapoutAddress(job.buffers().pdaf_stats, group.GetSwPdafStatsEnable()));
    return OkStatus();
  }
};

}  // namespace

// Belongs to the PDAF register set, not to the one that holds the CDAF and white-balance groups,
// and is the only entry in the PDAF block list.
const Z3aaBlock kZ3aaPdaf =
    MakeZ3aaBlock<Z3aaPdaf, &PdafCsrConfigValue::pdaf_stats_config>("z3aa-pdaf-stats", z3aa::kPdafStatsConfig);

}  // namespace rezaz
