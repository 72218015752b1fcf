// Tells the nodes of a camera how the video encoder fares with its frames.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// What the encoder has not reported yet keeps its default.
struct EcoStats {
  int32_t target_bitrate_bps = -1;
  int32_t encoder_type = -1;
  int32_t encoder_profile = -1;
  int32_t encoder_level = -1;
  int32_t frame_num = -1;
  int64_t frame_pts_us = -1;
  int32_t output_width = -1;   // -1: that of the encoder's session
  int32_t output_height = -1;  // -1: that of the encoder's session
  float framerate_fps = -1;
  int32_t kfi_frames = -1;  // between key frames
  float avg_qp = -1;
  int8_t frame_type = 0;
  int32_t frame_size_bytes = -1;
  int64_t received_time = -1;  // ns, boot clock
};

struct EcoSessionData {
  bool eco_active = false;        // statistics come steadily
  std::optional<EcoStats> stats;  // only those that this context has not given before
};

struct EcoRequirements {
  CameraId camera;
  Size input_size;           // of the video stream, else the preview; the first live context fixes it
  bool cached_only = false;  // only read what other contexts have fetched
};

// Used by one thread at a time.
class EcoContext {
 public:
  virtual ~EcoContext() = default;

  // FailedPrecondition for a camera on the other side of the phone.
  virtual StatusOr<EcoSessionData> Process(const CameraId& camera) = 0;
};

// Thread-safe.
class EcoController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kEco;

  // InvalidArgument while a camera on the other side of the phone has contexts; Unavailable without the service, and
  // for an empty size or one above 1920 x 1088. These happen in good runs: log them as INFO and go on without.
  virtual StatusOr<std::unique_ptr<EcoContext>> CreateContext(const EcoRequirements& requirements) = 0;
};

}  // namespace rezaz
