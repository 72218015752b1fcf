// Between a gain and the code that a sensor's register takes for it.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"

namespace rezaz {

// gain = (m0 * code + c0) / (m1 * code + c1) + c2
struct GainModelConstants {
  double m0 = 0;
  double m1 = 0;
  double c0 = 0;
  double c1 = 0;
  double c2 = 0;
};

// Rounds toward code 0.
StatusOr<uint64_t> GainToRegister(const GainModelConstants& model, double gain);
StatusOr<double> RegisterToGain(const GainModelConstants& model, uint64_t code);

}  // namespace rezaz
