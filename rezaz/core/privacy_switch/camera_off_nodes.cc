#include "rezaz/core/privacy_switch/camera_off_nodes.h"

#include "rezaz/api/time/time.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

Status CameraOffShutterNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return run.Finish();
  const auto shutter =
      std::make_shared<ShutterNotification>(request->request_id(), request->camera_id(), ZeroDuration(),
                                            SensorFrameTiming(), /*frame_number=*/-1, /*sensor_frame_count=*/-1);
  shutter->SetTimestampsAndSignal(GetCurrentBootTimeNanos(), 0, /*vsync_valid=*/false, 0, 0);
  run.Send(shutter_notification_, shutter);
  return run.Finish();
}

Status CameraOffMetadataNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  run.Send(metadata_, CameraOffMetadataSource());
  return run.Finish();
}

}  // namespace rezaz
