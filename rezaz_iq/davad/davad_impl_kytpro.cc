#include "rezaz_iq/davad/davad_impl_kytpro.h"

namespace rezaz::davad {

void DavadImplKytpro::SetTintProfiles(PerRatio<TintProfile> profiles) {
  DavadImpl::SetTintProfiles(std::move(profiles));
  for (int i : {0, 1}) {
    const Field slope = AverageDifferencesToCells(profiles_[i].cell_differences);
    const Table length = (slope.x.square() + slope.y.square()).sqrt().max(1e-8f);
    tint_directions_[i] = {slope.x / length, slope.y / length};
  }
}

LscGainTables DavadImplKytpro::Compute(const LscGainTables& base_tables, const LscRatioStats& stats,
                                       Duration exposure_time, const DavadParams& params) {
  const auto [differences, weights] = MeasureGradients(base_tables, stats, params, kSmallestWeight);
  const PerRatio<float> measured = {Project(profiles_[0], differences[0] * weights, weights),
                                    Project(profiles_[1], differences[1] * weights, weights)};
  filter_.Advance(measured, UpdateGainFor(filter_.projections(), measured, params), exposure_time, params);
  if (params.debug_enable) LogProjections(filter_.projections(), filter_.gain());

  PerRatio<Table> tint;
  for (int i : {0, 1}) {
    const float projection = filter_.projections()[i];
    const Field& direction = tint_directions_[i];
    const auto left_over = [&](Table Field::* part) -> Table {
      return Smooth(differences[i].*part - projection * profiles_[i].cell_differences.*part) * weights.*part;
    };
    const Field cells = AverageDifferencesToCells({left_over(&Field::x), left_over(&Field::y)});
    const Table along = cells.x * direction.x + cells.y * direction.y;
    const auto limited = [&](const Table& component) -> Table {
      return (along * component).max(-params.limiter_threshold).min(params.limiter_threshold);
    };
    const Table residual =
        IntegrateFromNineStarts(CellFieldToNodeDifferences({limited(direction.x), limited(direction.y)}));
    tint[i] = (params.filter_residuals ? Smooth(residual) : residual) + projection * profiles_[i].nodes;
  }
  return filter_.Filter(RemoveTint(base_tables, tint, Normalization::kByMean, params));
}

}  // namespace rezaz::davad
