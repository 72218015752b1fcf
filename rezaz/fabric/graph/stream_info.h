#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/image/data_space.h"
#include "rezaz/api/image/hal_pixel_format.h"

namespace rezaz {

// One stream of the session, as graphs and nodes see it.
struct StreamInfo {
  int32_t stream_id = -1;
  CameraId camera_id;
  HalPixelFormat format{};
  bool is_implementation_defined_format = false;  // the framework left the choice of format to us
  uint32_t width = 0;
  uint32_t height = 0;
  uint64_t usage = 0;  // base-library usage bits
  rezaz_api::StreamType stream_type = rezaz_api::StreamType::kOutput;
  rezaz_api::StreamUseCase use_case = rezaz_api::StreamUseCase::kDefault;
  DataSpace data_space;
  bool is_framework_physical_stream = false;
  rezaz_api::DynamicRangeProfile dynamic_range_profile = rezaz_api::DynamicRangeProfile::kStandard;
  bool intended_for_max_resolution_mode = false;
  bool is_tunable = false;  // image-quality tuning looks at this stream
  int32_t group_id = -1;    // streams that share buffers; -1: none
  bool concurrent_multi_resolution = false;

  std::string DebugStr() const;
  friend bool operator==(const StreamInfo&, const StreamInfo&) = default;
};

}  // namespace rezaz
