#include "platform/algorithms/z3a/illuminant_locus.h"

#include <algorithm>
#include <cmath>

namespace rezaz::z3a {
namespace {

constexpr float kMiredKelvin = 1e6F;
constexpr float kMinKelvin = 1500;
constexpr float kMaxKelvin = 15000;

constexpr WhiteBalanceCalibration kTypicalSensor[] = {{.r_over_g = 0.56F, .b_over_g = 0.56F, .cct = 5000},
                                                      {.r_over_g = 0.85F, .b_over_g = 0.27F, .cct = 2800}};

}  // namespace

std::optional<WhiteBalanceConfig> GreyingGains(float r_over_g, float b_over_g) {
  const auto is_ratio = [](float value) { return std::isnormal(value) && value > 0; };
  if (!is_ratio(r_over_g) || !is_ratio(b_over_g)) return std::nullopt;
  return WhiteBalanceConfig{.r = 1 / r_over_g, .b = 1 / b_over_g};
}

IlluminantLocus::IlluminantLocus(std::span<const WhiteBalanceCalibration> calibration) {
  for (const WhiteBalanceCalibration& light : calibration) {
    const std::optional<WhiteBalanceConfig> gains = GreyingGains(light.r_over_g, light.b_over_g);
    if (light.type != WhiteBalanceDataType::kDeviceModule || light.cct <= 0 || !gains) continue;
    const float red = std::log(gains->r);
    const float blue = std::log(gains->b);
    lights_.push_back({kMiredKelvin / light.cct, red, blue, blue - red});
  }
  std::ranges::sort(lights_, {}, &Light::mired);
  const auto out_of_order = [](const Light& a, const Light& b) { return a.mired >= b.mired || a.warmth >= b.warmth; };
  if (lights_.size() < 2 || std::ranges::adjacent_find(lights_, out_of_order) != lights_.end())
    *this = IlluminantLocus(kTypicalSensor);
}

WhiteBalanceConfig IlluminantLocus::GainsAt(float kelvin) const {
  const Light light = Interpolate(&Light::mired, kMiredKelvin / kelvin);
  return {.r = std::exp(light.log_red_gain), .b = std::exp(light.log_blue_gain)};
}

WhiteBalanceConfig IlluminantLocus::GainsUnder(const Illuminant& illuminant) const {
  const Light light = Interpolate(&Light::mired, illuminant.mired);
  return {.r = std::exp(light.log_red_gain + illuminant.green), .b = std::exp(light.log_blue_gain + illuminant.green)};
}

Illuminant IlluminantLocus::FindIlluminant(const WhiteBalanceConfig& gains) const {
  const float log_red_gain = std::log(gains.r);
  const Light light = Interpolate(&Light::warmth, std::log(gains.b) - log_red_gain);
  return {light.mired, log_red_gain - light.log_red_gain};
}

float IlluminantLocus::TemperatureOf(const WhiteBalanceConfig& gains) const {
  return kMiredKelvin / std::clamp(FindIlluminant(gains).mired, kMiredKelvin / kMaxKelvin, kMiredKelvin / kMinKelvin);
}

IlluminantLocus::Light IlluminantLocus::Interpolate(float Light::* by, float value) const {
  const auto upper = std::ranges::lower_bound(lights_.begin() + 1, lights_.end() - 1, value, {}, by);
  const Light& a = *(upper - 1);
  const Light& b = *upper;
  const float t = (value - a.*by) / (b.*by - a.*by);
  const auto at = [&](float Light::* member) { return a.*member + t * (b.*member - a.*member); };
  return {at(&Light::mired), at(&Light::log_red_gain), at(&Light::log_blue_gain), at(&Light::warmth)};
}

}  // namespace rezaz::z3a
