/*
 * Builds a complete tuning message for each image block out of constants. Most of them come from
 * text in protobuf's text format, which Parse turns into a message; long or regular lists are
 * computed and added to the parsed message afterwards. No state is shared: each call builds a new
 * message and returns it by value. The callers shown wrap it with MakeTuningBlock and send it
 * through the same translator as any other tuning, so its lists must have the lengths which that
 * translator demands.
 */
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"

#include <algorithm>
#include <cmath>

#include <google/protobuf/text_format.h>

#include "rezaz/api/log/log.h"
#include "rezaz_iq/z3_shared/ruz/protos/blc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/clut_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/disparity_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/dmsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/dpc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/nsmix_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/prc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/rgb_yuv_conversion_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/sharp_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/snadd_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/stk_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/clut_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/prc_online_translator.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::BlcTuning;
using zeruzeve::brackenfold::ClutTuning;
using zeruzeve::brackenfold::DisparityTuning;
using zeruzeve::brackenfold::DmscTuning;
using zeruzeve::brackenfold::DpcTuning;
using zeruzeve::brackenfold::GammaTuning;
using zeruzeve::brackenfold::LtmTuning;
using zeruzeve::brackenfold::NsmixTuning;
using zeruzeve::brackenfold::PrcTuning;
using zeruzeve::brackenfold::RgbYuvConversionTuning;
using zeruzeve::brackenfold::SharpTuning;
using zeruzeve::brackenfold::SnaddTuning;
using zeruzeve::brackenfold::StkTuning;

// The text is part of the program, so a field name or value type that does not fit the message
// ends the process at the first call. The lengths of lists are not checked here: a matrix with
// eight of its nine entries parses, and is refused only when a translator such as TranslateCsc
// counts them.
template <typename Tuning>
Tuning Parse(const char* text) {
  Tuning tuning;
  CHECK(google::protobuf::TextFormat::ParseFromString(text, &tuning));
  return tuning;
}

// The chroma of each node's colour, with a few nodes tuned by eye.
void FillChromaTables(zeruzeve::brackenfold::ClutDynamicParam& tables) {
  // The entries are appended, so both lists must be empty on entry; otherwise each node would land
  // at the wrong index.
  constexpr int kSide = 17;
  // Blue runs fastest and red slowest: node = 289 * r + 17 * g + b with steps from 0 to 16. Node
  // 4896 is 16 * 289 + 16 * 17 + 0, which is red 1, green 1, blue 0. The divisions by kSide are
  // between integers and drop the remainder; only the last one, by 16.0, gives a fraction.
  for (int node = 0; node < kClut3dLutSize; ++node) {
    const double r = node / (kSide * kSide) / (kSide - 1.0);
    const double g = node / kSide % kSide / (kSide - 1.0);
    const double b = node % kSide / (kSide - 1.0);
    // Pure blue would give U = 0.5 and pure red V = 0.5. The translator adds 0.5 before it
    // quantizes to ten bits, and 1.0 would be code 1024, one more than fits. The lower end needs
    // no limit, as yellow's U of -0.5 becomes 0.
    constexpr double kHighest = 0.499999;
    tables.add_lut_u(std::min(-0.168736 * r - 0.331264 * g + 0.5 * b, kHighest));
    tables.add_lut_v(std::min(0.5 * r - 0.418688 * g - 0.081312 * b, kHighest));
  }
  // These replace what the formula gave. Node 272, pure green, goes from about (-0.3313, -0.4187)
  // to (-0.2819, -0.3563), and node 16, pure blue, from (0.499999, -0.0813) to (0.4617, -0.1170).
  // The values are subject to the same limit below 0.5.
  constexpr struct {
    int node;
    float u;
    float v;
  } kTunedNodes[] = {
      {1, 0.041050f, -0.006676f},    {16, 0.461705f, -0.116952f},   {17, -0.021644f, -0.027356f},
      {272, -0.281874f, -0.356263f}, {4624, -0.168736f, 0.499999f}, {4896, -0.5f, 0.081313f},
  };
  // The setters overwrite existing entries and cannot extend a list, so this has to follow the
  // loop that appends all nodes.
  for (const auto& [node, u, v] : kTunedNodes) {
    tables.set_lut_u(node, u);
    tables.set_lut_v(node, v);
  }
}

}  // namespace

