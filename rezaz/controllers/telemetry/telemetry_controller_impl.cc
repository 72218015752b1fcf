#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/telemetry/vendor_atoms.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::stats::IStats;

constexpr std::string_view kRefusedAtom = "Failed to report vendor atom to IStats client.";

}  // namespace

Status TelemetryControllerImpl::ConnectStatsService() {
  const MutexLock lock(mutex_);
  if (state_ == State::kConnected) return OkStatus();
  if (state_ == State::kError) return UnavailableError("Stats service is in an error state.");

  state_ = State::kError;
  const std::string instance = std::string(IStats::descriptor) + "/default";
  if (!AServiceManager_isDeclared(instance.c_str())) return UnimplementedError("Stats service is not declared.");
  stats_ = IStats::fromBinder(ndk::SpAIBinder(AServiceManager_waitForService(instance.c_str())));
  if (stats_ == nullptr) return CancelledError("Stats service is not available.");
  state_ = State::kConnected;
  return OkStatus();
}

Status TelemetryControllerImpl::Report(absl::FunctionRef<VendorAtom()> make_atom, std::string_view refusal_text,
                                       StatusCode refusal_code) {
  RETURN_IF_ERROR(ConnectStatsService());
  std::shared_ptr<IStats> stats;
  {
    const MutexLock lock(mutex_);
    stats = stats_;
  }
  return stats->reportVendorAtom(make_atom()).isOk() ? OkStatus() : Status(refusal_code, refusal_text);
}

Status TelemetryControllerImpl::ReportCameraSessionStats(const CameraSessionStats& stats) {
  return Report([&] { return MakeCameraSessionAtom(stats); });
}

Status TelemetryControllerImpl::ReportIspStats(const IspStats& stats) {
  return Report([&] { return MakeIspAtom(stats); }, kRefusedAtom);
}

Status TelemetryControllerImpl::ReportFmcStats(const FmcStats& stats) {
  return Report([&] { return MakeFmcAtom(stats); }, kRefusedAtom);
}

Status TelemetryControllerImpl::ReportFmcLogicalStats(const FmcLogicalStats& stats) {
  return Report([&] { return MakeFmcLogicalAtom(stats, node_flag_); }, kRefusedAtom);
}

Status TelemetryControllerImpl::ReportCameraLatency(CameraLatencyAtom latency) {
  return Report([&] { return MakeLatencyAtom(latency, session_id_, node_flag_); });
}

Status TelemetryControllerImpl::LogSessionInfo(const SessionInfo& info) {
  return Report([&] { return MakeSessionInfoAtom(info); });
}

Status TelemetryControllerImpl::LogCommandTelemetry(int64_t hal_id, const std::vector<CommandStat>& stats) {
  return Report([&] { return MakeCommandTelemetryAtom(hal_id, stats); });
}

Status TelemetryControllerImpl::LogEventTelemetry(int64_t hal_id, const std::vector<EventStat>& stats) {
  return Report([&] { return MakeEventTelemetryAtom(hal_id, stats); });
}

Status TelemetryControllerImpl::ReportCommandError(const CommandErrorReport& report) {
  return Report([&] { return MakeCommandErrorAtom(report); });
}

Status TelemetryControllerImpl::ReportEventError(const EventErrorReport& report) {
  return Report([&] { return MakeEventErrorAtom(report); });
}

Status TelemetryControllerImpl::ReportAfStats(const AfStatsRecord& stats) {
  return Report([&] { return MakeAfAtom(stats, session_id_); });
}

Status TelemetryControllerImpl::ReportAeStats(const AeStatsRecord& stats) {
  return Report([&] { return MakeAeAtom(stats, session_id_); });
}

Status TelemetryControllerImpl::ReportMlBedrockSessionAtom(const MLBedrockSessionAtom& atom) {
  return Report([&] { return MakeMlSessionAtom(atom); }, "Failed to report MLBedrockTelemeter::SessionAtom to IStats.",
                StatusCode::kUnavailable);
}

}  // namespace rezaz
