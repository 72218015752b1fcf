#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/exposure_loop.h"
#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/exposure_program.h"
#include "platform/algorithms/z3a/lasting_skin.h"
#include "platform/algorithms/z3a/lead_lens.h"
#include "platform/algorithms/z3a/precapture.h"
#include "platform/algorithms/z3a/shot_log.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "platform/thread/mutex.h"

namespace rezaz::z3a {

// The exposure of one camera. Each measured frame says, with the exposure that it really had, which total exposure the
// scene wants, and the result goes there. So the sensor's delay slows the loop down but cannot make it swing, and
// nothing that happened before leads it astray.
//
// A scene needs one exposure by its own light and another by that of the LED. Each request gets the one for the light
// that its frame will have, and remembers which, so that the frame's statistics correct that one alone. Neither has to
// be undone when the light goes.
//
// Thread-safe: the node for tone-mapping exposures shares the instance with the exposure node.
class AutoExposure final : public AeInterface {
 public:
  static constexpr int32_t kBaseIso = 100;
  static constexpr int32_t kCompensationStepsPerStop = 6;
  static constexpr int32_t kMaxCompensation = 12;  // steps, either way

  // The APEX brightness value of a scene that needs this total exposure.
  static float BrightnessValue(double total_ms, double aperture);

  // The total exposure that would have made the frame as bright with another f-number than its own.
  static double TotalThrough(double aperture, const rezaz_api::SensorPerFrameProperties& frame);

  // What the scene needs by the light of the LED. Until a frame has told, as for a subject near by, which gets 400 lux:
  // the preview begins dark rather than white, and a dark frame tells at once by how much.
  struct LitExposure {
    double total = 55;  // ms times gain
    float milliamps = 200;
    double missing_white = 0;  // as Scene::missing_white, by the picture alone
    bool converged = false;    // the last frame with that light was exposed well, or as well as the sensor can
  };

  // What the scene needed where the torch went on.
  struct TorchExposure {
    double total_before;          // by its own light
    double white_by_light;        // likewise
    std::optional<double> total;  // with the torch, once a frame has told
  };

  // What is known of a scene. It outlasts a session, and serves the other lenses of a logical camera.
  struct Scene {
    // Forgets what the frames have told so far, but for the exposure, which becomes a guess.
    void ExpectOtherLight() {
      usual.most_compensation = 0;
      meter = {};
      loop = {};
      scene_total.reset();
      white_by_light = 0;
      total_for_faces = {};
    }

    UsualExposure usual;  // which these two find out
    ExposureMeter meter;
    ExposureLoop loop;
    double missing_white = 0;             // stops by which tone mapping is to brighten the picture
    double white_by_light = 0;            // the same by the light on the phone alone; below 0 for what is grey
    LastingSkin<double> total_for_faces;  // which shows skin well
    double total_with_faces = 0;          // which the last view with faces needed
    std::optional<double> scene_total;  // what would bring the last measured frame without the LED to the target level
    std::optional<double> total_in_unit_light;  // the same if one unit of light fell on the phone, as its sensor counts
    LitExposure lit;
    std::optional<TorchExposure> torch;  // while the application has it on
    bool torch_fails = false;            // the last measured frame was to have its light, and had none
    Precapture precapture;

    // The last that was detected. It is kept, since an exposure that suits it hides the bands from the detector.
    std::optional<int32_t> mains_hz;
  };

  explicit AutoExposure(std::shared_ptr<LeadLens<Scene>> lead_lens) : lead_lens_(std::move(lead_lens)) {}

  Status ConfigureForSession(const AeRequirements& config) override;
  StatusOr<std::vector<AeControllerResult>> Process(const AeControllerInput& input, ResultMetadata metadata) override;
  StatusOr<std::vector<ZovaAeOutput>> ProcessMl(const AeMlInput& input) override;
  void Flush(uint32_t camera_id) override;
  void ReleaseCamera(uint32_t camera_id) override;
  StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAeInstance(uint32_t camera_id) override;

 private:
  struct Request;

  struct Session {
    ExposureProgram program;
    AeStatsConfig stats_config;
    bool limits_ois_angle = false;
    CameraPosition position = CameraPosition::kRear;
    bool has_flash = true;
    int32_t most_flash_strength = 0;   // of android.flash.strengthLevel
    double aperture = 2;               // f-number, of all exposures here; a frame by hand may have another
    std::span<const float> apertures;  // that the lens has besides; empty: none
    Point array_origin;                // where the sensor's output begins in the active array
    Point binning{1, 1};               // active-array pixels for one of the output

    Scene scene;
    std::optional<int64_t> unseen_until;  // the last frame for which another lens knew the scene
    ShotLog shots;
    std::optional<double> brightness_total;     // as Scene::scene_total, but of all in view and of any exposure
    std::optional<ExposureConfig> last_result;  // whoever chose it
  };

  Request ReadRequest(const AeControllerInput& input) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  RectF FindShownArea(const AeControllerInput& input) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void AimHistogram(const AeControllerInput& input) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Meter(const AeControllerInput& input, const Request& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FollowWhite(const Shot& shot, double measured_total, const MeterReading& reading, const Request& request,
                   const AmbientLightData& data) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FollowManual(const Shot& shot, double measured_total, const MeterReading& reading)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FollowLit(const Shot& shot, double measured_total, const MeterReading& reading, const Request& request)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void PlanShot(const AeControllerInput& input, const Request& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FollowAmbientLight(const AmbientLightData& data) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  double FindTotalWithoutTorch() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void SwitchTorch(const Request& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  ExposureConfig ExposeManually(const CameraMetadata* settings, const Request& request) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  ExposureConfig ExposeAutomatically(const Request& request) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  double FindLedShare() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  double FindMissingWhite() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool NeedsFlash(const Request& request) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool HasSettled() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint8_t GetState(const Request& request) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  static void EchoControls(const Request& request, const CameraMetadata* settings, ResultMetadata metadata);
  AeControllerResult MakeResult(const ExposureConfig& exposure, const Request& request, int64_t frame_number) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::shared_ptr<LeadLens<Scene>> lead_lens_;
  platform::Mutex mutex_;
  std::optional<Session> session_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz::z3a