// Each channel has four offsets, sixteen in all, as many as the entries of a 4 x 4 period. They
// are codes, not fractions, so they mean something only together with a bit depth: 64 is 1/16 of
// the range at 10 bits, but 1/64 at 12.
BlcTuning MakeDefaultBlcTuning() {
  return Parse<BlcTuning>(R"(
    enable: true
    static_param {}
    dynamic_param {
      offsets_r: [64, 64, 64, 64]
      offsets_gr: [64, 64, 64, 64]
      offsets_gb: [64, 64, 64, 64]
      offsets_b: [64, 64, 64, 64]
    }
  )");
}

// The matrix is enabled and therefore needs all nine entries, or TranslateMatrix refuses the
// tuning. The channel indices 0, 1 and 2 select the register tables for Y, U and V.
ClutTuning MakeDefaultClutTuning() {
  auto tuning = Parse<ClutTuning>(R"(
    enable: true
    static_param {
      yuv2rgb { enable: true matrix: [1, 0, 1.402, 1, -0.34414, -0.71414, 1, 1.772, 0] }
      input_lut { enable: false channel_index: 0 }
      input_lut { enable: false channel_index: 1 }
      input_lut { enable: false channel_index: 2 }
    }
    dynamic_param {}
  )");
  // Must equal the node count in TranslateInputLut, which skips the table of a disabled input when
  // its length differs.
  constexpr int kInputNodes = 64;
  for (auto& input : *tuning.mutable_static_param()->mutable_input_lut()) {
    // A straight line, so the table would change nothing even if it were enabled. Node 32 is 0.5
    // and the last, node 63, is 0.984375; full scale itself is not in the list, because the
    // translator adds the closing step.
    for (int i = 0; i < kInputNodes; ++i) input.add_lut(static_cast<float>(i) / kInputNodes);
  }
  FillChromaTables(*tuning.mutable_dynamic_param());
  return tuning;
}

// The low and high value of each pair are the same here, so a change to one alone introduces a
// difference between the two ends.
DisparityTuning MakeDefaultDisparityTuning() {
  return Parse<DisparityTuning>(R"(
    enable: true
    static_param {
      enable_5x7: true
      enable_slope_estimation: true
      max_slope_allowed_low: 0.046875
      max_slope_allowed_high: 0.046875
    }
    dynamic_param {
      disparity_threshold_low: 0.062515
      disparity_threshold_high: 0.062515
      slope_threshold_low: 0.002442
      slope_threshold_high: 0.002442
      radial_power: 0.12549
      radial_limit: 0.039216
    }
  )");
}

// The clean_f gains are all 0.2502 and the clean_f thresholds all 0.0625. Of the edge_desat pairs
// ending in _p and _m, only the limit differs between the two.
DmscTuning MakeDefaultDmscTuning() {
  return Parse<DmscTuning>(R"(
    enable: true
    static_param {}
    dynamic_param {
      hpf_power: 0.3226
      gradient_weight: 0.5039
      mono_weight: 0.126
      diagonal_weight: 0.0
      merge_dir_contrast_threshold: 0.0625
      desat_strength: 0.5039
      alias_detect_threshold: 0.0049
      desat_limit: 0.5
      extract_sat_power: 0.0784
      green_detect_power: 0.0471
      extract_grid_hv: 0.1569
      extract_grid_hv_protect: 0.1961
      extract_dir_hv: 0.0236
      extract_dir_hv_threshold: 0.0049
      add_colors_saturation_power: 0.1255
      clean_f_gain_t_lh_pos: 0.2502
      clean_f_gain_t_lh_neg: 0.2502
      clean_f_gain_t_hl_pos: 0.2502
      clean_f_gain_t_hl_neg: 0.2502
      clean_f_gain_t_hh_pos: 0.2502
      clean_f_gain_t_hh_neg: 0.2502
      clean_f_gain_e_lh_pos: 0.2502
      clean_f_gain_e_lh_neg: 0.2502
      clean_f_gain_e_hl_pos: 0.2502
      clean_f_gain_e_hl_neg: 0.2502
      clean_f_gain_e_hh_pos: 0.2502
      clean_f_gain_e_hh_neg: 0.2502
      clean_f_thr_lh_pos: 0.0625
      clean_f_thr_lh_neg: 0.0625
      clean_f_thr_hl_pos: 0.0625
      clean_f_thr_hl_neg: 0.0625
      clean_f_thr_hh_pos: 0.0625
      clean_f_thr_hh_neg: 0.0625
      clean_f_gain_grid_dir: 0.2502
      edge_desat_fsharp_gain_p: 0.1877
      edge_desat_fsharp_gain_m: 0.1877
      edge_desat_fsharp_thres_p: 0.0156
      edge_desat_fsharp_thres_m: 0.0156
      edge_desat_ozsharp_gain_p: 0.1877
      edge_desat_ozsharp_gain_m: 0.1877
      edge_desat_ozsharp_thres_p: 0.0156
      edge_desat_ozsharp_thres_m: 0.0156
      edge_desat_limit_p: 0.03125
      edge_desat_limit_m: 0.75
      edge_desat_red_preserve_gain: 0.2502
    }
  )");
}

