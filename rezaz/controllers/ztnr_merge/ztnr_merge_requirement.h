// What a user of the block that merges frames says when it acquires a context. The merge node fills it in for the
// controller, and the controller for the driver.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/core/data_types/ip_connection.h"
#include "rezaz/core/data_types/pipeline_info.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

class CachePartition;

// This program's controllers do not read sharpened_output_otf.
struct ZtnrMergeRequirement {
  bool power_up_only = false;  // keeps the block powered and processes nothing; the rest is not looked at
  std::optional<CameraId> camera_id = {};
  PowerMode dpm_mode = PowerMode::kStandby;  // at first
  PipelineInfo pipeline_info = {};
  bool bypass_sharpener = false;
  bool bypass_luma_denoise = false;  // with bypass_chroma_denoise: frames are only sharpened
  bool bypass_chroma_denoise = false;
  bool async = false;         // nobody waits in a call for a frame's outputs
  bool votf_enabled = false;  // the current image is read while the image pipe writes it
  bool sharpened_output_otf = false;
  Size input_size = {};
  HalImageFormat input_format = HalPixelFormat::YCBCR_420_888;
  uint32_t max_frame_rate = 0;
  bool sharpen_only = false;  // stands in for another context of the camera, whose vote covers both
  std::vector<IpConnection> input_connections = {};
  std::vector<IpConnection> output_connections = {};

  // Partitions of the system-level cache, or null; the controller sets them. All contexts that have one for the same
  // path have the same one.
  std::shared_ptr<CachePartition> ivotf_slc_buffer = nullptr;     // the block's own pyramids
  std::shared_ptr<CachePartition> cur_rdma_slc_buffer = nullptr;  // the current image
  std::shared_ptr<CachePartition> prev_rdma_slc_buffer = nullptr;
};

}  // namespace rezaz
