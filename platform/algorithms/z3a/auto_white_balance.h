#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/illuminant_locus.h"
#include "platform/algorithms/z3a/lead_lens.h"
#include "platform/algorithms/z3a/light_finder.h"
#include "platform/algorithms/z3a/shot_log.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"

namespace rezaz::z3a {

// The white balance of one camera. Its gains glide to the light that LightFinder finds, and leap there when the torch
// goes on or off. There are two sets of them, with the LED's light and without, so that the right one stands ready when
// the LED goes off. Until a frame has shown the scene with the LED, its gains follow from how much of the light
// exposure expects of it.
class AutoWhiteBalance final : public AwbInterface {
 public:
  // Asked when a session brings no calibration of its own.
  using CalibrationSource = std::function<std::vector<WhiteBalanceCalibration>(const ModuleSpec& module)>;

  // How bright the scene was when the torch went on: by its own light, and by the LED's. Known while that burns, if the
  // scene was seen before.
  struct TorchLight {
    float scene;
    float led;
  };

  struct Light {
    Illuminant scene;
    std::optional<Illuminant> lit;  // with that of the LED, as frames have shown it
    bool has_torch = false;         // the last frame that white balance went by
    std::optional<TorchLight> torch_light;
    LightFinder::Findings findings;  // where it comes from
    bool converged = false;
  };

  AutoWhiteBalance(CalibrationSource calibration, std::shared_ptr<LeadLens<Light>> lead_lens)
      : calibration_(std::move(calibration)), lead_lens_(std::move(lead_lens)) {}

  Status ConfigureForSession(const AwbRequirements& config) override;
  StatusOr<std::vector<AwbControllerResult>> Process(const AwbControllerInput& input, ResultMetadata metadata) override;

  // Nothing is pending between frames.
  void Flush(uint32_t) override {}
  // What was found with this lens ends with its session; the next one may begin elsewhere.
  void ReleaseCamera(uint32_t camera_id) override { lead_lens_->Forget(camera_id); }

 private:
  struct Session {
    IlluminantLocus locus;
    LightFinder finder;
    WhiteBalanceConfig led_gains;  // for the LED's light alone
    int batch_size;                // frames that get the same gains
    AwbStatsConfig stats_config;
    WhiteBalanceConfig min_gains;
    WhiteBalanceConfig max_gains;
    float aperture = 2;  // f-number
    CameraPosition position = CameraPosition::kRear;
    WhiteBalanceConfig gains;                     // for the scene's own light, whatever the application chooses
    std::optional<WhiteBalanceConfig> lit_gains;  // with the LED's light, once a frame has shown it
    WhiteBalanceConfig last_gains;                // of the last result, whoever chose them
    bool wants_torch = false;                     // the latest request, or the last one that was not locked
    bool expects_torch = false;                   // in the next frame: as is wanted, until frames show otherwise
    bool has_torch = false;                       // the last frame that white balance went by
    bool has_looked = false;                      // a frame of this session has told the light
    std::optional<Illuminant> sensed;             // by the spectral sensor, without the LED's light
    bool converged = false;
    int64_t first_frame = 0;               // whose statistics count; older ones may be of another light
    std::optional<float> unlit_luminance;  // of the scene without the LED, until it is known what that adds
    std::optional<TorchLight> torch_light;
    std::shared_ptr<const ShotLog> shots = std::make_shared<ShotLog>();  // the latest that exposure has told
  };

  WhiteBalanceConfig Limit(const WhiteBalanceConfig& gains) const;
  // For the latest request's frame, which is to get that share of its light from the LED.
  WhiteBalanceConfig ChooseGains(float led_share, bool locked) const;
  Light DescribeLight() const;
  void Adopt(const Light& light);
  void NoticeRequest(const AwbControllerInput& input, bool locked);
  // Of the scene and the LED together, when that share comes from the LED.
  Illuminant ExpectLight(float led_share) const;
  void MeasureTorch(float luminance, bool is_washed_out);
  void FollowScene(const AwbControllerInput& input);

  const CalibrationSource calibration_;
  const std::shared_ptr<LeadLens<Light>> lead_lens_;
  std::optional<Session> session_;
};

}  // namespace rezaz::z3a
