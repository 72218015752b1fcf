// The colour order of a raw image has one number in the base library, another in the tuning schemas, and a third or
// fourth in the hardware blocks. These convert; never cast.
#pragma once

#include <cstdint>

#include "rezaz/api/image/color_filter_arrangement.h"
#include "rezaz/api/status/status.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

// InvalidArgument for an arrangement that is no Bayer pattern.
StatusOr<zeruzeve::BayerPattern> ColorFilterArrangementToBayerPattern(ColorFilterArrangement arrangement);

// These log an error and answer 0 for a value outside the enumeration.
uint32_t BayerPatternToPixelOrder(zeruzeve::BayerPattern pattern);      // pre-processor and image pipe
uint32_t BayerPatternToZtnrPixelOrder(zeruzeve::BayerPattern pattern);  // Gaussian pyramid
uint32_t BayerPatternToZ3aaBayerType(zeruzeve::BayerPattern pattern);   // statistics engine

}  // namespace rezaz
