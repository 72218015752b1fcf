// The first version: the projection of the profile, plus the integral of all that it leaves over, strictly limited.
#pragma once

#include "rezaz_iq/davad/davad_impl.h"

namespace rezaz::davad {

class DavadImplRuz : public DavadImpl {
 private:
  LscGainTables Compute(const LscGainTables& base_tables, const LscRatioStats& stats, Duration exposure_time,
                        const DavadParams& params) override;

  // Of the frames that ran with the temporal filter.
  bool has_history_ = false;
  PerRatio<float> projections_ = {};
  PerRatio<Table> residuals_;
};

}  // namespace rezaz::davad
