// Applications that ask for nothing but what a camera offers: random values of the standard controls, each within its
// published choices or limits, in any combination, also for one lens alone. Every request must be served with all its
// pictures, unless a flush came, and without a warning.
//
// A failure names the seed and what was asked. In the environment, CAMERA_SEED=17 tries only that one,
// CAMERA_SEED=17-400 all of those, CAMERA_FAULTS=500 so many, and CAMERA_LONGEST_FRAME=20 allows exposures and frames
// of so many seconds.
#pragma once

#include <cstddef>

#include "host/device.h"

namespace host {

void ExpectValidRequestsAreServed(const Device* device, size_t sample);

}  // namespace host