// Every list has five entries. The tolerance scales for green and for red and blue are the same
// list, written out twice.
DpcTuning MakeDefaultDpcTuning() {
  return Parse<DpcTuning>(R"(
    enable: true
    static_param {}
    dynamic_param {
      contrast_diff_factor: 0.251969
      max_mask_level: 0.5
      predespeckle_main_thresholds: [0.029299, 0.039065, 0.053714, 0.073247, 0.097662]
      direction_effective_thresholds: [0.721569, 0.752941, 0.784314, 0.862745, 0.941176]
      dir_base_thresholds: [0.013673, 0.009766, 0.023439, 0.028322, 0.033205]
      omni_dynamic_threshold_weights: [0.011231, 0.013673, 0.023439, 0.033205, 0.046878]
      omni_std_thresholds: [0.013673, 0.023439, 0.038088, 0.062504, 0.08106]
      omni_tol_var_green_scales: [0.188976, 0.220472, 0.251969, 0.283465, 0.314961]
      omni_tol_var_rb_scales: [0.188976, 0.220472, 0.251969, 0.283465, 0.314961]
    }
  )");
}

// The x positions are in the static part and the three curves in the dynamic part. One loop fills
// all four lists, so they have equal lengths and entry i of a curve goes with entry i of x.
GammaTuning MakeDefaultGammaTuning() {
  GammaTuning tuning;
  tuning.set_enable(true);
  for (int i = 0; i < kGammaPoints; ++i) {
    // The divisor is a double, which avoids an integer division that would give 0 for every point
    // but the last. The ends are exactly 0 and 1.
    const double x = i / (kGammaPoints - 1.0);
    // Keeps six decimals: x = 0.5 gives about 0.72974. The ends stay exact, as 0 and 1 are not
    // changed by the power or the rounding.
    const float y = std::round(std::pow(x, 1 / 2.2) * 1e6) / 1e6;
    tuning.mutable_static_param()->add_gamma_x(x);
    tuning.mutable_dynamic_param()->add_gamma_r(y);
    tuning.mutable_dynamic_param()->add_gamma_g(y);
    tuning.mutable_dynamic_param()->add_gamma_b(y);
  }
  return tuning;
}

// The empty static_param {} still counts as present in the message. No dynamic_param is given, so
// a reader of it gets the message's own default values.
LtmTuning MakeDefaultLtmTuning() { return Parse<LtmTuning>("enable: true static_param {}"); }

