// The chip's multi-camera controller, which can also have the ultra-wide camera stream beside the tele all the time.
#pragma once

#include <memory>

#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/multicam/ruz_pro_multicam_controller.h"

namespace rezaz::bench {

// Zoom ratios at which the wide still leads, and the tele sees a good part of its picture.
inline constexpr rezaz_api::Range<float> kTeleHelpsWide = {2, 4.84f};

class BenchMulticamController : public RuzProMulticamController {
 public:
  explicit BenchMulticamController(std::shared_ptr<ModelSpecificDataController> model_data);

  uint32_t GetSessionMode(const CameraMetadata& session_params) const override;

 private:
  const bool always_on_;
};

}  // namespace rezaz::bench
