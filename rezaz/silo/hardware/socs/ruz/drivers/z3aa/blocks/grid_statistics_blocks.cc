// The statistics for exposure, white balance, lens shading and flicker. A region that is out of range is mended with a
// warning; a number of cells or bins that the hardware lacks is the caller's mistake, unless it comes from the tuning.

#include <algorithm>
#include <cmath>

#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_stats_common.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/tuning_inputs.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_stats_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

using GridSettings = rezaz_api::AeStatsGridBlockConfig;

// The limit for all grids except the unclipped one, and also the size that counts as full in
// CheckAwbLscRoiCoversFrame.
constexpr Size kMaxGrid = {64, 48};
// In the order R, Gr, Gb, B. They add up to 256, with green's share split evenly between its two
// pixels.
constexpr std::array<uint16_t, 4> kDefaultLumaCoefficients = {54, 92, 92, 18};  // 256 is 1

// StatsGrid is filled by position: grid, cell, start, each with the horizontal value first.
StatsGrid GridOf(const GridSettings& settings) {
  return {settings.grid_width,  settings.grid_height, settings.cell_width,
          settings.cell_height, settings.start_x,     settings.start_y};
}

// Only the number of cells is checked here; cell sizes and starts are mended elsewhere. A row
// needs at least 4 cells, or 1 on the Pro, and a column at least 1.
Status CheckGrid(const StatsGrid& grid, Size max = kMaxGrid) {
  return CheckGridDimensions(grid, IsZ3aaPro() ? 1 : 4, max.width, 1, max.height);
}

// B0 can measure sparse phase pixels and flicker together only with full, centred grids.
Status CheckAwbLscRoiCoversFrame(const StatsGrid& roi, const Z3aaFrame& frame, Size image) {
  // The restriction needs all three: not the Pro, sparse phase pixels on and flicker wanted.
  // Otherwise any region passes.
  if (IsZ3aaPro() || !frame.sparse_pd_enabled || !WantsFlickerStats(frame)) return OkStatus();
  // The margins on both sides must be equal and smaller than a cell. For a length of 4000, 64
  // cells of 62 from 16 pass, as 3968 + 32 = 4000. 64 cells of 60 from 80 add up too, but fail
  // because 80 is not below 60.
  const auto covers = [](int32_t cells, int32_t cell_size, int32_t start, int32_t length) {
    return cells * cell_size + 2 * start == length && start < cell_size;
  };
  if (Size{roi.grid_width, roi.grid_height} == kMaxGrid &&
      covers(roi.grid_width, roi.cell_width, roi.start_x, image.width) &&
      covers(roi.grid_height, roi.cell_height, roi.start_y, image.height)) {
    return OkStatus();
  }
  return InvalidArgumentError(fmt::format(
      "AWB/LSC ROI: [start_x:{}, start_y:{}, grid_size: {}x{}, cell_size: {}x{}] should cover whole frame: {}x{}.",
      roi.start_x, roi.start_y, roi.grid_width, roi.grid_height, roi.cell_width, roi.cell_height, image.width,
      image.height));
}

// A dark threshold above the saturation threshold is lowered to it: 5000 with a saturation of 3000
// gives 3000. Equal values pass without a warning.
int16_t GetDarkThreshold(const GridSettings& settings) {
  if (settings.dark_threshold <= settings.saturation_threshold) return settings.dark_threshold;
  LOG(WARNING) << fmt::format(
      "dark_threshold {} is out of range or greater than saturation_threshold. Expected range is [{},{}]",
      settings.dark_threshold, INT16_MIN, settings.saturation_threshold);
  return settings.saturation_threshold;
}

// Clearing the lowest bit rounds down, for negative values too: 7 becomes 6 and -3 becomes -4.
int32_t MakeEvenWithWarning(std::string_view name, std::string_view suffix, int32_t value) {
  if (value % 2 != 0) LOG(WARNING) << fmt::format("{}{} {} is odd.", name, suffix, value);
  return value & ~1;
}

