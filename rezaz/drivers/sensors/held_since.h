#pragma once

#include "platform/imaging_driver/held_time.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// By how much the sensors' frames have been put off since then. Only a simulated device does that.
inline Duration HeldSince(Time time) { return Nanoseconds(imaging_driver::TimeHeldSince(ToUnixNanos(time))); }

}  // namespace rezaz
