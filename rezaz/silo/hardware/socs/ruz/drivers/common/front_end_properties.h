// The debug switches that the drivers and controllers of the front end have in common.
#pragma once

#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {

// Declares the front end's shared debug switches, each with its property name, its default and a
// help text. Hang detection and the watchdog are off by default. They work as a pair for the
// receiver and the pre-processor, whose frames need both switches on.
inline constexpr Property<bool> kEnableHangDetection{"vendor.camera.debug.enable_hang_detection", false,
                                                     "lets the receiver and the pre-processor watch their frames"};
inline constexpr Property<bool> kIspFeEventWatchdog{
    "vendor.camera.debug.isp_fe_event_watchdog", false,
    "watches the front end's frames, those of the receiver and the pre-processor only with enable_hang_detection; on "
    "the older chip also the image pipe's"};
// The default alone does not settle the behaviour: the help text names a chip stage where an unset
// property acts like false.
inline constexpr Property<bool> kProcessFrameNumber{
    "vendor.camera.debug.front_end_controller.process_frame_number", true,
    "false: statistics are programmed for the next frame instead of their own, and a late batch of the receiver moves "
    "to a later frame instead of failing (before B0 also when unset)"};

}  // namespace rezaz
