/*
 * Runs a real SensorNode in a manually driven graph, with stub controllers around it. Start makes
 * the node, puts a source on each input and a sink on each output, and starts the graph. Queue
 * then feeds one batch of frames, Send also runs the graph until it is idle, and Shutter and
 * Properties read what the sinks collected. Start has to come first, since it fills the maps that
 * the others look ports up in.
 */
#include "rezaz/core/sensor/test_support/sensor_node_rig.h"

#include <utility>

#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"

namespace rezaz {
namespace {

// Hands out the characteristics that the camera id itself carries, with no changes for a model.
struct ModelData : ModelSpecificDataControllerBase {
  StatusOr<const CameraCharacteristics*> GetCameraCharacteristics(const CameraId& camera) const override {
    return camera.GetCameraCharacteristics();
  }
};

// Gives the same decision for every query, so throttling does not disturb a test's results.
struct NoThrottle : PowerThrottleController {
  std::string GetName() const override { return "NoThrottle"; }
  void UpdateConfig(const CameraId&, const PowerThrottleStreamConfig&, const CameraMetadata*) override {}
  AppConfigHints GetExternalAppHints(const CameraId&) override { return {}; }
  ThrottleDecision GetThrottleDecision(const ThrottleQuery&) override { return ThrottleDecision::NoThrottle(); }
};

}  // namespace

// An exposure of 1 ms becomes 1,000,000 ns. The gains stay unset.
ExposureConfig SensorNodeRig::Exposure(double milliseconds) {
  return {.exposure_time_ns = ToInt64Nanoseconds(Milliseconds(milliseconds)), .exposure_control_mode = 1};
}

// Null settings are replaced by empty metadata, so the node gets a request whose settings pointer
// is not null.
RequestPayload SensorNodeRig::MakeRequest(uint32_t id, std::shared_ptr<const CameraMetadata> settings) {
  auto request = std::make_shared<GraphRequestParam>();
  request->frame_number = id;
  request->request_settings =
      settings != nullptr ? std::move(settings) : std::make_shared<CameraMetadataImplementation>();
  return RequestPayload(std::move(request));
}

// Expects Make to succeed, as the result is dereferenced unchecked. The node is not added to the
// graph and `node` is left alone; Start does both.
std::shared_ptr<SensorNode> SensorNodeRig::MakeNode(const SensorNodeConfig& config) {
  DeviceContext device;
  device.AddController<MultiSensorController>(controller);
  device.AddController<ModelSpecificDataController>(std::make_shared<ModelData>());
  device.AddController<CalibrationDataController>(calibration);
  device.AddController<PowerThrottleController>(std::make_shared<NoThrottle>());
  return *SensorNode::Make("sensor", device, requirements, config);
}

void SensorNodeRig::Start(const SensorNodeConfig& config) {
  node = MakeNode(config);
  batch_size_ = config.frames_per_request;
  graph.AddNode(node);
  // Every input is connected before StartAll, including those that Queue does not feed; a test
  // reaches them through source().
  for (InputPort* input : node->input_ports()) {
    // The type is only that of the source's own drops, which the rig does not send.
    const auto feed =
        graph.Add<SourceNode<ReadySignal>>(input->name() + "_source", domain, input->frame_type_pattern());
    PortProxy::ConnectOrDie(InputProxy(node.get(), input), feed->output());
    // Keyed by the node's own port, which is what an InputProxy gives back in source().
    sources_[input] = &feed->port;
  }
  for (OutputPort* output : node->output_ports()) {
    sinks_[output] = graph.AddSink({node.get(), output}, {.asynchronous = true});
  }
  graph.StartAll();
}

void SensorNodeRig::Queue(const Request& request) {
  // Taken once, before next_frame moves on, so the whole batch shares it. With batches of 4 and
  // next_frame at 8, frames 8 to 11 all belong to request 2.
  const auto id = static_cast<uint32_t>(next_frame / batch_size_);
  PowerModeUpdateInfo transition = request.transition;
  // Replaces whatever id the caller put into the transition, to agree with that of the request.
  transition.framework_request_id = id;
  for (int32_t i = 0; i < batch_size_; ++i) {
    const int64_t number = next_frame++;
    OutputPort& requests = source(node->request());
    OutputPort& exposures = source(node->config());
    // Frames past requested_frames get an explicit drop, so this input still has an entry for each
    // frame number. With 1 requested out of 4, frame 8 has a payload and 9 to 11 are drops.
    i < request.requested_frames ? requests.SendPayload(number, number, MakeRequest(id, request.settings))
                                 : requests.SendDrop<RequestPayload>(number);
    request.exposure ? exposures.SendPayload(number, number, *request.exposure)
                     : exposures.SendDrop<ExposureConfig>(number);
    source(node->frontend_nodes_ready_to_process()).SendPayload(number, number, ReadySignal{true});
    source(node->dpm_mode()).Send(std::make_shared<DpmFrame>(domain, number, request.mode, transition));
  }
}

// Several calls of Queue followed by one Send let the node find more than one batch waiting.
void SensorNodeRig::Send(const Request& request) {
  Queue(request);
  graph.RunUntilIdle();
}

// Null means that the output dropped the frame. The frame must have reached the sink already, so
// run the graph first.
const ShutterNotification* SensorNodeRig::Shutter(int64_t frame_number) const {
  return Sent<ShutterNotification>(node->shutter_notification(), frame_number);
}

const SensorProperties* SensorNodeRig::Properties(int64_t frame_number) const {
  return Sent<SensorProperties>(node->properties(), frame_number);
}

}  // namespace rezaz
