/*
 * Turns the noise tuning of a sensor into a slope and an intercept per channel for the gains of
 * one frame. The block is checked first for its type, its parts, its enable flag and at least four
 * values in each list, and the first failed check decides the error. Only then are the
 * coefficients computed, in single precision.
 */
#include "rezaz_iq/z3_shared/noise_model.h"

#include <algorithm>
#include <cmath>

#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/protos/hyper/noise_profile_param.pb.h"

namespace rezaz {

StatusOr<NoiseModelCoefficients> ComputeNoiseModel(const TuningBlock& tuning_block, const NoiseModelGains& gains) {
  constexpr int kChannels = 4;
  const auto* tuning = IspTuningBlock<zeruzeve::NoiseProfileTuning>::GetTuningProto(tuning_block);
  if (tuning == nullptr) return InvalidArgumentError("Invalid TuningBlock: Noise Profile!");
  if (!tuning->has_dynamic_param())
    return InvalidArgumentError("Tuning data (Noise Profile) doesn't have dynamic info.");
  if (!tuning->has_static_param()) return InvalidArgumentError("Tuning data (Noise Profile) doesn't have static info.");
  if (!tuning->enable()) return InvalidArgumentError("Tuning data (Noise Profile) is not enabled.");
  const zeruzeve::NoiseModel& model = tuning->dynamic_param().noise_model();
  // The shortest of the four lists decides, so the loop below can index them all. Values beyond
  // the fourth are ignored.
  if (std::min({model.gradient_slope_size(), model.offset_slope_size(), model.gradient_intercept_size(),
                model.offset_intercept_size()}) < kChannels) {
    return InvalidArgumentError("Tuning data (Noise Profile) doesn't have values for four channels.");
  }

  const auto analog = static_cast<float>(gains.sensor_analog_gain);
  const auto sensor_digital = static_cast<float>(gains.sensor_digital_gain);
  const auto isp_digital = static_cast<float>(gains.isp_digital_gain);
  const float digital = sensor_digital * isp_digital;
  const float total = analog * sensor_digital * isp_digital;
  NoiseModelCoefficients noise;
  for (int i = 0; i < kChannels; ++i) {
    // Digital gain scales the signal and its noise alike, so it enters the slope once and the
    // intercept squared. The offset terms are not multiplied by the analog gain.
    noise.slope[i] = std::fma(model.gradient_slope(i), total, model.offset_slope(i) * digital);
    noise.intercept[i] =
        std::fma(model.gradient_intercept(i), analog * analog, model.offset_intercept(i)) * (digital * digital);
  }
  return noise;
}

}  // namespace rezaz
