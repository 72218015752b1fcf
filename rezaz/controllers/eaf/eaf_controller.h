// Encoder-aware filtering: improves the pictures of a stream in place, by what the camera knows of the scene and what
// the video encoder reports.
#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/core/data_types/warp_mesh.h"

namespace rezaz {

struct EafRequirements {
  CameraId camera;
  Size input_size;
  float thermal_fuse_threshold = std::numeric_limits<float>::max();
  bool eaf_lite = true;
  bool offline_process = false;
  bool enableopencl = true;
  bool enable_preview_dynamic_llv = false;
  std::optional<Size> ztnr_domain_resolution;  // of the pictures that the alignment maps are about
  std::vector<float> post_warp_crop_info;      // what the warp leaves of them: x, y, width, height, in fractions
};

// Crops are in pixels of the active array. What a pointer names may be absent, and is complete otherwise.
struct EafContextInput {
  uint32_t framework_request_id = 0;
  Duration frame_duration;
  const CameraMetadata* metadata = nullptr;  // of the request
  const Image* image = nullptr;              // is changed
  std::optional<int64_t> sof_timestamp;
  std::optional<EcoSessionData> eco_session_data;
  const rezaz_api::FaceDetectData* face_data = nullptr;
  const Image* external_subject_mask = nullptr;
  const Image* analysis_image = nullptr;
  const AlignmentMap* alignment_map = nullptr;
  const WarpMesh* warp_mesh = nullptr;
  Rect crop_region;            // what the request shows of the sensor's crop
  Rect sensor_fd_buffer_crop;  // the image's
  Rect sensor_crop;            // the image pipe's
  std::array<uint32_t, 2> sensor_binning_factor{1, 1};
  std::array<uint32_t, 5> af_regions{};  // x, y, width, height and weight of the first
  uint32_t af_state = 0;
  uint32_t af_type = 0;
  std::optional<int32_t> device_orientation;
};

// Used by one thread at a time.
class EafContext {
 public:
  virtual ~EafContext() = default;

  // Leaves the image alone when the camera only accompanies another, and when a later request was processed before.
  // Waits for the algorithm's start, whose failure every call reports.
  virtual Status Process(Allocator& allocator, const EafContextInput& input) = 0;
};

// Thread-safe.
class EafController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kEaf;

  // The cameras on one side of the phone share one algorithm, which the first context sets up.
  virtual StatusOr<std::unique_ptr<EafContext>> CreateContext(const EafRequirements& requirements) = 0;
};

}  // namespace rezaz
