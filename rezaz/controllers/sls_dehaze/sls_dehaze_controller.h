// Finds how much haze lies over a picture. The products that have it bring their own; the dehaze node uses it.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/core/data_types/residual_luma_shading.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/three_a_payloads.h"

namespace rezaz {

// The pointers hold during the call and are not null.
// This program's controllers do not read ae_result or post_sensor_gain.
struct SlsDehazeInput {
  int64_t frame_number = 0;
  std::shared_ptr<const ResidualLumaShading> ois_luma_shading;  // null without optical stabilisation
  const AlgoResult* ae_result = nullptr;
  const SensorProperties* sensor_properties = nullptr;
  float post_sensor_gain = 1;
  std::shared_ptr<const TuningPoint> tuning_point;
  const Image* scaled_rgb_image = nullptr;
};

// Of one camera in one session. Not thread-safe.
class SlsDehazeContext {
 public:
  virtual ~SlsDehazeContext() = default;
  virtual StatusOr<SlsDehazeCoefficients> Process(const SlsDehazeInput& input) = 0;
};

// One per camera. Thread-safe.
class SlsDehazeController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSlsDehazeCoefficients;

  // Null when there is none for the camera.
  virtual std::shared_ptr<SlsDehazeContext> CreateContext(const CameraId& camera) = 0;
};

}  // namespace rezaz
