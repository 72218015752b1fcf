// Keeps the calibration between the cameras of a logical camera up to date while they stream. The auto-calibration node
// of each camera gives it every frame; it takes a pair now and then.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/tof/tof_controller.h"

namespace rezaz {

// One frame of one camera. What was dropped is absent.
struct AutocalInputData {
  uint32_t framework_request_id = 0;  // valid with the metadata
  uint32_t camera_id = 0;
  std::shared_ptr<const CameraMetadata> request_metadata;
  std::shared_ptr<const Image> yuv_image;
  NormalizedCrop crop;  // what the image shows of the active array
  std::shared_ptr<const OisSamplePacket> ois_samples;
  std::optional<float> focus_distance;  // dioptres
  std::optional<std::array<float, 3>> object_distance_range;
  std::optional<std::array<float, 3>> tof_target_distance;
  std::shared_ptr<const RangingResults> ranging;
  std::vector<int32_t> raw_lens_positions;  // codes; none while the lens rests
  std::optional<int32_t> sensor_temperature;
  std::optional<Duration> frame_duration;
  std::optional<Duration> sync_lag;  // behind the other camera
  std::optional<NodePerformanceAnalyzer> performance_analyzer;

  // The frame of the camera that accompanies this one. Without it the contexts of the two bring their frames together.
  std::shared_ptr<const AutocalInputData> follower;
};

struct AutocalContextOptions {
  uint32_t algorithm_type = 1;  // there is no other
  CameraId camera_id;
  bool require_ois = false;  // frames without these are left out
  bool require_af = false;
};

// The controller outlives it.
class AutocalContext {
 public:
  virtual ~AutocalContext() = default;

  // Most frames are only looked at; one that is taken costs a run of the library. Unless `calibration` is null, it gets
  // the latest one. From one thread at a time; may wait for the frame of the other camera.
  virtual void Process(const AutocalInputData& input, std::string* calibration) = 0;
};

// Thread-safe.
class AutocalController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAutocal;

  // InvalidArgument for an unknown algorithm.
  virtual StatusOr<std::unique_ptr<AutocalContext>> AcquireContext(const AutocalContextOptions& options) = 0;
};

}  // namespace rezaz
