/*
 * Ties the library to the ambient and flicker samplers and to a worker that sends the torch state.
 * The library calls back into the driver, which hands valid reports to the sampler concerned.
 * Create builds the driver before the library object, because the latter takes the driver as its
 * receiver, and starts the threads last, since they use that object.
 */
#include "rezaz/drivers/spectral/spectral_driver.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusOr<std::shared_ptr<SpectralDriver>> SpectralDriver::Create(const SpectralDriverConfig& config) {
  ASSIGN_OR_RETURN(auto ambient_sensors, AmbientLightSampler::SensorsOf(config));
  ASSIGN_OR_RETURN(auto flicker_sensors, FlickerSampler::SensorsOf(config));
  LOG(INFO) << "Creating SpectralDriver.";
  auto driver = std::make_shared<SpectralDriver>(std::move(ambient_sensors), std::move(flicker_sensors),
                                                 Milliseconds(config.flicker_sampling_window_ms));
  if (const int32_t code = vbf::VbfSpectralApi::Create(&driver->api_, driver.get(), vbf::kVbfLogDefault)) {
    return InternalErrorBuilder() << "[SpectralApi] When creating api, received error code: " << code;
  }
  if (config.enable_ambient_and_torch) {
    // The thread gets a plain pointer: a shared one would keep the driver alive from its own
    // thread, and the destructor that stops it would not run.
    driver->torch_worker_.Start("SpectralTorch", [self = driver.get()] { self->SendTorchStates(); });
    driver->ambient_light_.Start(*driver->api_);
  }
  driver->flicker_.Start(*driver->api_);
  LOG(INFO) << "SpectralDriver created successfully.";
  return driver;
}

SpectralDriver::SpectralDriver(std::vector<AmbientLightSampler::Sensor> ambient_sensors,
                               std::vector<FlickerSampler::Sensor> flicker_sensors, Duration flicker_window)
    : ambient_light_(std::move(ambient_sensors)), flicker_(std::move(flicker_sensors), flicker_window) {}

SpectralDriver::~SpectralDriver() {
  // The workers call the library, so they have to stop before it is destroyed. `api_` can be null
  // here when its creation failed.
  torch_worker_.Stop();
  ambient_light_.Stop();
  flicker_.Stop();
  if (api_ != nullptr) vbf::VbfSpectralApi::Destroy(&api_);
}

void SpectralDriver::SetTorchState(bool on) {
  torch_worker_.Change([&] {
    torch_on_ = on;
    // Set even if the state is the same, so each call leads to a send; calls that come before the
    // worker wakes merge into one with the latest state.
    torch_pending_ = true;
  });
}

void SpectralDriver::OnAlsData(int32_t error, uint32_t session_id, const vbf::AlsReport* report) {
  // A report with an error leaves the previous sample in place.
  if (error == 0 && report != nullptr) ambient_light_.OnReport(session_id, *report);
}

void SpectralDriver::OnFlickerData(uint32_t session_id, const vbf::FlickerReport* report) {
  if (report != nullptr) flicker_.OnReport(session_id, *report);
}

// The coprocessor knows nothing of the torch after a connection.
void SpectralDriver::OnConnected() {
  LOG(INFO) << "SpectralDriver connected to LPX.";
  torch_worker_.Change([this] { torch_pending_ = true; });
}

void SpectralDriver::OnDisconnected() {
  LOG(INFO) << "SpectralDriver disconnected from LPX.";
  ambient_light_.OnDisconnected();
}

void SpectralDriver::SendTorchStates() {
  bool on = false;
  while (torch_worker_.Await([&] {
    on = torch_on_;
    // The flag is cleared together with reading the state, so a change made during the send sets
    // it again and is not lost.
    return std::exchange(torch_pending_, false);
  })) {
    const int32_t code = api_->SetTorchState(/*index=*/0, on);
    if (code == 0) continue;
    LOG_EVERY_N_SEC(ERROR, 300) << "Failed to send torch light state: " << on << " to LPX with error code: " << code;
    // The next attempt reads the state afresh, so a change made in the meantime is sent rather
    // than the value that failed.
    torch_worker_.Change([this] { torch_pending_ = true; });
    torch_worker_.PauseAfterFailure();
  }
}

}  // namespace rezaz
