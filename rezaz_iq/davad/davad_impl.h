// Dynamic lens-shading correction (DaVAd): finds the tint that a camera's shading tables leave in the picture, and
// takes it out of their red and blue gains.
//
// It works on the logarithms of red over green (U) and blue over green (V), and only on their differences between
// neighbouring cells of the statistics: a large one is an edge in the scene and counts for little. How much of the
// tuned tint profile the small ones show is the "projection". The versions differ in what they make of the rest.
#pragma once

#include <array>
#include <memory>

#include "rezaz/api/time/time.h"
#include "rezaz_iq/davad/davad_tables.h"
#include "rezaz_iq/davad/tint_profile.h"

namespace rezaz::davad {

using LscGainTables = std::array<Table, 4>;  // r, gr, gb, b; on the nodes

// On the cells, before any shading is corrected.
struct LscRatioStats {
  PerRatio<Table> ratios;
  Table confidence;
};

// The tuning's DavadStaticParam and DavadDynamicParam explain the first six.
struct DavadParams {
  float gradient_threshold = 0.04f;
  float limiter_threshold = 0.01f;
  bool filter_residuals = true;
  float prj_delta_threshold = 0.15f;
  float tint_update_gain = 0.15f;
  bool enable_temporal_filter = true;

  bool debug_enable = false;          // logs the projections
  float tint_visualization_gain = 1;  // with debug_enable: exaggerates the correction
};

// Serves one camera, on one thread at a time, and remembers the frames before.
class DavadImpl {
 public:
  virtual ~DavadImpl() = default;

  // Before the first computation, and when the crop changes. The profiles' nodes are at least five by five.
  virtual void SetTintProfiles(PerRatio<TintProfile> profiles) { profiles_ = std::move(profiles); }

  // Fatal unless tables and statistics are on the grids of the profiles. Invalid numbers are passed on.
  LscGainTables ComputeCorrectedTables(const LscGainTables& base_tables, const LscRatioStats& stats,
                                       Duration exposure_time, const DavadParams& params);

 protected:
  static constexpr float kSmallestWeight = 0.0005f;

  // What the base tables leave in the statistics.
  struct Gradients {
    PerRatio<Field> differences;
    Field weights;  // from 0 to 1
  };

  enum class Normalization { kByMean, kByCentre };

  virtual LscGainTables Compute(const LscGainTables& base_tables, const LscRatioStats& stats, Duration exposure_time,
                                const DavadParams& params) = 0;

  static Gradients MeasureGradients(const LscGainTables& base_tables, const LscRatioStats& stats,
                                    const DavadParams& params, float smallest_weight);

  // The multiples of the profiles that fit the differences best. `trust` weighs these, `weights` the profiles.
  PerRatio<float> Project(const PerRatio<Field>& differences, const Field& trust, const Field& weights) const;

  // The share of the way by which the projections follow a change: small changes are mostly noise.
  static float UpdateGainFor(const PerRatio<float>& from, const PerRatio<float>& to, const DavadParams& params);

  // Takes the tint, a logarithm on the nodes, out of the tables, and raises them until no gain is below 1.
  static LscGainTables RemoveTint(LscGainTables tables, const PerRatio<Table>& tint, Normalization normalization,
                                  const DavadParams& params);

  static void LogProjections(const PerRatio<float>& projections, float update_gain);

  PerRatio<TintProfile> profiles_;
};

// As DavadVersion of the tuning. DavadImplKytpro is kRuzPro.
enum class DavadVersion { kRuz = 1, kRuzPro = 2, kV3 = 3 };

std::unique_ptr<DavadImpl> MakeDavadImpl(DavadVersion version);

inline Field Clamp(const Field& a, float low, float high) { return {a.x.max(low).min(high), a.y.max(low).min(high)}; }

}  // namespace rezaz::davad
