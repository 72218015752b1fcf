// What focus asks the statistics engines to measure before it has seen a frame.
#pragma once

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/statistics/stats_config.h"

namespace rezaz::z3a {

// 16 x 12 cells in the middle of an image of 12 megapixels.
CdafStatsConfigV1 MakeDefaultCdafConfig();

// The same grid around a point, moved and shrunk as far as it takes to lie inside the image.
CdafStatsConfigV1 MakeCdafConfigAround(PointF centre, Size image_size);

// A coarse grid, and a window over the middle third of the image.
rezaz_api::PdafStatsConfig MakeDefaultPdafConfig(Size image_size);

// A single cell around a point, moved as far as it takes to lie inside the image. It stays clear of the last row and
// column of a sparse sensor's calibration.
rezaz_api::PdafRoi MakePhaseWindowAround(PointF centre, Size image_size);

// The window over the middle third alone, for 12 megapixels.
rezaz_api::PdafStatsConfig MakeDefaultPdafWindowConfig();

}  // namespace rezaz::z3a
