#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/illuminant_locus.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"

namespace rezaz::z3a {

// The white balance of one camera. It looks for the light that makes most of the scene grey, and follows it a tenth of
// the way each frame.
class AutoWhiteBalance final : public AwbInterface {
 public:
  // Asked when a session brings no calibration of its own.
  using CalibrationSource = std::function<std::vector<WhiteBalanceCalibration>(const ModuleSpec& module)>;

  explicit AutoWhiteBalance(CalibrationSource calibration) : calibration_(std::move(calibration)) {}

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
    WhiteBalanceConfig gains;
    bool measured = false;
    bool converged = false;
  };

  WhiteBalanceConfig Limit(const WhiteBalanceConfig& gains) const;
  void FollowScene(const AwbControllerInput& input);

  const CalibrationSource calibration_;
  std::optional<Session> session_;
};

}  // namespace rezaz::z3a
