/*
 * Translates tone mapping data and tunings into hardware form: a guide curve with an affine grid,
 * a global curve of 257 gains, and a cubic lookup table. For the first, PackLtmAffineGrid reorders
 * the grid's half floats into a fixed table of 16 x 12 cells with 10 bins and scales them to
 * 16-bit integers, while TranslateGeometry fits the cells to the region of interest. The default
 * record comes from the same path, run on identity data. The translations write as they go, so an
 * error can leave their output partly updated.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ltm_online_translator.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>

#include "platform/android/utils.h"
#include "platform/processor/widest_vectors.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/half.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_delta_y_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::LtmDeltaYStaticParam;
using zeruzeve::brackenfold::LtmDeltaYTuning;
using zeruzeve::brackenfold::LtmTuning;
using Grid = LocalToneMappingDataV1::Grid;

constexpr int kMaxColumns = 16;
constexpr int kMaxRows = 12;
constexpr int kMinBins = 4;
constexpr int kMaxBins = 10;
// A bias of 0.5 becomes 8192. 16 bits then hold -2 up to just under 2, and EncodeHalves clamps the
// rest.
constexpr int kBiasFractionBits = 14;

StatusOr<bool> ReadLtmEnable(const TuningBlock& block) {
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<LtmTuning>(block, kStaticOnly));
  return tuning->enable();
}

Status TranslateGuideCurve(const LocalToneMappingDataV1::Curve& curve, LtmRegisters* out) {
  const auto* values = static_cast<const float*>(curve.GetData());
  // The curve must match the register table entry for entry, since the loop below reads that many
  // floats.
  if (curve.GetDesc().num_entries != out->ltm_gmap_lut.size() || values == nullptr)
    return InvalidArgumentError("Invalid input guide curve size");
  if (curve.GetDesc().bytes_per_entry != sizeof(float)) return InvalidArgumentError("Unexpected guide curve data size");
  for (size_t i = 0; i < out->ltm_gmap_lut.size(); ++i) out->ltm_gmap_lut[i] = QuantizeFixed(values[i], 15, 15);
  return OkStatus();
}

// These limits keep ReadGrid's writes inside its fixed table. The two components are the slope and
// the bias that it reads.
Status CheckGrid(const Grid& grid) {
  if (grid.GetDesc().GetBytesPerEntry() != sizeof(android::half) || grid.GetData() == nullptr)
    return InvalidArgumentError("Unexpected grid data type");
  const auto [columns, rows, bins, components] = grid.GetDesc().sizes;
  if (columns < 1 || columns > kMaxColumns || rows < 1 || rows > kMaxRows || bins < kMinBins || bins > kMaxBins) {
    return InvalidArgumentError("Unhandled affine grid size");
  }
  if (components != 2) return InvalidArgumentError("Unhandled affine grid format");
  return OkStatus();
}

// The bits of the grid's halves in the order of the hardware's table: all slopes, then all biases. Cells and bins that
// the grid lacks are 0.
constexpr int kSlopes = kMaxColumns * kMaxRows * kMaxBins;
using AffineTable = std::array<uint16_t, 2 * kSlopes>;

AffineTable ReadGrid(const Grid& grid) {
  const auto& [sizes, strides, bytes_per_entry] = grid.GetDesc();
  const auto* entries = static_cast<const android::half*>(grid.GetData());
  AffineTable table{};
  for (int y = 0; y < sizes[1]; ++y) {
    for (int x = 0; x < sizes[0]; ++x) {
      // The table has room for 16 columns and 10 bins whatever the grid has. Column 3, row 2, bin
      // 5 is slope (2 * 16 + 3) * 10 + 5 = 355, and its bias lies 1920 entries later at 2275.
      uint16_t* const cell = &table[(y * kMaxColumns + x) * kMaxBins];
      // Strides count halves, not bytes, as they are added to a typed pointer.
      const android::half* slope = entries + x * strides[0] + y * strides[1];
      for (int bin = 0; bin < sizes[2]; ++bin, slope += strides[2]) {
        cell[bin] = std::bit_cast<uint16_t>(slope[0]);
        cell[kSlopes + bin] = std::bit_cast<uint16_t>(slope[strides[3]]);
      }
    }
  }
  return table;
}

float HalfBitsToFloat(uint16_t bits) { return ToFloat(std::bit_cast<android::half>(bits)); }

// The most with which every slope fits 16 bits.
int SlopeFractionBits(std::span<const uint16_t> slopes) {
  // Starting the search at 1.0 caps the result at 14 bits, even for a grid of zeros.
  constexpr uint16_t kOne = 0x3C00;
  constexpr uint16_t kInfinity = 0x7C00;
  uint16_t largest = kOne;  // halves without a sign compare like their bits
  for (const uint16_t bits : slopes) {
    const uint16_t magnitude = bits & 0x7FFF;
    // The bits of a NaN lie above those of infinity. It counts as 0 here so that it cannot set the
    // scale.
    largest = std::max<uint16_t>(largest, magnitude <= kInfinity ? magnitude : 0);
  }
  // A largest slope of 3.5 has the integer part 3, which is 2 bits wide and leaves 13: 3.5 * 8192
  // = 28672 fits. At least 1 fractional bit stays, so EncodeHalves clamps slopes of 16384 or more.
  return std::max(15 - static_cast<int>(std::bit_width(SaturatingCast<uint32_t>(HalfBitsToFloat(largest)))), 1);
}

WIDEST_VECTORS void EncodeHalves(const uint16_t* halves, int fraction_bits, bool truncate, int16_t* codes) {
  const auto scale = static_cast<float>(1 << fraction_bits);
  for (int i = 0; i < kSlopes; ++i) {
    const float scaled = HalfBitsToFloat(halves[i]) * scale;
    codes[i] = CastClamped(truncate ? scaled : AddHalf(scaled), INT16_MIN, INT16_MAX);
  }
}

// A grid of the usual layout is truncated, any other rounded.
void PackLtmAffineGrid(const Grid& grid, LtmRegisters* out) {
  const auto& [sizes, strides, bytes_per_entry] = grid.GetDesc();
  // Usual means full width, 8 bins, slope and bias side by side, and the next column right after
  // them.
  const bool usual = sizes[0] == kMaxColumns && sizes[2] == 8 && strides[0] == 2 && strides[3] == 1;
  const AffineTable table = ReadGrid(grid);
  out->ltm_trans_slope_frac_bit = SlopeFractionBits(std::span(table).first(kSlopes));
  std::array<int16_t, table.size()> codes;
  // The slopes are scaled by the bit count just stored, which the hardware needs to read them
  // back; the biases have a fixed one.
  EncodeHalves(table.data(), out->ltm_trans_slope_frac_bit, usual, codes.data());
  EncodeHalves(table.data() + kSlopes, kBiasFractionBits, usual, codes.data() + kSlopes);
  out->ltm_slcgrid_lut = std::bit_cast<decltype(out->ltm_slcgrid_lut)>(codes);
}

void TranslateGeometry(const Grid& grid, const Rect& roi, LtmRegisters* out) {
  const auto [columns, rows, bins, components] = grid.GetDesc().sizes;
  // At most one cell a pixel. An empty region also gets 1, which avoids a division by zero. 16
  // columns over 4032 pixels give 1 / 252.
  const auto cells_per_pixel = [](float cells, int32_t pixels) {
    return pixels == 0 ? 1 : std::clamp(cells / pixels, 0.0f, 1.0f);
  };
  const float scale_x = cells_per_pixel(columns, roi.width());
  const float scale_y = cells_per_pixel(rows, roi.height());
  out->ltm_slcgrid_start_x_pos = Field(0, 12, std::min(roi.left(), 4095));
  out->ltm_slcgrid_start_y_pos = Field(0, 12, std::min(roi.top(), 4095));
  out->ltm_slcgrid_grid_depth = bins;
  out->ltm_slcgrid_grid_width = columns;
  out->ltm_slcgrid_grid_height = rows;
  out->ltm_slcgrid_grid_x_scale = Quantize(scale_x, 65535);
  out->ltm_slcgrid_grid_x_scale_half = Quantize(scale_x / 2, 65535);
  out->ltm_slcgrid_grid_y_scale = Quantize(scale_y, 65535);
  out->ltm_slcgrid_grid_y_scale_half = Quantize(scale_y / 2, 65535);
}

constexpr LtmToneColorRegisters kToneColorDefaults = [] {
  // The three rgby weights add up to 4096. Of the tables filled below, only the tone table varies,
  // as a straight ramp in steps of 128.
  LtmToneColorRegisters registers = {
      .ltm_lumacalc_gray_weight = 256,
      .ltm_lumacalc_rgby_coeff_r = 1225,
      .ltm_lumacalc_rgby_coeff_g = 2404,
      .ltm_lumacalc_rgby_coeff_b = 467,
      .ltm_toneadj_use_output_luma = 1,
  };
  registers.ltm_trans_scale_lut.fill(1);
  for (size_t i = 0; i < registers.ltm_toneadj_lut.size(); ++i) registers.ltm_toneadj_lut[i] = 128 * i;
  registers.ltm_crecon_luma_lut.fill(256);
  registers.ltm_crecon_gain_lut.fill(256);
  return registers;
}();

}  // namespace

Status TranslateLtm(const TuningBlock& block, const Rect& ltm_roi, const LocalToneMappingDataV1& data,
                    LtmRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateLtm");
  ASSIGN_OR_RETURN(const bool enable, ReadLtmEnable(block));
  RETURN_IF_ERROR(TranslateGuideCurve(data.guide_curve(), out));
  // A disabled tuning does not skip this: curve and grid must be valid even if the block is
  // bypassed. The guide curve has been written by now, so a bad grid leaves the new curve behind.
  RETURN_IF_ERROR(CheckGrid(data.grid()));
  out->ltm_bypass = !enable;
  out->ltm_bypass_slice_affine_grid = 0;
  out->ltm_bypass_sat_ctrl = 0;
  out->ltm_trans_bias_bit_adjust = 0;
  TranslateGeometry(data.grid(), ltm_roi, out);
  PackLtmAffineGrid(data.grid(), out);
  return OkStatus();
}

Status GetDefaultLtm(LtmRegisters* out, LtmToneColorRegisters* tone_color) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultLtm");
  *out = TranslatedOnce<LtmRegisters>([](LtmRegisters* record) -> Status {
    ASSIGN_OR_RETURN(const auto identity, HeapAllocateLocalToneMappingDataV1());
    identity->SetIdentity();
    // The scales are those of a 4032 x 3024 region until a frame's translation replaces them.
    return TranslateLtm(*MakeTuningBlock(MakeDefaultLtmTuning()), Rect(0, 0, 4032, 3024), *identity, record);
  });
  *tone_color = kToneColorDefaults;
  return OkStatus();
}

Status TranslateLtm(const TuningBlock& block, const LocalToneMappingDataV1& data, GtmConfigValue* out,
                    GtmLutValues* lut) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateLtm");
  ASSIGN_OR_RETURN(const bool enable, ReadLtmEnable(block));
  out->SetSwGtmEnable(enable);
  // The ends of 256 intervals. The gains are fetched in full before the table is cleared, so a
  // failure here leaves the old table, though the enable bit is already set.
  std::array<float, 257> gains{};
  RETURN_IF_ERROR(data.GetGlobalToneMap(gains.size(), gains.data()));
  *lut = {};
  for (size_t i = 0; i < gains.size(); ++i) lut->entries[i] = QuantizeFixed(gains[i], 16, 11);
  return OkStatus();
}

Status TranslateLtm(const TuningBlock& block, LtmDeltaYConfig* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateLtm");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<LtmDeltaYTuning>(block, kStaticThenDynamic));
  const LtmDeltaYStaticParam& statics = tuning->static_param();
  const auto& lut = tuning->dynamic_param().lut();
  out->enable = tuning->enable();

  // A double holds the cube without the overflow an integer could have. A side of 17 needs 17 * 17
  // * 17 = 4913 values.
  const double side = statics.lut_size();
  const bool is_linear = statics.input_space() == LtmDeltaYStaticParam::LINEAR;
  const int curve = statics.post_ltm_curve();
  if (lut.size() > out->lut.size() || side * side * side != lut.size() ||
      (!is_linear && statics.input_space() != LtmDeltaYStaticParam::GAMMA22) ||
      curve < LtmDeltaYStaticParam::GAMMA22_CURVE || curve > LtmDeltaYStaticParam::HLG_WITH_CONTRAST_CURVE) {
    return InvalidArgumentError("Tuning_block has invalid data.");
  }
  out->lut_size = statics.lut_size();
  out->input_space_code = is_linear ? LtmDeltaYConfig::InputSpace::kLinear : LtmDeltaYConfig::InputSpace::kGamma22;
  // Codes count from 0 at GAMMA22_CURVE; the range check above keeps the difference from going
  // negative.
  out->post_ltm_curve_code = static_cast<LtmDeltaYConfig::PostLtmCurve>(curve - LtmDeltaYStaticParam::GAMMA22_CURVE);
  // A smaller table leaves the entries after it as they were, so readers must go by lut_size.
  std::ranges::copy(lut, out->lut.begin());
  return OkStatus();
}

}  // namespace rezaz
