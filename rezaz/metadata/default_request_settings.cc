// The default requests of camera_characteristics_utils.h.

#include <algorithm>
#include <type_traits>

#include "absl/algorithm/container.h"
#include "rezaz/metadata/camera_characteristics_utils.h"

namespace rezaz {
namespace {

// Also the upper end of the frame rate range that every template asks for, not just the video
// ones.
constexpr int32_t kVideoFps = 30;
// The lower end for preview and stills: with 15 allowed, exposure can last up to about 67 ms in
// the dark, against 33 ms at a fixed 30.
constexpr int32_t kLowLightFps = 15;

// What a template would like; it gets what the camera has.
struct TemplatePreferences {
  // The key for PreferencesOf. The choosing functions also compare it with the manual, still and
  // zero-shutter-lag templates for their special cases.
  RequestTemplate request_template;
  // Copied into the settings as it is, while the focus, frame rate and noise reduction wishes are
  // matched with the camera's lists.
  uint8_t capture_intent;
  uint8_t af_mode;
  int32_t min_fps;
  uint8_t noise_reduction_mode;
  // False takes the first mode the camera lists, which need not be "off".
  bool stabilizes_video;
};

// BuildDefaultRequestMap makes one request for each row, so a row added here also appears in the
// map.
constexpr TemplatePreferences kTemplates[] = {
    {RequestTemplate::kPreview, ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW, ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE,
     kLowLightFps, ANDROID_NOISE_REDUCTION_MODE_FAST, true},
    {RequestTemplate::kStillCapture, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE,
     ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE, kLowLightFps, ANDROID_NOISE_REDUCTION_MODE_HIGH_QUALITY, true},
    {RequestTemplate::kVideoRecord, ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD,
     ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO, kVideoFps, ANDROID_NOISE_REDUCTION_MODE_FAST, false},
    {RequestTemplate::kVideoSnapshot, ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT,
     ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO, kVideoFps, ANDROID_NOISE_REDUCTION_MODE_FAST, false},
    {RequestTemplate::kZeroShutterLag, ANDROID_CONTROL_CAPTURE_INTENT_ZERO_SHUTTER_LAG,
     ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE, kLowLightFps, ANDROID_NOISE_REDUCTION_MODE_ZERO_SHUTTER_LAG, false},
    {RequestTemplate::kManual, ANDROID_CONTROL_CAPTURE_INTENT_MANUAL, ANDROID_CONTROL_AF_MODE_OFF, kVideoFps,
     ANDROID_NOISE_REDUCTION_MODE_FAST, false},
};

// Below the six a template is a video with the preview's focus and stabilisation. Above them it has the manual intent,
// but leaves 3A on.
constexpr TemplatePreferences kTemplateZero = {
    RequestTemplate{0}, ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD, ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE,
    kVideoFps,          ANDROID_NOISE_REDUCTION_MODE_FAST,           true};
// Shared by all values that are neither in the table nor zero, so its request_template may differ
// from the one asked for. It only has to match none of the templates that get special treatment.
constexpr TemplatePreferences kHigherTemplates = {
    RequestTemplate{7}, ANDROID_CONTROL_CAPTURE_INTENT_MANUAL, ANDROID_CONTROL_AF_MODE_AUTO,
    kVideoFps,          ANDROID_NOISE_REDUCTION_MODE_FAST,     false};

// The reference is to a constant with static lifetime, so callers may keep it.
const TemplatePreferences& PreferencesOf(RequestTemplate request_template) {
  const auto found = std::ranges::find(kTemplates, request_template, &TemplatePreferences::request_template);
  if (found != std::end(kTemplates)) return *found;
  return request_template == kTemplateZero.request_template ? kTemplateZero : kHigherTemplates;
}

// An empty list gives a value-initialised T, which is 0 for a mode. Callers thus need no check of
// their own, but cannot tell "none listed" from a listed 0.
template <typename T>
T First(const std::vector<T>& available) {
  return available.empty() ? T{} : available.front();
}

// The identity type keeps wanted out of the deduction, so T comes from the list alone. Without it,
// an Android enumeration constant beside a list of uint8_t would be a conflict and not compile.
template <typename T>
T Prefer(const std::vector<T>& available, std::type_identity_t<T> wanted) {
  return absl::c_linear_search(available, wanted) ? wanted : First(available);
}

// The first mode, but for "off" (0 for all of 3A), which is left to the manual template when there is another.
uint8_t FirstAutomatic(const std::vector<uint8_t>& available, bool is_manual) {
  // Only the first two places count: {0, 1} gives 1, or 0 for the manual template, while {1, 0}
  // gives 1 for both. A lone {0} has no alternative and stays 0.
  return !is_manual && available.size() >= 2 && available[0] == 0 ? available[1] : First(available);
}

uint8_t ChooseAfMode(const std::vector<uint8_t>& available, uint8_t wanted) {
  // With one mode there is nothing to choose, and "off" is taken to be the first in the list.
  if (available.size() < 2 || wanted == ANDROID_CONTROL_AF_MODE_OFF) return First(available);
  // A list that does not start with "off" has its own first choice, which wins over plain AUTO.
  if (wanted == ANDROID_CONTROL_AF_MODE_AUTO && available[0] != ANDROID_CONTROL_AF_MODE_OFF) return available[0];
  // The fallback is AUTO and not the first mode as in Prefer, because the first may be "off":
  // {OFF, AUTO} with CONTINUOUS_PICTURE wanted gives AUTO.
  return absl::c_linear_search(available, wanted) ? wanted : uint8_t{ANDROID_CONTROL_AF_MODE_AUTO};
}

Range<int32_t> ChooseFpsRange(const std::vector<Range<int32_t>>& available, Range<int32_t> wanted) {
  // An exact match is tried over the whole list first, so a wider range that comes earlier cannot
  // win over it.
  if (absl::c_linear_search(available, wanted)) return wanted;
  // The first range that covers the wish is taken, not the narrowest: for [15, 30], the list {[30,
  // 30], [7, 30], [10, 30]} gives [7, 30]. If none covers it, the first range of the list is used.
  const auto covering = std::ranges::find_if(
      available, [&](const Range<int32_t>& range) { return range.min <= wanted.min && range.max >= wanted.max; });
  return covering != available.end() ? *covering : First(available);
}

void ChooseControls(const CameraCharacteristics& camera, const TemplatePreferences& wanted,
                    DefaultRequestSettings& settings) {
  const CameraCharacteristics::Control& available = camera.control;
  const bool is_manual = wanted.request_template == RequestTemplate::kManual;
  const Rect& active_array = camera.sensor.info.active_array_size;
  auto& control = settings.control;

  control.capture_intent = wanted.capture_intent;
  control.mode = FirstAutomatic(available.available_modes, is_manual);
  control.ae_mode = FirstAutomatic(available.ae_available_ae_modes, is_manual);
  control.ae_antibanding_mode = First(available.ae_available_antibanding_modes);
  // Preview asks for [15, 30], and video for a steady [30, 30].
  control.ae_target_fps_range = ChooseFpsRange(available.ae_available_target_fps_ranges, {wanted.min_fps, kVideoFps});
  // The corners are inclusive, hence the minus one: an array of 4000 by 3000 gives 0, 0, 3999,
  // 2999. The last value is the weight, and 0 means that no particular area is metered.
  control.ae_regions = {0, 0, active_array.width() - 1, active_array.height() - 1, 0};
  control.af_mode = ChooseAfMode(available.af_available_af_modes, wanted.af_mode);
  control.af_regions = {0, 0, 0, 0, 0};
  control.awb_mode = FirstAutomatic(available.awb_available_awb_modes, is_manual);
  control.settings_override = Prefer(available.available_settings_overrides, ANDROID_CONTROL_SETTINGS_OVERRIDE_OFF);
  control.effect_mode = First(available.available_effects);
  control.scene_mode = First(available.available_scene_modes);
  control.extended_scene_mode = First(available.available_extended_scene_mode_max_sizes).mode;
  control.video_stabilization_mode = wanted.stabilizes_video ? Prefer(available.available_video_stabilization_modes,
                                                                      ANDROID_CONTROL_VIDEO_STABILIZATION_MODE_ON)
                                                             : First(available.available_video_stabilization_modes);
  // The low end of the range is the least boost the camera offers.
  control.post_raw_sensitivity_boost = available.post_raw_sensitivity_boost_range.min;
  control.enable_zsl = wanted.request_template == RequestTemplate::kStillCapture;
}

void ChooseCaptureSettings(const CameraCharacteristics& camera, DefaultRequestSettings& settings) {
  // Aperture and focal length come from the same lens, so they belong together even if the camera
  // has several.
  const LensDescription lens = First(camera.lens_infos);
  settings.lens.aperture = static_cast<float>(lens.aperture);
  settings.lens.focal_length = static_cast<float>(lens.focal_length);
  // Asked for in every template, the manual one included, unlike video stabilisation.
  settings.lens.optical_stabilization_mode =
      Prefer(camera.lens.info.available_optical_stabilization, ANDROID_LENS_OPTICAL_STABILIZATION_MODE_ON);
  settings.sensor.test_pattern_mode = First(camera.sensor.available_test_pattern_modes);
  // The whole active array, so the default request does not crop.
  settings.scaler.crop_region = camera.sensor.info.active_array_size;
  settings.jpeg.thumbnail_size = First(camera.jpeg.available_thumbnail_sizes);
  settings.statistics.face_detect_mode = First(camera.statistics.info.available_face_detect_modes);
  settings.statistics.hot_pixel_map_mode = First(camera.statistics.info.available_hot_pixel_map_modes);
}

// Only a camera of the full hardware level is sure to have these modes.
void ChooseFullLevelProcessing(const CameraCharacteristics& camera, bool is_still, DefaultRequestSettings& settings) {
  settings.color_correction.mode = ANDROID_COLOR_CORRECTION_MODE_FAST;
  settings.edge.mode = is_still ? ANDROID_EDGE_MODE_HIGH_QUALITY : ANDROID_EDGE_MODE_FAST;
  settings.shading.mode = is_still ? ANDROID_SHADING_MODE_HIGH_QUALITY : ANDROID_SHADING_MODE_FAST;
  settings.tonemap.mode = is_still ? ANDROID_TONEMAP_MODE_HIGH_QUALITY : ANDROID_TONEMAP_MODE_FAST;
  if (!is_still) return;
  // Replaces the FAST mode that ChooseProcessing has already picked, so this function must run
  // after that step.
  settings.hot_pixel.mode = ANDROID_HOT_PIXEL_MODE_HIGH_QUALITY;
  if (absl::c_linear_search(camera.request.available_capabilities, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_RAW)) {
    settings.statistics.lens_shading_map_mode = ANDROID_STATISTICS_LENS_SHADING_MAP_MODE_ON;
  }
}

// The order of the steps matters: the full-level step overwrites the hot pixel mode of a still,
// and the zero-shutter-lag step overwrites the edge mode that the full-level step sets.
void ChooseProcessing(const CameraCharacteristics& camera, const TemplatePreferences& wanted,
                      DefaultRequestSettings& settings) {
  const bool is_still = wanted.request_template == RequestTemplate::kStillCapture;
  settings.color_correction.aberration_mode = Prefer(
      camera.color_correction.available_aberration_modes,
      is_still ? ANDROID_COLOR_CORRECTION_ABERRATION_MODE_HIGH_QUALITY : ANDROID_COLOR_CORRECTION_ABERRATION_MODE_FAST);
  settings.hot_pixel.mode = Prefer(camera.hot_pixel.available_hot_pixel_modes, ANDROID_HOT_PIXEL_MODE_FAST);
  settings.noise_reduction.mode =
      Prefer(camera.noise_reduction.available_noise_reduction_modes, wanted.noise_reduction_mode);
  // The curves matter only in CONTRAST_CURVE mode, which is not selected here. The straight line
  // from (0, 0) to (1, 1) maps each value to itself, a neutral start for an application that
  // switches to that mode.
  if (absl::c_linear_search(camera.tonemap.available_tone_map_modes, ANDROID_TONEMAP_MODE_CONTRAST_CURVE)) {
    const std::vector<PointF> linear = {{0.0f, 0.0f}, {1.0f, 1.0f}};
    settings.tonemap.curve_red = settings.tonemap.curve_green = settings.tonemap.curve_blue = linear;
  }
  if (camera.info.supported_hardware_level == ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_FULL) {
    ChooseFullLevelProcessing(camera, is_still, settings);
  }
  // Comes last, or a full-level camera would be left with FAST for this template.
  if (wanted.request_template == RequestTemplate::kZeroShutterLag &&
      absl::c_linear_search(camera.edge.available_edge_modes, ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG)) {
    settings.edge.mode = ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG;
  }
}

}  // namespace

std::unique_ptr<DefaultRequestSettings> BuildDefaultRequestSettings(const CameraCharacteristics& characteristics,
                                                                    RequestTemplate request_template) {
  const TemplatePreferences& wanted = PreferencesOf(request_template);
  auto settings = std::make_unique<DefaultRequestSettings>();
  // The three functions write different members, so their order is free.
  ChooseControls(characteristics, wanted, *settings);
  ChooseCaptureSettings(characteristics, *settings);
  ChooseProcessing(characteristics, wanted, *settings);
  return settings;
}

// Holds the templates of the table only. Settings for template zero or the higher ones come from
// calling BuildDefaultRequestSettings directly.
DefaultRequestMap BuildDefaultRequestMap(const CameraCharacteristics& characteristics) {
  DefaultRequestMap requests;
  for (const TemplatePreferences& row : kTemplates) {
    requests.emplace(row.request_template, BuildDefaultRequestSettings(characteristics, row.request_template));
  }
  return requests;
}

}  // namespace rezaz
