// Samples the ambient light as long as somebody holds a context.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/drivers/spectral/spectral_driver_config.h"

namespace rezaz {

struct AmbientLightRequirements {
  AlsReportingMode mode = AlsReportingMode::kSensorReportInvalid;
};

struct AmbientLightData;  // platform/algorithms/z3a/algo_records.h

// Thread-safe.
class AmbientLightContext {
 public:
  virtual ~AmbientLightContext() = default;

  // The latest sample of each side of the phone, if one has come.
  virtual AmbientLightData GetAmbientLight() = 0;
};

class AmbientLightController : public Controller, public CaptureSessionObserver {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAmbientLight;

  virtual StatusOr<std::unique_ptr<AmbientLightContext>> AcquireAmbientLightContext(
      const AmbientLightRequirements& requirements) = 0;
  virtual void NotifySessionOpen() = 0;
  virtual void NotifySessionClose() = 0;
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) final { NotifySessionOpen(); }
  void NotifyCaptureSessionClose(const CameraId&) final { NotifySessionClose(); }
  // The light of the torch is not ambient.
  virtual void SetTorchState(bool on) = 0;
};

}  // namespace rezaz
