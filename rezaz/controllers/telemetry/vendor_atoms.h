// The wire format towards the statistics service: each record as a vendor atom. The service knows a value by its
// place, so values are never reordered or removed; new ones go to the end.
#pragma once

#include <cstdint>
#include <span>

#include "platform/android/services/stats.h"
#include "rezaz/api/controllers/telemetry_controller.h"

namespace rezaz {

using aidl::android::frameworks::stats::VendorAtom;

VendorAtom MakeCameraSessionAtom(const CameraSessionStats& stats);
VendorAtom MakeIspAtom(const IspStats& stats);
VendorAtom MakeFmcAtom(const FmcStats& stats);
VendorAtom MakeFmcLogicalAtom(const FmcLogicalStats& stats, uint32_t node_flag);
VendorAtom MakeLatencyAtom(const CameraLatencyAtom& latency, uint64_t session_id, uint32_t node_flag);

VendorAtom MakeSessionInfoAtom(const SessionInfo& session_info);
// Entries with the same device and command code are summed.
VendorAtom MakeCommandTelemetryAtom(int64_t hal_id, std::span<const CommandStat> stats);
VendorAtom MakeEventTelemetryAtom(int64_t hal_id, std::span<const EventStat> stats);
VendorAtom MakeCommandErrorAtom(const CommandErrorReport& report);
VendorAtom MakeEventErrorAtom(const EventErrorReport& report);

// A list that the algorithm left out is sent empty.
VendorAtom MakeAfAtom(const AfStatsRecord& stats, uint64_t session_id);
VendorAtom MakeAeAtom(const AeStatsRecord& stats, uint64_t session_id);
VendorAtom MakeMlSessionAtom(const MLBedrockSessionAtom& stats);

}  // namespace rezaz
