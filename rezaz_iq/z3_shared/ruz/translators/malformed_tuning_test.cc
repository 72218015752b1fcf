// Tuning comes from files: whatever is in them gives an error or a clamped value, never a crash.
#include <cmath>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/ruz/translators/nfltr_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_test_util.h"

namespace rezaz {
namespace {

using ::testing::AnyOf;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;

// The sample bundle passes untouched, as TheSampleIsAcceptedInSilence shows, so an error that
// comes back is due to the block added here.
Status TranslateWith(std::shared_ptr<const TuningBlock> block) {
  const auto bundle = MakeSampleTuningBundle();
  bundle->AddBlock(std::move(block));
  return TranslateEverything(*bundle);
}

// Every field that is set and no message, at any depth. Lists of messages are left alone.
void ForEachValue(Message& message, const std::function<void(Message&, const FieldDescriptor*)>& visit) {
  // ListFields returns only fields that are set and lists with at least one element. They are
  // gathered before the first visit, so a visitor may shorten a list while the loop runs.
  std::vector<const FieldDescriptor*> fields;
  message.GetReflection()->ListFields(message, &fields);
  for (const FieldDescriptor* field : fields) {
    // Null for numbers, enums, strings and lists of them, so a list counts as one value and the
    // visitor gets it whole.
    if (field->message_type() == nullptr) {
      visit(message, field);
    } else if (!field->is_repeated()) {
      // MutableMessage gives the nested message itself, not a copy, so the visitor's changes end
      // up in the outer tuning.
      ForEachValue(*message.GetReflection()->MutableMessage(&message, field), visit);
    }
  }
}

// The baseline for the other tests: were the sample itself refused, they could not tell a spoiled
// field from a bad sample. The log must stay empty too, so a warning about an accepted value also
// fails here.
TEST(MalformedTuningTest, TheSampleIsAcceptedInSilence) {
  LogCapture log;
  EXPECT_OK(TranslateEverything(*MakeSampleTuningBundle()));
  EXPECT_THAT(log.text(), IsEmpty());
}

TEST(MalformedTuningTest, ABlockOfAnotherType) {
  LogCapture log;
  NfltrGainRegisters out;
  // Called directly, since the wrong block must reach this very translator. The status is matched
  // on the short text, and the two type names are looked for in the log.
  EXPECT_THAT(TranslateNfltr(*SampleBlock("SharpTuning"), {}, &out), IsRefused("Invalid TuningBlock!"));
  EXPECT_THAT(log.text(),
              HasSubstr("type: zeruzeve.brackenfold.SharpTuning, expected: zeruzeve.brackenfold.NfltrTuning"));
}

TEST(MalformedTuningTest, MissingParts) {
  const std::string kRegion = "Tuning data doesn't have region info.";
  const std::string kDynamic = "Tuning data doesn't have dynamic info.";
  const std::string kStatic = "Tuning data doesn't have static info.";
  // The error for a block without either part shows which one is looked for first. The first row
  // reports the region, as TranslateNfltr asks for with kRegionThenStatic; the ClutTuning row
  // reports the static part.
  const struct {
    std::vector<std::string_view> blocks;
    std::string without_both;
    std::string without_dynamic;  // empty: accepted
    std::string without_static;
  } cases[] = {
      {{"BlcTuning", "DisparityTuning", "DmscTuning", "DpcTuning", "EdgedetTuning", "GammaTuning", "NfltrTuning",
        "NsmixTuning", "PrcTuning", "SharpTuning", "SkindTuning", "SnaddTuning", "ZtnrSharpenerTuning"},
       kRegion,
       kRegion,
       kStatic},
      {{"ClutTuning", "HqdnsTuning", "LtmDeltaYTuning", "StkTuning"}, kStatic, kDynamic, kStatic},
      {{"ZtnrTuning"}, kDynamic, kDynamic, kStatic},
      {{"LtmTuning", "RgbYuvConversionTuning"}, kStatic, "", kStatic},
      {{"LscTuning"}, "The size of LSC tables is wrong.", "The size of LSC tables is wrong.", ""},
      {{"LscStatsTuning", "SensorGammaTuning"}, "", "", ""},
  };
  LogCapture log;
  for (const auto& c : cases) {
    for (const std::string_view name : c.blocks) {
      const auto expect = [&](std::vector<std::string> parts, const std::string& error) {
        const Status status = TranslateWith(EditedSampleBlock(name, [&](Message& tuning) {
          // FindFieldByName gives null for an unknown name, which ClearField can't take, so a
          // block added to the table must have both fields, even where it is accepted without
          // them.
          for (const std::string& part : parts)
            tuning.GetReflection()->ClearField(&tuning, tuning.GetDescriptor()->FindFieldByName(part));
        }));
        EXPECT_EQ(status.ok(), error.empty()) << name << " without " << parts[0];
        EXPECT_THAT(std::string(status.message()), HasSubstr(error)) << name;
      };
      expect({"static_param", "dynamic_param"}, c.without_both);
      expect({"dynamic_param"}, c.without_dynamic);
      expect({"static_param"}, c.without_static);
    }
  }
}

TEST(MalformedTuningTest, EveryListThatIsOneShortIsRefused) {
  for (const std::string_view name : SampleBlockNames()) {
    std::vector<const FieldDescriptor*> lists;
    // Only looks at the sample: the block that comes back is dropped. The descriptors outlive it,
    // since they belong to the message type and not to the message.
    EditedSampleBlock(name, [&](Message& tuning) {
      ForEachValue(tuning, [&](Message&, const FieldDescriptor* field) {
        if (field->is_repeated()) lists.push_back(field);
      });
    });
    for (const FieldDescriptor* list : lists) {
      const auto block = EditedSampleBlock(name, [&](Message& tuning) {
        ForEachValue(tuning, [&](Message& owner, const FieldDescriptor* field) {
          // RemoveLast needs an element to remove, and ForEachValue visits no empty list. Each
          // round edits the sample anew, so lists shortened in earlier rounds are whole again.
          if (field == list) owner.GetReflection()->RemoveLast(&owner, field);
        });
      });
      EXPECT_THAT(TranslateWith(block), StatusIs(StatusCode::kInvalidArgument)) << list->full_name();
    }
  }
}

TEST(MalformedTuningTest, ErrorsNameTheirCause) {
  const struct {
    std::string_view block;
    // A list given here replaces the sample's and isn't appended to it: `gamma_g: 1` is expected
    // to be reported as 1 value. The lut_size 1073741826 is 2^30 + 2, whose cube wraps to 8 in 32
    // bits, so a length check on such a product would see only 8 points.
    std::string_view changes;
    std::string error;
  } cases[] = {
      {"BlcTuning", "dynamic_param { offsets_gb: [1, 2, 3] }", "Offsets size is wrong: offsets_r: 64"},
      {"BlcTuning", "dynamic_param { offsets_b: [64, 64, 64, 1024] }", "Black level 1024 leaves no range"},
      {"ClutTuning", "static_param { yuv2rgb { matrix: 1 } }", "invalid yuv2rgb matrix"},
      {"ClutTuning", "static_param { input_lut { enable: true lut: 1 } }", "invalid input lut."},
      {"ClutTuning", "static_param { input_lut { channel_index: -1 } }", "invalid input lut channel index"},
      {"ClutTuning", "dynamic_param { lut_v: 0 }", "invalid UV luts"},
      {"DpcTuning", "dynamic_param { dir_base_thresholds: 1 }", "dpc size is wrong: "},
      {"GammaTuning", "dynamic_param { gamma_g: 1 }", "Gamma size is wrong: 65; gamma_g has 1 values"},
      {"HqdnsTuning", "dynamic_param { std_lut_c: 1 }", "Invalid input lut size"},
      {"HqdnsTuning", "dynamic_param { residual_limit_reduce: 0.5 }", "residual_limit_reduce is invalid."},
      {"LscTuning", "dynamic_param { lsc_tables { width: 17 } }", "The size of LSC tables is wrong."},
      {"LscTuning", "dynamic_param { lsc_tables { lsc_grid_gain_gb: 1 } }", "LscTuning tables have wrong size."},
      {"LtmDeltaYTuning", "static_param { lut_size: 1073741826 }", "Tuning_block has invalid data."},
      {"LtmDeltaYTuning", "static_param { input_space: INPUTSPACE_UNSPECIFIED }", "Tuning_block has invalid data."},
      {"NsmixTuning", "dynamic_param { noise_gain_lut: 1 }", "Noise gain lut size is wrong: 1"},
      {"PrcTuning", "dynamic_param { inner_distance_val_low: 1 }",
       "inner_distance_val_low has 1 values, but needs 20."},
      {"RgbYuvConversionTuning", "static_param { rgb2yuv_offsets: 0 }", "rgb2yuv_offsets has 1 values"},
      {"SensorGammaTuning", "dynamic_param { gamma_y: [0, 1] }", "hardware lut: 2"},
      {"StkTuning", "dynamic_param { vertical_nr: 1 }", "vertical_nr has 1 values"},
      {"ZtnrSharpenerTuning", "dynamic_param { noise_model_lut_level_2_y: 1 }", "Noise model size is wrong: 9 1 9"},
      {"ZtnrTuning", "dynamic_param { mvlpf_diff_thresholds: [1, 2] }", "has wrong size value: 2"},
      {"ZtnrTuning", "static_param { num_pyramid_levels: -7 }", "level is -7"},
  };
  LogCapture log;
  for (const auto& [block, changes, error] : cases)
    EXPECT_THAT(TranslateWith(SampleBlock(block, changes)), IsRefused(error));
}

TEST(MalformedTuningTest, WildNumbersAreClampedOrRefused) {
  LogCapture log;
  for (const std::string_view name : SampleBlockNames()) {
    // NaN makes every ordering comparison false, so it can slip past a clamp written with < and >.
    // 1e30 is finite but far beyond a 32-bit integer, where an unclamped conversion is undefined.
    for (const float wild : {NAN, INFINITY, -INFINITY, 1e30f, -1.0f, 0.0f}) {
      const auto spoil = [&](Message& owner, const FieldDescriptor* field) {
        if (field->cpp_type() != FieldDescriptor::CPPTYPE_FLOAT) return;
        const auto* reflection = owner.GetReflection();
        if (!field->is_repeated()) return reflection->SetFloat(&owner, field, wild);
        // Only every second entry: in a list of five, 0, 2 and 4 turn wild while 1 and 3 keep the
        // sample's values, so wild and ordinary numbers meet as neighbours.
        for (int i = 0; i < reflection->FieldSize(owner, field); i += 2)
          reflection->SetRepeatedFloat(&owner, field, i, wild);
      };
      const auto block = EditedSampleBlock(name, [&](Message& tuning) { ForEachValue(tuning, spoil); });
      // Whether a value is clamped or refused depends on the field, so both pass. Any other code,
      // such as an internal error, fails.
      EXPECT_THAT(TranslateWith(block), AnyOf(IsOk(), StatusIs(StatusCode::kInvalidArgument))) << name << " " << wild;
    }
  }
}

}  // namespace
}  // namespace rezaz
