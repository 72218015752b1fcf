#include "rezaz_iq/z3_shared/ruz/translators/snadd_online_translator.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/snadd_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::SnaddDynamicParam;
using zeruzeve::brackenfold::SnaddStaticParam;
using zeruzeve::brackenfold::SnaddTuning;

// Half a word: how far texture or edges extend the map of a class.
uint32_t Extension(float index, int shift = 7) { return Field(0, 8, Quantize(index, 255)) | Field(8, 4, shift); }

// Half a word: what is done to the sharpening and to the added noise of a class.
uint32_t Action(float sharpening, float noise) {
  return Field(0, 6, Quantize(sharpening, 31)) | Field(8, 6, Quantize(noise, 31));
}

void TranslateClasses(const SnaddStaticParam& statics, const SnaddDynamicParam& dynamic, SnaddRegisters* out) {
  // Where the faces' own levels hold, skin gets none.
  const bool face_sharpness = statics.enable_face_beautification_sharp_level_control();
  const bool face_noise = statics.enable_face_beautification_noise_level_control();
  const uint32_t skin_action = Action(face_sharpness ? 0 : dynamic.skin_sharpening_reduction(),
                                      face_noise ? 0 : dynamic.skin_noise_add_reduction());

  out->snadd_content_for_skin = FieldPair(16, Extension(dynamic.extend_skin_map_by_texture_index()),
                                          Extension(dynamic.extend_skin_map_by_edge_index()));
  out->snadd_action_on_skin = FieldPair(16, skin_action, Extension(dynamic.extend_skin_b_map_by_texture_index()));
  out->snadd_action_on_skin_1 = FieldPair(16, Extension(dynamic.extend_skin_b_map_by_edge_index()),
                                          Quantize(dynamic.skin_b_sharpening_reduction(), 31));
  out->snadd_skin_b_reduce_noise = Quantize(dynamic.skin_b_noise_add_reduction(), 31);
  out->snadd_content_for_sky = FieldPair(16, Extension(dynamic.extend_sky_map_by_texture_index()),
                                         Extension(dynamic.extend_sky_map_by_edge_index(), /*shift=*/8));
  out->snadd_action_on_sky = Action(dynamic.sky_sharpening_reduction(), dynamic.sky_noise_add_reduction());
  out->snadd_content_for_grass = FieldPair(16, Extension(1 - dynamic.extend_grass_map_by_texture_index()),
                                           Extension(dynamic.extend_grass_map_by_edge_index()));
  out->snadd_action_on_grass = Action(dynamic.grass_sharpening_power(), dynamic.grass_noise_add_power());
  out->snadd_content_dependent_cont_config = 0x37bd | Flag(17, statics.enable_face_beautification()) |
                                             Flag(18, face_sharpness) | Flag(19, face_noise) |
                                             Flag(20, statics.enable_face_beautification_brightness_gain_control()) |
                                             Flag(24, statics.face_brightness_gain_luminance_only());
}

void TranslateFaces(const SnaddFrameInputs& inputs, const SnaddDynamicParam& dynamic, SnaddRegisters* out) {
  const int32_t width = std::max(inputs.image_resolution.width, 0);
  const int32_t height = std::max(inputs.image_resolution.height, 0);
  for (size_t i = 0; i < std::min<size_t>(inputs.face_regions.size(), kSnaddFaces); ++i) {
    const Rect& face = inputs.face_regions[i];
    out->snadd_face_region_x1[i] = face.left();
    out->snadd_face_region_y1[i] = face.top();
    out->snadd_face_region_x2[i] = face.right();
    out->snadd_face_region_y2[i] = face.bottom();
    const float margin_x = dynamic.radial_face_margin_width_ratio() * face.width();
    const float margin_y = dynamic.radial_face_margin_height_ratio() * face.height();
    out->snadd_roi_region_x1[i] = RoundClamped(face.left() - margin_x, 0, width);
    out->snadd_roi_region_y1[i] = RoundClamped(face.top() - margin_y, 0, height);
    out->snadd_roi_region_x2[i] = RoundClamped(face.right() + margin_x, 0, width);
    out->snadd_roi_region_y2[i] = RoundClamped(face.bottom() + margin_y, 0, height);
  }
  constexpr int32_t kHighestRadialGain = (1 << 20) - 1;
  out->snadd_invsxi.fill(Quantize(dynamic.radial_face_margin_gain_x(), kHighestRadialGain));
  out->snadd_invsyi.fill(Quantize(dynamic.radial_face_margin_gain_y(), kHighestRadialGain));
  out->snadd_face_sharp_level.fill(Quantize(dynamic.face_sharp_level() - 0.5f, 64));
  out->snadd_face_noise_level.fill(Quantize(dynamic.face_noise_level() - 0.5f, 64));
  out->snadd_face_brightness_level.fill(Quantize(dynamic.face_brightness_level(), 32));
  out->snadd_skin_face_brightness_gain = Quantize(dynamic.face_brightness_gain(), 1024);
}

}  // namespace

Status TranslateSnadd(const SnaddFrameInputs& inputs, const TuningBlock& block, SnaddRegisters* out,
                      bool apply_tuning) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateSnadd");
  if (!apply_tuning) {
    out->snadd_bypass = 1;
    return OkStatus();
  }
  if (inputs.image_resolution == Size{}) return InvalidArgumentError("Input image resolution is zero.");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<SnaddTuning>(block, kRegionThenStatic));
  *out = {.snadd_bypass = !tuning->enable(), .snadd_low_power_en = tuning->static_param().enable_low_power()};
  TranslateClasses(tuning->static_param(), tuning->dynamic_param(), out);
  TranslateFaces(inputs, tuning->dynamic_param(), out);
  return OkStatus();
}

Status GetDefaultSnadd(SnaddRegisters* out, SnaddConfigRegisters* config) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultSnadd");
  *out = TranslatedOnce<SnaddRegisters>([](SnaddRegisters* record) {
    return TranslateSnadd({.image_resolution = {4032, 3024}}, *MakeTuningBlock(MakeDefaultSnaddTuning()), record,
                          /*apply_tuning=*/true);
  });
  *config = {
      .snadd_rgb_sharp_adder_config = 0x180,
      .snadd_offset = 2048,
      .snadd_noise_power = 4,
      .snadd_content_dependent_config = 0x3be,
      .snadd_content_for_extra = 0x114b2540,
      .snadd_action_on_extra = Field(0, 6, 2) | Field(8, 6, 3),
      .snadd_thr_skinsky_shift = 1,
      .snadd_radial_gain_params = 1,
  };
  return OkStatus();
}

}  // namespace rezaz
