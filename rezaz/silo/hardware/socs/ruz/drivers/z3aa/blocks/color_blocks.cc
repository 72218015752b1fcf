// The colour chain between the Bayer downscaler and the scaled images: matrix, global tone map, gamma and conversion
// to YUV; and the lightness that guides the bilateral grid.

#include <algorithm>
#include <cmath>

#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"
#include "rezaz_iq/z3_shared/ruz/translators/csc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

// The guide rises at each entry, from 4913 to 29411, in steps of 330 to 444 at the start and of
// 107 to 151 at the end, so the order of dark and bright is kept. No tuning or request changes it;
// Z3aaLightness::Configure writes it whole.
constexpr std::array<uint16_t, 128> kLightnessGuide = {
    4913,  5243,  5573,  5903,  6233,  6563,  6943,  7387,  7831,  8276,  8720,  9152,  9497,  9843,  10188, 10534,
    10879, 11225, 11570, 11916, 12262, 12607, 12941, 13249, 13540, 13796, 14052, 14308, 14543, 14751, 14959, 15167,
    15375, 15583, 15791, 15999, 16207, 16406, 16565, 16724, 16883, 17042, 17201, 17360, 17519, 17678, 17837, 17996,
    18154, 18313, 18472, 18631, 18790, 18949, 19108, 19267, 19426, 19585, 19744, 19903, 20062, 20221, 20380, 20539,
    20693, 20840, 20987, 21134, 21281, 21428, 21575, 21722, 21869, 22016, 22163, 22310, 22458, 22605, 22752, 22899,
    23046, 23193, 23340, 23487, 23634, 23781, 23928, 24075, 24222, 24369, 24516, 24663, 24810, 24957, 25104, 25252,
    25399, 25546, 25693, 25840, 25987, 26134, 26281, 26428, 26575, 26722, 26869, 27016, 27163, 27310, 27453, 27582,
    27711, 27840, 27965, 28085, 28192, 28299, 28405, 28512, 28619, 28726, 28833, 28939, 29046, 29153, 29260, 29411};

// Matrix entries are fixed-point codes in which 2048 stands for 1. The defaults and a frame's own
// matrix both go through SetMatrix, so they share one layout.
struct Z3aaCcm {
  static constexpr int kUnity = 2048;

  // The codes are read row by row: the first three go to RR, RG and RB, the next three to the G
  // row, the last three to the B row.
  static void SetMatrix(CcmConfigValue& group, const std::array<int16_t, 9>& codes) {
    using G = CcmConfigValue;
    // The order of these setters is what gives each code its meaning, and there must be as many of
    // them as codes, since the loop indexes both with the same counter.
    constexpr std::array kSetters = {&G::SetSwCcmParamMatrixRR, &G::SetSwCcmParamMatrixRG, &G::SetSwCcmParamMatrixRB,
                                     &G::SetSwCcmParamMatrixGR, &G::SetSwCcmParamMatrixGG, &G::SetSwCcmParamMatrixGB,
                                     &G::SetSwCcmParamMatrixBR, &G::SetSwCcmParamMatrixBG, &G::SetSwCcmParamMatrixBB};
    for (size_t i = 0; i < codes.size(); ++i) (group.*kSetters[i])(codes[i]);
  }

  // Each row adds up to 2048, for example 3039 - 907 - 84, so a grey input stays the same grey.
  // The enable bit is not touched here; Configure sets it.
  static void SetDefaults(CcmConfigValue& group, const Z3aaRequirements&) {
    SetMatrix(group, {3039, -907, -84, -345, 2840, -447, 94, -1375, 3329});
  }

  static Status Configure(CcmConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob&) {
    // A frame without a matrix leaves the group as it was.
    if (!frame.ccm) return OkStatus();
    std::array<int16_t, 9> codes;
    for (size_t i = 0; const float entry : frame.ccm->matrix) {
      // The comparison is negated so that NaN, which fails any comparison, is refused together
      // with magnitudes of 32 and more. The codes are gathered first, so a refused matrix leaves
      // the group unchanged.
      if (!(std::abs(entry) < 32)) return InvalidArgumentError("Ccm param matrix value is invalid.");
      // Rounded to the nearest code: 1.5 becomes 3072 and -0.25 becomes -512.
      codes[i++] = SaturatingCast<int16_t>(std::round(entry * kUnity));
    }
    group.SetSwCcmEnable(true);
    SetMatrix(group, codes);
    // Offsets are not scaled by kUnity as the matrix is; they are only held to the range of 16
    // signed bits.
    group.SetSwCcmParamOffsetR(SaturatingCast<int16_t>(frame.ccm->offsets[0]));
    group.SetSwCcmParamOffsetG(SaturatingCast<int16_t>(frame.ccm->offsets[1]));
    group.SetSwCcmParamOffsetB(SaturatingCast<int16_t>(frame.ccm->offsets[2]));
    return OkStatus();
  }
};

