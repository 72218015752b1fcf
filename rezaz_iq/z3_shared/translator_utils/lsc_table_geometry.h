// Moves lens-shading tables to another grid or another part of the image. For the tuning provider, the dynamic shading
// correction and the noise map. A table's first and last nodes lie on the edges of the image that it covers.
//
// A table with fewer values than its width times its height is InvalidArgument. `out` may be `in`; a failure leaves it
// as it is.
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"

namespace rezaz {

// The part of the crop that lies in the image. InvalidArgument when it misses the image.
StatusOr<RegionOfInterest> MakeRegionOfInterest(Size image_size, const Rect& crop);

// `in` covers the region's image; `out` covers its rectangle, interpolated bilinearly.
Status LscCrop(const RegionOfInterest& roi, int32_t out_height, int32_t out_width, const zeruzeve::LscTables& in,
               zeruzeve::LscTables* out);

// The same with as many nodes as `in`.
Status LscCrop(const RegionOfInterest& roi, const zeruzeve::LscTables& in, zeruzeve::LscTables* out);

// Every other row and column, of which there are odd numbers.
Status LscDownsample2x(const zeruzeve::LscTables& in, zeruzeve::LscTables* out);

}  // namespace rezaz
