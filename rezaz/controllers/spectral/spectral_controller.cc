/*
 * Turns the lifetime of a context into a consumer's registration with the spectral driver: the
 * constructor adds it, the destructor removes it, and readings in between come straight from the
 * driver. Capture sessions take the same path through one context that the controller keeps for
 * itself, made for the first open session and dropped with the last.
 */
#include "rezaz/controllers/spectral/spectral_controller.h"

#include "rezaz/drivers/spectral/spectral_driver.h"

namespace rezaz {
namespace {

class AmbientLightContextImpl : public AmbientLightContext {
 public:
  AmbientLightContextImpl(const AmbientLightRequirements& requirements, std::shared_ptr<SpectralDriver> driver)
      : mode_(requirements.mode), driver_(std::move(driver)) {
    // Checked before AddConsumer, so an invalid mode is never registered.
    CHECK(requirements.mode != AlsReportingMode::kSensorReportInvalid)
        << "Programming error. Reporting mode is invalid";
    driver_->ambient_light().AddConsumer(mode_);
  }
  ~AmbientLightContextImpl() override { driver_->ambient_light().RemoveConsumer(mode_); }

  AmbientLightData GetAmbientLight() override { return driver_->ambient_light().GetAmbientLight(); }

 private:
  const AlsReportingMode mode_;
  const std::shared_ptr<SpectralDriver> driver_;
};

class FlickerContextImpl : public FlickerContext {
 public:
  explicit FlickerContextImpl(std::shared_ptr<SpectralDriver> driver) : driver_(std::move(driver)) {
    driver_->flicker().AddConsumer();
  }
  ~FlickerContextImpl() override { driver_->flicker().RemoveConsumer(); }

  StatusOr<std::shared_ptr<FlickerData>> GetFlickerData() override { return driver_->flicker().GetFlickerData(); }

 private:
  const std::shared_ptr<SpectralDriver> driver_;
};

}  // namespace

StatusOr<std::unique_ptr<AmbientLightContext>> SpectralController::AcquireAmbientLightContext(
    const AmbientLightRequirements& requirements) {
  return std::unique_ptr<AmbientLightContext>(std::make_unique<AmbientLightContextImpl>(requirements, driver_));
}

void SpectralController::NotifySessionOpen() {
  const MutexLock lock(mutex_);
  if (open_sessions_++ > 0) return;
  session_context_ = std::make_unique<AmbientLightContextImpl>(
      AmbientLightRequirements{AlsReportingMode::kSensorReportContinuous}, driver_);
}

void SpectralController::NotifySessionClose() {
  const MutexLock lock(mutex_);
  // With two sessions open, the first close takes the count to 1 and keeps the context; the second
  // drops it, which runs RemoveConsumer under mutex_. A close without an open is ignored, so the
  // count cannot go below 0.
  if (open_sessions_ > 0 && --open_sessions_ == 0) session_context_ = nullptr;
}

void SpectralController::SetTorchState(bool on) { driver_->SetTorchState(on); }

StatusOr<std::unique_ptr<FlickerContext>> SpectralController::AcquireFlickerContext() {
  return std::unique_ptr<FlickerContext>(std::make_unique<FlickerContextImpl>(driver_));
}

}  // namespace rezaz
