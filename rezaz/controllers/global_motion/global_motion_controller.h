// Computes how a camera's whole picture has moved from one frame to the next, for the node that refines what the
// pre-processor has measured. A product that has such an algorithm registers it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/tnr_align_stats.h"

namespace rezaz {

// Vectors point to where the content was, in samples of the pyramid's level.
struct GlobalMotion {
  Point global_motion_vector;
  std::optional<MotionVectorField> motion_vector_field;    // in place of the one vector
  std::optional<std::array<double, 9>> projection_matrix;  // with the field
  float gmv_strength = 0;                                  // how far to trust it, up to 1
};

// This program's controllers do not read rolling_shutter_skew_duration_ns, previous_hardware_gmv, current_hardware_gmv
// or previous.
struct GlobalMotionInput {
  CameraId camera_id;
  int64_t soe_timestamp_ns = 0;  // boot clock
  int64_t exposure_time_ns = 0;  // from the first row's start to the last row's end
  int64_t rolling_shutter_skew_duration_ns = 0;
  int64_t motion_start_ns = 0;            // the end of the frame before, from which the motion counts
  NormalizedCrop normalized_sensor_crop;  // what the sensor's output shows of the active array
  Size sensor_size;                       // of the sensor's output
  float sensor_width_mm = 0;
  float focal_length_mm = 0;
  uint32_t gaussian_pyramid_level = 5;
  std::optional<Point> previous_hardware_gmv;  // none when the exposure has changed much
  std::optional<Point> current_hardware_gmv;   // none when the exposure has changed much
  GlobalMotion previous;                       // the last result; the defaults when it is too old
  bool reset = false;                          // the first frame after a pause
};

// Thread-safe.
class GlobalMotionController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kGlobalMotion;

  // The samples are those from `motion_start_ns` to the end of the exposure, of which the stabiliser's may be missing.
  virtual StatusOr<GlobalMotion> ComputeGlobalMotion(const GlobalMotionInput& input,
                                                     std::span<const BufferedMotionSample> gyro,
                                                     std::span<const OisSample> ois) = 0;
};

}  // namespace rezaz
