#include "platform/imaging_driver/row_loops/scene_rows.h"

#include <algorithm>

namespace imaging_driver {

// Written so that the compiler turns it into vector operations.
void ExposeRun(const uint16_t* __restrict reflectances, const float* __restrict signal_per_reflectance, float gains,
               const float* __restrict noise, int count, uint16_t* __restrict pixels) {
  const float shot_variance = 0.05f * gains;
  const float read_variance = gains * gains;
  for (int i = 0; i < count; ++i) {
    const float signal = std::min(reflectances[i] * signal_per_reflectance[i], 959.f);
    const float deviation = __builtin_elementwise_sqrt(signal * shot_variance + read_variance);
    const float value = signal + deviation * noise[i] + 64.5f;
    pixels[i] = static_cast<int16_t>(std::min(std::max(value, 0.f), 1023.f));
  }
}

}  // namespace imaging_driver