// Puts a start on an even pixel inside the image. It is made even a second time because the upper
// limit, length - 1, is odd for an even length: a start of 5000 in a length of 4000 is clamped to
// 3999 and ends at 3998.
int32_t FitStart(const AxisNames& axis, int32_t start, int32_t length) {
  start = MakeEvenWithWarning("start_", axis.coordinate, start);
  return ClampWithWarning("start_", axis.coordinate, start, 0, length - 1) & ~1;
}

// Instance 0 lies behind lens shading, instance 1 before it.
struct Z3aaAeStats {
  // Cells of 64 pixels, as many as fit whole, up to the largest grid: a width of 4000 gives 62
  // columns. The unit is not enabled until Configure finds settings for its instance.
  static void SetDefaults(AeStatsConfigValue& group, const Z3aaRequirements& requirements) {
    constexpr int32_t kCell = 64;
    group.SetSwAeStatsBayerType(requirements.bayer_type);
    group.SetSwAeStatsParamRoiGridWidth(std::min(requirements.bayer_input_size.width / kCell, kMaxGrid.width));
    group.SetSwAeStatsParamRoiGridHeight(std::min(requirements.bayer_input_size.height / kCell, kMaxGrid.height));
    group.SetSwAeStatsParamRoiCellWidth(kCell);
    group.SetSwAeStatsParamRoiCellHeight(kCell);
    group.SetSwAeStatsParamSaturationThreshold(30000);
    group.SetSwAeStatsParamDarkThreshold(1024);
    group.SetSwAeStatsRoiCellFracWidth(8192);
    group.SetSwAeStatsRoiCellFracHeight(8192);
  }

  static Status Configure(AeStatsConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // One struct serves both units; the instance decides whose settings are read, and SetTapouts
    // has to make the same choice for the buffer.
    const std::optional<GridSettings>& settings = job.instance == 0 ? frame.ae.grid : frame.ae.pre_lsc_grid;
    if (!settings) return OkStatus();
    StatsGrid grid = GridOf(*settings);
    const Status status = CheckGrid(grid);
    // A bad grid in the request ends the process instead of returning an error. The check comes
    // before the grid is adjusted, so it judges what the caller asked for.
    CHECK(status.ok()) << "AE Stats grid is not valid. Status: " << status;

    uint32_t fractional_bits = settings->fractional_cell_bits;
    // Zero means whole pixels and passes. With any other unsupported number of bits the fraction
    // is shifted out and the unit falls back to whole pixels: 8256 with 7 bits becomes 64.
    if (const uint32_t supported = GetZ3aaLmpConstants().ae_stats_fractional_cell_bits;
        fractional_bits != 0 && fractional_bits != supported) {
      LOG_EVERY_N_SEC(WARNING, 2) << fmt::format("fractional_cell_bits {} is not support. Expected bits is {} or 0",
                                                 fractional_bits, supported);
      // A shift by 32 or more is undefined for these integers, hence the limit of 31.
      grid.cell_width >>= std::min(fractional_bits, 31u);
      grid.cell_height >>= std::min(fractional_bits, 31u);
      fractional_bits = 0;
    }
    // Called after the fallback, so that the cell sizes and the number of fractional bits passed
    // along agree.
    AdjustAeStatsGrid(grid, fractional_bits, job.bayer_size().width, job.bayer_size().height);

    const bool fractional = fractional_bits != 0;
    group.SetSwAeStatsEnable(true);
    group.SetSwAeStatsFrameId(job.record.frame_number);
    group.SetSwAeStatsParamRoiStartX(grid.start_x);
    group.SetSwAeStatsParamRoiStartY(grid.start_y);
    group.SetSwAeStatsParamRoiGridWidth(grid.grid_width);
    group.SetSwAeStatsParamRoiGridHeight(grid.grid_height);
    group.SetSwAeStatsRoiUseFracCellSize(fractional);
    // The size goes into either the whole or the fractional registers, as the flag above says, and
    // the other pair is cleared. Without that the values from SetDefaults would remain there.
    group.SetSwAeStatsParamRoiCellWidth(fractional ? 0 : grid.cell_width);
    group.SetSwAeStatsParamRoiCellHeight(fractional ? 0 : grid.cell_height);
    group.SetSwAeStatsRoiCellFracWidth(fractional ? grid.cell_width : 0);
    group.SetSwAeStatsRoiCellFracHeight(fractional ? grid.cell_height : 0);
    group.SetSwAeStatsParamSaturationThreshold(settings->saturation_threshold);
    group.SetSwAeStatsParamDarkThreshold(GetDarkThreshold(*settings));
    return OkStatus();
  }

