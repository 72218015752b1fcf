#include "rezaz/core/flicker_processing/flicker_processing_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/side_sensors.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {
namespace {

constexpr Property<bool> kRangingForFlicker{"vendor.camera.debug.flicker_node_ldaf_controller_enabled", true,
                                            "flicker detection reads the ranging sensor"};

constexpr Duration kLongestMotionQuery = Seconds(1);

bool UsesRanging(const FlickerProcessingNode::Spec& spec, CameraPosition position) {
  const bool faces_front = position == CameraPosition::kFront || position == CameraPosition::kFrontInner ||
                           position == CameraPosition::kFrontOuter;
  return spec.ldaf_controller_enabled && !faces_front && kEnableRangingSensor.Get() && kRangingForFlicker.Get();
}

WindowParams DelayedFrames(const FlickerProcessingNode::Spec& spec) {
  WindowParams window = MakeDelayedWindowParams({.period = spec.batch_size, .delay = spec.pipeline_delay});
  window.size = spec.window_size;
  return window;
}

}  // namespace

StatusOr<std::shared_ptr<FlickerProcessingNode>> FlickerProcessingNode::Make(std::string_view name,
                                                                             const DeviceContext& device_context,
                                                                             const Spec& spec,
                                                                             const CameraId& camera_id) {
  const PerfTrace trace(0, "FlickerProcessingNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<FlickerProcessingController>(),
                   name << " failed to get FlickerProcessingController from device_context.");
  SideSensors::Controllers sensors = {
      .motion = device_context.GetController<MotionSensorController>().value_or(nullptr),
      .use_accelerometer = true,
      .ambient_light = device_context.GetController<AmbientLightController>().value_or(nullptr),
      .flicker = device_context.GetController<FlickerController>().value_or(nullptr)};
  if (sensors.motion == nullptr) LOG(ERROR) << name << " failed to get MotionSensorController from device_context.";
  if (UsesRanging(spec, camera_id.GetModuleSpec().position)) {
    sensors.tof = device_context.GetController<TofController>().value_or(nullptr);
  }
  return std::make_shared<FlickerProcessingNode>(name, std::move(controller),
                                                 std::make_unique<SideSensors>(std::string(name), std::move(sensors)),
                                                 spec, camera_id);
}

FlickerProcessingNode::FlickerProcessingNode(std::string_view name,
                                             std::shared_ptr<FlickerProcessingController> controller,
                                             std::unique_ptr<SideSensors> side_sensors, const Spec& spec,
                                             const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/false, {.async_start = true}),
      spec_(spec),
      camera_id_(camera_id.GetVorivuCameraHalIdDeprecated()),
      camera_position_(camera_id.GetModuleSpec().position),
      controller_(std::move(controller)),
      side_sensors_(std::move(side_sensors)),
      request_("request", {.skip = spec.batch_size}),
      ae_exposure_config_("ae_exposure_config", DelayedFrames(spec)),
      shutter_notification_("shutter_notification", DelayedFrames(spec)),
      yuv_image_("yuv_image", FrameTypePattern::ForAnyImage(), DelayedFrames(spec)),
      parsed_flicker_input_("parsed_flicker_input",
                            MakeStridedWindowParams(
                                {.period = spec.batch_size, .sliding = true, .stats_window_size = spec.window_size})) {
  AddInputGroup(EnabledInputs({{&request_},
                               {&shutter_notification_},
                               {&parsed_flicker_input_, spec.parsed_flicker_input_enabled},
                               {&ae_exposure_config_, spec.frame_inputs_enabled},
                               {&yuv_image_, spec.frame_inputs_enabled}}),
                {&flicker_detection_result_});
}

FlickerProcessingNode::~FlickerProcessingNode() = default;

Status FlickerProcessingNode::StartImpl() {
  RETURN_IF_ERROR(side_sensors_->Acquire());
  return controller_->Start(camera_id_, static_cast<uint32_t>(camera_position_));
}

Status FlickerProcessingNode::StopImpl() {
  side_sensors_->Release();
  last_motion_query_end_ns_ = 0;
  return controller_->Stop(camera_id_);
}

void FlickerProcessingNode::Flush(const FlushMarks&) {
  if (const Status status = controller_->Flush(camera_id_); !status.ok()) LOG(ERROR) << status;
}

Status FlickerProcessingNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Detect(run));
}

Status FlickerProcessingNode::Detect(NodeRun& run) {
  const FlickerProcessingRequest* const request = run.Get(request_);
  if (request == nullptr) return OkStatus();
  FlickerProcessingInput input = {.camera_id = camera_id_,
                                  .flicker_data = side_sensors_->GetFlickerData(),
                                  .ambient_light = side_sensors_->GetAmbientLight(),
                                  .ranging_results = side_sensors_->GetRangingResults(),
                                  .request = request->ToInputHead(camera_id_, /*throttle_control=*/nullptr)};
  AddFrames(run, input);
  AddMotion(run, input);
  ASSIGN_OR_RETURN(const auto result, controller_->Process(input));
  run.SendToBatch(flicker_detection_result_, result);
  return OkStatus();
}

void FlickerProcessingNode::AddFrames(const NodeRun& run, FlickerProcessingInput& input) const {
  const int64_t position = run.inputs().frames.at(&request_).begin()->relative_frame_number();
  for (int32_t slot = 0; slot < spec_.window_size; ++slot) {
    if (spec_.frame_inputs_enabled) {
      const FlickerFrameInputs frame = {run.GetShared(yuv_image_, slot), run.GetShared(ae_exposure_config_, slot)};
      input.frames.push_back({std::make_shared<FlickerFrameInputs>(frame), run.frame_number(slot), position + slot});
    }
    if (spec_.parsed_flicker_input_enabled) {
      input.parsed_flicker.push_back(run.GetShared(parsed_flicker_input_, slot * spec_.batch_size));
    }
  }
}

// Each sample is handed over once.
void FlickerProcessingNode::AddMotion(const NodeRun& run, FlickerProcessingInput& input) {
  const ShutterNotification* const shutter = run.Get(shutter_notification_, spec_.window_size - 1);
  const int64_t end = GetCurrentBootTimeNanos() + (shutter != nullptr ? shutter->GetOptionalTimeOrZero() : 0);
  const int64_t last_end = std::exchange(last_motion_query_end_ns_, end);
  const int64_t start = std::max(end - ToInt64Nanoseconds(kLongestMotionQuery), last_end);
  const auto query = [&](const auto& context) {
    return context != nullptr ? context->GetSamplePacket(start, std::max(end, last_end)) : nullptr;
  };
  input.gyro = query(side_sensors_->gyro().context());
  input.gravity = query(side_sensors_->gravity().context());
  input.accelerometer = query(side_sensors_->accelerometer().context());
}

}  // namespace rezaz