// The curve comes from the translator when the frame has both a tuning and its data, and is
// otherwise a constant table switched by the frame's own flag.
struct Z3aaGtm {
  static void SetDefaults(GtmConfigValue&, const Z3aaRequirements&) {}

  static Status Configure(GtmConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // Both pointers are dereferenced by the translation below, so one missing is enough to take
    // the flat path.
    if (frame.tuning.ltm == nullptr || frame.ltm_data == nullptr) {
      // GtmLutValues is treated as a plain run of 16-bit words: the first 257 become 2048 and
      // those after them stay zero.
      std::array<uint16_t, sizeof(GtmLutValues) / sizeof(uint16_t)> flat{};
      std::fill_n(flat.begin(), 257, 2048);
      group.SetSwGtmEnable(frame.gtm_enable);
      if (frame.gtm_enable) job.WriteTable("gtm_lut", z3aa::kGtmLut, flat);
      return OkStatus();
    }
    Z3aaGtmOutputMetadata output;
    RETURN_IF_ERROR(TranslateLtm(*frame.tuning.ltm, *frame.ltm_data, &group, &output.lut));
    // The translator writes the group, so the enable bit is read back from it rather than taken
    // from frame.gtm_enable. A table is written only for a block that is on.
    if (group.GetSwGtmEnable()) job.WriteTable("gtm_lut", z3aa::kGtmLut, output.lut);
    if (frame.tuning_records == nullptr) return OkStatus();
    // The record takes the register values as they stand after translation. It is moved away at
    // the end, so the table has to be written from output.lut before that.
    output.shadow_lut = group.GetShadowLut();
    output.sw_gtm_params_base = group.GetSwGtmParamsBase();
    output.sw_gtm_enable = group.GetSwGtmEnable();
    frame.tuning_records->push_back(MakeTuningRecord(std::move(output)));
    return OkStatus();
  }
};

struct Z3aaGamma {
  static void SetDefaults(GammaConfigValue&, const Z3aaRequirements&) {}

  // Always the tuned curve: the request's own is for the picture, not for the statistics.
  static Status Configure(GammaConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // Without a tuning neither the group nor the table is written.
    if (frame.tuning.gamma == nullptr) return OkStatus();
    Z3aaGammaLut table{};
    RETURN_IF_ERROR(TranslateGamma(*frame.tuning.gamma, TonemapConfig(), &group, &table));
    if (group.GetSwGammaEnable()) job.WriteTable("gamma_lut", z3aa::kGammaLut, table);
    return OkStatus();
  }
};

struct Z3aaCsc {
  // BT.601, 4096 being 1, as the built-in tuning has it: what R, G and B add to Y, then to U, then to V.
  static void SetDefaults(CscConfigValue& group, const Z3aaRequirements&) {
    // The Y weights add up to 4096 and the U and V weights each to 0, so grey keeps its level and
    // gets no chroma. A change to one weight has to be balanced within its own sum.
    group.SetSwCscParamMatrixRY(1225);
    group.SetSwCscParamMatrixGY(2404);
    group.SetSwCscParamMatrixBY(467);
    group.SetSwCscParamMatrixRU(-691);
    group.SetSwCscParamMatrixGU(-1357);
    group.SetSwCscParamMatrixBU(2048);
    group.SetSwCscParamMatrixRV(2048);
    group.SetSwCscParamMatrixGV(-1715);
    group.SetSwCscParamMatrixBV(-333);
    // The four weights add up to 8, which is 2 to the power of the norm, 3.
    group.sw_csc_param_chroma_kernel_horiz = {1, 3, 3, 1};
    group.SetSwCscParamChromaKernelHorizNorm(3);
  }

