#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/illuminant_locus.h"
#include "platform/algorithms/z3a/lead_lens.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"

namespace rezaz::z3a {

// The white balance of one camera. It looks for the light that makes most of the scene grey, and follows it a tenth of
// the way each frame.
class AutoWhiteBalance final : public AwbInterface {
 public:
  // Asked when a session brings no calibration of its own.
  using CalibrationSource = std::function<std::vector<WhiteBalanceCalibration>(const ModuleSpec& module)>;

  // The light of a scene, whichever lens looks at it.
  struct Light {
    float kelvin = 0;
    float red = 1;   // a lens's gain, over what it needs at that temperature
    float blue = 1;  // a lens's gain, over what it needs at that temperature
    bool converged = false;
  };

  AutoWhiteBalance(CalibrationSource calibration, std::shared_ptr<LeadLens<Light>> lead_lens)
      : calibration_(std::move(calibration)), lead_lens_(std::move(lead_lens)) {}

  Status ConfigureForSession(const AwbRequirements& config) override;
  StatusOr<std::vector<AwbControllerResult>> Process(const AwbControllerInput& input, ResultMetadata metadata) override;

  // Nothing is pending between frames.
  void Flush(uint32_t) override {}
  void ReleaseCamera(uint32_t) override {}

 private:
  struct Session {
    IlluminantLocus locus;
    AwbStatsConfig stats_config;
    WhiteBalanceConfig min_gains;
    WhiteBalanceConfig max_gains;
    WhiteBalanceConfig gains;       // as found by itself, from which it goes on
    WhiteBalanceConfig last_gains;  // of the last result, whoever chose them
    bool measured = false;
    bool converged = false;
  };

  WhiteBalanceConfig Limit(const WhiteBalanceConfig& gains) const;
  Light DescribeLight() const;
  void Adopt(const Light& light);
  void FollowScene(const AwbControllerInput& input);

  const CalibrationSource calibration_;
  const std::shared_ptr<LeadLens<Light>> lead_lens_;
  std::optional<Session> session_;
};

}  // namespace rezaz::z3a
