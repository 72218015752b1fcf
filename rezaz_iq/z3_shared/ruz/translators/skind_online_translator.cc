#include "rezaz_iq/z3_shared/ruz/translators/skind_online_translator.h"

#include <algorithm>
#include <array>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/skind_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::SkindTuning;

template <typename Number>
struct ColorBox {
  struct Window {
    Number min;
    Number max;
    Number smooth_shift;
  };

  bool enable;
  Window hue;
  Window sat;
  Window val;
};

template <typename Number>
using ColorBoxes = std::array<ColorBox<Number>, 5>;

constexpr ColorBoxes<int32_t> kDefaultBoxes = {{
    {true, {-30, 75, 7}, {128, 460, 7}, {450, 1023, 7}},    // skin
    {true, {30, 55, 5}, {328, 790, 7}, {300, 900, 6}},      // second skin
    {true, {400, 525, 5}, {180, 900, 7}, {440, 1023, 6}},   // sky
    {true, {117, 304, 5}, {247, 1000, 7}, {120, 1023, 6}},  // grass
    {},                                                     // extra
}};

ColorBoxes<float> ReadBoxes(const SkindTuning& tuning) {
  const auto& statics = tuning.static_param();
  const auto& dynamic = tuning.dynamic_param();
  return {{
      {statics.enable_skin(),
       {dynamic.skin_hue_min(), dynamic.skin_hue_max(), dynamic.skin_hue_smooth_shift()},
       {dynamic.skin_sat_min(), dynamic.skin_sat_max(), dynamic.skin_sat_smooth_shift()},
       {dynamic.skin_val_min(), dynamic.skin_val_max(), dynamic.skin_val_smooth_shift()}},
      {statics.enable_skin_b(),
       {dynamic.skin_b_hue_min(), dynamic.skin_b_hue_max(), dynamic.skin_b_hue_smooth_shift()},
       {dynamic.skin_b_sat_min(), dynamic.skin_b_sat_max(), dynamic.skin_b_sat_smooth_shift()},
       {dynamic.skin_b_val_min(), dynamic.skin_b_val_max(), dynamic.skin_b_val_smooth_shift()}},
      {statics.enable_sky(),
       {dynamic.sky_hue_min(), dynamic.sky_hue_max(), dynamic.sky_hue_smooth_shift()},
       {dynamic.sky_sat_min(), dynamic.sky_sat_max(), dynamic.sky_sat_smooth_shift()},
       {dynamic.sky_val_min(), dynamic.sky_val_max(), dynamic.sky_val_smooth_shift()}},
      {statics.enable_grass(),
       {dynamic.grass_hue_min(), dynamic.grass_hue_max(), dynamic.grass_hue_smooth_shift()},
       {dynamic.grass_sat_min(), dynamic.grass_sat_max(), dynamic.grass_sat_smooth_shift()},
       {dynamic.grass_val_min(), dynamic.grass_val_max(), dynamic.grass_val_smooth_shift()}},
      {statics.enable_extra(),
       {dynamic.extra_hue_min(), dynamic.extra_hue_max(), dynamic.extra_hue_smooth_shift()},
       {dynamic.extra_sat_min(), dynamic.extra_sat_max(), dynamic.extra_sat_smooth_shift()},
       {dynamic.extra_val_min(), dynamic.extra_val_max(), dynamic.extra_val_smooth_shift()}},
  }};
}

ColorBox<int32_t> ToCodes(const ColorBox<float>& box) {
  constexpr int32_t kFullCircle = 768;
  constexpr int32_t kLongestShift = 8;
  const auto fractions = [](const ColorBox<float>::Window& window) -> ColorBox<int32_t>::Window {
    return {Quantize(window.min, 1023), Quantize(window.max, 1023), Quantize(window.smooth_shift, kLongestShift)};
  };
  // A negative minimum lays the window across red.
  const int32_t hue_min = RoundClamped(box.hue.min * kFullCircle / 360, -kFullCircle, kFullCircle);
  return {box.enable,
          {hue_min, Quantize(box.hue.max / 360, kFullCircle), Quantize(box.hue.smooth_shift, kLongestShift)},
          fractions(box.sat),
          fractions(box.val)};
}

void AddClasses(const ColorBoxes<int32_t>& boxes, SkindRegisters* out) {
  for (size_t k = 0; k < boxes.size(); ++k) {
    const auto& [enable, hue, sat, val] = boxes[k];
    out->skind_control_config |= Flag(4 * k + 1, enable);
    out->classes[k] = {
        .skind_hue_range = FieldPair(11, hue.min, hue.max),
        .skind_sat_range = FieldPair(10, sat.min, sat.max),
        .skind_val_range = FieldPair(11, val.min, val.max),
        .skind_shift = Field(0, 4, hue.smooth_shift) | Field(8, 4, sat.smooth_shift) | Field(16, 4, val.smooth_shift),
    };
  }
}

}  // namespace

Status TranslateSkind(const TuningBlock& block, SkindRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateSkind");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<SkindTuning>(block, kRegionThenStatic));
  constexpr uint32_t kAllButTheClassEnables = 0x1ddddd;
  *out = {
      .skind_bypass = !tuning->enable(),
      .skind_low_power_en = tuning->static_param().enable_low_power(),
      .skind_control_config = kAllButTheClassEnables,
  };
  ColorBoxes<int32_t> codes;
  std::ranges::transform(ReadBoxes(*tuning), codes.begin(), ToCodes);
  AddClasses(codes, out);
  return OkStatus();
}

Status GetDefaultSkind(SkindRegisters* out, SkindFilterTaps* taps) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultSkind");
  *out = {};
  AddClasses(kDefaultBoxes, out);
  taps->taps = {1, 4, 6, 4, 1};
  return OkStatus();
}

}  // namespace rezaz
