// The debug switches that the drivers of the front end have in common.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kEnableFrontEndEventLog{
    "vendor.camera.debug.enable_front_end_event_log", false,
    "logs every interrupt of the front end, and the formats, crops and lost inputs of its nodes"};
inline constexpr Property<bool> kEnableHangDetection{"vendor.camera.debug.enable_hang_detection", false,
                                                     "lets the receiver and the pre-processor watch their frames"};
inline constexpr Property<bool> kIspFeEventWatchdog{
    "vendor.camera.debug.isp_fe_event_watchdog", false,
    "watches the front end's frames, those of the receiver and the pre-processor only with enable_hang_detection; on "
    "the older chip also the image pipe's"};
inline constexpr Property<int32_t> kForceCamDataDump{
    "vendor.camera.debug.force_cam_data_dump_on", 0,
    "bit map of what is dumped into files, also with \"persist.\"; bit 4: checksums and registers of the pre-processor "
    "and the image pipe"};

}  // namespace rezaz
