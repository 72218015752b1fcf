// Lets local tone mapping apply the part of the lens shading that all colours share.
#pragma once

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz_iq/z3_shared/curves/gain_map.h"

namespace rezaz {

// The output maps a luma as the input maps that luma times the gain of its cell. The two grids may be one. It takes
// grids of 8 bins and guide curves of 128 bin centres; on an error nothing is written.
Status ApplyLumaLscToLtmGrid(const GainMap& luma_lsc, const LocalToneMappingDataV1::Curve& guide_curve,
                             const LocalToneMappingDataV1::Grid& input_ltm_grid,
                             LocalToneMappingDataV1::Grid& output_ltm_grid);

}  // namespace rezaz
