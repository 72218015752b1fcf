/*
 * Sets up the grid, thresholds and luma weights with which shading statistics are gathered.
 * TranslateLscStats derives a cell size and a start for both axes from the sensor size, and writes
 * only after both pass their check, so an error leaves the registers unchanged. The thresholds and
 * weights come from the static part of the tuning.
 */
#include "rezaz_iq/z3_shared/ruz/translators/lsc_stats_online_translator.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_stats_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::LscStatsTuning;

// One axis of the grid, in pixels. Cells hold whole Bayer cells, and what is left over is split between the sides.
struct Axis {
  // Rounding the cell down to an even size keeps the grid inside the image. 4000 pixels in 64
  // cells give 4000 / 128 * 2 = 62, which covers 3968, and the 32 left over make the start 16.
  Axis(int cell_count, int pixels)
      : cells(cell_count), cell(pixels / (2 * cells) * 2), start((pixels - cells * cell) / 2) {}

  // With 64 cells this takes at least 256 pixels; an axis of 0 pixels has cell 0 and fails.
  bool IsValid() const { return cell >= 4 && cell <= 256; }

  int cells;
  int cell;
  int start;
};

uint16_t LumaWeight(float coefficient) { return QuantizeFixed(coefficient, 9, 8); }

// Clamps before narrowing: 40000 becomes 32767, where a plain conversion would wrap to -25536.
int16_t ToHalfWord(int32_t threshold) { return std::clamp(threshold, -32768, 32767); }

}  // namespace

Status TranslateLscStats(const TuningBlock& block, const LscStatsFrameInputs& inputs, LscStatsConfigValue* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateLscStats");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<LscStatsTuning>(block, kTypeOnly));
  const Axis x(64, inputs.sensor_width);
  const Axis y(48, inputs.sensor_height);
  if (!x.IsValid()) return InvalidArgumentError("cell_width size is wrong.");
  if (!y.IsValid()) return InvalidArgumentError("cell_height size is wrong.");
  out->SetSwLscStatsEnable(tuning->enable());
  out->SetSwLscStatsBayerType(BayerPatternToZ3aaBayerType(inputs.bayer_pattern));
  out->SetSwLscStatsParamRoiGridWidth(x.cells);
  out->SetSwLscStatsParamRoiGridHeight(y.cells);
  out->SetSwLscStatsParamRoiCellWidth(x.cell);
  out->SetSwLscStatsParamRoiCellHeight(y.cell);
  out->SetSwLscStatsParamRoiStartX(x.start);
  out->SetSwLscStatsParamRoiStartY(y.start);

  const auto& statics = tuning->static_param();
  out->SetSwLscStatsParamSaturationThreshold(ToHalfWord(statics.lsc_stats_saturation_threshold()));
  out->SetSwLscStatsParamDarkThreshold(ToHalfWord(statics.lsc_stats_dark_threshold()));
  // An explicit 0 counts as present. Writing only some would mix new weights with those already in
  // the registers.
  if (statics.has_luma_coeff_r() && statics.has_luma_coeff_gr() && statics.has_luma_coeff_gb() &&
      statics.has_luma_coeff_b()) {
    out->SetSwLscStatsParamLumaCoeffR(LumaWeight(statics.luma_coeff_r()));
    out->SetSwLscStatsParamLumaCoeffGr(LumaWeight(statics.luma_coeff_gr()));
    out->SetSwLscStatsParamLumaCoeffGb(LumaWeight(statics.luma_coeff_gb()));
    out->SetSwLscStatsParamLumaCoeffB(LumaWeight(statics.luma_coeff_b()));
  }
  return OkStatus();
}

}  // namespace rezaz