  // The buffer follows the instance in the same way as the settings do in Configure; if the two
  // differed, one unit's results would land in the other's buffer.
  static Status SetTapouts(AeStatsConfigValue& group, Z3aaBlockJob& job) {
    group.SetSwAeTapoutBase(
        GetTapoutAddress(job.instance == 0 ? job.buffers().ae_stats : job.buffers().pre_lsc_ae_stats));
    return OkStatus();
  }
};

// Cell sizes are whole pixels in all the arithmetic here and are multiplied by 256 only when
// written: 254 becomes 65024, while 256 would become 65536 and need a 17th bit.
struct Z3aaUaeStats {
  static constexpr int32_t kCellUnit = 256;  // in the registers
  static constexpr int32_t kMinCell = 6;
  static constexpr int32_t kMaxCell = 254;  // 256 does not fit them

  // Works on the grid in place: first the start, then the cell size, then both together if the
  // grid still runs out of the image. The number of cells is never changed, and it must not be
  // zero because the last step divides by it.
  static void FitAxis(const AxisNames& axis, int32_t& start, int32_t& cell, int32_t cells, int32_t length) {
    start = FitStart(axis, start, length);
    if (const Status status = CheckStatsCellSize(cell, kMinCell, kMaxCell, 1); !status.ok()) {
      LOG(WARNING) << status;
      // The clamped size is made even again; both limits are even, so this cannot push it out of
      // the range.
      cell = std::clamp(cell, kMinCell, kMaxCell) & ~1;
    }
    // What counts is where the last cell begins. A last cell that begins inside the image and ends
    // beyond it is accepted.
    if (start + (cells - 1) * cell < length) return;
    LOG(WARNING) << fmt::format(
        "UAE stats has whole grid fall out of frame {0} edge. start_{1} {2}, grid_{3} {4}, cell_{3} {5}.",
        axis.far_edge, axis.coordinate, start, axis.dimension, cells, cell);
    // The cells shrink to what fits after the start, and the grid is then set against the far
    // edge. With a start of 100, 64 cells of 64 and a length of 4000, the last cell would begin at
    // 4132; the cell becomes 3900 / 64 = 60 and the start 4000 - 3840 = 160.
    cell = std::clamp((length - start) / cells, kMinCell, kMaxCell) & ~1;
    // If even the smallest cells are too many for the image the difference is negative, and the
    // grid begins at 0.
    start = std::max(length - cell * cells, 0) & ~1;
  }

  static void SetDefaults(UaeStatsConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwUaeStatsBayerType(requirements.bayer_type);
    group.SetSwUaeStatsRoiGridWidth(kMaxGrid.width);
    group.SetSwUaeStatsRoiGridHeight(kMaxGrid.height);
    // 63 whole pixels, 16128 in register units.
    group.SetSwUaeStatsRoiCellWidth(63 * kCellUnit);
    group.SetSwUaeStatsRoiCellHeight(63 * kCellUnit);
    group.SetSwUaeStatsOutputShift(12);
  }

  static Status Configure(UaeStatsConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    if (!frame.ae.unclipped_grid) return OkStatus();
    StatsGrid grid = GridOf(*frame.ae.unclipped_grid);
    // This unit takes a finer grid than the others, up to 128 x 96. The check also rules out zero
    // cells, so it has to come before FitAxis divides by them.
    const Status status = CheckGrid(grid, {128, 96});
    CHECK(status.ok()) << "UAE stats grid is not valid. Status: " << status;
    FitAxis(kHorizontal, grid.start_x, grid.cell_width, grid.grid_width, job.bayer_size().width);
    FitAxis(kVertical, grid.start_y, grid.cell_height, grid.grid_height, job.bayer_size().height);
    GetDarkThreshold(*frame.ae.unclipped_grid);  // only for its warning: the unit has no thresholds

    group.SetSwUaeStatsEnable(true);
    group.SetSwUaeStatsFrameId(job.record.frame_number);
    group.SetSwUaeStatsRoiX(grid.start_x);
    group.SetSwUaeStatsRoiY(grid.start_y);
    group.SetSwUaeStatsRoiGridWidth(grid.grid_width);
    group.SetSwUaeStatsRoiGridHeight(grid.grid_height);
    group.SetSwUaeStatsRoiCellWidth(grid.cell_width * kCellUnit);
    group.SetSwUaeStatsRoiCellHeight(grid.cell_height * kCellUnit);
    return OkStatus();
  }

