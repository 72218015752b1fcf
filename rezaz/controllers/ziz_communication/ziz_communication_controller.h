// Knows what the application that uses a camera wants of it, as the system's configuration provider says. Thread-safe.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/app_config_hints.h"

namespace rezaz {

class ZIZCommunicationController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kZizCommunication;

  // From the last answers; the defaults for a camera that none has named. Does not ask the provider.
  virtual AppConfigHints GetAppConfigHints(const CameraId& camera) const = 0;

  // Asks the provider about one camera, and gives the hints of all. A failure leaves them as they were.
  virtual StatusOr<AppConfigHintMap> QueryExternalAppConfig(uint32_t camera_id) = 0;
};

}  // namespace rezaz
