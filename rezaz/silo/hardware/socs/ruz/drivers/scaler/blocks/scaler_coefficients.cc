/*
 * Builds the filter tables at compile time and picks one by how far the image is reduced. Class 0
 * only interpolates; each further class combines a smoothing filter with the interpolating one,
 * phase by phase. A caller turns its ratio into a class first and then uses that class to get the
 * table.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_coefficients.h"

#include <algorithm>
#include <cstddef>
#include <numeric>

namespace rezaz {
namespace {

constexpr int32_t kUnitGain = 512;

// Up to 1, 8/7, 4/3, 8/5, 2 and 8/3.
constexpr uint32_t kFirstRatioBeyondClass[] = {0x100001, 1198374, 1398102, 1677723, 0x200001, 2796204};

constexpr ScalerCoefficients kInterpolating{
    {{{0, 0, 0, 512, 0, 0, 0, 0},
      {-2, 8, -25, 509, 30, -9, 2, -1},
      {-4, 14, -46, 499, 64, -19, 5, -1},
      {-5, 20, -62, 482, 101, -30, 8, -2},
      {-6, 23, -73, 458, 142, -41, 12, -3},
      {-6, 25, -80, 429, 185, -53, 15, -3},
      {-6, 26, -83, 395, 228, -63, 19, -4},
      {-6, 25, -82, 357, 273, -71, 21, -5},
      {-5, 23, -78, 316, 316, -78, 23, -5}}},
    {{{0, 512, 0, 0},
      {-15, 508, 20, -1},
      {-25, 495, 45, -3},
      {-31, 473, 75, -5},
      {-33, 443, 110, -8},
      {-33, 408, 148, -11},
      {-31, 367, 190, -14},
      {-27, 324, 234, -19},
      {-23, 279, 279, -23}}},
};

// The centred phase of the classes from 1 on.
constexpr struct {
  // The centre is tap 3 here and tap 1 in the vertical filter. The last tap is 0 and is not read
  // by Move.
  std::array<int32_t, 8> horizontal;
  std::array<int32_t, 4> vertical;
} kSmoothing[] = {
    {{12, -32, 56, 444, 52, -32, 12, 0}, {32, 448, 32, 0}},   {{8, -44, 100, 384, 100, -44, 8, 0}, {61, 390, 61, 0}},
    {{-3, -31, 130, 320, 130, -31, -3, 0}, {85, 341, 86, 0}}, {{-11, 0, 140, 255, 140, 0, -12, 0}, {104, 304, 104, 0}},
    {{-5, 31, 133, 195, 133, 31, -6, 0}, {118, 276, 118, 0}}, {{10, 52, 118, 152, 118, 52, 10, 0}, {127, 258, 127, 0}},
};

// The smoothing filter, moved by the interpolating one. What rounding and the ends lose goes to the two middle taps.
template <size_t kTaps>
constexpr std::array<int32_t, kTaps> Move(const std::array<int32_t, kTaps>& smoothing,
                                          const std::array<int32_t, kTaps>& interpolating) {
  constexpr int kCenter = kTaps / 2 - 1;
  std::array<int32_t, kTaps> taps{};
  for (int k = 0; k < kTaps; ++k) {
    for (int distance = -kCenter; distance <= kCenter; ++distance) {
      if (k - distance < 0 || k - distance >= kTaps) continue;
      // Adding the mirrored taps makes the smoothing symmetric and doubles it, hence the 2 in the
      // division below.
      taps[k] += (smoothing[kCenter + distance] + smoothing[kCenter - distance]) * interpolating[k - distance];
    }
    taps[k] /= 2 * kUnitGain;
  }
  // For {32, 448, 32, 0} and phase 8, the division leaves {-2, 260, 260, -2}, or 516. The lost
  // amount is then -4, and the result is {-2, 258, 258, -2}.
  const int32_t lost = kUnitGain - std::accumulate(taps.begin(), taps.end(), 0);
  taps[kCenter] += lost - lost / 2;
  taps[kCenter + 1] += lost / 2;
  return taps;
}

constexpr auto kClasses = [] {
  std::array<ScalerCoefficients, kNumCoefficientClasses> classes{kInterpolating};
  for (size_t k = 1; k < classes.size(); ++k) {
    const auto& [horizontal, vertical] = kSmoothing[k - 1];
    // Fills phase 0 with the smoothing filter as it stands; the loop makes the other phases.
    classes[k] = {{horizontal}, {vertical}};
    for (int phase = 1; phase < ScalerCoefficients::kPhases; ++phase) {
      classes[k].horizontal[phase] = Move(horizontal, kInterpolating.horizontal[phase]);
      classes[k].vertical[phase] = Move(vertical, kInterpolating.vertical[phase]);
    }
  }
  return classes;
}();

}  // namespace

uint32_t GetCoefficientClass(uint32_t ratio) {
  // The number of bounds not above the ratio is the class: 1.5 is 1572864, past three bounds, so
  // class 3. Past all six it stays at 6, the last class.
  return std::ranges::upper_bound(kFirstRatioBeyondClass, ratio) - std::begin(kFirstRatioBeyondClass);
}

const ScalerCoefficients& GetScalerCoefficients(uint32_t coefficient_class) { return kClasses.at(coefficient_class); }

}  // namespace rezaz
