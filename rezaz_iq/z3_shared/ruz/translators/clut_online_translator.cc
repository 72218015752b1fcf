/*
 * Translates the colour table's tuning into packed register words. TranslateClut writes the bypass
 * first, then the matrix and input tables, then the chroma lattice. The helpers share
 * clut_en_config, where each changes only its own bit: 0 for the matrix, 1 to 3 for the inputs. An
 * error returns at once and leaves the record partly written.
 */
#include "rezaz_iq/z3_shared/ruz/translators/clut_online_translator.h"

#include <algorithm>
#include <array>

#include "platform/processor/widest_vectors.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/bit_field.h"
#include "rezaz_iq/z3_shared/ruz/protos/clut_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::ClutDynamicParam;
using zeruzeve::brackenfold::ClutStaticParam;
using zeruzeve::brackenfold::ClutTuning;

constexpr int kCodeWidth = 10;
// Three codes take 30 of a word's 32 bits, so the 65 codes of an input table need 22 words.
constexpr int kCodesPerWord = 3;

uint16_t Code(float fraction) { return QuantizeFixed(fraction, kCodeWidth, kCodeWidth); }

// A matrix of the wrong length is refused only if enabled; otherwise its registers stay as they
// were. The 13-bit signed codes reach from -4 to just below 4: 1.402 becomes 1436.
Status TranslateMatrix(const ClutStaticParam::YuvToRgb& yuv2rgb, ClutRegisters* out) {
  SetFlag32<0>(&out->clut_en_config, yuv2rgb.enable());
  std::array<int32_t, 9> codes;
  if (yuv2rgb.matrix().size() != codes.size()) {
    return yuv2rgb.enable() ? InvalidArgumentError("Tuning data has invalid yuv2rgb matrix.") : OkStatus();
  }
  for (size_t i = 0; i < codes.size(); ++i) codes[i] = RoundClamped(yuv2rgb.matrix(i) * 1024, -4096, 4095);
  out->clut_matrix_yuv2rgb = PackWords<2, 13>(codes);
  return OkStatus();
}

Status TranslateInputLut(const ClutStaticParam::InputLut& input, ClutRegisters* out) {
  constexpr int kNodes = 64;
  const bool is_whole = input.lut().size() == kNodes;
  if (input.enable() && !is_whole) return InvalidArgumentError("Tuning data has invalid input lut.");
  const std::array tables = {&out->clut_1dlut_y, &out->clut_1dlut_u, &out->clut_1dlut_v};
  const size_t channel = input.channel_index();
  // Guards both the shift and the table access below; a negative index would have become a huge
  // size_t and stops here too.
  if (channel >= tables.size()) return InvalidArgumentError("Tuning data has invalid input lut channel index.");
  out->clut_en_config = (out->clut_en_config & ~Flag(1 + channel, true)) | Flag(1 + channel, input.enable());
  if (!is_whole) return OkStatus();

  std::array<uint16_t, kNodes + 1> codes;
  std::ranges::transform(input.lut(), codes.begin(), Code);
  // For the straight line, the last code is 1008 and the step 16. A last code of 0 would give
  // 1024, which needs eleven bits, hence the limit.
  codes[kNodes] = std::min(1024 - codes[kNodes - 1], 1023);  // the step to full scale
  *tables[channel] = PackWords<kCodesPerWord>(codes);
  return OkStatus();
}

Status TranslateClutStatic(const ClutStaticParam& statics, ClutRegisters* out) {
  RETURN_IF_ERROR(TranslateMatrix(statics.yuv2rgb(), out));
  // If two entries name the same channel, the later one wins.
  for (const auto& input : statics.input_lut()) RETURN_IF_ERROR(TranslateInputLut(input, out));
  return OkStatus();
}

WIDEST_VECTORS void InterleaveCodes(const float* u, const float* v, uint16_t* codes) {
  for (int node = 0; node < kClut3dLutSize; ++node) {
    // Moves chroma from -0.5..0.5 to 0..1, so that no chroma becomes code 512.
    codes[2 * node] = Code(u[node] + 0.5f);
    codes[2 * node + 1] = Code(v[node] + 0.5f);
  }
}

Status PackClut3dLut(const ClutDynamicParam& dynamic, ClutRegisters* out) {
  // InterleaveCodes reads through bare pointers and relies on these lengths.
  if (dynamic.lut_u().size() != kClut3dLutSize || dynamic.lut_v().size() != kClut3dLutSize) {
    return InvalidArgumentError("Tuning data has invalid UV luts.");
  }
  // Holds 9828 codes, of which the lattice fills 2 * 4913 = 9826.
  std::array<uint16_t, kClut3dLutPackedSize * kCodesPerWord> codes;
  InterleaveCodes(dynamic.lut_u().data(), dynamic.lut_v().data(), codes.data());
  std::fill(codes.begin() + 2 * kClut3dLutSize, codes.end(), codes[2 * kClut3dLutSize - 1]);  // fills the last word
  out->clut_3dlut_uv = PackWords<kCodesPerWord>(codes);
  return OkStatus();
}

}  // namespace

Status TranslateClut(const TuningBlock& block, ClutRegisters* out, bool apply_tuning) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateClut");
  if (!apply_tuning) {
    out->clut_bypass = 1;
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ClutTuning>(block, kStaticThenDynamic));
  // A disabled tuning is still translated and checked in full.
  out->clut_bypass = !tuning->enable();
  RETURN_IF_ERROR(TranslateClutStatic(tuning->static_param(), out));
  return PackClut3dLut(tuning->dynamic_param(), out);
}

Status GetDefaultClut(ClutRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultClut");
  *out = TranslatedOnce<ClutRegisters>([](ClutRegisters* record) {
    return TranslateClut(*MakeTuningBlock(MakeDefaultClutTuning()), record, /*apply_tuning=*/true);
  });
  return OkStatus();
}

}  // namespace rezaz
