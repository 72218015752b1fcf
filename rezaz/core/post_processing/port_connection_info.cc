#include "rezaz/core/post_processing/port_connection_info.h"

#include <string>
#include <utility>

#include "absl/strings/match.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

void FillPortConnectionInfo(const Node& node, const InputPort& image_input, zeruzeve::PortConnectionInfo& info) {
  constexpr std::pair<const char*, zeruzeve::NodeType> kPaths[] = {
      {"realtime", zeruzeve::NODE_REALTIME}, {"snapshot", zeruzeve::NODE_SNAPSHOT}, {"video", zeruzeve::NODE_VIDEO}};
  const std::string name = node.GetInstanceName();
  for (const auto& [word, type] : kPaths) {
    if (!absl::StrContains(name, word)) continue;
    info.set_node_type(type);
    break;
  }

  const OutputPort* const producer = image_input.GetProducer();
  if (producer == nullptr) {
    LOG(ERROR) << name << ": " << image_input.name() << " is not connected; skipping producer port info.";
  } else if (absl::StrContains(producer->name(), "yuv_image_scaled")) {
    info.set_producer_port(zeruzeve::PORT_BE_AFTER_POST_SCALER_YUV);
  } else if (absl::StrContains(producer->name(), "image") && absl::StrContains(name, "scaler")) {
    info.set_producer_port(zeruzeve::PORT_ZWE_MESH_WARP_YUV);
  } else if (absl::StrContains(producer->name(), "yuv")) {
    info.set_producer_port(zeruzeve::PORT_BE_BEFORE_POST_SCALER_YUV);
  }
}

}  // namespace rezaz
