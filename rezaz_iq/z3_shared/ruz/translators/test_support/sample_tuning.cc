#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

#include <algorithm>
#include <string>

#include <fmt/format.h>
#include <google/protobuf/stubs/logging.h>
#include <google/protobuf/text_format.h>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/protos/blc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/clut_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/disparity_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/dmsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/dpc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/edgedet_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/hqdns_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_stats_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_delta_y_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/nfltr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/nsmix_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/prc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/rgb_yuv_conversion_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/sensor_gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/sharp_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/skind_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/snadd_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/stk_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_sharpener_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"

namespace rezaz {
namespace {

using namespace zeruzeve::brackenfold;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using Edit = std::function<void(Message&)>;

void ClearNamedLists(const Message& changes, Message& message) {
  std::vector<const FieldDescriptor*> fields;
  changes.GetReflection()->ListFields(changes, &fields);
  for (const FieldDescriptor* field : fields) {
    if (field->is_repeated()) {
      message.GetReflection()->ClearField(&message, field);
    } else if (field->message_type() != nullptr) {
      ClearNamedLists(changes.GetReflection()->GetMessage(changes, field),
                      *message.GetReflection()->MutableMessage(&message, field));
    }
  }
}

void Change(Message& message, std::string_view text) {
  const std::unique_ptr<Message> changes(message.New());
  const google::protobuf::LogSilencer no_warnings_of_deprecated_fields;
  CHECK(google::protobuf::TextFormat::ParseFromString(std::string(text), changes.get())) << text;
  ClearNamedLists(*changes, message);
  message.MergeFrom(*changes);
}

template <typename Tuning>
Tuning Enabled(std::string_view statics = "", std::string_view dynamic = "") {
  Tuning tuning;
  Change(tuning, StrCat("enable: true static_param {", statics, "} dynamic_param {", dynamic, "}"));
  return tuning;
}

// The text of a list.
std::string Evenly(std::string_view name, int count, float first, float step = 0) {
  std::string text;
  for (int i = 0; i < count; ++i) text += fmt::format(" {}: {} ", name, first + i * step);
  return text;
}

LscTuning SampleLsc() {
  IspLscTuningBlock block;
  CHECK(block.ResizeLscTables({33, 25}).ok());
  return block.message();
}

HqdnsTuning SampleHqdns() {
  return Enabled<HqdnsTuning>("", R"(
    shading_param_a: 2.44140625 std_factor_r: 1.375 std_factor_g: 1 std_factor_b: 1.375
    std_lut_y: [0.0005, 0.0015, 0.002, 0.0027, 0.0039, 0.0049, 0.0068, 0.0095]
    std_lut_c: [0.0005, 0.0015, 0.002, 0.0027, 0.0039, 0.0049, 0.0068, 0.0095]
    slope_est_support: 8 slope_thresh_low: 8 slope_thresh_high: 64 residual_coring_reduce: 16 residual_limit_reduce: 128
    g_lpf_for_g_denoise: 3 rb_lpf_for_g_denoise: 4 g_lpf_for_rb_denoise: 4 rb_lpf_for_rb_denoise: 4
    thres_low_g: 19 thres_high_g: 16 thres_low_r: 77 thres_high_r: 64 thres_low_b: 77 thres_high_b: 64
    return_noise_r_factor: 16 return_noise_g_factor: 16 return_noise_b_factor: 16
    return_noise_limit_r: 64 return_noise_limit_g: 64 return_noise_limit_b: 64
  )");
}

ZtnrTuning SampleZtnr() {
  constexpr std::string_view kStatic = R"(
    enable_inpainting: true enable_zero_motion_vector_check: true enable_mvlpf: true
    num_pyramid_levels: 5 enable_luma_levels: [true, true, true, true, true]
  )";
  constexpr std::string_view kDynamic = R"(
    min_curr_weights: [0.4, 0.4, 0.5, 0.5, 0.5] chroma_min_curr_weight: 0.5
    noise_factors: [1, 0.5, 0.5, 0.25, 0.25] chroma_noise_factor: 0.25
    c_middle: 16 alignment_error_multiplier: 0.8 aliasing_flat_shift_threshold: 0.1172
    valid_gradient_intensity: 0.03125 matching_error_weighting: 0.375656 zero_motion_vector_sensitivity: 1
    motion_sigmoid_slope_denominator: 0.125 motion_penalty_strength: 1
    noise_scale: 1 radial_gain: 1 mvlpf_strength: 0.5 mvlpf_diff_thresholds: [4, 8, 16]
  )";
  return Enabled<ZtnrTuning>(kStatic, StrCat(kDynamic, Evenly("noise_scale_gains", 32, 1)));
}