  static Status SetTapouts(UaeStatsConfigValue& group, Z3aaBlockJob& job) {
    // The enable bit is read back from the group, so Configure must have run first for the address
    // to match the frame.
    group.SetSwUaeStatsTapoutAddrBase(GetTapoutAddress(job.buffers().uae_stats, group.GetSwUaeStatsEnable()));
    return OkStatus();
  }
};

// The tuning drives this unit, not the frame's request: the translator fills the registers, and
// the region is checked afterwards.
struct Z3aaLscStats {
  static void SetDefaults(LscStatsConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwLscStatsBayerType(requirements.bayer_type);
    group.SetSwLscStatsParamRoiGridWidth(kMaxGrid.width);
    group.SetSwLscStatsParamRoiGridHeight(kMaxGrid.height);
    // The full grid of 64 x 48 is kept and the cell follows the image, rounded down: a width of
    // 4000 gives 62.
    group.SetSwLscStatsParamRoiCellWidth(requirements.bayer_input_size.width / kMaxGrid.width);
    group.SetSwLscStatsParamRoiCellHeight(requirements.bayer_input_size.height / kMaxGrid.height);
    group.SetSwLscStatsParamSaturationThreshold(30000);
    group.SetSwLscStatsParamDarkThreshold(2048);
    group.SetSwLscStatsParamLumaCoeffR(kDefaultLumaCoefficients[0]);
    group.SetSwLscStatsParamLumaCoeffGr(kDefaultLumaCoefficients[1]);
    group.SetSwLscStatsParamLumaCoeffGb(kDefaultLumaCoefficients[2]);
    group.SetSwLscStatsParamLumaCoeffB(kDefaultLumaCoefficients[3]);
  }

  static Status Configure(LscStatsConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    const LscStatsFrameInputs inputs = {GetBayerPattern(job.requirements),
                                        static_cast<uint16_t>(job.bayer_size().width),
                                        static_cast<uint16_t>(job.bayer_size().height)};
    // Recorded before the tuning is looked at, so a frame without one for this unit still leaves
    // its inputs behind.
    if (frame.tuning_records != nullptr)
      frame.tuning_records->push_back(MakeTuningRecord<LscStatsOpaqueMetadata>(frame.tuning.bundle, inputs));
    if (frame.tuning.lsc_stats == nullptr) return OkStatus();

    RETURN_IF_ERROR(TranslateLscStats(*frame.tuning.lsc_stats, inputs, &group));
    group.SetSwLscStatsFrameId(job.record.frame_number);
    // The translator gives no grid of its own back, so it is read from the registers it has just
    // written.
    const StatsGrid grid = {group.GetSwLscStatsParamRoiGridWidth(), group.GetSwLscStatsParamRoiGridHeight(),
                            group.GetSwLscStatsParamRoiCellWidth(), group.GetSwLscStatsParamRoiCellHeight(),
                            group.GetSwLscStatsParamRoiStartX(),    group.GetSwLscStatsParamRoiStartY()};
    // The grid comes from the tuning and not from the caller, so a bad one is returned as an
    // error, where the exposure and white balance units end the process.
    if (const Status status = CheckAwbLscRoiCoversFrame(grid, frame, job.bayer_size()); !status.ok())
      return InvalidArgumentErrorBuilder() << "LSC Stats ROI is not valid. Status: " << status;
    if (const Status status = CheckGrid(grid); !status.ok())
      return InvalidArgumentErrorBuilder() << "LSC Stats grid is not valid. Status: " << status;
    return OkStatus();
  }

