// The optical image stabilisation of one camera.
#pragma once

#include <memory>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct OisPowerUpRequest {
  CameraId camera_id;
  bool power_up = true;
};

// Keeps the power on.
class OisPowerHandle {
 public:
  virtual ~OisPowerHandle() = default;
};

class OisController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kOis;

  virtual StatusOr<std::unique_ptr<OisPowerHandle>> PowerUp(const OisPowerUpRequest& request) = 0;
};

}  // namespace rezaz
