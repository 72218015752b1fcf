// Blurs the background of one camera's pictures. What a frame does not have stays absent or null.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// What is fixed about a camera.
struct BokehCamera {
  Size active_array_size;
  float focal_length_mm = 0;
  float sensor_width_mm = 0;
  int32_t lens_facing = 0;
  uint32_t color_filter_arrangement = 0;
};

// What focus did for a frame.
struct BokehFocus {
  std::optional<uint32_t> af_mode;
  std::optional<uint32_t> af_state;
  std::optional<uint32_t> af_trigger;
  std::optional<uint32_t> lens_state;
  std::optional<Rect> region;     // active-array pixels
  std::optional<float> distance;  // dioptres
  std::vector<uint8_t> target_focus_types;
};

// One camera's part of a frame.
struct BokehView {
  uint32_t camera_number = 0;
  const Image* image = nullptr;
  BokehFocus focus;
  Rect sensor_crop;  // what the image shows of the active array
  std::vector<RawFocusTarget> lens_positions;
};

struct BokehContextInput {
  uint32_t frame_number = 0;
  BokehView main;
  const Image* phase_detection = nullptr;
  Span<const rezaz_api::DetectedFace> faces;

  // The video's only.
  std::optional<BokehView> second;  // of the camera that streams beside it
  std::vector<double> noise_profile;
  std::optional<int64_t> start_of_exposure;  // ns of the boot clock
  std::optional<Duration> exposure_time;
  std::optional<Duration> rolling_shutter_skew;
  const std::vector<OisSample>* ois_samples = nullptr;
  std::optional<uint8_t> is_recording;
};

struct BokehContextOutput {
  const Image* picture = nullptr;
  const Image* depth_map = nullptr;
};

// Not thread-safe.
class BokehContext {
 public:
  virtual ~BokehContext() = default;

  // Fills the outputs, and leaves their fences to the caller. Fails when the main image has failed or is late.
  virtual Status Process(const BokehContextInput& input, const BokehContextOutput& output) = 0;
};

}  // namespace rezaz
