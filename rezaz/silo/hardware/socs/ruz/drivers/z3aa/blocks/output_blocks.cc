// The blocks that write images and the bilateral grid to memory.

#include <cmath>

#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"

namespace rezaz {
namespace {

// Each of the three instances serves the YUV output of the same index. Configure checks the stride
// and sets format, matrix and strides; SetTapouts then derives the plane addresses from the format
// and stride found in the group, so it has to run second.
struct Z3aaOutputFormatter {
  using Matrix = std::array<int16_t, 9>;  // 256 is 1
  // Each row makes one of red, green and blue from Y, U and V. In units of 1/256, 298 is about
  // 1.164 and 516 about 2.016.
  static constexpr Matrix kYuvToRgb = {298, 0, 409, 298, -100, -208, 298, 516, 0};
  static constexpr Matrix kIdentity = {256, 0, 0, 0, 256, 0, 0, 0, 256};

  static Matrix GetMatrix(Z3aaYuvFormat format) {
    if (format == Z3aaYuvFormat::kRgba || format == Z3aaYuvFormat::kRgb) return kYuvToRgb;
    // A format that is neither RGB nor two-plane gets nine zeros, since Matrix() value-initializes
    // the array. Configure still writes them.
    return GetNumPlanes(format) == 2 ? kIdentity : Matrix();
  }

  static void SetDefaults(OutputFormatterConfigValue& group, const Z3aaRequirements&) {
    group.SetSwOutputFormatterFormFormat(static_cast<uint8_t>(Z3aaYuvFormat::kYuv420));
  }

  static Status Configure(OutputFormatterConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    const Z3aaYuvScalerOutput& output = frame.yuv_scalers[job.instance];
    // A disabled output is no error: its group keeps the defaults and is still written by the
    // caller.
    if (!output.enabled) return OkStatus();
    if (output.stride < output.width) {
      return InvalidArgumentError(fmt::format(
          "Ouput stride for output formatter instance {} ({}) is smaller than yuv scaler output width ({}).",
          job.instance, output.stride, output.width));
    }
    if (output.stride % kZ3aaLmpHwBufferStride != 0) {
      return InvalidArgumentError(
          fmt::format("Ouput stride for output formatter instance {} ({}) does not have the required alignment of {}.",
                      job.instance, output.stride, kZ3aaLmpHwBufferStride));
    }
    group.SetSwOutputFormatterFormFormat(static_cast<uint8_t>(output.format));
    for (int i = 0; const int16_t entry : GetMatrix(output.format)) group.SetSwOutputFormatterMatrix(i++, entry);
    for (int plane = 0; plane < 3; ++plane) {
      group.SetSwOutputFormatterOffset(plane, output.offsets[plane]);
      group.SetSwImageOutStride(plane, output.stride);
    }
    // A stride of 640 is programmed as 640 for plane 0 and 320 for plane 1. On Pro both stay 640.
    if (GetNumPlanes(output.format) == 2 && !IsZ3aaPro())
      group.SetSwImageOutStride(1, output.stride / 2);  // B0 counts chroma pairs
    return OkStatus();
  }

  static Status SetTapouts(OutputFormatterConfigValue& group, Z3aaBlockJob& job) {
    const uint32_t address = GetTapoutAddress(job.buffers().scaled_yuv[job.instance]);
    // The planes lie one after another, each as large as the first: stride 640 and height 480 put
    // plane 1 at 307200 bytes past plane 0. The stride is that of plane 0 because plane 1's may
    // have been halved. The height comes from the scaler's group, so the scaler must be configured
    // before this block.
    const uint32_t plane_size =
        group.GetSwImageOutStride(0) * job.record.values.bayer.scaler.GetSwScaleDstHeight(job.instance);
    const int planes = GetNumPlanes(static_cast<Z3aaYuvFormat>(group.GetSwOutputFormatterFormFormat()));
    for (int plane = 0; plane < planes; ++plane) group.SetSwImageOutBase(plane, address + plane * plane_size);
    return OkStatus();
  }
};

// Three planes of 16-bit samples.
struct Z3aaRgbTapout {
  static void SetDefaults(RgbTapoutConfigValue&, const Z3aaRequirements&) {}

