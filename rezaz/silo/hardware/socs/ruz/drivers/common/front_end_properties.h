// The debug switches that the drivers of the front end have in common.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kEnableFrontEndEventLog{"vendor.camera.debug.enable_front_end_event_log", false,
                                                        "logs every interrupt of the front end"};
inline constexpr Property<bool> kEnableHangDetection{"vendor.camera.debug.enable_hang_detection", false,
                                                     "lets the receiver and the pre-processor watch their frames"};
inline constexpr Property<bool> kIspFeEventWatchdog{"vendor.camera.debug.isp_fe_event_watchdog", false,
                                                    "arms those watches; read at every frame start"};
inline constexpr Property<int32_t> kForceCamDataDump{"vendor.camera.debug.force_cam_data_dump_on", 0,
                                                     "bit map of what is dumped into files; also with \"persist.\""};

}  // namespace rezaz
