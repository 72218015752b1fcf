// Tells nodes and controllers, frame by frame, whether a feature must slow down or stop to save power and heat. Nodes
// ask through their EffectivePowerMode.
//
//   if (throttle.GetThrottleDecision({camera, ThrottleFeature::kSegmentation, mode, frame_number}).IsBypass()) ...
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/core/data_types/app_config_hints.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

class CameraMetadata;
struct ExposureConfig;

enum class ThrottleFeature : uint32_t {
  kNone = 0,
  kFaceDetection = 1,
  kGlobalFrameRate = 2,
  kThreeA = 3,
  kAeAwbStats = 4,
  kLocalToneMapping = 5,
  kTnrDenoise = 6,
  kTnrStats = 7,
  kIppGaussianPyramid = 8,
  kSegmentation = 9,
  kMulticlassSegmentation = 10,
  kDavad = 11,
  kAdaptiveStream = 12,
  kFrontEndPowerSaveMode = 13,
  kMurlaneMulticamSync = 14,
  kRectifaceMesh = 15,
  kAeStats = 16,
  kAwbStats = 17,
  kSlc = 18,
  kMulticam = 19,
  kRemosaic = 20,
  kLdaf = 21,
  kPhaseDetection = 22,
  kVideoBokeh = 23,
  kRoiTracker = 24,
  kBlurRefinement = 25,
  kBlending = 26,
  kAeFlickerDetection = 27,
  kAeQuillmarkMotionCalculation = 28,
  kAeDidoroviz = 29,
  kAeDebugData = 30,
  kAeMotionCalculation = 31,
  kAeFlashLed = 32,
  kHighPowerSensorMode = 33,
};

std::string_view ThrottleFeatureToString(ThrottleFeature feature);

class ThrottleDecision {
 public:
  enum class Kind { kNoThrottle, kBypass, kBypassSlc, kFrameRateLimit, kNoOp };

  static constexpr ThrottleDecision NoThrottle() { return {}; }
  static constexpr ThrottleDecision Bypass() { return {Kind::kBypass, 0}; }        // skip the feature for this frame
  static constexpr ThrottleDecision BypassSlc() { return {Kind::kBypassSlc, 0}; }  // stay out of the system-level cache
  static constexpr ThrottleDecision FrameRateLimit(float fps) { return {Kind::kFrameRateLimit, fps}; }
  static constexpr ThrottleDecision NoOp() { return {Kind::kNoOp, 0}; }  // the controller has no rule for the feature

  constexpr ThrottleDecision() = default;

  Kind kind() const { return kind_; }
  bool IsBypass() const { return kind_ == Kind::kBypass; }
  bool IsBypassSlc() const { return kind_ == Kind::kBypassSlc; }
  std::optional<float> frame_rate_limit() const {
    return kind_ == Kind::kFrameRateLimit ? std::optional(fps_) : std::nullopt;
  }

  friend bool operator==(const ThrottleDecision&, const ThrottleDecision&) = default;

 private:
  constexpr ThrottleDecision(Kind kind, float fps) : kind_(kind), fps_(fps) {}

  Kind kind_ = Kind::kNoThrottle;
  float fps_ = 0;
};

// "bypass", "at 15fps"
std::ostream& operator<<(std::ostream& out, const ThrottleDecision& decision);

struct ThrottleQuery {
  CameraId camera_id;
  ThrottleFeature feature = ThrottleFeature::kNone;
  PowerMode thermal_status = PowerMode::kNormal;  // of the asking node
  int64_t frame_number = 0;                       // for the log

  // Either may be null; rules that need it then do not apply.
  const CameraMetadata* request_metadata = nullptr;
  const ExposureConfig* exposure_data = nullptr;
};

// What the rules need to know of a session's streams.
struct PowerThrottleStreamConfig {
  float min_fps = 0;
  float max_fps = 0;
  bool has_preview_stream_only = false;
  bool video_conferencing_mode = false;
  bool single_small_stream = false;  // the only output is at most 1280 x 720
};

// One per device. Thread-safe.
class PowerThrottleController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kPowerThrottle;

  // For every camera of a session that is configured. The parameters may be null.
  virtual void UpdateConfig(const CameraId& camera, const PowerThrottleStreamConfig& config,
                            const CameraMetadata* session_parameters) = 0;

  // What the system's configuration asks for the running application, as far as this device follows it.
  virtual AppConfigHints GetExternalAppHints(const CameraId& camera) = 0;

  virtual ThrottleDecision GetThrottleDecision(const ThrottleQuery& query) = 0;
};

}  // namespace rezaz
