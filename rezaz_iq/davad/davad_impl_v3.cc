/*
 * Gives each node a projection of its own, from the edges around it, and builds the tint by
 * integrating the profile's steps scaled with these. One projection for the whole frame is
 * computed as well, for the filter's update gain and the log. The filter is advanced with it
 * before the corrected tables pass through.
 */
#include "rezaz_iq/davad/davad_impl_v3.h"

#include <algorithm>

#include "rezaz/api/log/log.h"

namespace rezaz::davad {
namespace {

constexpr float kLargestProjection = 1;
constexpr float kLocalAdaptationAlpha = 0.075f;
constexpr float kGlobalRegularization = 0.1f;
constexpr float kTiny = 1e-8f;

// Where a node has little evidence of its own, that of its surroundings and of the whole frame decides.
Table Spread(const Table& evidence) {
  // Applied to numerator and denominator alike, the share of the mean draws a node without
  // evidence to the frame's projection instead of to 0 / 0.
  return LocalAdaptationFilter(evidence + kGlobalRegularization * evidence.mean(), kLocalAdaptationAlpha);
}

float MeanDeviation(const Table& table) { return (table - table.mean()).abs().mean(); }

}  // namespace

LscGainTables DavadImplV3::Compute(const LscGainTables& base_tables, const LscRatioStats& stats, Duration exposure_time,
                                   const DavadParams& params) {
  const auto [differences, weights] = MeasureGradients(base_tables, stats, params, kSmallestWeight);
  PerRatio<float> overall;  // only steers the temporal filter
  PerRatio<Table> local;
  PerRatio<Field> tint_differences;
  for (int i : {0, 1}) {
    const Field weighted_profile = profiles_[i].cell_differences * weights;
    const Table numerator = AccumulateEdgesToNodes(weighted_profile * differences[i]);
    const Table denominator = AccumulateEdgesToNodes(weighted_profile * profiles_[i].cell_differences);
    overall[i] = std::clamp(numerator.mean() / (denominator.mean() + kTiny), -kLargestProjection, kLargestProjection);
    local[i] = (Spread(numerator) / (kTiny + Spread(denominator))).max(-kLargestProjection).min(kLargestProjection);
    // Scaling the steps, not the profile's height, keeps the tint flat where the profile is flat.
    // Projections of 0.4 and 0.6 at the two ends turn a step of 0.02 into 0.01.
    tint_differences[i] = Differences(profiles_[i].nodes) * NeighbourMean(local[i]);
  }
  filter_.Advance(overall, UpdateGainFor(filter_.projections(), overall, params), exposure_time, params);
  if (params.debug_enable) {
    LOG(INFO) << "PrjU=" << overall[0] << "; PrjV=" << overall[1] << "; prj_u_var=" << MeanDeviation(local[0])
              << "; prj_v_var=" << MeanDeviation(local[1]) << "; temporal_update_gain_=" << filter_.gain();
  }
  return filter_.Filter(
      RemoveTint(base_tables, IntegrateFromNineStarts(tint_differences), Normalization::kByCentre, params));
}

}  // namespace rezaz::davad
