// What the dynamic lens-shading correction started from, for the data dump.
#pragma once

#include <memory>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/opaque_metadata.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

// The record "DavadControllerInput".
struct DavadControllerInputMetadata : OpaqueMetadata {
  RegionOfInterest sensor_roi;
  std::shared_ptr<const TuningBlock> lsc_tuning;  // may be null
  RegionOfInterest pixel_array_roi;               // all zeros without one
};

}  // namespace rezaz
