#include "rezaz/core/top_level_graphs/overriding_entry_point.h"

#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/fabric/graph/request_override_tracker.h"
#include "rezaz/memory/free_image_buffer.h"

namespace rezaz {

Status OverridingEntryPoint::InjectRequest(std::vector<GraphRequestParam> params) {
  if (tracker_ != nullptr) {
    for (GraphRequestParam& param : params) {
      auto tracked = tracker_->TrackRequest(param.frame_number, {{param.physical_camera_id, param.request_settings}});
      param.request_settings = std::move(tracked.begin()->second);
    }
  }
  return injector_.InjectRequest(std::move(params));
}

Status OverridingEntryPoint::InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) {
  return injector_.InjectFreeImageBuffer(frame_number, std::move(buffer));
}

}  // namespace rezaz
