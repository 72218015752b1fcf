#pragma once

#include <atomic>
#include <bitset>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/exposure_loop.h"
#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/algorithms/z3a/exposure_program.h"
#include "platform/algorithms/z3a/flash_sequence.h"
#include "platform/algorithms/z3a/lead_lens.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "platform/thread/mutex.h"

namespace rezaz::z3a {

// The exposure of one camera. Each measured frame says, with the exposure that it really had, which total exposure the
// scene wants, and the result moves a part of the way there. So the sensor's delay slows the loop down but cannot make
// it overshoot, and nothing that happened before leads it astray. Thread-safe: the node for tone-mapping exposures
// shares the instance with the exposure node.
class AutoExposure final : public AeInterface {
 public:
  static constexpr int32_t kBaseIso = 100;
  static constexpr int32_t kCompensationStepsPerStop = 6;
  static constexpr int32_t kMaxCompensation = 12;  // steps, either way

  struct Precapture {
    int64_t trigger_frame = -1;
    int frames_left = 0;
    FlashSequence flash;
    // As in Scene, by the light of the flash.
    double total = 0;
    std::optional<double> scene_total;
  };

  // What is known of a scene. It outlasts a session, and serves the other lenses of a logical camera.
  struct Scene {
    double total = 10 * 8;              // ms times gain; what it needs, without the request's compensation
    std::optional<double> scene_total;  // what would bring the last measured frame to the target level
    bool converged = false;             // that frame was exposed well, or as well as the sensor can
    Precapture precapture;

    // The last that was detected. It is kept, since an exposure that suits it hides the bands from the detector.
    std::optional<int32_t> mains_hz;
  };

  // In ms times gain, of the latest result of any instance; 0: there is none.
  static inline std::atomic<double> latest_total = 0;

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
    bool has_flash = true;
    double aperture = 2;  // f-number
    Point array_origin;   // where the sensor's output begins in the active array
    Point binning{1, 1};  // active-array pixels for one of the output

    Scene scene;
    ExposureLoop loop;
    int64_t trigger_frame = -1;                 // of the latest precapture that this lens has seen
    std::optional<double> brightness_total;     // as Scene::scene_total, but also of frames exposed by the application
    std::optional<ExposureConfig> last_result;  // whoever chose it
    std::bitset<64> exposed_manually;           // by the last digits of the frame's number
    std::bitset<64> shows_pattern;              // of the sensor, in place of the scene; the same
    bool flash_was_automatic = false;           // by the mode of the last request
    int64_t last_sequence_frame = -1;           // up to it, a flash sequence may have lit them
    int flash_length = 0;                       // frames for which it has fired
    int64_t last_flash_frame = -1;              // up to it, a flash may have lit those that no torch did
  };

  Request ReadRequest(const AeControllerInput& input) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void NoticeFlash(const AeControllerInput& input) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  RectF FindShownArea(const AeControllerInput& input) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Meter(const AeControllerInput& input, const Request& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  ExposureConfig ExposeManually(const CameraMetadata* settings, const Request& request) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  ExposureConfig ExposeAutomatically(const Request& request) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool NeedsFlash(const Request& request) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void AdvancePrecapture(const Request& request, int64_t frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void SuitMainFlash() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint8_t GetState(const Request& request) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  static void EchoControls(const Request& request, const CameraMetadata* settings, ResultMetadata metadata);
  AeControllerResult MakeResult(const ExposureConfig& exposure, const Request& request, int64_t frame_number) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::shared_ptr<LeadLens<Scene>> lead_lens_;
  platform::Mutex mutex_;
  std::optional<Session> session_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz::z3a
