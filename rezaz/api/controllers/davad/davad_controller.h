// Dynamic lens-shading correction: adapts the calibrated tables to the scene, frame by frame.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/davad/davad_data.h"
#include "rezaz/api/statistics/pixel_grid_statistics.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz/api/tuning/tuning_point.h"

namespace rezaz {

struct DavadControllerInput {
  const rezaz_api::CommonPixelGridStatistics* lsc_stats = nullptr;  // valid during the call
  std::shared_ptr<const TuningPoint> tuning_point;                  // primary exposure
  std::optional<RegionOfInterest> sensor_crop;
  std::optional<RegionOfInterest> pixel_array_crop;
  bool keep_input_tuning = false;  // for dumps
  int64_t frame_number = -1;
  float frame_rate = 30.0f;  // upper processing rate, Hz
  Time timestamp;
  bool skip_davad = false;
  bool disable_alsc = false;
  std::shared_ptr<const CameraMetadata> request_settings;
};

struct DavadControllerOutput {
  std::shared_ptr<const TuningBlock> lsc_tuning;
  std::shared_ptr<const TuningBlock> factored_lsc_tuning;
  std::shared_ptr<const DavadData> factored_lsc_residual;
  std::shared_ptr<const TuningBlock> input_lsc_tuning;  // only with keep_input_tuning
  bool has_factored_outputs = false;
};

// The state of one camera. Driven one frame at a time.
class DavadContext {
 public:
  virtual ~DavadContext() = default;

  // On an error nothing of `output` may be used.
  virtual Status Process(const DavadControllerInput& input, DavadControllerOutput* output) = 0;
};

class DavadController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kDavad;

  // `camera_name` is the text of CameraIdToString().
  virtual StatusOr<std::shared_ptr<DavadContext>> CreateContext(const std::string& camera_name) = 0;
};

}  // namespace rezaz
