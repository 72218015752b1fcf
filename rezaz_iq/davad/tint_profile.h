// The shape that a tint has over the picture, as the tuning gives it, on the two grids of the part that is read out.
#pragma once

#include "rezaz/api/math/geometry.h"
#include "rezaz_iq/davad/davad_tables.h"

namespace rezaz::davad {

inline constexpr int kTintProfileRows = 13;
inline constexpr int kTintProfileCols = 17;

struct TintProfile {
  Table nodes;
  Field cell_differences;
};

// `profile` spans the crop's whole image, which is not empty, and is sampled by cubic convolution.
TintProfile PrepareTintProfile(const Table& profile, const RegionOfInterest& crop, int lsc_height, int lsc_width);

}  // namespace rezaz::davad
