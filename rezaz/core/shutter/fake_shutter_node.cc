#include "rezaz/core/shutter/fake_shutter_node.h"

#include <cstdint>
#include "rezaz/api/metadata/camera_metadata_implementation.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// A shutter whose two times are both 0 means a lost frame, which frame 0 would be without this.
constexpr int64_t kReadoutDelayNs = 1;

}  // namespace

FakeShutterNode::FakeShutterNode(std::string_view name)
    : Node(name), no_metadata_(std::make_shared<CameraMetadataImplementation>()) {
  AddInputGroup({&request_}, {&shutter_notification_, &early_metadata_});
}

Status FakeShutterNode::ProcessInput(const InputFrameMap& inputs) {
  ASSIGN_OR_RETURN(const std::shared_ptr<Frame> frame, GetSingleFrame(request_, inputs));
  ASSIGN_OR_RETURN(const RequestPayload* request, GetInputPayload(request_, inputs),
                   "Error getting request payload from frame");
  const int64_t frame_number = frame->GetAbsoluteFrameNumber();
  if (request == nullptr) {
    shutter_notification_.SendDrop(frame_number);
    early_metadata_.SendDrop(frame_number);
    return OkStatus();
  }

  const auto shutter =
      std::make_shared<ShutterNotification>(request->request_id(), request->camera_id(), ZeroDuration(),
                                            SensorFrameTiming{.exposure_end_offset = Nanoseconds(kReadoutDelayNs)},
                                            /*frame_number=*/-1, /*sensor_frame_count=*/-1);
  shutter->SetTimestampsAndSignal(frame_number + kReadoutDelayNs, 0, /*vsync_valid=*/false, 0, 0);
  shutter_notification_.SendPayload(frame_number, shutter);
  early_metadata_.SendPayload(frame_number, SharedMetadataSource(request->camera_id(), no_metadata_));
  return OkStatus();
}

}  // namespace rezaz
