// Three stages that are written as one: white-balance gains (WBG), the Bayer downscaler (BDS) that feeds the scalers,
// and the filtered luma grid from which motion is estimated.

#include <algorithm>
#include <cmath>

#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_stats_common.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"

namespace rezaz {
namespace {

// Serves both as the default grid height and as the limit that SetGrid checks.
constexpr int32_t kMaxMotionRows = 192;
constexpr int32_t kMinMotionRatio = 2;

// Gains are in units of 1/4096, so 2.0 becomes 8192. The cap is the largest 20-bit code, just
// under a gain of 256. The order of channels is R, Gr, Gb, B.
void SetGains(WbgConfigValue& wbg, const std::array<float, 4>& gains) {
  const auto code = [&](int channel) { return std::min(SaturatingCast<uint32_t>(gains[channel] * 4096), 0xFFFFFu); };
  wbg.SetSwWbgParamGainR(code(0));
  wbg.SetSwWbgParamGainGr(code(1));
  wbg.SetSwWbgParamGainGb(code(2));
  wbg.SetSwWbgParamGainB(code(3));
}

// Each coefficient is rounded on its own, so the codes need not add up to 64: the defaults give
// 14, 23, 23 and 5.
void SetLuma(MotionMeteringConfigValue& motion, const std::array<float, 4>& coefficients) {
  const auto code = [&](int channel) { return SaturatingCast<uint8_t>(std::round(coefficients[channel] * 64)); };
  motion.SetSwMotionLumaCoeffR(code(0));
  motion.SetSwMotionLumaCoeffGr(code(1));
  motion.SetSwMotionLumaCoeffGb(code(2));
  motion.SetSwMotionLumaCoeffB(code(3));
}

// Scaled by the largest power of two that lets the largest coefficient fit.
Status SetFilter(MotionMeteringConfigValue& motion, const std::vector<float>& coefficients) {
  constexpr int kMaxShift = 15;
  const int size = GetZ3aaConstants().motion_filter_size;
  if (coefficients.empty()) return InvalidArgumentError("The motion metering filter is empty");
  // A short filter is accepted and padded with zeros in the loop below. Coefficients beyond the
  // hardware's size are dropped, though they still count for the maximum.
  if (std::ssize(coefficients) < size) {
    LOG_EVERY_N_SEC(WARNING, 5) << fmt::format(
        "Number of motion metering filter elements ({}) does not match Z3AA HW requirements ({}).", coefficients.size(),
        size);
  }
  // The maximum must be positive because it is a divisor below, and at most 127 so that the shift
  // does not become negative.
  const float filter_max = std::ranges::max(coefficients);
  CHECK_GT(filter_max, 0) << "max motion metering filter coefficient is zero";
  if (filter_max > INT8_MAX)
    return InvalidArgumentErrorBuilder() << "Motion metering filter exceeds 127: " << filter_max;

  // For a maximum of 0.1, log2(1270) is about 10.3, so the shift is 10 and the coefficient becomes
  // 102. For 0.001 the shift would be 16 but is held at 15, which gives 33.
  const int shift = std::min(SaturatingCast<int>(std::log2(INT8_MAX / filter_max)), kMaxShift);
  for (int i = 0; i < size; ++i) {
    const float coefficient = i < std::ssize(coefficients) ? coefficients[i] : 0;
    motion.SetSwMotionFilterCoeff(i, SaturatingCast<int8_t>(std::round(std::ldexp(coefficient, shift))));
  }
  motion.SetSwMotionFilterShift(shift);
  return OkStatus();
}

// The start from which the cells, of twice `ratio` pixels, lie inside the image.
StatusOr<int32_t> FitStart(const AxisNames& axis, int32_t start, int32_t cells, int32_t ratio, int32_t length) {
  // With a length of 3000 and a ratio of 8, a cell takes 16 pixels and at most 187 fit. Rejecting
  // more than that keeps the upper bound of the clamp below from going negative: 187 cells leave a
  // start of 0 to 8.
  if (const int32_t most = length / 2 / ratio; cells > most) {
    return InvalidArgumentError(
        fmt::format("motion_grid_{} {} is out of range. Expected maximum is {}", axis.dimension, cells, most));
  }
  return ClampWithWarning("roi_start_", axis.coordinate, start, 0, length - 2 * ratio * cells);
}

Status SetGrid(MotionMeteringConfigValue& motion, const rezaz_api::MotionMeteringConfig& settings, Size image) {
  // Too many columns are reduced with a warning. The rows are passed on as requested, so they have
  // to satisfy the check below, whose failure ends the program.
  if (settings.grid_width > kZ3aaMaxMotionColumns) {
    LOG(WARNING) << fmt::format("motion_grid_width {} is out of range. Expected max is {}", settings.grid_width,
                                kZ3aaMaxMotionColumns);
  }
  const StatsGrid grid = {std::min<int32_t>(settings.grid_width, kZ3aaMaxMotionColumns), settings.grid_height};
  const Status status = CheckGridDimensions(grid, IsZ3aaPro() ? 1 : 32, kZ3aaMaxMotionColumns, 1, kMaxMotionRows);
  CHECK(status.ok()) << "Motion metering grid is not valid. Status: " << status;
  // Settled before the starts are fitted, since the ratio determines how many pixels the grid
  // covers.
  const int32_t ratio = ClampWithWarning("motion_downsample_ratio", "", settings.downsample_ratio, kMinMotionRatio,
                                         GetZ3aaConstants().motion_filter_size);
  // Both axes are fitted before any register is written, so an error leaves the grid registers
  // unchanged.
  ASSIGN_OR_RETURN(const int32_t x, FitStart(kHorizontal, settings.roi_start_x, grid.grid_width, ratio, image.width));
  ASSIGN_OR_RETURN(const int32_t y, FitStart(kVertical, settings.roi_start_y, grid.grid_height, ratio, image.height));
  motion.SetSwMotionRoiX(x);
  motion.SetSwMotionRoiY(y);
  motion.SetSwMotionRoiGridWidth(grid.grid_width);
  motion.SetSwMotionRoiGridHeight(grid.grid_height);
  motion.SetSwMotionDownscale(ratio);
  return OkStatus();
}

// SetDefaults fills all three stages. Configure then updates the gains and motion metering only if
// the frame asks for them, but the downscaler every time.
struct Z3aaWbgBdsMotion {
  static void SetDefaults(WbgBdsMotionConfigsValue& group, const Z3aaRequirements& requirements) {
    const Size size = requirements.bayer_input_size;
    group.wbg.SetSwWbgBayerType(requirements.bayer_type);
    // Written as codes over 4096, which SetGains multiplies back to exactly 7800 and 7979.
    SetGains(group.wbg, {7800 / 4096.0f, 1, 1, 7979 / 4096.0f});

    group.bds.SetSwBdsEnable(true);
    group.bds.SetSwBdsBayerType(requirements.bayer_type);
    group.bds.SetSwBdsMinInput(INT16_MIN);
    group.bds.SetSwBdsParamRoiWidth(size.width);
    group.bds.SetSwBdsParamRoiHeight(size.height);
    group.bds.SetSwBdsParamDownscale(DefaultBdsDownsampleRatio(size));

    MotionMeteringConfigValue& motion = group.motion_metering;
    motion.SetSwPicWidth(size.width);
    motion.SetSwPicHeight(size.height);
    motion.SetSwMotionBayerType(requirements.bayer_type);
    motion.SetSwMotionRoiGridWidth(kZ3aaMaxMotionColumns);
    motion.SetSwMotionRoiGridHeight(kMaxMotionRows);
    motion.SetSwMotionDownscale(8);
    SetLuma(motion, {0.2126f, 0.3576f, 0.3576f, 0.0722f});
    motion.sw_motion_filter_coeff = {114, 100, 85, 71, 57, 43, 28, 14};
    // Has an effect only where the filter has more than 18 coefficients.
    for (int i = 18; i < GetZ3aaConstants().motion_filter_size; ++i) motion.SetSwMotionFilterCoeff(i, 4);
    // Goes with the codes above, which are thus in units of 1/1024: 114 stands for about 0.111.
    motion.SetSwMotionFilterShift(10);
  }

  static Status Configure(WbgBdsMotionConfigsValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // Without gains the stage is disabled and the gain registers keep their values.
    group.wbg.SetSwWbgEnable(frame.white_balance_gains.has_value());
    if (frame.white_balance_gains) SetGains(group.wbg, *frame.white_balance_gains);

    if (const auto& settings = frame.ae.motion_metering) {
      // Motion metering has an enable bit in the white-balance group as well as in its own, and
      // both are set.
      group.wbg.SetSwMotionMeteringEnable(true);
      group.motion_metering.SetSwMotionMeteringEnable(true);
      group.motion_metering.SetSwMotionFrameId(job.record.frame_number);
      RETURN_IF_ERROR(SetGrid(group.motion_metering, *settings, job.bayer_size()));
      RETURN_IF_ERROR(SetFilter(group.motion_metering, settings->filter_coefficients));
      SetLuma(group.motion_metering, settings->luma_coefficients);
      // Unlike the other tapouts, also in a batch.
      group.motion_metering.SetSwMotionTapoutAddrBase(
          GetTapoutAddress(job.buffers().motion_metering, /*enabled=*/true));
    }

    // The ratio follows from what the scalers need for this frame. The request is validated first,
    // and both calls must be given the same crop order, or the ratio would be computed for a case
    // that was not checked.
    const ScalerChainRequest request = GetScalerChainRequest(frame);
    RETURN_IF_ERROR(ValidateBdsConfig(request, job.bayer_size(), /*crop_before_dds=*/false));
    group.bds.SetSwBdsParamDownscale(ComputeBdsDownsampleRatio(request, job.bayer_size(), /*crop_before_dds=*/false));
    return OkStatus();
  }
};

}  // namespace

// One block covers the three stages because they share a single member of the register set.
const Z3aaBlock kZ3aaWbgBdsMotion = MakeZ3aaBlock<Z3aaWbgBdsMotion, &ShadeletCsrConfigValue::wbg_bds_motion>(
    "z3aa-wbg-bds-motion", z3aa::kWbgBdsMotion);

}  // namespace rezaz
