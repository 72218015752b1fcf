// The tone curve under which the temporal noise reduction sees a frame. The pyramid applies it, and the noise map
// undoes it.
#pragma once

#include <algorithm>
#include <span>

namespace rezaz {

// To the range from 1 to 16. A NaN becomes 1.
inline float ClampGtmGain(float gain) { return gain > 1 ? std::min(gain, 16.f) : 1; }

// Of the clamped gains; there is at least one.
float MeanGtmGain(std::span<const float> gains);

// About x ^ (1 / (2 * gain)), rising from 0 to 255, at evenly spaced inputs.
void FillZtnrToneCurve(float gain, std::span<float> curve);

}  // namespace rezaz
