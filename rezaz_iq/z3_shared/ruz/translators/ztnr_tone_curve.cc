/*
 * Averages clamped tone mapping gains and fills a power curve for a gain, holding each entry at or
 * above the one before it.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_tone_curve.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace rezaz {

float MeanGtmGain(std::span<const float> gains) {
  float sum = 0;
  for (const float gain : gains) sum += ClampGtmGain(gain);
  return sum / gains.size();
}

void FillZtnrToneCurve(float gain, std::span<float> curve) {
  // The power begins a little above 0, where its slope is finite.
  constexpr float kToe = 0.01f;
  constexpr float kWhite = 255;
  // Gain 1 gives a square root: x = 0.5 becomes (0.714 - 0.1) / 0.905 x 255 = 173.
  const float exponent = 1 / (2 * gain);
  const float lowest = std::pow(kToe, exponent);
  const float range = std::pow(1 + kToe, exponent) - lowest;
  curve[0] = 0;
  for (size_t i = 1; i < curve.size(); ++i) {
    const float x = static_cast<float>(i) / (curve.size() - 1);
    curve[i] = std::clamp((std::pow(x + kToe, exponent) - lowest) / range * kWhite, curve[i - 1], kWhite);
  }
}

}  // namespace rezaz
