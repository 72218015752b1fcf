/*
 * Projects the weighted gradients on the profiles, integrates the limited remainder and removes
 * the sum of both. The history is kept here: the projections and residuals of the last frame that
 * ran with the temporal filter, both blended with the same gain. The first such frame is taken
 * whole.
 */
#include "rezaz_iq/davad/davad_impl_ruz.h"

#include <utility>

namespace rezaz::davad {

LscGainTables DavadImplRuz::Compute(const LscGainTables& base_tables, const LscRatioStats& stats, Duration,
                                    const DavadParams& params) {
  constexpr float kFloor = 1e-7f;
  LscGainTables base = base_tables;
  // Keeps the division by green and the logarithms finite.
  for (Table& gains : base) gains = gains.max(kFloor);
  LscRatioStats smoothed = stats;
  for (Table& ratios : smoothed.ratios) ratios = Smooth(ratios.max(kFloor));

  auto [differences, weights] = MeasureGradients(base, smoothed, params, /*smallest_weight=*/0);
  for (Field& field : differences) field = field * weights;
  // Raised only after the differences took their weights: distrusted ones can still count for
  // nothing, while the profiles keep some weight in Project's denominator.
  weights = Clamp(weights, kSmallestWeight, 1);
  PerRatio<float> projections = Project(differences, weights, weights);

  const bool filters = params.enable_temporal_filter && has_history_;
  const float gain = filters ? UpdateGainFor(projections_, projections, params) : 1;
  PerRatio<Field> left_over;
  for (int i : {0, 1}) {
    // From 0.2 towards 0.6 with a gain of 0.15 gives 0.26.
    if (filters) projections[i] = projections_[i] + (projections[i] - projections_[i]) * gain;
    const Field rest =
        SubtractMultiple(std::move(differences[i]), projections[i], profiles_[i].cell_differences) * weights;
    left_over[i] = CellDifferencesToNodeDifferences(Clamp(rest, -params.limiter_threshold, params.limiter_threshold));
  }
  PerRatio<Table> tint = IntegrateFromNineStarts(left_over);
  for (int i : {0, 1}) {
    Table& residual = tint[i];
    if (params.filter_residuals) residual = Smooth(std::move(residual));
    if (filters) residual = residuals_[i] + (residual - residuals_[i]) * gain;
    // Stored before the profile is added, since the projection is blended by itself above; a
    // stored sum would bring the old profile in twice.
    if (params.enable_temporal_filter) {
      projections_[i] = projections[i];
      residuals_[i] = residual;
    }
    residual += projections[i] * profiles_[i].nodes;
  }
  has_history_ |= params.enable_temporal_filter;
  if (params.debug_enable) LogProjections(projections, gain);
  return RemoveTint(std::move(base), tint, Normalization::kByMean, params);
}

}  // namespace rezaz::davad