  static Status SetTapouts(LscStatsConfigValue& group, Z3aaBlockJob& job) {
    // Whether the unit is on is the tuning's decision, so the bit is taken from the group after
    // Configure.
    group.SetSwLscTapoutBase(GetTapoutAddress(job.buffers().lsc_stats, group.GetSwLscStatsEnable()));
    return OkStatus();
  }
};

struct Z3aaAwbStats {
  // The codes are in the order R, Gr, Gb, B, the same as in kDefaultLumaCoefficients and in the
  // frame's settings.
  static void SetLumaCoefficients(AwbStatsConfigValue& group, const std::array<uint16_t, 4>& codes) {
    group.SetSwAwbStatsParamLumaCoeffR(codes[0]);
    group.SetSwAwbStatsParamLumaCoeffGr(codes[1]);
    group.SetSwAwbStatsParamLumaCoeffGb(codes[2]);
    group.SetSwAwbStatsParamLumaCoeffB(codes[3]);
  }

  // Cells of 62 pixels, as many as fit whole, up to the largest grid: 4000 x 3000 gives the full
  // 64 x 48, while a width of 1920 gives 30 columns.
  static void SetDefaults(AwbStatsConfigValue& group, const Z3aaRequirements& requirements) {
    constexpr int32_t kCell = 62;
    group.SetSwAwbStatsBayerType(requirements.bayer_type);
    group.SetSwAwbStatsParamRoiGridWidth(std::min(requirements.bayer_input_size.width / kCell, kMaxGrid.width));
    group.SetSwAwbStatsParamRoiGridHeight(std::min(requirements.bayer_input_size.height / kCell, kMaxGrid.height));
    group.SetSwAwbStatsParamRoiCellWidth(kCell);
    group.SetSwAwbStatsParamRoiCellHeight(kCell);
    group.SetSwAwbStatsParamSaturationThreshold(31456);
    SetLumaCoefficients(group, kDefaultLumaCoefficients);
  }

  static Status Configure(AwbStatsConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    if (!frame.awb) return OkStatus();
    StatsGrid grid = GridOf(*frame.awb);
    // The coverage is tested on the region as requested. AdjustAwbStatsGrid may change the grid,
    // so it comes after both checks.
    Status status = CheckAwbLscRoiCoversFrame(grid, frame, job.bayer_size());
    CHECK(status.ok()) << "AWB ROI is not valid. Status: " << status;
    status = CheckGrid(grid);
    CHECK(status.ok()) << "AWB Stats grid is not valid. Status: " << status;
    AdjustAwbStatsGrid(grid, job.bayer_size().width, job.bayer_size().height);

    const std::array<float, 4>& luma = frame.awb->luma_coefficients;
    // A negative coefficient is reported but does not stop the frame; the saturating cast below
    // turns it into 0.
    if (std::ranges::min(luma) < 0) {
      LOG(WARNING) << fmt::format(
          "Some AWB luma coefficients are less than 0. luma_coeff_r {}, luma_coeff_gr {}, luma_coeff_gb {}, "
          "luma_coeff_b {}",
          luma[0], luma[1], luma[2], luma[3]);
    }
    std::array<uint16_t, 4> codes;
    // With 256 as 1 and rounding to the nearest code, 0.36 gives 92.16 and so 92.
    std::ranges::transform(luma, codes.begin(), [](float c) { return SaturatingCast<uint16_t>(std::round(c * 256)); });
    SetLumaCoefficients(group, codes);
    group.SetSwAwbStatsEnable(true);
    group.SetSwAwbStatsFrameId(job.record.frame_number);
    group.SetSwAwbStatsParamRoiStartX(grid.start_x);
    group.SetSwAwbStatsParamRoiStartY(grid.start_y);
    group.SetSwAwbStatsParamRoiGridWidth(grid.grid_width);
    group.SetSwAwbStatsParamRoiGridHeight(grid.grid_height);
    group.SetSwAwbStatsParamRoiCellWidth(grid.cell_width);
    group.SetSwAwbStatsParamRoiCellHeight(grid.cell_height);
    group.SetSwAwbStatsParamSaturationThreshold(frame.awb->saturation_threshold);
    // The threshold is compared with the saturation threshold from the same settings, so the pair
    // written here is never in the wrong order.
    group.SetSwAwbStatsParamDarkThreshold(GetDarkThreshold(*frame.awb));
    return OkStatus();
  }

