/*
 * Turns features and decisions into the words used in the log. GetThrottleDecision in the base
 * class joins both into one line, and the tests compare decisions by the same text, so a changed
 * word here also changes what they expect.
 */
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"

#include <iterator>

namespace rezaz {

std::string_view ThrottleFeatureToString(ThrottleFeature feature) {
  // Indexed by the enum's value, so the names must stay in the order of ThrottleFeature.
  constexpr std::string_view kNames[] = {"none",
                                         "face detection",
                                         "global frame rate",
                                         "3A",
                                         "AE AWB Stats",
                                         "local tone mapping",
                                         "TNR denoise",
                                         "TNR stats",
                                         "IPP Gaussian Pyramid",
                                         "segmentation",
                                         "Multiclass segmentation",
                                         "davad",
                                         "adaptive stream",
                                         "front_end_power_save_mode",
                                         "MurlaneMulticamSync",
                                         "RectifaceMesh",
                                         "ae_stats",
                                         "awb_stats",
                                         "SLC",
                                         "Multicam",
                                         "Remosaic",
                                         "LDAF",
                                         "PhaseDetection",
                                         "VideoBokeh",
                                         "RoiTracker",
                                         "BlurRefinement",
                                         "Blending",
                                         "AE Flicker Detection",
                                         "AE Quillmark Motion Calculation",
                                         "AE Didoroviz",
                                         "AE Debug Data",
                                         "AE Motion Calculation",
                                         "AE Flash LED",
                                         "High Power Sensor Mode"};
  // Compares only the count, 33 + 1 = 34, so swapped names go unnoticed. A feature added after
  // kHighPowerSensorMode needs a name above and its own enumerator here.
  static_assert(std::size(kNames) == static_cast<size_t>(ThrottleFeature::kHighPowerSensorMode) + 1);
  const auto index = static_cast<size_t>(feature);
  // The index is unsigned, so one comparison catches every value outside the table.
  return index < std::size(kNames) ? kNames[index] : "unknown";
}

std::ostream& operator<<(std::ostream& out, const ThrottleDecision& decision) {
  switch (decision.kind()) {
    case ThrottleDecision::Kind::kNoThrottle: return out << "no throttle";
    case ThrottleDecision::Kind::kBypass: return out << "bypass";
    case ThrottleDecision::Kind::kBypassSlc: return out << "bypass SLC";
    // The dereference relies on frame_rate_limit() holding a value for exactly this kind. The
    // stream prints 30.0F as "30", which gives "at 30fps".
    case ThrottleDecision::Kind::kFrameRateLimit: return out << "at " << *decision.frame_rate_limit() << "fps";
    case ThrottleDecision::Kind::kNoOp: return out << "NoOp";
  }
  // Reached only by a value that is no enumerator; nothing is printed then.
  return out;
}

}  // namespace rezaz
