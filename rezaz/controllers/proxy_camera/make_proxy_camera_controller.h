// Chooses how the device reaches remote cameras, when it is set up.
#pragma once

#include <memory>

#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"

namespace rezaz {

// Null when remote cameras are switched off. A fake one looks like the device's plain rear camera, which must be there.
StatusOr<std::shared_ptr<ProxyCameraController>> MakeProxyCameraController(
    const ModelSpecificDataController& model_data);

}  // namespace rezaz