  static Status SetTapouts(AwbStatsConfigValue& group, Z3aaBlockJob& job) {
    group.SetSwAwbTapoutBase(GetTapoutAddress(job.buffers().awb_stats));
    return OkStatus();
  }
};

// One struct serves all the histograms; the instance picks the settings in Configure and the
// buffer in SetTapouts.
struct Z3aaHistogram {
  static constexpr int32_t kMaxBinsLog2 = 9;

  // The first and the last pixel.
  static std::pair<int32_t, int32_t> FitAxis(const AxisNames& axis, int32_t start, int32_t size, int32_t length) {
    constexpr int32_t kMinSize = 8;
    start = FitStart(axis, start, length);
    // The size is made even, brought between 8 and the length, and made even again because the
    // length itself may be odd.
    size =
        ClampWithWarning("roi_", axis.dimension, MakeEvenWithWarning("roi_", axis.dimension, size), kMinSize, length) &
        ~1;
    // The size is cut before the start is moved. A start of 3000 with a size of 2000 in a length
    // of 4000 keeps its start and gets a size of 1000. A start of 3998 leaves only 2 pixels, so
    // the size becomes 8 and the start moves back to 3992.
    if (start + size > length) {
      LOG(WARNING) << fmt::format("HIST ROI is outside {} boundary with start_{} {}, roi_{} {}.", axis.far_edge,
                                  axis.coordinate, start, axis.dimension, size);
      size = std::max(length - start, kMinSize) & ~1;
      start = (length - size) & ~1;
    }
    // The registers want the last pixel itself, not the one after it: a start of 3000 and a size
    // of 1000 give 3999.
    return {start, start + size - 1};
  }

  // The region covers the whole input, which Configure relies on when a request has no crop. The
  // luma weights add up to 512, which is 2 to the power of the norm, 9.
  static void SetDefaults(HistogramConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwHistogramBayerType(requirements.bayer_type);
    group.SetSwHistogramParamRoiLastX(requirements.bayer_input_size.width - 1);
    group.SetSwHistogramParamRoiLastY(requirements.bayer_input_size.height - 1);
    group.SetSwHistogramParamNumBinsLog2(kMaxBinsLog2);
    group.SetSwHistogramParamLumaR(160);
    group.SetSwHistogramParamLumaG(288);
    group.SetSwHistogramParamLumaB(64);
    group.SetSwHistogramParamLumaNorm(9);
  }

  static Status Configure(HistogramConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    const std::optional<rezaz_api::GridStatsRegionConfig>& settings = frame.ae.histograms[job.instance];
    if (!settings) return OkStatus();
    // The range is in powers of two: 4 to 9 means 16 to 512 bins, and the Pro goes down to 2 bins.
    const Status status = CheckBinLog2Range(settings->num_bins_log2, IsZ3aaPro() ? 1 : 4, kMaxBinsLog2);
    CHECK(status.ok()) << "Bin size is not valid. Status: " << status;
    CHECK_LE(settings->luma_normalization, 8) << "Luma coefficients should be less than 8 bit";

    // An empty crop skips the region registers, so those written by SetDefaults stay in force.
    if (const Rect& roi = settings->crop.crop_rect(); roi != Rect()) {  // none: the whole image
      const auto [first_x, last_x] = FitAxis(kHorizontal, roi.left(), roi.width(), job.bayer_size().width);
      const auto [first_y, last_y] = FitAxis(kVertical, roi.top(), roi.height(), job.bayer_size().height);
      group.SetSwHistogramParamRoiStartX(first_x);
      group.SetSwHistogramParamRoiStartY(first_y);
      group.SetSwHistogramParamRoiLastX(last_x);
      group.SetSwHistogramParamRoiLastY(last_y);
    }
    // Scales a coefficient by 2 to the power of the normalization: 0.5625 with 8 gives 144. The
    // same power is written to the norm register below, and the two must stay in step.
    const auto luma = [&](int channel) {
      return SaturatingCast<uint16_t>(std::ldexp(settings->luma_coefficients[channel], settings->luma_normalization));
    };
    group.SetSwHistogramEnable(true);
    group.SetSwHistogramFrameId(job.record.frame_number);
    group.SetSwHistogramParamNumBinsLog2(settings->num_bins_log2);
    group.SetSwHistogramRangeBits(settings->range_bits);
    group.SetSwHistogramRangeMatch(settings->range_match);
    group.SetSwHistogramParamLumaR(luma(0));
    group.SetSwHistogramParamLumaG(luma(1));
    group.SetSwHistogramParamLumaB(luma(2));
    group.SetSwHistogramParamLumaOffset(settings->luma_offset);
    group.SetSwHistogramParamLumaNorm(settings->luma_normalization);
    return OkStatus();
  }