// Lists of zeros are written out because their length matters: [0, 0, 0] has three entries,
// whereas a list left out has none.
NsmixTuning MakeDefaultNsmixTuning() {
  auto tuning = Parse<NsmixTuning>(R"(
    enable: true
    static_param {}
    dynamic_param {
      texture_only_sharp_power_bright: 0.00293
      texture_only_sharp_power_dark: 0.02737
      texture_only_suppress_bright_pos: 0.2737
      texture_only_suppress_bright_neg: 0.2737
      texture_only_suppress_dark_pos: 0.00391
      texture_only_suppress_dark_neg: 0.00782
      fine_texture_sharp_power_bright: 0.009775
      fine_texture_sharp_power_dark: 0.034213
      fine_texture_suppress_bright_pos: 0.05865
      fine_texture_suppress_bright_neg: 0.05865
      fine_texture_suppress_dark_pos: 0.01173
      fine_texture_suppress_dark_neg: 0.01173
      fine_edge_sharp_power_bright: 0.0215
      fine_edge_sharp_power_dark: 0.10948
      fine_edge_suppress_bright_pos: 0.9775
      fine_edge_suppress_bright_neg: 0.73314
      fine_edge_suppress_dark_pos: 0.09775
      fine_edge_suppress_dark_neg: 0.1271
      wide_texture_sharp_power_bright: 0.004888
      wide_texture_sharp_power_dark: 0.02151
      wide_texture_suppress_bright_pos: 0.0831
      wide_texture_suppress_bright_neg: 0.0831
      wide_texture_suppress_dark_pos: 0.01662
      wide_texture_suppress_dark_neg: 0.01662
      wide_edge_sharp_power_bright: 0.00391
      wide_edge_sharp_power_dark: 0.01955
      wide_edge_suppress_bright_pos: 0.3128
      wide_edge_suppress_bright_neg: 0.1564
      wide_edge_suppress_dark_pos: 0.03128
      wide_edge_suppress_dark_neg: 0.06256
      edge_antihalo_strength_bright: 0.03137
      edge_antihalo_strength_dark: 0.1882
      edge_antihalo_extent_bright: 0.7255
      edge_antihalo_extent_dark: 0.945
      edge_antihalo_strength_hf: 0.00783
      local_contrast_power_bright: 0.10156
      local_contrast_power_dark: 0.3125
      flat_region_sharp_suppress_bright: 0.9167
      flat_region_sharp_suppress_dark: 0.5
      flat_region_sharp_suppress_extent_bright: 0.1038
      flat_region_sharp_suppress_extent_dark: 0.02076
      radial_sharp_power: 0.00293
      fine_noise_add_despeckle_bright: 0.978
      fine_noise_add_despeckle_dark: 0.9609
      fine_noise_add_power_dark: 0.4375
      fine_noise_extra_power_dark: 0.15625
      wide_noise_add_power_dark: 0.625
      wide_noise_extra_power_dark: 0.21875
      wide_wide_noise_add_power_dark: 0.6875
      wide_wide_noise_extra_power_dark: 0.1875
      flat_region_noise_add_suppress_bright: 0.8333
      flat_region_noise_add_suppress_dark: 0.3333
      flat_region_noise_add_base_dark: 0.8545
      radial_noise_add_power: 0.5103
      flat_region_noise_add_base_bright: 0.8545
      edge_limits: [0.1412, 0.1255, 0.1569, 0.0941]
      edge_limit_func_interp_factor: 0.625
      texture_limits: [0.3137, 0.1098, 0.3137, 0.098]
      texture_limit_func_interp_factor: 0.25
      noise_shape_gains: [0.0293, 0.0586, 0.0635]
      noise_shape_thresholds: [0, 0, 0]
      grass_texture_power: 0
      high_frequency_detector_power: 0
      high_frequency_detector_threshold: 0
    }
  )");
  // The text leaves this list empty. Resize appends 32 zeros, so a reader finds a table of gains
  // that are 0 rather than no table.
  constexpr int kNoiseGainPoints = 32;
  tuning.mutable_dynamic_param()->mutable_noise_gain_lut()->Resize(kNoiseGainPoints, 0);
  return tuning;
}

// The block is off, yet its lists are filled, so that code which checks their lengths or reads
// them finds kPrcRegions entries in each.
PrcTuning MakeDefaultPrcTuning() {
  auto tuning = Parse<PrcTuning>("enable: false static_param {}");
  auto* lists = tuning.mutable_dynamic_param();
  // Goes through the message's fields by reflection, so a list added to the message later is
  // filled as well. AddFloat accepts only a repeated float field; a field of another kind in this
  // message would end the process here.
  for (int list = 0; list < lists->descriptor()->field_count(); ++list) {
    for (int i = 0; i < kPrcRegions; ++i) lists->GetReflection()->AddFloat(lists, lists->descriptor()->field(list), 0);
  }
  return tuning;
}

