#include "rezaz/core/shutter/fake_shutter_node.h"

#include <cstdint>
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/fabric/node/node_run.h"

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
  NodeRun run(*this, inputs, request_);
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return run.Finish();

  const auto shutter =
      std::make_shared<ShutterNotification>(request->request_id(), request->camera_id(), ZeroDuration(),
                                            SensorFrameTiming{.exposure_end_offset = Nanoseconds(kReadoutDelayNs)},
                                            /*frame_number=*/-1, /*sensor_frame_count=*/-1);
  shutter->SetTimestampsAndSignal(run.frame_number() + kReadoutDelayNs, 0, /*vsync_valid=*/false, 0, 0);
  run.Send(shutter_notification_, shutter);
  run.Send(early_metadata_, SharedMetadataSource(request->camera_id(), no_metadata_));
  return run.Finish();
}

}  // namespace rezaz
