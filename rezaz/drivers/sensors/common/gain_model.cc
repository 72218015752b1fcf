/*
 * Converts with the rational gain model in both directions: GainToRegister solves the model's
 * equation for the code, and RegisterToGain evaluates it. Both refuse constants or inputs for
 * which their division has no useful result.
 */
#include "rezaz/drivers/sensors/common/gain_model.h"

#include <cmath>

#include "fmt/format.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

StatusOr<uint64_t> GainToRegister(const GainModelConstants& model, double gain) {
  constexpr double kSmallestDenominator = 1e-10;
  constexpr double kRoundingSlack = 1e-9;  // so that the gain of a code gives that code, not the one below
  const auto& [m0, m1, c0, c1, c2] = model;
  if (!std::isfinite(gain) || gain <= 0) {
    return InvalidArgumentErrorBuilder() << "Invalid gain factor (must be positive): " << gain;
  }
  if (m0 == 0 && m1 == 0) return InvalidArgumentError("constants m0 and m1 cannot both be zero!");
  // Near zero when the gain approaches m0 / m1 + c2, the limit that the model nears only for ever
  // larger codes.
  const double denominator = m0 + c2 * m1 - gain * m1;
  if (std::abs(denominator) < kSmallestDenominator) {
    return InvalidArgumentError(
        fmt::format("m0 ({:4.4f}) + c2 ({:4.4f}) * m1 ({:4.4f}) should not equal m1 ({:4.4f}) * value ({:4.4f}), but "
                    "almost nearly does, resulting in a denominator lower than {:g}",
                    m0, c2, m1, m1, gain, kSmallestDenominator));
  }
  // With m0 = 0, m1 = -1 and c0 = c1 = 256, gain 2 gives (512 - 256) / 2 = code 128, and
  // RegisterToGain(128) gives 2 again.
  return SaturatingCast<uint64_t>((gain * c1 - c2 * c1 - c0) / denominator + kRoundingSlack);
}

StatusOr<double> RegisterToGain(const GainModelConstants& model, uint64_t code) {
  const double x = static_cast<double>(code);
  const double denominator = model.c1 + model.m1 * x;
  // With c1 = 256 and m1 = -1, code 256 is refused here.
  if ((model.m0 == 0 && model.c1 == 0) || denominator == 0) {
    return InvalidArgumentError("constants m0 and c1 cannot both be zero!");
  }
  return (model.m0 * x + model.c0) / denominator + model.c2;
}

}  // namespace rezaz
