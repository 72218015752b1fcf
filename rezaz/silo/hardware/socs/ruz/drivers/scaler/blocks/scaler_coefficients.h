// The polyphase filters of a scaler's second stage. The more it reduces, the smoother the class of filter it takes.
#pragma once

#include <array>
#include <cstdint>

namespace rezaz {

// By phase, from the centred position to that of half a pixel, then by tap. The taps of a phase add up to 512.
struct ScalerCoefficients {
  static constexpr int kPhases = 9;

  std::array<std::array<int32_t, 8>, kPhases> horizontal;
  std::array<std::array<int32_t, 4>, kPhases> vertical;
};

inline constexpr uint32_t kNumCoefficientClasses = 7;

uint32_t GetCoefficientClass(uint32_t ratio);  // of source to target, with 20 fraction bits
const ScalerCoefficients& GetScalerCoefficients(uint32_t coefficient_class);

}  // namespace rezaz
