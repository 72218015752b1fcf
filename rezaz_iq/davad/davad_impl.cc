/*
 * Holds what the versions of the correction share. ComputeCorrectedTables checks the grids and
 * hands over to the version's Compute, which starts from MeasureGradients and ends in RemoveTint.
 * Between them each version builds the tint in its own way, with Project where one number per
 * ratio is wanted. The profiles must be set first, as their nodes define the grid that the input
 * is checked against.
 */
#include "rezaz_iq/davad/davad_impl.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "platform/processor/widest_vectors.h"
#include "rezaz/api/log/log.h"
#include "rezaz_iq/davad/davad_impl_kytpro.h"
#include "rezaz_iq/davad/davad_impl_ruz.h"
#include "rezaz_iq/davad/davad_impl_v3.h"

namespace rezaz::davad {
namespace {

constexpr PerRatio<int> kChannelOfRatio = {0, 3};
constexpr int kCentreSide = 5;
constexpr float kSmallestDivisor = 0.2f;

void CheckShape(const Table& table, Eigen::Index rows, Eigen::Index cols) {
  CHECK_EQ(table.cols(), cols);
  CHECK_EQ(table.rows(), rows);
}

// Whole up to twice the threshold, and nothing from three times it on.
WIDEST_VECTORS void Weigh(const float* u, const float* v, float threshold, float smallest, int count, float* weights) {
  for (int i = 0; i < count; ++i) {
    // With full confidence and a threshold of 0.04, a sum of 0.08 gives 1, 0.10 gives 0.5 and 0.12
    // gives the smallest weight. With a confidence of 0.5 the weight is 1 only up to a sum of
    // 0.04.
    const float weight = weights[i] * (3 - (std::abs(u[i]) + std::abs(v[i])) / threshold);
    weights[i] = std::min(std::max(weight, smallest), 1.0f);
  }
}

}  // namespace

LscGainTables DavadImpl::ComputeCorrectedTables(const LscGainTables& base_tables, const LscRatioStats& stats,
                                                Duration exposure_time, const DavadParams& params) {
  const Eigen::Index lsc_height = profiles_[0].nodes.rows();
  const Eigen::Index lsc_width = profiles_[0].nodes.cols();
  CHECK(lsc_height >= kCentreSide) << "lsc_height should be greater than 4";
  CHECK(lsc_width >= kCentreSide) << "lsc_width should be greater than 4";
  for (const Table& gains : base_tables) CheckShape(gains, lsc_height, lsc_width);
  for (const Table* cells : {&stats.ratios[0], &stats.ratios[1], &stats.confidence}) {
    // Two cells lie between neighbouring nodes: 13 by 17 nodes go with 24 by 32 cells.
    CheckShape(*cells, 2 * lsc_height - 2, 2 * lsc_width - 2);
  }
  return Compute(base_tables, stats, exposure_time, params);
}

DavadImpl::Gradients DavadImpl::MeasureGradients(const LscGainTables& base_tables, const LscRatioStats& stats,
                                                 const DavadParams& params, float smallest_weight) {
  const Table green = 0.5f * (base_tables[1] + base_tables[2]);
  Gradients gradients;
  for (int i : {0, 1}) {
    // The measured ratio times the ratio of the gains is the colour that the base tables leave. In
    // logarithms a cast over the whole frame is a constant, which the differences drop.
    Table gains = UpsampleNodesToCells(base_tables[kChannelOfRatio[i]] / green);
    gradients.differences[i] = Differences(LogOfProduct(std::move(gains), stats.ratios[i]));
  }
  const float threshold = std::max(params.gradient_threshold, std::numeric_limits<float>::epsilon());
  const auto& [u, v] = gradients.differences;
  // A difference is only as good as the worse of its two cells. Both ratios share the weights, so
  // an edge in one also mutes the other.
  gradients.weights = NeighbourMinimum(stats.confidence);
  for (Table Field::* part : {&Field::x, &Field::y}) {
    Table& weights = gradients.weights.*part;
    Weigh((u.*part).data(), (v.*part).data(), threshold, smallest_weight, weights.size(), weights.data());
  }
  return gradients;
}

PerRatio<float> DavadImpl::Project(const PerRatio<Field>& differences, const Field& trust, const Field& weights) const {
  PerRatio<float> projections;
  for (int i : {0, 1}) {
    const auto& [px, py] = profiles_[i].cell_differences;
    const auto& [dx, dy] = differences[i];
    // Weighted least squares: if trust equals weights, differences of 0.3 times the profile give
    // 0.3. The small addend makes a flat profile give 0 instead of NaN.
    projections[i] = (SumOfProducts(px, trust.x, dx) + SumOfProducts(py, trust.y, dy)) /
                     (SumOfProducts(px, weights.x, px) + SumOfProducts(py, weights.y, py) + 1e-7f);
  }
  return projections;
}

float DavadImpl::UpdateGainFor(const PerRatio<float>& from, const PerRatio<float>& to, const DavadParams& params) {
  const float change = std::abs(to[0] - from[0]) + std::abs(to[1] - from[1]);
  // By default a change of up to 0.15 gives a gain of 0.03, 0.225 gives 0.09, and 0.3 or more
  // gives 0.15.
  const float smallness = std::fmax(std::fmin(2 - change / params.prj_delta_threshold, 1.0f), 0.0f);
  return params.tint_update_gain * (1 - 0.8f * smallness);
}

LscGainTables DavadImpl::RemoveTint(LscGainTables tables, const PerRatio<Table>& tint, Normalization normalization,
                                    const DavadParams& params) {
  const float strength = params.debug_enable ? params.tint_visualization_gain : 1;
  for (int i : {0, 1}) {
    const Table factors = (-strength * tint[i]).exp();
    const auto centre = factors.block<kCentreSide, kCentreSide>(factors.rows() / 2 - kCentreSide / 2,
                                                                factors.cols() / 2 - kCentreSide / 2);
    // The division cancels any constant in the tint, so only the shading changes and not the
    // overall colour.
    tables[kChannelOfRatio[i]] *=
        factors / (normalization == Normalization::kByCentre ? centre.mean() : factors.mean());
  }
  // Starting from 1, the tables can be raised but not lowered. All four share the divisor, which
  // keeps their ratios: a smallest gain of 0.8 becomes 1, and 2 becomes 2.5. The divisor's floor
  // limits the raise to fivefold.
  float smallest = 1;
  for (const Table& gains : tables) smallest = std::min(smallest, gains.minCoeff());
  for (Table& gains : tables) gains /= std::max(smallest, kSmallestDivisor);
  return tables;
}

void DavadImpl::LogProjections(const PerRatio<float>& projections, float update_gain) {
  LOG(INFO) << "PrjU=" << projections[0] << "; PrjV=" << projections[1] << "; temporal_update_gain_=" << update_gain;
}

std::unique_ptr<DavadImpl> MakeDavadImpl(DavadVersion version) {
  if (version == DavadVersion::kV3) return std::make_unique<DavadImplV3>();
  if (version == DavadVersion::kRuzPro) return std::make_unique<DavadImplKytpro>();
  return std::make_unique<DavadImplRuz>();
}

}  // namespace rezaz::davad
