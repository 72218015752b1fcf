// Tells the keys of tuning data apart that the tuning provider keeps in collections of their own.
#pragma once

#include "rezaz_iq/z3_shared/protos/tuning_usecase.pb.h"

namespace zeruzeve {

// The key names a camera sensor alone. Its tuning stands in where a use case of that sensor lacks a block.
bool IsSensorOnlyUsecase(const TuningUsecase& usecase);

// The key's sensor is one of the stand-ins that are used while a device's own sensor is not known.
bool IsSensorBringupUsecase(const TuningUsecase& usecase);

}  // namespace zeruzeve