  static Status Configure(RgbTapoutConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob&) {
    const Z3aaRgbScalerOutput& output = frame.rgb_scaler;
    // Fatal rather than an error status, and checked even when the output is disabled, so the
    // caller must supply a consistent stride and width in either case.
    CHECK_GE(output.stride, output.width) << "RGB tapout stride must be greater than or equal to output width.";
    group.SetSwRgbTapoutEnable(output.enabled);
    // Pro takes the stride in bytes, B0 in samples: 256 samples are programmed as 512 on Pro and
    // as 256 on B0.
    group.SetSwRgbTapoutStride(IsZ3aaPro() ? output.stride * sizeof(uint16_t) : output.stride);
    return OkStatus();
  }

  static Status SetTapouts(RgbTapoutConfigValue& group, Z3aaBlockJob& job) {
    if (!group.GetSwRgbTapoutEnable()) return OkStatus();
    const uint32_t address = GetTapoutAddress(job.buffers().scaled_rgb);
    // An enabled tapout without memory is reported as an error here. GetTapoutAddress is called
    // without its `enabled` argument, so it returns 0 instead of stopping the process.
    if (address == 0) return InvalidArgumentError("RGB tapout is on but output buffer is not enrolled. ");
    // These sizes are read from the record, so the RGB scaler must have been configured first.
    const RgbScalerConfigValue& scaler = job.record.values.bayer.rgb_scaler;
    const uint32_t plane_size = scaler.GetSwScaleDstWidthRgb() * scaler.GetSwScaleDstHeightRgb() * sizeof(uint16_t);
    for (int plane = 0; plane < 3; ++plane) group.SetSwRgbTapoutBase(plane, address + plane * plane_size);
    return OkStatus();
  }
};

// Picks the phase-detection pixels out of the Bayer image.
struct Z3aaSparsePd {
  static void SetDefaults(SparsePdConfigValue& group, const Z3aaRequirements& requirements) {
    // The shift and the sensor's bit depth add up to 15: a 10-bit sensor gets 5, a 12-bit sensor
    // 3. Depths above 15 would make it negative.
    group.SetSwSparsePdShift(15 - requirements.sensor_bit_depth);
  }

  static Status Configure(SparsePdConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // Without sparse PD the offsets and bitmaps keep their defaults.
    if (!frame.sparse_pd_enabled) return OkStatus();
    group.SetSwSparsePdEnable(true);
    group.SetSwSparsePdOffsetX(job.requirements.sparse_pd_offset.x);
    group.SetSwSparsePdOffsetY(job.requirements.sparse_pd_offset.y);
    for (size_t row = 0; row < SparsePdPattern().size(); ++row) {
      group.SetSwSparsePdLeftBitmap(row, job.requirements.sparse_pd_left_pattern[row]);
      group.SetSwSparsePdRightBitmap(row, job.requirements.sparse_pd_right_pattern[row]);
    }
    return OkStatus();
  }

  static Status SetTapouts(SparsePdConfigValue& group, Z3aaBlockJob& job) {
    group.SetSwSparsePdLeftTapoutBase(GetTapoutAddress(job.buffers().left_sparse_pd_stats));
    group.SetSwSparsePdRightTapoutBase(GetTapoutAddress(job.buffers().right_sparse_pd_stats));
    return OkStatus();
  }
};

// Cells of 16 x 16 pixels of the RGB scaler's output.
struct Z3aaBilateralGridStat {
  static constexpr int kCellLog2 = 4;

  static void SetDefaults(BilateralGridStatConfigValue& group, const Z3aaRequirements&) {
    // Half of one sixteenth: 32768 >> 4 is 2048, while a whole sixteenth would be 4096 in units
    // where 65536 is 1.
    constexpr int kHalfCellsPerPixel = (1 << 15) >> kCellLog2;  // 65536 is 1
    // Off until a frame asks for lightness. ComputeActiveIfs reads this bit inverted, so a
    // bypassed block claims no interface.
    group.SetSwBilateralGridStatBypass(true);
    group.SetSwBilateralGridStatGridDepth(8);
    // 16 x 12 cells of 16 pixels cover an RGB image of 256 x 192, the largest that the RGB scaler
    // gives.
    group.SetSwBilateralGridStatGridWidth(16);
    group.SetSwBilateralGridStatGridHeight(12);
    group.SetSwBilateralGridStatLog2GridCellWidth(kCellLog2);
    group.SetSwBilateralGridStatLog2GridCellHeight(kCellLog2);
    group.SetSwBilateralGridStatGridXScaleHalf(kHalfCellsPerPixel);
    group.SetSwBilateralGridStatGridYScaleHalf(kHalfCellsPerPixel);
  }

