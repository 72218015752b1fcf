/*
 * Translates one RGB to YUV matrix into two forms: registers with 14 fractional bits for the image
 * pipe, and setter calls with 12 for the statistics engine. Both paths get the tuning from
 * GetWholeMatrix, but only the pipe reads its offsets. The defaults run the built-in tuning
 * through the same translators and add constants that the tuning does not supply.
 */
#include "rezaz_iq/z3_shared/ruz/translators/csc_online_translator.h"

#include <array>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/rgb_yuv_conversion_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::RgbYuvConversionTuning;

// The tuning's matrix has the rows Y, U and V, and the columns R, G and B.
StatusOr<const RgbYuvConversionTuning*> GetWholeMatrix(const TuningBlock& block) {
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<RgbYuvConversionTuning>(block, kStaticOnly));
  // The callers index all nine coefficients without a further check.
  RETURN_IF_ERROR(RequireValues("rgb2yuv_coefficients", tuning->static_param().rgb2yuv_coefficients().size(), 9));
  return tuning;
}

// The limit comes before the cut to the field's width, so a large value cannot wrap round to the
// other sign: 1.0 becomes 16383. A negative value keeps its low bits: -0.1687 is -2764, or 30004
// in 15 bits.
uint32_t PipeCode(float value, int width) { return Field(0, width, RoundClamped(value * 16384, -16384, 16383)); }

}  // namespace

Status TranslateCsc(const TuningBlock& block, const CscFrameInputs& inputs, CscRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateCsc");
  if (inputs.yuv_format > 1)
    return InvalidArgumentErrorBuilder() << "YUV U, V start format is wrong: " << inputs.yuv_format;
  ASSIGN_OR_RETURN(const RgbYuvConversionTuning* tuning, GetWholeMatrix(block));
  const auto& statics = tuning->static_param();
  RETURN_IF_ERROR(RequireValues("rgb2yuv_offsets", statics.rgb2yuv_offsets().size(), 3));
  // The last of the checks, all of which come before the first write, so a refused call leaves the
  // registers untouched.
  if (inputs.rgb2yuv_input_bit_depth < inputs.rgb2yuv_output_bit_depth) {
    return InvalidArgumentErrorBuilder() << "Output bit depth can't be larger than input bit depth: "
                                         << inputs.rgb2yuv_output_bit_depth << inputs.rgb2yuv_input_bit_depth;
  }
  out->m_rgb2yuv420_bypass = !tuning->enable();
  // Transposes the matrix, as the registers go by input colour. The share of R in U is entry 3 of
  // the tuning and register 1.
  for (int yuv = 0; yuv < 3; ++yuv) {
    for (int rgb = 0; rgb < 3; ++rgb)
      out->m_rgb2yuv420_coeff[3 * rgb + yuv] = PipeCode(statics.rgb2yuv_coefficients(3 * yuv + rgb), 15);
    out->m_rgb2yuv420_offset[yuv] = PipeCode(statics.rgb2yuv_offsets(yuv), 16);
  }
  // Equal depths need no dither; 12 bits to 10 do.
  const bool dither = inputs.rgb2yuv_input_bit_depth > inputs.rgb2yuv_output_bit_depth;
  out->m_rgb2yuv420_uv_order = inputs.yuv_format;
  out->m_rgb2yuv420_dither_bypass = !dither;
  out->m_rgb2yuv420_dither_unbiased_dither_en = dither;
  return OkStatus();
}

// The limits come from constants alone, since TranslateCsc does not touch that record. Their upper
// bound, 16383, is the highest 14-bit code.
Status GetDefaultCsc(CscRegisters* out, CscLimitRegisters* limits) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultCsc");
  *out = TranslatedOnce<CscRegisters>([](CscRegisters* record) {
    return TranslateCsc(*MakeTuningBlock(MakeDefaultRgbYuvConversionTuning()),
                        {.rgb2yuv_input_bit_depth = 10, .rgb2yuv_output_bit_depth = 10}, record);
  });
  *limits = {
      .m_rgb2yuv420_limits = {0, 16383, 0, 16383, 0, 16383},
      .m_rgb2yuv420_lshift = 1,
      .m_rgb2yuv420_uv_coeff = Field(0, 8, 1) | Field(8, 8, 2) | Field(16, 8, 1) | Field(24, 3, 2),
      .m_rgb2yuv420_ver_sampling_position = 8,
  };
  return OkStatus();
}

Status TranslateCsc(const TuningBlock& block, CscConfigValue* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateCsc");
  if (out == nullptr) return InvalidArgumentError(kOutputIsNull);
  ASSIGN_OR_RETURN(const RgbYuvConversionTuning* tuning, GetWholeMatrix(block));
  // In the tuning's own order, row by row: setter i takes coefficient i, so the order of this list
  // must not change.
  constexpr std::array kSetters = {
      &CscConfigValue::SetSwCscParamMatrixRY, &CscConfigValue::SetSwCscParamMatrixGY,
      &CscConfigValue::SetSwCscParamMatrixBY, &CscConfigValue::SetSwCscParamMatrixRU,
      &CscConfigValue::SetSwCscParamMatrixGU, &CscConfigValue::SetSwCscParamMatrixBU,
      &CscConfigValue::SetSwCscParamMatrixRV, &CscConfigValue::SetSwCscParamMatrixGV,
      &CscConfigValue::SetSwCscParamMatrixBV,
  };
  out->SetSwCscEnable(tuning->enable());
  // With 12 fractional bits, 0.5 becomes 2048, and an int16_t reaches almost 8 before it
  // saturates.
  for (size_t i = 0; i < kSetters.size(); ++i) {
    (out->*kSetters[i])(SaturatingRound<int16_t>(tuning->static_param().rgb2yuv_coefficients(i) * 4096));
  }
  return OkStatus();
}

Status GetDefaultCsc(CscConfigValue* out) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultCsc");
  if (out == nullptr) return InvalidArgumentError(kOutputIsNull);
  // TranslateCsc sets neither the offsets nor the kernel, so these values outlast the call below
  // and later translations into the same object.
  out->SetSwCscParamOffsetY(0);
  out->SetSwCscParamOffsetU(0);
  out->SetSwCscParamOffsetV(0);
  // The weights add up to 8, which is 2 to the power of the norm, 3.
  constexpr std::array<int8_t, 4> kChromaKernel = {1, 3, 3, 1};
  for (size_t i = 0; i < kChromaKernel.size(); ++i) out->SetSwCscParamChromaKernelHoriz(i, kChromaKernel[i]);
  out->SetSwCscParamChromaKernelHorizNorm(3);
  // Built on the first call and kept for the life of the process; C++ makes this initialization
  // happen once even with several threads.
  static const auto built_in = MakeTuningBlock(MakeDefaultRgbYuvConversionTuning());
  return TranslateCsc(*built_in, out);
}

}  // namespace rezaz
