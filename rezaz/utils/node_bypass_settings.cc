#include "rezaz/utils/node_bypass_settings.h"

#include <string_view>

#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/system_properties.h"

namespace rezaz {
namespace {

struct Switch {
  bool NodeBypassSettings::* member;
  std::string_view property;
  bool on_with_fake_results;
};

constexpr Switch kSwitches[] = {
    {&NodeBypassSettings::bypass_face_ssd_processor, "vendor.camera.debug.bypass_face_ssd_processor", true},
    {&NodeBypassSettings::bypass_segmentation, "vendor.camera.debug.bypass_segmentation", true},
    {&NodeBypassSettings::bypass_ltm, "vendor.camera.debug.bypass_ltm", true},
    {&NodeBypassSettings::bypass_asd, "vendor.camera.debug.bypass_asd", true},
    {&NodeBypassSettings::bypass_video_bokeh, "vendor.camera.debug.bypass_video_bokeh", true},
    {&NodeBypassSettings::bypass_portrait_blur, "vendor.camera.debug.bypass_portrait_blur", true},
    {&NodeBypassSettings::bypass_facestab, "vendor.camera.debug.bypass_facestab", true},
    {&NodeBypassSettings::bypass_rectiface, "vendor.camera.debug.bypass_rectiface", false},
    {&NodeBypassSettings::bypass_blending, "vendor.camera.debug.bypass_blending", false},
    {&NodeBypassSettings::bypass_blur_refinement, "vendor.camera.debug.bypass_blur_refinement", false},
    {&NodeBypassSettings::bypass_autocal, "vendor.camera.debug.bypass_autocal", false},
    {&NodeBypassSettings::bypass_eis, "vendor.camera.debug.bypass_eis", false},
    {&NodeBypassSettings::bypass_format_convert, "vendor.camera.debug.bypass_format_convert", false},
    {&NodeBypassSettings::bypass_ml_aligner, "vendor.camera.debug.bypass_ml_aligner", false},
    {&NodeBypassSettings::bypass_ml_pdaf, "vendor.camera.debug.bypass_ml_pdaf", true},
    {&NodeBypassSettings::bypass_eaf_algo, "vendor.camera.debug.bypass_eaf_algo", false},
    {&NodeBypassSettings::bypass_ae, "vendor.camera.debug.bypass_ae", true},
};

}  // namespace

NodeBypassSettings NodeBypassSettings::FromProperties() {
  NodeBypassSettings settings;
  settings.produce_fake_ml_results = kProduceFakeMlResults.Get();
  for (const auto& [member, property, on_with_fake_results] : kSwitches) {
    settings.*member = GetBoolProperty(property, false) || (on_with_fake_results && settings.produce_fake_ml_results);
  }
  settings.bypass_nibbe_processing = kNibbeProcessingOperationMode.Get() == 0;
  return settings;
}

const NodeBypassSettings& GetNodeBypassSettings() {
  static const NodeBypassSettings settings = NodeBypassSettings::FromProperties();
  return settings;
}

}  // namespace rezaz
