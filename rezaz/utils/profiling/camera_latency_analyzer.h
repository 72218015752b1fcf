// Judges how long the camera took to open, close and reconfigure, from the profiles that the framework's
// CameraLatencyProfilers hand in.
#pragma once

#include <cstdint>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// Fires trace triggers when a step was very slow. A profile's name is that of the camera and the step, as in
// "Camera0-Open". One named "...-Close" ends the camera's session: its latencies go to telemetry and, after a slow one,
// into a report file, together with those of all cameras since the last report.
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

  void AnalyzeOpen(std::string_view profile_name, const Latencies& latencies) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void EndSession(std::string_view profile_name) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status WriteReport() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const bool lite_mode_;  // no report is ever written

  Mutex mutex_;
  std::vector<LatencyEntry> latency_records_ ABSL_GUARDED_BY(mutex_);  // the newest since the last report
  bool slow_latency_detected_ ABSL_GUARDED_BY(mutex_) = false;
  // By camera; only the reconfigurations are forgotten with the session.
  StringMap<CameraLatencyAtom> atoms_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<TelemetryController> telemetry_controller_ ABSL_GUARDED_BY(mutex_);
  std::minstd_rand random_engine_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
