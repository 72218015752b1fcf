// One user's share of the image pipe: what it asked for, and what the driver keeps for it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/controllers/secure_operation/secure_operation_controller.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

class CachePartition;

struct ItpRequirements {
  bool power_up_only = false;  // keeps the pipe powered and processes nothing
  std::optional<CameraId> camera_id = {};
  PowerMode dpm_mode = PowerMode::kStandby;  // at first
  Size bayer_input_size = {};
  HalPixelFormat input_pixel_format = HalPixelFormat::RAW16;
  Size output_size = {};
  HalImageFormat output_format = HalPixelFormat::YCBCR_420_888;
  uint32_t fps = 0;
  // Where the input lies on the sensor, for what depends on the distance from its centre. An empty size: it is all of
  // it.
  Size active_array_size = {};
  Point sensor_crop_offset = {};
  bool votf_output_enabled = false;                                 // at first; every frame says it anew
  std::shared_ptr<CachePartition> output0_slc_partition = nullptr;  // for an output that goes over a link
  BufferSecurity security = BufferSecurity::kNonSecure;
};

// For the driver alone.
struct ItpProcessingContext {
  int32_t camera_index() const {
    return requirements.camera_id ? static_cast<int32_t>(requirements.camera_id->GetVorivuCameraHalIdDeprecated()) : -1;
  }

  const ItpRequirements requirements;
  PowerHold power = {};
  SecureSession secure_itp_session = {};
  SecureSession secure_itsc_session = {};

  // What the vote follows from.
  std::atomic<PowerMode> dpm_mode = requirements.dpm_mode;
  std::atomic<bool> votf_output_enabled = requirements.votf_output_enabled;
  std::atomic<int64_t> input_bytes = 0;  // of a frame
  std::atomic<int64_t> output_bytes = 0;
  std::atomic<int64_t> clock_rate = 0;  // Hz
};

inline std::ostream& operator<<(std::ostream& out, const ItpProcessingContext& context) {
  const Size size = context.requirements.bayer_input_size;
  return out << &context << ", dimension: " << size.width << "x" << size.height
             << (context.votf_output_enabled ? " (VOTF)" : " (non-VOTF)");
}

}  // namespace rezaz
