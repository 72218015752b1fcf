// What a user of a warp engine says when it acquires a context, and with each batch.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/ip_connection.h"
#include "rezaz/core/data_types/pipeline_info.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/core/data_types/warp_mesh.h"

namespace rezaz {

class CachePartition;

// This program's controllers do not read pipeline_info or snapshot_mode.
struct GdcRequirement {
  bool power_up_only = false;  // keeps the engine powered; size and rate are not looked at
  std::optional<CameraId> camera_id = {};
  PowerMode dpm_mode = PowerMode::kStandby;  // at first
  PipelineInfo pipeline_info = {};
  int32_t fps = 0;
  Size input_size = {};
  BufferSecurity security = BufferSecurity::kNonSecure;
  std::vector<IpConnection> input_connections = {};  // of both lists the first counts
  std::vector<IpConnection> output_connections = {};
  std::shared_ptr<CachePartition> slc_partition =
      nullptr;                 // through which the output is written; the controller sets it
  bool snapshot_mode = false;  // for engines that have such a mode
};

// This program's controllers do not read mirror.
struct GdcProcessInput {
  static constexpr uint32_t kDefaultInterpolation = 2;

  std::vector<std::shared_ptr<Image>> images;  // one for each frame of the batch; null for a dropped one
  std::shared_ptr<const WarpMesh> warp_mesh;   // filled, and of the engine's size; it spans the input crop
  Rect input_crop;                             // the part of each image that is warped
  Rect output_crop;                            // the part of the warped picture that is written, without scaling
  uint32_t interpolation = kDefaultInterpolation;
  bool minimum_clock = false;                 // the engine runs fast enough for 4K at 60 frames a second
  MirrorType mirror = MirrorType::kNoMirror;  // for engines that mirror by themselves
};

}  // namespace rezaz
