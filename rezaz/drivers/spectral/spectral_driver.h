// Drives the spectral sensors at the rear and the front of the phone through their library, which talks to the
// always-on coprocessor ("LPX"). No operation waits for it: three threads do, and try again after a failure.
// Thread-safe.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/drivers/spectral/ambient_light_sampler.h"
#include "rezaz/drivers/spectral/flicker_sampler.h"

namespace rezaz {

class SpectralDriver : public vbf::VbfSpectralApiCallbackInterface {
 public:
  // InvalidArgument for a bad channel mask, Internal when the library does not start.
  static StatusOr<std::shared_ptr<SpectralDriver>> Create(const SpectralDriverConfig& config);

  SpectralDriver(std::vector<AmbientLightSampler::Sensor> ambient_sensors,
                 std::vector<FlickerSampler::Sensor> flicker_sensors, Duration flicker_window);
  ~SpectralDriver() override;

  AmbientLightSampler& ambient_light() { return ambient_light_; }
  FlickerSampler& flicker() { return flicker_; }

  // The latest state is sent.
  void SetTorchState(bool on);

  void OnAlsData(int32_t error, uint32_t session_id, const vbf::AlsReport* report) override;
  void OnFlickerData(uint32_t session_id, const vbf::FlickerReport* report) override;
  void OnConnected() override;
  void OnDisconnected() override;

 private:
  void SendTorchStates();

  vbf::VbfSpectralApi* api_ = nullptr;  // owned
  AmbientLightSampler ambient_light_;
  FlickerSampler flicker_;

  bool torch_on_ = false;       // under the worker's lock
  bool torch_pending_ = false;  // under the worker's lock
  SpectralWorker torch_worker_;
};

}  // namespace rezaz
