#include "rezaz_iq/z3_shared/ruz/translators/gamma_curve.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_online_translator.h"

namespace rezaz {

Status CheckGammaSizes(const zeruzeve::brackenfold::GammaTuning& tuning) {
  const auto& x = tuning.static_param().gamma_x();
  const auto& dynamic = tuning.dynamic_param();
  const std::pair<const char*, const GammaValues&> lists[] = {
      {"gamma_r", dynamic.gamma_r()}, {"gamma_g", dynamic.gamma_g()}, {"gamma_b", dynamic.gamma_b()}, {"gamma_x", x}};
  for (const auto& [name, values] : lists) {
    if (values.size() == kGammaPoints) continue;
    return InvalidArgumentErrorBuilder() << "Gamma size is wrong: " << x.size() << "; " << name << " has "
                                         << values.size() << " values, but needs " << kGammaPoints << ".";
  }
  return OkStatus();
}

StatusOr<GammaSample> GammaSampler::At(float x) {
  // No binary search: the points are not known to rise.
  while (next_ < points_.size() && points_[next_] < x) ++next_;
  const int upper = std::clamp(next_, 1, points_.size() - 1);
  const float x0 = points_[upper - 1];
  const float x1 = points_[upper];
  if (!(x1 > x0)) {
    return InvalidArgumentErrorBuilder() << "gamma_x[" << upper << "] must be larger than [" << upper - 1
                                         << "] in tuning data. " << x1 << " " << x0;
  }
  return GammaSample{upper, (x1 - x) / (x1 - x0)};
}

}  // namespace rezaz
