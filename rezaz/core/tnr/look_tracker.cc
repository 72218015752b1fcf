/*
 * Compares a run's request settings, white balance gains and colour matrix with the latest ones
 * seen, and reports a difference too large to blend across. HasChanged keeps the three apart: one
 * that is missing leaves its older value in place, to be compared when the next arrives. After
 * Reset there is nothing to differ from, so the next run reports no change.
 */
#include "rezaz/core/tnr/look_tracker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"

namespace rezaz {
namespace {

constexpr float kLargestGainStep = 1.05f;
constexpr float kLargestMatrixStep = 0.1f;
constexpr float kLargestFocusStep = 0.25f;  // dioptres: what was sharp stays so
constexpr Tag<float> kToneCurves[] = {ANDROID_TONEMAP_CURVE_RED, ANDROID_TONEMAP_CURVE_GREEN,
                                      ANDROID_TONEMAP_CURVE_BLUE};

// The ratio counts in both directions: 2.0 to 2.08 is small, while 2.0 to 2.2 exceeds the 2.1 that
// is allowed.
bool IsLargeStep(float from, float to) { return std::max(from, to) > kLargestGainStep * std::min(from, to); }

// Dividing by green cancels a common factor: red 2 over green 1 equals red 4 over green 2.
bool HaveOtherColors(const WhiteBalanceConfig& a, const WhiteBalanceConfig& b) {
  // Gains of all channels are brightness, which is followed elsewhere.
  return IsLargeStep(a.r / a.g_even, b.r / b.g_even) || IsLargeStep(a.b / a.g_even, b.b / b.g_even);
}

bool HaveOtherColors(const AwbFrameData& a, const AwbFrameData& b) {
  return !std::ranges::equal(a.GetColorCorrectionTransform().matrix, b.GetColorCorrectionTransform().matrix,
                             [](float x, float y) { return std::abs(x - y) <= kLargestMatrixStep; });
}

// A missing mode compares unequal to the constant and so counts as no curve of its own.
bool HasOwnCurve(const CameraMetadata& settings) {
  return settings.GetFirst<uint8_t>(ANDROID_TONEMAP_MODE) == ANDROID_TONEMAP_MODE_CONTRAST_CURVE;
}

bool LacksShading(const CameraMetadata& settings) {
  return settings.GetFirst<uint8_t>(ANDROID_SHADING_MODE) == ANDROID_SHADING_MODE_OFF;
}

bool LacksSharpening(const CameraMetadata& settings) {
  return settings.GetFirst<uint8_t>(ANDROID_EDGE_MODE) == ANDROID_EDGE_MODE_OFF;
}

// Automatic focus goes in steps that may be blended.
bool AskForOtherFocus(const CameraMetadata& a, const CameraMetadata& b) {
  const auto is_manual = [](const CameraMetadata& settings) {
    return settings.GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE) == ANDROID_CONTROL_AF_MODE_OFF;
  };
  const auto distance = [](const CameraMetadata& settings) {
    return settings.GetFirst<float>(ANDROID_LENS_FOCUS_DISTANCE).value_or(0);
  };
  // Switching between manual and automatic is a change at any distance. Between two manual
  // settings, 1.0 to 1.2 dioptres passes and 1.0 to 1.5 does not; a missing distance counts as 0,
  // which is infinity.
  if (is_manual(a) != is_manual(b)) return true;
  return is_manual(a) && std::abs(distance(a) - distance(b)) > kLargestFocusStep;
}

bool AskForOtherLooks(const CameraMetadata& a, const CameraMetadata& b) {
  if (LacksShading(a) != LacksShading(b) || LacksSharpening(a) != LacksSharpening(b)) return true;
  if (HasOwnCurve(a) != HasOwnCurve(b) || AskForOtherFocus(a, b)) return true;
  if (a.GetFirst<int32_t>(ANDROID_SENSOR_TEST_PATTERN_MODE) != b.GetFirst<int32_t>(ANDROID_SENSOR_TEST_PATTERN_MODE))
    return true;
  // Both have a curve or neither does by now, so testing one side is enough.
  return HasOwnCurve(a) && !std::ranges::all_of(kToneCurves, [&](Tag<float> tag) {
           return std::ranges::equal(a.GetEntryData(tag), b.GetEntryData(tag));
         });
}

}  // namespace

// Must list each tag that the comparisons above read; extend it together with them.
MetadataAccessList LookTracker::GetTags() {
  return MetadataAccessList({ANDROID_SHADING_MODE, ANDROID_TONEMAP_MODE, ANDROID_TONEMAP_CURVE_RED,
                             ANDROID_TONEMAP_CURVE_GREEN, ANDROID_TONEMAP_CURVE_BLUE, ANDROID_SENSOR_TEST_PATTERN_MODE,
                             ANDROID_CONTROL_AF_MODE, ANDROID_LENS_FOCUS_DISTANCE, ANDROID_EDGE_MODE});
}

bool LookTracker::HasChanged(const NodeRun& run) {
  bool has_changed = false;
  const RequestPayload* const request = run.Get(request_);
  if (request != nullptr && request->request_metadata() != nullptr) {
    has_changed |= settings_ != nullptr && AskForOtherLooks(*settings_, *request->request_metadata());
    // Stored whether or not a change was found, so that a lasting new look is reported once, not
    // for each later frame.
    settings_ = request->request_metadata();
  }
  if (const WhiteBalanceConfig* const gains = run.Get(white_balance_)) {
    has_changed |= gains_ && HaveOtherColors(*gains_, *gains);
    gains_ = *gains;
  }
  if (std::shared_ptr<const AwbFrameData> colors = run.GetShared(awb_data_)) {
    has_changed |= colors_ != nullptr && HaveOtherColors(*colors_, *colors);
    colors_ = std::move(colors);
  }
  return has_changed;
}

void LookTracker::Reset() {
  settings_.reset();
  gains_.reset();
  colors_.reset();
}

}  // namespace rezaz
