#include "rezaz/core/adaptive_stream/multicam_adaptive_stream_node.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/multicam/camera_fov.h"

namespace rezaz {
namespace {

constexpr size_t kLead = static_cast<size_t>(MulticamRole::kLeader);
constexpr size_t kFollower = static_cast<size_t>(MulticamRole::kFollower);
constexpr std::string_view kSuffixes[] = {"_lead", "_follower"};

// What some camera has.
AdaptiveStreamSources Merge(const std::vector<MulticamAdaptiveStreamCameraConfig>& cameras) {
  AdaptiveStreamSources merged;
  for (const MulticamAdaptiveStreamCameraConfig& camera : cameras) {
    merged.yuv_image |= camera.sources.yuv_image;
    merged.align_map |= camera.sources.align_map;
    merged.face_detection |= camera.sources.face_detection;
    merged.segmentation_mask |= camera.sources.segmentation_mask;
    merged.aux_camera_signal |= camera.sources.aux_camera_signal;
  }
  return merged;
}

}  // namespace

StatusOr<std::shared_ptr<MulticamAdaptiveStreamNode>> MulticamAdaptiveStreamNode::Make(
    std::string_view name, const std::vector<MulticamAdaptiveStreamCameraConfig>& cameras,
    const DeviceContext& device_context, std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "MulticamAdaptiveStreamNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<MulticamAdaptiveStreamController>(),
                   "MulticamAdaptiveStreamNode failed to get MulticamAdaptiveStreamController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController");
  ASSIGN_OR_RETURN(SecondCameraVoter voter, SecondCameraVoter::Make(name, device_context));
  return std::make_shared<MulticamAdaptiveStreamNode>(name, cameras, std::move(controller), throttle, std::move(voter),
                                                      std::move(allocator));
}

MulticamAdaptiveStreamNode::MulticamAdaptiveStreamNode(std::string_view name,
                                                       const std::vector<MulticamAdaptiveStreamCameraConfig>& cameras,
                                                       std::shared_ptr<MulticamAdaptiveStreamController> controller,
                                                       const std::shared_ptr<PowerThrottleController>& throttle,
                                                       SecondCameraVoter voter, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      controller_(std::move(controller)),
      voter_(std::move(voter)) {
  std::vector<InputPort*> inputs;
  for (const std::string_view suffix : kSuffixes) {
    const std::vector<InputPort*> of_role = ports_.emplace_back(std::string(suffix)).GetEnabled(Merge(cameras));
    inputs.insert(inputs.end(), of_role.begin(), of_role.end());
  }
  AddInputGroup(inputs, {});
  for (const MulticamAdaptiveStreamCameraConfig& config : cameras) {
    const auto [entry, is_new] = cameras_.try_emplace(NumberOf(config.camera_id), config, throttle);
    auto& [number, camera] = *entry;
    if (is_new) AddNamedInputGroup("output_group_cam" + std::to_string(number), {}, {&camera.result, &camera.log});
  }
}

InputProxy MulticamAdaptiveStreamNode::GetInput(std::string_view name, MulticamRole role) {
  const std::string full_name = std::string(name).append(kSuffixes[static_cast<size_t>(role)]);
  const auto port = std::ranges::find(input_ports(), full_name, &InputPort::name);
  CHECK(port != input_ports().end()) << *this << " has no input " << full_name;
  return {this, *port};
}

Status MulticamAdaptiveStreamNode::StartImpl() {
  std::vector<AdaptiveStreamCamera> cameras;
  for (const auto& [number, camera] : cameras_) cameras.push_back({number, camera.config.image_size});
  RETURN_IF_ERROR(controller_->Configure(cameras));
  return voter_.Start(controller_->GetAlwaysOnStreamingConfig(), ActivationCameraRole::kLead);
}

Status MulticamAdaptiveStreamNode::StopImpl() {
  voter_.Stop();
  for (auto& [number, camera] : cameras_) camera.power_mode.Reset();
  return controller_->Reset();
}

MulticamAdaptiveStreamNode::Camera* MulticamAdaptiveStreamNode::FindCamera(uint32_t number) {
  const auto found = cameras_.find(number);
  return found != cameras_.end() ? &found->second : nullptr;
}

Status MulticamAdaptiveStreamNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, ports_[kLead].request);
  const std::optional<Frame::MulticamState> state = run.GetMulticamState();
  if (!state) return FailedPreconditionErrorBuilder() << *this << " got a frame that was not routed";
  const Cameras cameras = {FindCamera(state->lead_camera_id), FindCamera(state->follower_camera_id)};
  Answers answers = Decide(run, cameras);

  // Each of a camera's frames belongs to one request, and they come in the same order. So its outputs just count on.
  for (const uint32_t number : state->active_camera_ids) {
    Camera* const camera = FindCamera(number);
    if (camera == nullptr) continue;
    const OutputPortCounters counters = camera->result.GetCounters();
    const int64_t frame_number = counters.has_produced ? counters.last_frame_produced + 1 : 0;
    const size_t role = std::ranges::find(cameras, camera) - cameras.begin();
    if (role == cameras.size() || !answers[role]) {
      camera->result.SendDrop(frame_number, *state);
      camera->log.SendDrop(frame_number, *state);
      continue;
    }
    AdaptiveStreamOutput& answer = *answers[role];
    camera->result.SendPayload(
        frame_number, std::make_shared<AdaptiveStreamResult>(answer, camera->config.attach_fusion_deblur_logs), *state);
    camera->log.SendPayload(frame_number, FusionDeblurLog{std::move(answer.fusion_deblur_log)}, *state);
  }
  return run.Finish();
}