  static Status Configure(CscConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob&) {
    const bool has_yuv_output = std::ranges::any_of(frame.yuv_scalers, &Z3aaYuvScalerOutput::enabled);
    // Without a tuning the conversion simply follows the outputs: on if at least one YUV scaler is
    // enabled, off if none is.
    if (frame.tuning.csc == nullptr) {
      group.SetSwCscEnable(has_yuv_output);
      return OkStatus();
    }
    // The defaults go in first and the tuning is laid over them; the other order would wipe out
    // the tuned values.
    RETURN_IF_ERROR(GetDefaultCsc(&group));
    RETURN_IF_ERROR(TranslateCsc(*frame.tuning.csc, &group));
    // Here the tuning decides the enable bit, so it can disagree with the frame. A conversion with
    // no scaler to take its result is an error, not silently switched off.
    if (group.GetSwCscEnable() && !has_yuv_output)
      return InvalidArgumentError("CSC block cannot be enabled when no yuv scaler is enabled.");
    return OkStatus();
  }
};

struct Z3aaLightness {
  // Two scales meet here: 256 is 1 for the three weights and 4096 is 1 for the three coefficients.
  // A weight of 0.75 becomes 192, a coefficient of 0.5 becomes 2048.
  static void SetWeights(LightnessConfigValue& group, const rezaz_api::LightnessBilateralGridStatsConfig& settings) {
    // A coefficient of exactly 1 would give 4096, so it is held at 4095, the largest value of 12
    // bits.
    const auto coefficient = [](float value) { return std::min(SaturatingCast<int>(value * 4096), 4095); };
    group.SetSwLightnessDcpWeight(SaturatingCast<uint16_t>(settings.dcp_weight * 256));
    group.SetSwLightnessLumaWeight(SaturatingCast<uint16_t>(settings.luma_weight * 256));
    group.SetSwLightnessGrayWeight(SaturatingCast<uint16_t>(settings.gray_weight * 256));
    group.SetSwLightnessCoeffR(coefficient(settings.coeff_r));
    group.SetSwLightnessCoeffG(coefficient(settings.coeff_g));
    group.SetSwLightnessCoeffB(coefficient(settings.coeff_b));
  }

  // Bypassed until a frame asks for lightness. The coefficients are the Y weights of Z3aaCsc
  // divided by 4096, which SetWeights turns back into 1225, 2404 and 467.
  static void SetDefaults(LightnessConfigValue& group, const Z3aaRequirements&) {
    group.SetSwLightnessBypass(true);
    SetWeights(group, {.luma_weight = 0.75f,
                       .gray_weight = 1,
                       .coeff_r = 1225 / 4096.0f,
                       .coeff_g = 2404 / 4096.0f,
                       .coeff_b = 467 / 4096.0f});
  }

  // The frame's settings replace all the default weights together, and the guide table is written
  // only when the bypass is lifted.
  static Status Configure(LightnessConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    if (!frame.lightness) return OkStatus();
    group.SetSwLightnessBypass(false);
    SetWeights(group, *frame.lightness);
    job.WriteTable("lightness_lut", z3aa::kLightnessLut, kLightnessGuide);
    return OkStatus();
  }
};

using Bayer = ShadeletCsrConfigValue;

}  // namespace

// The structs above are local to this file; these constants are how other code reaches them. Each
// one pairs a struct with the register group that its methods receive.
const Z3aaBlock kZ3aaCcm = MakeZ3aaBlock<Z3aaCcm, &Bayer::ccm>("z3aa-ccm", z3aa::kCcm);
const Z3aaBlock kZ3aaGtm = MakeZ3aaBlock<Z3aaGtm, &Bayer::gtm>("z3aa-gtm", z3aa::kGtm);
const Z3aaBlock kZ3aaGamma = MakeZ3aaBlock<Z3aaGamma, &Bayer::gamma>("z3aa-gamma", z3aa::kGamma);
const Z3aaBlock kZ3aaCsc = MakeZ3aaBlock<Z3aaCsc, &Bayer::csc>("z3aa-csc", z3aa::kCsc);
const Z3aaBlock kZ3aaLightness = MakeZ3aaBlock<Z3aaLightness, &Bayer::lightness>("z3aa-lightness", z3aa::kLightness);

}  // namespace rezaz
