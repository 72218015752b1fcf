// Computes the camera model of a frame from the state of the lens and its stabiliser, for the node that publishes it. A
// product that has such an algorithm registers it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/cpi/camera_model_data.h"

namespace rezaz {

// This program's controllers do not read exposure_time.
struct CpiControllerInput {
  CameraId camera_id;
  int64_t frame_number = 0;
  std::optional<Duration> exposure_time;
  std::optional<int64_t> start_of_exposure_ns;   // boot clock
  int32_t lens_dac = 0;                          // 0: not known
  std::shared_ptr<OisSamplePacket> ois_samples;  // done; may be null
  bool max_resolution_photo = false;             // the session takes photos of the sensor's full resolution
};

struct TimedCameraModelData {
  int64_t timestamp_ns = 0;
  CameraModelData model;
};

// Thread-safe.
class CpiController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kCpi;

  // Whether the node may replace the focal length and the principal point by what follows from the calibrated
  // sensitivity of the lens.
  virtual bool AllowsSensitivityBasedIntrinsics() const = 0;

  virtual StatusOr<CameraModelData> Process(const CpiControllerInput& input) = 0;

  // Several models over the time of one frame, oldest first.
  virtual StatusOr<std::vector<TimedCameraModelData>> ProcessHighFrequency(const CpiControllerInput& input) = 0;
};

}  // namespace rezaz
