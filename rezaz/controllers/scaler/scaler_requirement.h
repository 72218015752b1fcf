// What a user of a hardware scaler says when it acquires a context.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/core/data_types/ip_connection.h"
#include "rezaz/core/data_types/pipeline_info.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

class CachePartition;

enum class InputMedium : uint32_t {
  kUnspecified = 0,
  kDma = 1,
  kDmaVotf = 2,  // read while its producer writes it
  kOtfFromTnr = 3,
  kOtfFromRawToYuv = 4,
  kOtfFromBeYuv = 5,
  kOtfFromZwe = 6,
};

// "DMA_VOTF"; a value without a name prints nothing.
std::ostream& operator<<(std::ostream& out, InputMedium medium);

// This program's controllers do not read pipeline_info or snapshot_mode.
struct ScalerRequirement {
  bool power_up_only = false;  // keeps the block powered and processes nothing; the rest is not looked at
  std::optional<CameraId> camera_id = {};
  PowerMode dpm_mode = PowerMode::kStandby;  // at first
  PipelineInfo pipeline_info = {};
  int32_t num_outputs = 1;
  Size input_size = {};
  InputMedium input_medium = InputMedium::kDma;
  int32_t max_frame_rate = 0;
  int32_t batch_size = 1;
  BufferSecurity security = BufferSecurity::kNonSecure;
  std::vector<IpConnection> input_connections = {};
  std::vector<IpConnection> output_connections = {};
  std::shared_ptr<CachePartition> slc_partition = nullptr;  // through which the input is read; the controller sets it

  // For scalers that have such an input or mode.
  std::optional<Size> high_frequency_input_size = {};
  InputMedium high_frequency_input_medium = InputMedium::kUnspecified;
  bool snapshot_mode = false;
};

}  // namespace rezaz
