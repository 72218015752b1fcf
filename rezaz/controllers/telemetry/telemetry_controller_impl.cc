/*
 * Turns each record into a vendor atom in the calling thread and hands it to process_, which runs
 * the call to the service. Connecting is lazy: each such call runs Open() first, which makes one
 * attempt and from then on answers from the stored state. ConnectStatsService() runs the same step
 * without a report. The session id and node flag are read when a report is made, so they must be
 * set before the reports that use them.
 */
#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/telemetry/vendor_atoms.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::stats::IStats;
using aidl::android::frameworks::stats::VendorAtom;

constexpr Duration kLimit = Seconds(5);  // nobody waits that long
constexpr std::string_view kRefusedAtom = "Failed to report vendor atom to IStats client.";

}  // namespace

Status TelemetryControllerImpl::Connection::Open() {
  if (state == State::kConnected) return OkStatus();
  if (state == State::kError) return UnavailableError("Stats service is in an error state.");

  // The failure is noted before the attempt, so that each early return below leaves the connection
  // refused for good. Only the last step turns it into kConnected.
  state = State::kError;
  const std::string instance = std::string(IStats::descriptor) + "/default";
  // This test must come before the wait, which blocks until the service registers; an undeclared
  // service may never do so.
  if (!AServiceManager_isDeclared(instance.c_str())) return UnimplementedError("Stats service is not declared.");
  stats = IStats::fromBinder(ndk::SpAIBinder(AServiceManager_waitForService(instance.c_str())));
  if (stats == nullptr) return CancelledError("Stats service is not available.");
  state = State::kConnected;
  return OkStatus();
}

Status TelemetryControllerImpl::ConnectStatsService() {
  return process_.Tell([connection = connection_] { return connection->Open(); }, Peer::kLimit, kLimit);
}

Status TelemetryControllerImpl::Report(VendorAtom atom, std::string_view refusal_text, StatusCode refusal_code) {
  RETURN_IF_ERROR(process_.Check());
  // The lambda can outlast this method when the wait runs out, so it owns the atom and shares the
  // connection. refusal_text is only a view and must point to text that lives on, as the literals
  // passed in this class do.
  const auto report = [connection = connection_, atom = std::move(atom), refusal_text, refusal_code]() -> Status {
    RETURN_IF_ERROR(connection->Open());
    // A refusal leaves the state at kConnected, so the next report calls the service again.
    return connection->stats->reportVendorAtom(atom).isOk() ? OkStatus() : Status(refusal_code, refusal_text);
  };
  return process_.Tell(report, Peer::kLimit, kLimit);
}

Status TelemetryControllerImpl::ReportCameraSessionStats(const CameraSessionStats& stats) {
  return Report(MakeCameraSessionAtom(stats));
}

Status TelemetryControllerImpl::ReportIspStats(const IspStats& stats) {
  return Report(MakeIspAtom(stats), kRefusedAtom);
}

Status TelemetryControllerImpl::ReportFmcStats(const FmcStats& stats) {
  return Report(MakeFmcAtom(stats), kRefusedAtom);
}

Status TelemetryControllerImpl::ReportFmcLogicalStats(const FmcLogicalStats& stats) {
  return Report(MakeFmcLogicalAtom(stats, node_flag_), kRefusedAtom);
}

Status TelemetryControllerImpl::ReportCameraLatency(CameraLatencyAtom latency) {
  // The session id comes from the controller and not from the record: it is the one set last, or 0
  // before the first SetSessionId().
  return Report(MakeLatencyAtom(latency, session_id_, node_flag_));
}

Status TelemetryControllerImpl::LogSessionInfo(const SessionInfo& info) { return Report(MakeSessionInfoAtom(info)); }

Status TelemetryControllerImpl::LogCommandTelemetry(int64_t hal_id, const std::vector<CommandStat>& stats) {
  return Report(MakeCommandTelemetryAtom(hal_id, stats));
}

Status TelemetryControllerImpl::LogEventTelemetry(int64_t hal_id, const std::vector<EventStat>& stats) {
  return Report(MakeEventTelemetryAtom(hal_id, stats));
}

Status TelemetryControllerImpl::ReportCommandError(const CommandErrorReport& report) {
  return Report(MakeCommandErrorAtom(report));
}

Status TelemetryControllerImpl::ReportEventError(const EventErrorReport& report) {
  return Report(MakeEventErrorAtom(report));
}

Status TelemetryControllerImpl::ReportAfStats(const AfStatsRecord& stats) {
  return Report(MakeAfAtom(stats, session_id_));
}

Status TelemetryControllerImpl::ReportAeStats(const AeStatsRecord& stats) {
  return Report(MakeAeAtom(stats, session_id_));
}

Status TelemetryControllerImpl::ReportMlBedrockSessionAtom(const MLBedrockSessionAtom& atom) {
  return Report(MakeMlSessionAtom(atom), "Failed to report MLBedrockTelemeter::SessionAtom to IStats.",
                StatusCode::kUnavailable);
}

}  // namespace rezaz