  static Status SetTapouts(HistogramConfigValue& group, Z3aaBlockJob& job) {
    // Indexed by instance just as the settings are, so each histogram writes to its own buffer.
    group.SetSwHistogramTapoutBase(GetTapoutAddress(job.buffers().rgby_histogram[job.instance]));
    return OkStatus();
  }
};

// There is no grid or threshold to set here, only the switch, the frame number and the address.
struct Z3aaFlickerStats {
  static void SetDefaults(FlickerStatsConfigValue&, const Z3aaRequirements&) {}

  static Status Configure(FlickerStatsConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    group.SetSwFlickerStatsFrameId(job.record.frame_number);
    // Written for each frame, off as well as on, without an early return. Z3aaLsc sets its own
    // flicker switch from the same function, so the unit and the block that feeds it agree.
    group.SetSwFlickerStatsEnable(WantsFlickerStats(frame));
    return OkStatus();
  }

  static Status SetTapouts(FlickerStatsConfigValue& group, Z3aaBlockJob& job) {
    // Depends on the bit that Configure has just set, so the two must run in that order.
    group.SetSwFlickerStatsBase(GetTapoutAddress(job.buffers().flicker_stats, group.GetSwFlickerStatsEnable()));
    return OkStatus();
  }
};

using Bayer = ShadeletCsrConfigValue;

}  // namespace

const Z3aaBlock kZ3aaAeStats =
    MakeZ3aaBlock<Z3aaAeStats, &Bayer::post_lsc_ae_stats>("z3aa-ae-stats", z3aa::kPostLscAeStats);
// The same struct as above with instance 1, which makes it read pre_lsc_grid and write to the
// pre_lsc_ae_stats buffer.
const Z3aaBlock kZ3aaPreLscAeStats =
    MakeZ3aaBlock<Z3aaAeStats, &Bayer::pre_lsc_ae_stats>("z3aa-ae-stats", z3aa::kPreLscAeStats, 1);
const Z3aaBlock kZ3aaUaeStats = MakeZ3aaBlock<Z3aaUaeStats, &Bayer::uae_stats>("z3aa-uae-stats", z3aa::kUaeStats);
const Z3aaBlock kZ3aaLscStats = MakeZ3aaBlock<Z3aaLscStats, &Bayer::lsc_stats>("z3aa-lsc-stats", z3aa::kLscStats);
const Z3aaBlock kZ3aaAwbStats = MakeZ3aaBlock<Z3aaAwbStats, &Bayer::awb_stats>("z3aa-awb-stats", z3aa::kAwbStats);
// The last argument is the index into the frame's histograms and into the buffers, so it has to
// match the place in this array and the histogram named beside it.
const Z3aaBlock kZ3aaHistogram[] = {
    MakeZ3aaBlock<Z3aaHistogram, &Bayer::histogram>("z3aa-histogram", z3aa::kHistogram0, 0),
    MakeZ3aaBlock<Z3aaHistogram, &Bayer::histogram>("z3aa-histogram", z3aa::kHistogram1, 1),
    MakeZ3aaBlock<Z3aaHistogram, &Bayer::histogram>("z3aa-histogram", z3aa::kHistogram2, 2),
};
// The enable bit in this group is separate from the one in Z3aaLsc; both are set for a frame that
// wants flicker statistics.
const Z3aaBlock kZ3aaFlickerStats =
    MakeZ3aaBlock<Z3aaFlickerStats, &Bayer::flicker_stats>("z3aa-flicker-stats", z3aa::kFlickerStats);

}  // namespace rezaz