  static Status Configure(BilateralGridStatConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob&) {
    if (!frame.lightness) return OkStatus();
    const int width = frame.rgb_scaler.width;
    const int height = frame.rgb_scaler.height;
    // Accepts 64 x 48, 128 x 96, 192 x 144 and so on. The remainder test comes first, so the
    // division is exact, and each such size holds a whole number of cells: 128 x 96 makes 8 x 6.
    if (width == 0 || width % 64 != 0 || height != width / 64 * 48) {
      return InvalidArgumentError(
          "Rgb scaler output size is not supported by bilateral stats. Must be multiplier of 64 X 48.");
    }
    if (frame.lightness->grid_depth < 8 || frame.lightness->grid_depth > 10)
      return InvalidArgumentError("Bilateral stats grid depth need to be between 8 and 10.");
    // Written as a negated range so that NaN, for which both comparisons are false, is refused
    // too.
    if (!(frame.lightness->dcp_weight >= 0 && frame.lightness->dcp_weight <= 1))
      return InvalidArgumentError(" Bilateral stats dcp weight needs to be between 0 and 1.");
    group.SetSwBilateralGridStatBypass(false);
    group.SetSwBilateralGridStatGridWidth(width >> kCellLog2);
    group.SetSwBilateralGridStatGridHeight(height >> kCellLog2);
    group.SetSwBilateralGridStatGridDepth(frame.lightness->grid_depth);
    // The weight is stored in sixteenths, rounded to the nearest: 0.3 becomes 5, and 1 becomes 16.
    group.SetSwBilateralGridStatDcpWeight(std::lround(frame.lightness->dcp_weight * 16));
    return OkStatus();
  }

  static Status SetTapouts(BilateralGridStatConfigValue& group, Z3aaBlockJob& job) {
    // Passing the enable makes a missing buffer fatal while the block is active. A bypassed block
    // may have none and gets base 0.
    group.SetSwBilateralGridStatTapoutBase(
        GetTapoutAddress(job.buffers().bgs_stats, !group.GetSwBilateralGridStatBypass()));
    return OkStatus();
  }
};

using Bayer = ShadeletCsrConfigValue;

}  // namespace

// The last argument picks the element of the register array, and through job.instance also the
// frame's YUV output and its buffer. It must match the register offset beside it.
const Z3aaBlock kZ3aaOutputFormatter[] = {
    MakeZ3aaBlock<Z3aaOutputFormatter, &Bayer::output_formatter>("z3aa-output-formatter", z3aa::kOutputFormatter0, 0),
    MakeZ3aaBlock<Z3aaOutputFormatter, &Bayer::output_formatter>("z3aa-output-formatter", z3aa::kOutputFormatter1, 1),
    MakeZ3aaBlock<Z3aaOutputFormatter, &Bayer::output_formatter>("z3aa-output-formatter", z3aa::kOutputFormatter2, 2),
};
const Z3aaBlock kZ3aaRgbTapout = MakeZ3aaBlock<Z3aaRgbTapout, &Bayer::rgb_tapout>("z3aa-rgb-tapout", z3aa::kRgbTapout);
const Z3aaBlock kZ3aaSparsePd = MakeZ3aaBlock<Z3aaSparsePd, &Bayer::sparse_pd>("z3aa-sparse-pd", z3aa::kSparsePd);
const Z3aaBlock kZ3aaBilateralGridStat = MakeZ3aaBlock<Z3aaBilateralGridStat, &Bayer::bilateral_grid_stat>(
    "z3aa-bilateral-grid-stat", z3aa::kBilateralGridStat);

}  // namespace rezaz