MulticamAdaptiveStreamNode::Answers MulticamAdaptiveStreamNode::Decide(const NodeRun& run, const Cameras& cameras) {
  Cameras working = {};
  for (const size_t role : {kLead, kFollower}) {
    Camera* const camera = cameras[role];
    if (camera == nullptr) continue;
    if (camera->power_mode.Update(*run.GetFrame(ports_[role].dpm_mode)) != PowerMode::kStandby) working[role] = camera;
  }
  const RequestPayload* const request = run.Get(ports_[kLead].request);
  if (request == nullptr) return {};
  const CameraMetadata& settings = *request->request_metadata();
  if (const StatusOr<MulticamState> state = GetMulticamState(settings); state.ok()) {
    if (cameras[kLead] != nullptr) {
      voter_.Vote(cameras[kLead]->config.camera_id, *state, settings, request->request_id());
    }
    if (!voter_.CanHelp(*state)) return {};
  }

  Answers answers;
  AdaptiveStreamOutput output;
  switch (GetAdaptiveStreamMode(settings)) {
    case AdaptiveStreamMode::kOff: return {};
    case AdaptiveStreamMode::kDefaultResult: break;
    default:
      if (working[kLead] == nullptr) return {};
      output = AskController(run, working, *request);
  }
  for (const size_t role : {kLead, kFollower}) {
    if (working[role] == nullptr) continue;
    answers[role] = output;
    output.fusion_deblur_log.clear();  // one camera publishes it
  }
  return answers;
}

AdaptiveStreamOutput MulticamAdaptiveStreamNode::AskController(const NodeRun& run, const Cameras& cameras,
                                                               const RequestPayload& request) {
  std::array<AdaptiveStreamInput, 2> inputs;
  for (const size_t role : {kLead, kFollower}) {
    const Camera* const camera = cameras[role];
    if (camera == nullptr) continue;
    const MulticamAdaptiveStreamCameraConfig& config = camera->config;
    inputs[role] = ports_[role].Read(run, config.sources, NumberOf(config.camera_id), config.image_size, request);
    inputs[role].is_throttled = camera->power_mode.IsBypassed(ThrottleFeature::kAdaptiveStream, run.frame_number());
  }
  AdaptiveStreamOutput output;
  const Status status = controller_->Process(*GetAllocator(), inputs[kLead],
                                             cameras[kFollower] != nullptr ? &inputs[kFollower] : nullptr, &output);
  if (status.ok()) {
    last_output_ = output;
  } else {
    LOG(VERBOSE) << *this << " repeats its last result: " << status;
  }
  return last_output_;
}

}  // namespace rezaz
