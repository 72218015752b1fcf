// The third version: the projection itself varies over the picture, and nothing is corrected beside it.
#pragma once

#include "rezaz_iq/davad/davad_impl.h"
#include "rezaz_iq/davad/temporal_filter.h"

namespace rezaz::davad {

class DavadImplV3 : public DavadImpl {
 private:
  LscGainTables Compute(const LscGainTables& base_tables, const LscRatioStats& stats, Duration exposure_time,
                        const DavadParams& params) override;

  TemporalFilter filter_;
};

}  // namespace rezaz::davad
