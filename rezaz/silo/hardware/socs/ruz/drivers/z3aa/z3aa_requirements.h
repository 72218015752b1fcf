#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <ostream>
#include <string>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class PerCameraBarrier;

// One bit for each pixel of a tile of 32 x 32 that is a phase-detection pixel.
using SparsePdPattern = std::array<uint32_t, 32>;

// What one camera needs of the statistics engine. The front end fills it before it acquires a context, which keeps it.
struct Z3aaRequirements {
  bool power_up_only = false;
  std::function<void()> hang_notification_callback;  // may be empty

  bool bayer_pipeline_enabled = false;
  Size bayer_input_size;
  bool bayer_input_dma = false;          // from memory instead of on the fly
  uint32_t bayer_input_buffer_size = 0;  // bytes
  uint32_t bayer_msb_padding = 0;        // bits

  bool pdaf_pipeline_enabled = false;
  Size pdaf_input_size;
  bool pdaf_input_dma = false;
  uint32_t pdaf_input_buffer_size = 0;  // units of 32 bytes

  uint32_t sensor_bit_depth = 0;
  int32_t max_fps = 0;
  int32_t context_index = 0;
  int32_t batch_size = 1;
  uint8_t bayer_type = 0;  // 0 RGGB, 1 GRBG, 2 GBRG, 3 BGGR
  std::string sensor_name;
  std::optional<CameraId> camera_id;
  std::shared_ptr<PerCameraBarrier> sensor_start_barrier;

  SparsePdPattern sparse_pd_left_pattern{};
  SparsePdPattern sparse_pd_right_pattern{};
  Point sparse_pd_offset;  // of the image's first pixel in the tile

  // Both or neither: that scaled YUV output goes straight into the framework's buffers of that stream.
  std::optional<int32_t> framework_yuv_stream_id;
  std::optional<int32_t> framework_yuv_output_index;
};
std::ostream& operator<<(std::ostream& out, const Z3aaRequirements& requirements);

// Bytes that the engine writes for the pixels of one pattern. InvalidArgument for an offset outside the tile or an
// image smaller than it.
StatusOr<uint32_t> GetSparsePdStatsSize(const SparsePdPattern& pattern, Point offset, Size image_size);

}  // namespace rezaz
