// Keeps the ambient-light sessions of the spectral sensors in the mode that their consumers need, and the latest sample
// of each sensor, until its session ends. A session that fails is opened again after a second. Thread-safe.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/drivers/spectral/spectral_channels.h"
#include "rezaz/drivers/spectral/spectral_driver_config.h"
#include "rezaz/drivers/spectral/spectral_worker.h"

namespace rezaz {

class AmbientLightSampler {
 public:
  struct Sensor {
    CameraPosition position;
    std::string name;
    uint32_t api_mask;
    SpectralChannelOrder order;
  };

  // The rear one first. InvalidArgument for a mask that the library cannot take.
  static StatusOr<std::vector<Sensor>> SensorsOf(const SpectralDriverConfig& config);

  explicit AmbientLightSampler(std::vector<Sensor> sensors) : sensors_(std::move(sensors)) {}

  // The library is used between these two.
  void Start(vbf::VbfSpectralApi& api);
  void Stop() { worker_.Stop(); }

  // Sampling is continuous while a consumer asks for that, on change while there is any other, and else off.
  void AddConsumer(AlsReportingMode mode);
  void RemoveConsumer(AlsReportingMode mode);

  AmbientLightData GetAmbientLight();
  void OnReport(uint32_t session_id, const vbf::AlsReport& report);
  // What was seen before says nothing of the light by the time that reports come again.
  void OnDisconnected();

 private:
  struct AlsSession {
    const Sensor* sensor;
    uint32_t id = 0;
    AlsReportingMode mode = AlsReportingMode::kSensorReportInvalid;
  };

  AlsReportingMode RequestedMode();
  void FollowRequests(vbf::VbfSpectralApi& api);
  void ChangeAlsMode(vbf::VbfSpectralApi& api, AlsSession& session, AlsReportingMode mode);
  void DisableAls(vbf::VbfSpectralApi& api, AlsSession& session);
  void Forget(AlsSession& session);
  std::optional<AlsSample>& LatestOf(const Sensor& sensor) ABSL_EXCLUSIVE_LOCKS_REQUIRED(als_mutex_) {
    return sensor.position == CameraPosition::kRear ? latest_.rear : latest_.front;
  }

  const std::vector<Sensor> sensors_;

  Mutex als_mutex_;
  std::map<uint32_t, const Sensor*> open_sessions_ ABSL_GUARDED_BY(als_mutex_);
  bool opening_ ABSL_GUARDED_BY(als_mutex_) = false;  // a report can be faster than its session's id
  AmbientLightData latest_ ABSL_GUARDED_BY(als_mutex_);

  std::map<AlsReportingMode, int> consumers_;  // under the worker's lock
  SpectralWorker worker_;
};

}  // namespace rezaz
