// What the driver's tests and its benchmark share.
#pragma once

#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_batch.h"

namespace rezaz {

// The sample tuning, as the controller hands it over for frames of this size.
ZtnrAlignTuningInputs NewAlignTuning(Size size);

}  // namespace rezaz
