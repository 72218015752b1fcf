// Judges how long the camera took to open, close and reconfigure, from the profiles that the framework's
// CameraLatencyProfilers hand in.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Fires trace triggers when a step was very slow. A profile named "...-Close" ends the session: its latencies go to
// telemetry and, after a slow one, into a report file, together with those of the sessions since the last report.
// Thread-safe.
class CameraLatencyAnalyzer {
 public:
  using Latencies = std::vector<std::pair<std::string, float>>;  // label, milliseconds

  static CameraLatencyAnalyzer& GetInstance();
  CameraLatencyAnalyzer();

  void SetTelemetryController(std::shared_ptr<TelemetryController> controller);  // replaces the one before
  void Analyze(std::string_view profile_name, Latencies latencies);

 private:
  struct LatencyEntry {
    std::string profile_name;
    Latencies latencies;
  };

  // These run under the lock.
  void AnalyzeOpen(std::string_view profile_name, const Latencies& latencies);
  void EndSession();
  Status WriteReport() const;

  const bool lite_mode_;  // no report is ever written

  std::mutex mutex_;                           // guards the rest
  std::vector<LatencyEntry> latency_records_;  // the newest since the last report
  bool slow_latency_detected_ = false;
  CameraLatencyAtom atom_;  // only the reconfigurations are forgotten with the session
  std::shared_ptr<TelemetryController> telemetry_controller_;
  std::minstd_rand random_engine_;
};

}  // namespace rezaz
