// What tells the types of node apart. A new type is one of these and a row in murlane.cc.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/algorithms/murlane/mapped_frame.h"
#include "platform/algorithms/murlane/murlane.h"

namespace rezaz::murlane {

struct Value {
  MetadataType type;
  std::vector<uint8_t> bytes;
};

// What was sent and bound for one frame.
struct FrameInputs {
  std::map<CameraMetadataTagId, Value> data;
  std::map<std::string, MappedFrame, std::less<>> ports;
};

struct NodeKind {
  // Whether the node has such a port; and, unless it is null, whether it can use the frame there.
  bool (*accepts)(std::string_view port, const MurFrame* frame);
  void (*process)(const FrameInputs& inputs);
};

// Writes scaled and smoothed copies of "frame_in" to "frame_out_0" to "frame_out_3".
extern const NodeKind kSnapshotEsp;
// The same to "frame_out", which is usually the input itself.
extern const NodeKind kVideoEsp;

}  // namespace rezaz::murlane