ZtnrSharpenerTuning SampleSharpener() {
  std::string dynamic = R"(
    soft_clip_strength: 0.0625 noise_model_luma_strengths: [0.0625, 0.0625, 0.0625]
    curve_lut_spec_l1: [8, 31, 64, 128, 62] curve_lut_spec_l2: [6, 41, 64, 128, 61]
    curve_lut_spec_l3: [6, 41, 64, 128, 62]
  )";
  for (int level = 1; level <= 3; ++level) {
    dynamic += Evenly(StrCat("noise_model_lut_level_", level, "_y"), 9, 0.125f) +
               Evenly(StrCat("noise_model_radial_gain_lut_level_", level), 9, 0.25f) +
               Evenly(StrCat("radial_sharpening_gain_lut_level_", level), 9, 0.25f);
  }
  return Enabled<ZtnrSharpenerTuning>("", dynamic);
}

struct Sample {
  template <typename Tuning>
  Sample(const Tuning& tuning)
      : name(Tuning::descriptor()->name()), make_block([tuning](const Edit& edit) {
          auto block = MakeTuningBlock(tuning);
          edit(block->message());
          return block;
        }) {}

  std::string_view name;
  std::function<std::shared_ptr<const TuningBlock>(const Edit&)> make_block;
};

const std::vector<Sample>& Samples() {
  static const std::vector<Sample> samples = {
      MakeDefaultBlcTuning(),
      MakeDefaultClutTuning(),
      MakeDefaultDisparityTuning(),
      MakeDefaultDmscTuning(),
      MakeDefaultDpcTuning(),
      Enabled<EdgedetTuning>(),
      MakeDefaultGammaTuning(),
      SampleHqdns(),
      SampleLsc(),
      Enabled<LscStatsTuning>("lsc_stats_dark_threshold: 64 lsc_stats_saturation_threshold: 30000 "
                              "luma_coeff_r: 0.25 luma_coeff_gr: 0.25 luma_coeff_gb: 0.25 luma_coeff_b: 0.25"),
      MakeDefaultLtmTuning(),
      Enabled<LtmDeltaYTuning>("lut_size: 2 input_space: GAMMA22 post_ltm_curve: GAMMA22_CURVE", Evenly("lut", 8, 0)),
      Enabled<NfltrTuning>(),
      MakeDefaultNsmixTuning(),
      MakeDefaultPrcTuning(),
      MakeDefaultRgbYuvConversionTuning(),
      Enabled<SensorGammaTuning>("", Evenly("gamma_y", 129, 0, 1.0f / 128)),
      MakeDefaultSharpTuning(),
      Enabled<SkindTuning>(),
      MakeDefaultSnaddTuning(),
      MakeDefaultStkTuning(),
      SampleZtnr(),
      SampleSharpener(),
  };
  return samples;
}

}  // namespace

std::vector<std::string_view> SampleBlockNames() {
  std::vector<std::string_view> names;
  for (const Sample& sample : Samples()) names.push_back(sample.name);
  return names;
}

std::shared_ptr<TuningBundle> MakeSampleTuningBundle() {
  auto bundle = std::make_shared<TuningBundle>();
  for (const Sample& sample : Samples()) bundle->AddBlock(sample.make_block([](Message&) {}));
  return bundle;
}

std::shared_ptr<const TuningBlock> SampleBlock(std::string_view name, std::string_view changes) {
  return EditedSampleBlock(name, [&](Message& message) { Change(message, changes); });
}

std::shared_ptr<const TuningBlock> EditedSampleBlock(std::string_view name, const Edit& edit) {
  const auto sample = std::ranges::find(Samples(), name, &Sample::name);
  CHECK(sample != Samples().end()) << "No block is named " << name;
  return sample->make_block(edit);
}

}  // namespace rezaz
