/*
 * Builds the debug switches from properties. A table ties members of the settings to their
 * properties, and one loop fills them in; the switch for fake results is read before the loop, as
 * it can turn on others, and the Nibbe mode is translated after it. Callers get either a fresh
 * reading or the one copy kept for the process.
 */
#include "rezaz/utils/node_bypass_settings.h"

#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

struct Switch {
  bool NodeBypassSettings::* member;
  Property<bool> property;
  bool on_with_fake_results;  // likewise with produce_fake_ml_results
};

// A new switch needs its member and a row here. A member without a row keeps its default unless
// FromProperties() sets it by hand, as it does for produce_fake_ml_results and
// bypass_nibbe_processing.
constexpr Switch kSwitches[] = {
    {&NodeBypassSettings::bypass_face_ssd_processor,
     {"vendor.camera.debug.bypass_face_ssd_processor", false, "no faces are looked for; face detection invents them"},
     true},
    {&NodeBypassSettings::bypass_segmentation,
     {"vendor.camera.debug.bypass_segmentation", false, "no effect: nothing reads it"},
     true},
    {&NodeBypassSettings::bypass_ltm, {"vendor.camera.debug.bypass_ltm", false, "no local tone mapping"}, true},
    {&NodeBypassSettings::bypass_asd, {"vendor.camera.debug.bypass_asd", false, "no scenes are detected"}, true},
    {&NodeBypassSettings::bypass_video_bokeh,
     {"vendor.camera.debug.bypass_video_bokeh", false, "video bokeh leaves pictures as they are"},
     true},
    {&NodeBypassSettings::bypass_portrait_blur,
     {"vendor.camera.debug.bypass_portrait_blur", false, "the portrait preview is not blurred"},
     true},
    {&NodeBypassSettings::bypass_facestab,
     {"vendor.camera.debug.bypass_facestab", false, "faces are not stabilised"},
     true},
    {&NodeBypassSettings::bypass_rectiface,
     {"vendor.camera.debug.bypass_rectiface", false, "faces are not rectified"},
     false},
    {&NodeBypassSettings::bypass_blending,
     {"vendor.camera.debug.bypass_blending", false, "no effect: nothing reads it"},
     false},
    {&NodeBypassSettings::bypass_blur_refinement,
     {"vendor.camera.debug.bypass_blur_refinement", false, "blur is not refined"},
     false},
    {&NodeBypassSettings::bypass_autocal,
     {"vendor.camera.debug.bypass_autocal", false, "cameras are not calibrated against each other"},
     false},
    {&NodeBypassSettings::bypass_eis, {"vendor.camera.debug.bypass_eis", false, "no electronic stabilisation"}, false},
    {&NodeBypassSettings::bypass_format_convert,
     {"vendor.camera.debug.bypass_format_convert", false, "no effect: nothing reads it"},
     false},
    {&NodeBypassSettings::bypass_ml_aligner,
     {"vendor.camera.debug.bypass_ml_aligner", false, "no effect: nothing reads it"},
     false},
    {&NodeBypassSettings::bypass_ml_pdaf,
     {"vendor.camera.debug.bypass_ml_pdaf", false, "no effect: nothing reads it"},
     true},
    {&NodeBypassSettings::bypass_eaf_algo,
     {"vendor.camera.debug.bypass_eaf_algo", false, "no encoder-aware filtering"},
     false},
    {&NodeBypassSettings::bypass_ae,
     {"vendor.camera.debug.bypass_ae", false, "exposure's machine learning does not run"},
     true},
};

}  // namespace

NodeBypassSettings NodeBypassSettings::FromProperties() {
  NodeBypassSettings settings;
  settings.produce_fake_ml_results = kProduceFakeMlResults.Get();
  for (const auto& [member, property, on_with_fake_results] : kSwitches) {
    // Fake results can only add bypasses: with them on, bypass_ltm is true even if its own
    // property is false, while bypass_eis still follows its property alone.
    settings.*member = property.Get() || (on_with_fake_results && settings.produce_fake_ml_results);
  }
  // The property holds a mode, not a flag: 0 bypasses, while 2, like any other value but 0, does
  // not.
  settings.bypass_nibbe_processing = kNibbeProcessingOperationMode.Get() == 0;
  return settings;
}

const NodeBypassSettings& GetNodeBypassSettings() {
  // Built once, by the first caller; C++ makes others that come at the same time wait until it is
  // done.
  static const NodeBypassSettings settings = NodeBypassSettings::FromProperties();
  return settings;
}

}  // namespace rezaz
