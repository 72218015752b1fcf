// Takes the blur of the camera's motion out of a video's pictures, in place.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct BlurRefinementRequirements {
  CameraId camera;
  Size input_size;
  float post_crop_margin = 0;  // that stabilisation leaves on every side, as a fraction
  float max_frame_rate_fps = 30;
  bool fg_enable = false;  // a foreground mask comes with each image
  bool use_10bit_pipeline = false;
  bool use_30in32_packed = false;  // needs the 10-bit pipeline
};

// What a pointer names may be absent, and is complete otherwise.
struct BlurRefinementContextInput {
  uint32_t frame_number = 0;
  const CameraMetadata* metadata = nullptr;  // of the request
  const Image* image = nullptr;              // is changed
  // From stabilisation; empty when it has none for the frame.
  std::vector<float> deblur_kernel;
  std::vector<float> motion_blur_kernel;  // by how many pixels the picture moved while it was exposed
  Rect scaler_crop_region;                // active-array pixels
  Rect sensor_crop;                       // active-array pixels that the image shows
  const Image* foreground_mask = nullptr;
};

// Used by one thread at a time.
class BlurRefinementContext {
 public:
  virtual ~BlurRefinementContext() = default;

  // Leaves the image alone when the camera only accompanies another. The first call waits for the algorithm's start,
  // and reports its failure.
  virtual Status Process(const BlurRefinementContextInput& input) = 0;
};

// Thread-safe.
class BlurRefinementController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kBlurRefinement;
  using DynamicRangeProfiles = absl::flat_hash_map<int32_t, rezaz_api::DynamicRangeProfile>;

  // The cameras on one side of the phone share one algorithm. InvalidArgument while it works on another size.
  virtual StatusOr<std::unique_ptr<BlurRefinementContext>> CreateContext(
      const BlurRefinementRequirements& requirements) = 0;

  // With a foreground mask. `profiles` has the session's streams whose dynamic range is not standard.
  virtual bool IsSupported(Size size, const DynamicRangeProfiles& profiles,
                           const rezaz_api::Range<float>& frame_rate) const = 0;
  virtual bool Is10BitHdrSupported(Size size) const = 0;
  virtual Size GetMaxInputSize() const = 0;
};

}  // namespace rezaz
