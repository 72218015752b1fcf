#include "rezaz_iq/davad/davad_impl_ruz.h"

namespace rezaz::davad {

LscGainTables DavadImplRuz::Compute(const LscGainTables& base_tables, const LscRatioStats& stats, Duration,
                                    const DavadParams& params) {
  constexpr float kFloor = 1e-7f;
  LscGainTables base = base_tables;
  for (Table& gains : base) gains = gains.max(kFloor);
  LscRatioStats smoothed = stats;
  for (Table& ratios : smoothed.ratios) ratios = Smooth(ratios.max(kFloor));

  auto [differences, weights] = MeasureGradients(base, smoothed, params, /*smallest_weight=*/0);
  for (Field& field : differences) field = field * weights;
  weights = Clamp(weights, kSmallestWeight, 1);
  PerRatio<float> projections = {Project(profiles_[0], differences[0], weights),
                                 Project(profiles_[1], differences[1], weights)};

  const bool filters = params.enable_temporal_filter && has_history_;
  const float gain = filters ? UpdateGainFor(projections_, projections, params) : 1;
  PerRatio<Table> tint;
  for (int i : {0, 1}) {
    if (filters) projections[i] = projections_[i] + (projections[i] - projections_[i]) * gain;
    const Field left_over = Clamp((differences[i] - projections[i] * profiles_[i].cell_differences) * weights,
                                  -params.limiter_threshold, params.limiter_threshold);
    Table residual = IntegrateFromNineStarts(CellDifferencesToNodeDifferences(left_over));
    if (params.filter_residuals) residual = Smooth(residual);
    if (filters) residual = residuals_[i] + (residual - residuals_[i]) * gain;
    if (params.enable_temporal_filter) {
      projections_[i] = projections[i];
      residuals_[i] = residual;
    }
    tint[i] = residual + projections[i] * profiles_[i].nodes;
  }
  has_history_ |= params.enable_temporal_filter;
  if (params.debug_enable) LogProjections(projections, gain);
  return RemoveTint(std::move(base), tint, Normalization::kByMean, params);
}

}  // namespace rezaz::davad
