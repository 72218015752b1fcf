// Runs sampling windows of the spectral sensors back to back while there is a consumer, and keeps the samples of the
// window that runs. A window that has begun runs to its end. Thread-safe.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/algorithms/z3a/flicker_data.h"
#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/drivers/spectral/spectral_channels.h"
#include "rezaz/drivers/spectral/spectral_driver_config.h"
#include "rezaz/drivers/spectral/spectral_worker.h"

namespace rezaz {

class FlickerSampler {
 public:
  struct Sensor {
    CameraPosition position;
    std::string name;
    uint32_t channel_mask;  // both by the places in a report
    uint32_t fallback_channel_mask;
  };

  // The rear one first. InvalidArgument for a mask that the library cannot take.
  static StatusOr<std::vector<Sensor>> SensorsOf(const SpectralDriverConfig& config);

  FlickerSampler(std::vector<Sensor> sensors, Duration window) : sensors_(std::move(sensors)), window_(window) {}

  // The library is used between these two.
  void Start(vbf::VbfSpectralApi& api);
  void Stop() { worker_.Stop(); }

  void AddConsumer();
  void RemoveConsumer();

  std::shared_ptr<FlickerData> GetFlickerData();
  void OnReport(uint32_t session_id, const vbf::FlickerReport& report);

 private:
  static constexpr uint32_t kBufferSize = 72000;

  struct Window {
    FlickerInfo info;
    FixedRingBuffer<uint32_t, kBufferSize> samples;
  };

  void RunWindows(vbf::VbfSpectralApi& api);
  void RunWindow(vbf::VbfSpectralApi& api, const std::vector<Sensor>& sensors);
  StatusOr<uint32_t> EnableFlickerSession(vbf::VbfSpectralApi& api, const Sensor& sensor);
  Status DisableFlickerSession(vbf::VbfSpectralApi& api, uint32_t id);

  const std::vector<Sensor> sensors_;
  const Duration window_;
  std::array<int32_t, 2048> lent_buffer_ = {};

  Mutex flicker_mutex_;
  std::map<uint32_t, CameraPosition> open_sessions_ ABSL_GUARDED_BY(flicker_mutex_);
  bool opening_ ABSL_GUARDED_BY(flicker_mutex_) = false;  // a report can be faster than its session's id
  std::map<CameraPosition, Window> windows_ ABSL_GUARDED_BY(flicker_mutex_);  // from their first reports on

  int consumers_ = 0;  // under the worker's lock
  SpectralWorker worker_;
};

}  // namespace rezaz
