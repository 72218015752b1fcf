#pragma once

#include <optional>
#include <span>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/calibration_data/calibration_data.h"

namespace rezaz::z3a {

// The colour of a light, whichever sensor sees it.
struct Illuminant {
  float mired = 200;  // 1,000,000 / kelvin of the glowing body that it resembles most
  float green = 0;    // logarithm of how much greener it is than that, as tubes are

  Illuminant operator+(const Illuminant& other) const { return {mired + other.mired, green + other.green}; }
  Illuminant operator-(const Illuminant& other) const { return {mired - other.mired, green - other.green}; }
};

// What makes grey the light that gives a sensor these ratios. Nothing for ratios that no light has.
std::optional<WhiteBalanceConfig> GreyingGains(float r_over_g, float b_over_g);

// The white-balance gains that one sensor needs at each colour temperature, and the way back. Under a glowing body the
// logarithm of a gain is linear in 1 / temperature, so the line is drawn that way through the calibrated lights.
class IlluminantLocus {
 public:
  // Without two usable lights of the module itself, that of a typical sensor, whose gains are equal at 5000 K.
  explicit IlluminantLocus(std::span<const WhiteBalanceCalibration> calibration);

  WhiteBalanceConfig GainsAt(float kelvin) const;

  // There and back without limits. The gains must be positive.
  WhiteBalanceConfig GainsUnder(const Illuminant& illuminant) const;
  Illuminant FindIlluminant(const WhiteBalanceConfig& gains) const;

  // Between 1500 and 15000 K. The gains must be positive.
  float TemperatureOf(const WhiteBalanceConfig& gains) const;

 private:
  struct Light {
    float mired;  // 1,000,000 / kelvin
    float log_red_gain;
    float log_blue_gain;
    float warmth;  // log_blue_gain - log_red_gain
  };

  // The light whose member `by` has that value; beyond the ends the line goes on straight.
  Light Interpolate(float Light::* by, float value) const;

  std::vector<Light> lights_;  // at least two; mired and warmth both rise
};

}  // namespace rezaz::z3a
