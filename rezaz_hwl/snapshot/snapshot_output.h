// Makes the outputs of a snapshot request from the frame that was chosen for it.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>

#include "rezaz/api/status/status.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

using StreamTable = std::unordered_map<int32_t, zch::Stream>;

struct SnapshotJob {
  uint32_t frame_number;
  const zch::HalCameraMetadata& settings;
  const zch::StreamBuffer& input;
  const zch::HalCameraMetadata& input_metadata;
  std::span<const zch::StreamBuffer> outputs;
  const StreamTable& streams;
  uint32_t camera_id;
  bool flash_available;
  MurNodeWrapper* mur_node;  // enhances large frames; null: the camera does without
};

// Fills the YUV outputs with the picture, and the BLOB outputs with a JPEG of it and the trailer that tells its size.
// Stops at the first output that fails; those before it are written.
Status GenerateOutput(const SnapshotJob& job);

}  // namespace rezaz
