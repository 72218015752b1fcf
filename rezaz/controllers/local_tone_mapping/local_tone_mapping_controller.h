// Computes, for each frame of a camera, the gains by which the image pipe brightens or darkens parts of the picture.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/core/data_types/residual_luma_shading.h"

namespace rezaz {

// Where the camera looks from; the same for every frame.
struct LocalToneMappingCamera {
  Size active_array_size;
  Rect sensor_crop;  // of the active array
  float focal_length_mm = 0;
  float sensor_width_mm = 0;
};

// Total exposures are the exposure time in ms times all gains. Every pointer may be null.
struct LocalToneMappingControllerInput {
  int64_t frame_number = 0;
  LocalToneMappingCamera camera;
  std::shared_ptr<Image> scaled_image;  // planar RGB of GetScaledImageSize()
  std::shared_ptr<Image> segmentation_mask;
  const rezaz_api::FaceDetectData* face_detection = nullptr;
  std::shared_ptr<const OisSamplePacket> ois_samples;
  std::shared_ptr<const TuningPoint> tuning_point;
  std::shared_ptr<const ResidualLumaShading> residual_luma_shading;
  ThrottleDecision throttle;
  bool is_video = false;

  Duration exposure_time;
  float sensor_total_gain = 1;
  float post_sensor_gain = 1;
  bool sensor_properties_valid = true;  // false: the three above are a guess
  float viewfinder_short_tet = 1;
  float viewfinder_long_tet = 1;
  float viewfinder_portrait_tet = 1;
  float ideal_portrait_tet = 1;
  bool face_drives_exposure = false;

  // A change of these starts the smoothing over time anew.
  int32_t flash_state = 0;
  int32_t flash_mode = 0;  // an android.flash.mode value
  int32_t flash_strength_level = 0;
  bool ae_enabled = true;
  int32_t nibbe_type = 0;                         // the request's
  std::array<float, 6> tone_mapping_inputs = {};  // the request's; so do some of these unless they are 0
};

// Of one camera in one session. Not thread-safe.
class LocalToneMappingContext {
 public:
  virtual ~LocalToneMappingContext() = default;

  // A frame that lacks something gets the result of the one before. Never null; not to be changed. `dump` may be null.
  virtual StatusOr<std::shared_ptr<LocalToneMappingDataV1>> Process(Allocator& allocator,
                                                                    const LocalToneMappingControllerInput& input,
                                                                    CamDataDump* dump) = 0;
  virtual Status UpdatePowerMode(PowerMode mode) = 0;
};

class LocalToneMappingV1Controller : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kLocalToneMappingV1;

  virtual StatusOr<std::shared_ptr<LocalToneMappingContext>> CreateContext() = 0;
  virtual Size GetScaledImageSize() const = 0;
};

}  // namespace rezaz