// The rows are Y, U and V. The Y row adds up to 1 and each chroma row to 0, so a grey has no
// chroma beyond the offset: white (1, 1, 1) gives Y = 1 and U = V = 0.5. An edit to one
// coefficient should keep its row's sum. The inverse matrix is the one that MakeDefaultClutTuning
// uses, and the two should stay equal.
RgbYuvConversionTuning MakeDefaultRgbYuvConversionTuning() {
  return Parse<RgbYuvConversionTuning>(R"(
    enable: true
    static_param {
      rgb2yuv_coefficients: [0.299, 0.587, 0.114, -0.1687, -0.3313, 0.5, 0.5, -0.4187, -0.0813]
      rgb2yuv_offsets: [0, 0.5, 0.5]
      yuv2rgb_coefficients: [1, 0, 1.402, 1, -0.34414, -0.71414, 1, 1.772, 0]
    }
    dynamic_param {}
  )");
}

SharpTuning MakeDefaultSharpTuning() {
  return Parse<SharpTuning>(R"(
    enable: true
    static_param {}
    dynamic_param {
      lc_threshold: 0.00293
      lc_suppression: 0.453
    }
  )");
}

// The entries for skin and skin_b have the same two reductions and differ only in their extend
// values.
SnaddTuning MakeDefaultSnaddTuning() {
  return Parse<SnaddTuning>(R"(
    enable: true
    static_param {}
    dynamic_param {
      extend_skin_map_by_texture_index: 0.2039
      extend_skin_map_by_edge_index: 0.62745
      extend_skin_b_map_by_texture_index: 0.03922
      extend_skin_b_map_by_edge_index: 0.47843
      skin_sharpening_reduction: 0.3871
      skin_noise_add_reduction: 0.19355
      skin_b_sharpening_reduction: 0.3871
      skin_b_noise_add_reduction: 0.19355
      extend_sky_map_by_texture_index: 0.3804
      extend_sky_map_by_edge_index: 0.75686
      sky_sharpening_reduction: 0.2903
      sky_noise_add_reduction: 0.2903
      extend_grass_map_by_texture_index: 0.89412
      extend_grass_map_by_edge_index: 0.29412
      grass_sharpening_power: 0.32258
      grass_noise_add_power: 0.2258
      radial_face_margin_gain_x: 0
      radial_face_margin_gain_y: 0
      radial_face_margin_width_ratio: 0.2
      radial_face_margin_height_ratio: 0.3
      face_sharp_level: 0
      face_noise_level: 0
      face_brightness_level: 0
      face_brightness_gain: 0.25
    }
  )");
}

// The three horizontal lists are equal. Both gamma tables have 31 entries that rise from 0 to
// 16383, the highest 14-bit code. Parse does not notice a dropped entry, so count them after an
// edit.
StkTuning MakeDefaultStkTuning() {
  return Parse<StkTuning>(R"(
    enable: true
    static_param {
      enable_prepostgamma: true
    }
    dynamic_param {
      horizontal_nr_mid_freq: [1.562, 2.51562, 1.562, 2.51562]
      horizontal_nr_low_freq: [1.562, 2.51562, 1.562, 2.51562]
      horizontal_nr_lowest_freq: [1.562, 2.51562, 1.562, 2.51562]
      vertical_nr: [2.562, 2.74, 2.562, 2.74]
      horizontal_nr_low_freq_coring: [0, 0]
      horizontal_nr_lowest_freq_coring: [0, 0]
      vertical_nr_filter_length: 6
      y_horizontal_nr_emphasize: 1.8
      y_addback_gain: 0.5
      c_addback_gain: 0.0625
      hf_c_addback_weight: 0.875
      radial_gain: 0.445
      flat_ratio_from_center: 0.166
      luma_based_nr_control: [
        0.75, 0.75, 0.8125, 0.875, 0.9375, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
        1, 1, 1
      ]
      forward_gamma_table: [
        0, 898, 1685, 2387, 3022, 3600, 4131, 4624, 5083, 5930, 6695, 7394, 8042, 8646, 9215, 9753, 10264,
        10745, 11200, 11632, 12043, 12438, 12817, 13181, 13530, 13863, 14195, 14799, 15362, 16382, 16383
      ]
      inverse_gamma_table: [
        0, 327, 511, 713, 928, 1163, 1417, 1693, 1992, 2313, 2654, 3022, 3412, 3827, 4273, 4743, 5241, 5764,
        6318, 6904, 7529, 8193, 8898, 9641, 10432, 11272, 12164, 13119, 14140, 16382, 16383
      ]
    }
  )");
}

}  // namespace rezaz
