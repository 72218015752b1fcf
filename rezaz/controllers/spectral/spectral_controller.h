// The spectral driver's face: it samples only while somebody holds a context. A context keeps the driver alive.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/spectral/ambient_light_controller.h"
#include "rezaz/controllers/spectral/flicker_controller.h"

namespace rezaz {

class SpectralDriver;

// Thread-safe. Samples the ambient light continuously while a session is open.
class SpectralController : public AmbientLightController, public FlickerController {
 public:
  explicit SpectralController(std::shared_ptr<SpectralDriver> driver) : driver_(std::move(driver)) {}

  std::string GetName() const override { return "spectral controller"; }

  // A mode of kSensorReportInvalid is fatal.
  StatusOr<std::unique_ptr<AmbientLightContext>> AcquireAmbientLightContext(
      const AmbientLightRequirements& requirements) override;
  void NotifySessionOpen() override;
  void NotifySessionClose() override;
  void SetTorchState(bool on) override;

  StatusOr<std::unique_ptr<FlickerContext>> AcquireFlickerContext() override;

 private:
  const std::shared_ptr<SpectralDriver> driver_;
  Mutex mutex_;
  int open_sessions_ ABSL_GUARDED_BY(mutex_) = 0;
  std::unique_ptr<AmbientLightContext> session_context_ ABSL_GUARDED_BY(mutex_);  // while that is above 0
};

}  // namespace rezaz
