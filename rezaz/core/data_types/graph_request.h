// A request of the framework as the session manager hands it to a graph.
#pragma once

#include <cstdint>
#include <memory>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {

// One request of one camera. Moved all the way into the graph. Settings are shared: whoever changes them copies first.
struct GraphRequestParam {
  uint32_t frame_number = 0;  // the framework's
  CameraId physical_camera_id = {};
  absl::flat_hash_set<int32_t> requested_output_streams = {};
  absl::flat_hash_set<int32_t> requested_input_streams = {};    // not empty: a reprocessing request
  std::shared_ptr<const CameraMetadata> request_settings = {};  // null: those of the request before
  ThermalThrottlingState throttling_state = {};
  absl::flat_hash_map<CameraId, std::shared_ptr<const CameraMetadata>> physical_camera_settings = {};
  // For nodes that keep something for each buffer; none does yet.
  absl::flat_hash_set<int32_t> removed_buffer_fds = {};  // framework buffers that are gone since the request before
};

}  // namespace rezaz
