// The second version: of what the projection leaves over, only the part that runs along the profile's slope is
// corrected, so the tables bend only as a tint would bend them.
#pragma once

#include "rezaz_iq/davad/davad_impl.h"
#include "rezaz_iq/davad/temporal_filter.h"

namespace rezaz::davad {

class DavadImplKytpro : public DavadImpl {
 public:
  void SetTintProfiles(PerRatio<TintProfile> profiles) override;

 private:
  LscGainTables Compute(const LscGainTables& base_tables, const LscRatioStats& stats, Duration exposure_time,
                        const DavadParams& params) override;

  PerRatio<Field> tint_directions_;  // of length 1, on the cells
  TemporalFilter filter_;
};

}  // namespace rezaz::davad
