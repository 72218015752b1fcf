/*
 * Takes out the filtered projection of the profile, plus the part of the rest that follows the
 * profile's slope. Compute advances the filter first, because the rest is what the filtered
 * projections leave over, and sends the corrected tables through it last. SetTintProfiles must
 * come before, as it also derives the slope's directions.
 */
#include "rezaz_iq/davad/davad_impl_kytpro.h"

#include <algorithm>
#include <utility>

#include "platform/processor/widest_vectors.h"

namespace rezaz::davad {
namespace {

// Leaves of each vector (x, y) the part that runs along the direction, with both of its components limited.
WIDEST_VECTORS void KeepAlong(const float* x_directions, const float* y_directions, float limit, int count, float* x,
                              float* y) {
  for (int i = 0; i < count; ++i) {
    // Direction (0.6, 0.8) and vector (0.05, 0) give 0.03 along it, hence (0.018, 0.024); a limit
    // of 0.01 makes that (0.01, 0.01).
    const float along = x[i] * x_directions[i] + y[i] * y_directions[i];
    x[i] = std::min(std::max(along * x_directions[i], -limit), limit);
    y[i] = std::min(std::max(along * y_directions[i], -limit), limit);
  }
}

}  // namespace

void DavadImplKytpro::SetTintProfiles(PerRatio<TintProfile> profiles) {
  DavadImpl::SetTintProfiles(std::move(profiles));
  for (int i : {0, 1}) {
    const Field slope = AverageDifferencesToCells(profiles_[i].cell_differences);
    // Where the profile is flat the direction becomes 0 rather than NaN, and Compute then corrects
    // none of the rest there.
    const Table length = (slope.x.square() + slope.y.square()).sqrt().max(1e-8f);
    tint_directions_[i] = {slope.x / length, slope.y / length};
  }
}

LscGainTables DavadImplKytpro::Compute(const LscGainTables& base_tables, const LscRatioStats& stats,
                                       Duration exposure_time, const DavadParams& params) {
  auto [differences, weights] = MeasureGradients(base_tables, stats, params, kSmallestWeight);
  // The squared trust pulls the projection towards 0 where evidence is weak: uniform weights of
  // 0.5 halve it.
  const PerRatio<float> measured = Project(differences, {weights.x.square(), weights.y.square()}, weights);
  filter_.Advance(measured, UpdateGainFor(filter_.projections(), measured, params), exposure_time, params);
  if (params.debug_enable) LogProjections(filter_.projections(), filter_.gain());

  PerRatio<Field> left_over;
  for (int i : {0, 1}) {
    Field rest = SubtractMultiple(std::move(differences[i]), filter_.projections()[i], profiles_[i].cell_differences);
    Field cells = AverageDifferencesToCells(SmoothDifferences(std::move(rest)) * weights);
    const auto& [x, y] = tint_directions_[i];
    KeepAlong(x.data(), y.data(), params.limiter_threshold, x.size(), cells.x.data(), cells.y.data());
    left_over[i] = CellFieldToNodeDifferences(cells);
  }
  PerRatio<Table> tint = IntegrateFromNineStarts(left_over);
  for (int i : {0, 1}) {
    // Only the rest is smoothed; the profile is added afterwards and keeps its shape.
    if (params.filter_residuals) tint[i] = Smooth(std::move(tint[i]));
    tint[i] += filter_.projections()[i] * profiles_[i].nodes;
  }
  return filter_.Filter(RemoveTint(base_tables, tint, Normalization::kByMean, params));
}

}  // namespace rezaz::davad
