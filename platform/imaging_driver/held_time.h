// How long the simulated sensors have stood still to wait for the program (see pacer.h). Thread-safe.
#pragma once

#include <cstdint>

namespace imaging_driver {

// In ns, since a recent moment of the boot clock; 0 on a phone. Whoever predicts a frame from an earlier one adds it.
int64_t TimeHeldSince(int64_t boot_time_ns);

// For the pacer. Holds do not overlap.
void NoteHoldBegins();
void NoteHoldEnds();
void NoteStall(int64_t begin_boot_time_ns, int64_t end_boot_time_ns);  // a hold that was noticed when it was over

}  // namespace imaging_driver
