#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/android/services/stats.h"
#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// Sends each record as one vendor atom to the platform's statistics service. The first report connects, and waits in
// the background for a service that is declared but not yet running; after a failed connection every report is refused.
// A report waits for the service's answer for a moment only, and is dropped when that answers nobody.
class TelemetryControllerImpl : public TelemetryController {
 public:
  std::string GetName() const override { return "Telemetry Controller Impl"; }

  Status ConnectStatsService() override;
  Status ReportCameraSessionStats(const CameraSessionStats& stats) override;
  Status ReportIspStats(const IspStats& stats) override;
  Status ReportFmcStats(const FmcStats& stats) override;
  Status ReportFmcLogicalStats(const FmcLogicalStats& stats) override;
  Status ReportCameraLatency(CameraLatencyAtom latency) override;

  Status LogSessionInfo(const SessionInfo& info) override;  // fatal without a hal_id
  Status LogCommandTelemetry(int64_t hal_id, const std::vector<CommandStat>& stats) override;
  Status LogEventTelemetry(int64_t hal_id, const std::vector<EventStat>& stats) override;
  Status ReportCommandError(const CommandErrorReport& report) override;
  Status ReportEventError(const EventErrorReport& report) override;

  Status ReportAfStats(const AfStatsRecord& stats) override;
  Status ReportAeStats(const AeStatsRecord& stats) override;
  Status ReportMlBedrockSessionAtom(const MLBedrockSessionAtom& atom) override;

  void SetSessionId(uint64_t session_id) override { session_id_ = session_id; }
  void SetNodeFlag(uint32_t node_flag) override { node_flag_ = node_flag; }

 private:
  // Used by the calls of the service, one at a time.
  struct Connection {
    enum class State { kNotConnected, kConnected, kError };

    Status Open();

    State state = State::kNotConnected;
    std::shared_ptr<aidl::android::frameworks::stats::IStats> stats = nullptr;
  };

  // The code and the text are the answer when the atom is refused.
  Status Report(aidl::android::frameworks::stats::VendorAtom atom, std::string_view refusal_text = "",
                StatusCode refusal_code = StatusCode::kCancelled);

  std::atomic<uint64_t> session_id_ = 0;
  std::atomic<uint32_t> node_flag_ = 0;

  const std::shared_ptr<Connection> connection_ = std::make_shared<Connection>();
  Peer process_{"statistics service"};
};

}  // namespace rezaz
