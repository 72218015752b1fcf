#include "rezaz/core/blending/blending_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/multicam/multicam_routing_utils.h"
#include "rezaz/core/node_utils/reopened_image.h"
#include "rezaz/memory/image_io_write.h"
#include "rezaz/services/image_processing_coordinator/image_processing_coordinator.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kBlendingFrames{"vendor.camera.debug.num_blending_frames", 10,
                                            "for how many requests the old lead camera is blended"};
constexpr Property<bool> kDumpInputs{"vendor.camera.debug.enable_blending_input_validation", false,
                                     "blending writes what it gets into files"};
constexpr Property<bool> kAllFollowers{"vendor.camera.debug.enable_follower_blending_signal", false,
                                       "every frame of a camera that does not lead is blended"};

constexpr std::string_view kSignalGroup = "signal_group";
constexpr std::string_view kProcessGroup = "process_group";
constexpr std::string_view kDumpDirectory = "/data/vendor/camera/blending/";

MetadataAccessList ReadTags() {
  using namespace rezaz_vendor_tags;
  return MetadataAccessList({kMulticamState, kToggleZoomRequest, kToggleZoomTarget});
}

std::string DescribeForName(const Image& image) {
  return StrCat("_", image.GetWidth(), "_", image.GetHeight(), "_", FormatToString(image.GetHalPixelFormat()));
}

}  // namespace

StatusOr<std::shared_ptr<BlendingNode>> BlendingNode::Make(std::string_view name, const BlendingNodeSpec& spec,
                                                           const DeviceContext& device_context,
                                                           const CameraId& camera_id,
                                                           std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "BlendingNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.blending, device_context.GetController<BlendingController>(),
                   "Failed to get BlendingController");
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController");
  ASSIGN_OR_RETURN(controllers.image_processing, ImageProcessingCoordinator::Create(device_context));
  ASSIGN_OR_RETURN(controllers.multicam, device_context.GetController<MulticamController>(),
                   " failed to get MulticamController");
  return std::make_shared<BlendingNode>(name, spec, std::move(controllers), camera_id, std::move(allocator));
}

BlendingNode::BlendingNode(std::string_view name, const BlendingNodeSpec& spec, Controllers controllers,
                           const CameraId& camera_id, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      spec_(spec),
      controllers_(std::move(controllers)),
      camera_id_(camera_id),
      num_blending_frames_(kBlendingFrames.Get()),
      blends_all_followers_(kAllFollowers.Get()),
      dumps_inputs_(kDumpInputs.Get()),
      power_mode_(camera_id, controllers_.power_throttle),
      signal_request_("signal_request", ReadTags()),
      process_next_request_("process_next_request", ReadTags(),
                            {.offset = 1, .acceptable_slack = WindowParams::kAlwaysReady}),
      process_request_("process_request", ReadTags()),
      blending_mask_("blending_mask", FrameTypePattern::ForImage({{HalPixelFormat::YCBCR_420_888}})) {
  AddNamedInputGroup(kSignalGroup, {&signal_request_}, {&blending_signal_output_});
  AddNamedInputGroup(kProcessGroup,
                     EnabledInputs({{&process_request_},
                                    {&dpm_mode_},
                                    {&conditional_dpm_mode_},
                                    {&yuv_image_},
                                    {&blending_metadata_, spec.has_metadata_input},
                                    {&blending_mask_},
                                    {&blending_signal_},
                                    {&process_next_request_, spec.uses_next_request}}),
                     {&yuv_image_output_});
  LOG(INFO) << "enable_dual_stream_blending: " << spec.dual_stream_blending;
}

Status BlendingNode::StartImpl() {
  ASSIGN_OR_RETURN(context_, controllers_.blending->CreateContext({.camera = camera_id_,
                                                                   .stream_size = spec_.stream_size,
                                                                   .dual_stream_blending = spec_.dual_stream_blending,
                                                                   .image_processing = controllers_.image_processing,
                                                                   .allocator = GetAllocator()}));
  return OkStatus();
}

Status BlendingNode::StopImpl() {
  context_.reset();
  power_mode_.Reset();
  remaining_blending_frames_ = 0;
  return OkStatus();
}

Status BlendingNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kSignalGroup) {
    NodeRun run(*this, inputs, signal_request_);
    return run.Finish(Decide(run));
  }
  NodeRun run(*this, inputs, process_request_);
  if (dumps_inputs_) {
    const Status status = DumpInputs(run);
    if (!status.ok()) LOG_EVERY_N_SEC(ERROR, 1) << *this << ": " << status;
  }
  return run.Finish(Blend(run));
}

Status BlendingNode::Decide(NodeRun& run) {
  if (auto state = ExtractMulticamStateFromRequestFrame(*run.GetFrame(signal_request_)); state.ok()) {
    run.SetMulticamState(*std::move(state));
  }
  const RequestPayload* const request = run.Get(signal_request_);
  if (request == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const bool should_blend, ShouldBlend(*request));
  run.Send(blending_signal_output_, BlendingSignal{should_blend});
  return OkStatus();
}

StatusOr<bool> BlendingNode::ShouldBlend(const RequestPayload& request) {
  const auto& settings = request.request_metadata();
  if (settings == nullptr || !settings->Exists(rezaz_vendor_tags::kMulticamState)) return true;
  const StatusOr<MulticamState> state = GetMulticamState(*settings);
  if (!state.ok() || state->current_camera_id == state->lead_camera_id) return true;
  if (!spec_.dual_stream_blending) return blends_all_followers_;

  constexpr auto kClient = ActivationVoteClientId::kBlending;
  if (state->is_lead_camera_switch != 0) {
    controllers_.multicam->RemoveClientVotes(kClient);
    RETURN_IF_ERROR(controllers_.multicam->SetActivationVote({.camera_id = state->current_camera_id,
                                                              .client_id = kClient,
                                                              .framework_request_id = request.request_id(),
                                                              .role = ActivationCameraRole::kFollower}));
    remaining_blending_frames_ = num_blending_frames_;
  }
  int32_t remaining = remaining_blending_frames_;
  while (remaining > 0) {
    if (remaining_blending_frames_.compare_exchange_weak(remaining, remaining - 1)) return true;
  }
  controllers_.multicam->RemoveClientVotes(kClient);
  return blends_all_followers_;
}

Status BlendingNode::Blend(NodeRun& run) {
  const PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(process_request_);
  if (request == nullptr) return OkStatus();
  if (mode == PowerMode::kStandby) {
    remaining_blending_frames_ = 0;
    return OkStatus();
  }
  BlendingInput input = {.request_id = request->request_id(),
                         .camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
                         .frame_number = run.frame_number(),
                         .request_metadata = request->request_metadata(),
                         .lens_changes_next = ChangesLensNext(run, request->request_id())};
  const std::shared_ptr<Image> image = run.GetShared(yuv_image_);
  if (image == nullptr) {
    // Normal for a request that does not want this stream. The context still learns of the request.
    if (const BlendingSignal* const signal = run.Get(blending_signal_); signal != nullptr && signal->should_blend) {
      LOG_EVERY_N_SEC(INFO, 5) << *this << ": input yuv is dropped. FN: " << run.frame_number()
                               << " Fwk req id: " << request->request_id();
    }
    context_->Process(input).IgnoreError();
    return OkStatus();
  }
  if (controllers_.power_throttle
          ->GetThrottleDecision({camera_id_, ThrottleFeature::kBlending,
                                 GetPowerModeFromFrame(*run.GetFrame(conditional_dpm_mode_)), run.frame_number()})
          .IsBypass()) {
    run.Forward(yuv_image_output_, *run.GetFrame(yuv_image_));
    return OkStatus();
  }
  input.metadata = run.GetShared(blending_metadata_);
  input.mask = run.GetShared(blending_mask_);
  // The picture goes on before it is blended; who needs it waits for its fences.
  ASSIGN_OR_RETURN(input.image, ReopenImage(*image));
  run.Send(yuv_image_output_, input.image);
  if (const Status status = context_->Process(input); !status.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << *this << " process error on frame " << run.frame_number() << ", status: " << status;
    input.image->SignalFences(status);
  }
  return OkStatus();
}

// A request that is not the very next one leaves open what comes in between.
bool BlendingNode::ChangesLensNext(const NodeRun& run, uint32_t request_id) const {
  const RequestPayload* const next = run.Get(process_next_request_);
  if (next == nullptr) return false;
  if (next->request_id() != request_id + 1) return true;
  if (next->request_metadata() == nullptr) return false;
  const StatusOr<MulticamState> state = GetMulticamState(*next->request_metadata());
  return state.ok() && state->is_lead_camera_switch != 0;
}

Status BlendingNode::DumpInputs(const NodeRun& run) const {
  const std::pair<const InputPort&, std::string_view> inputs[] = {
      {process_request_, "request_payload"},
      {process_next_request_, "next_request_payload"},
      {yuv_image_, "yuv_image"},
      {blending_metadata_, "blending_metadata"},
      {blending_mask_, "blending_mask"},
      {blending_signal_, "blending_signal"},
  };
  for (const auto& [port, name] : inputs) {
    const Frame* const frame = run.GetFrame(port);
    if (frame != nullptr && !frame->IsUsable()) LOG(ERROR) << name << " is nullptr";
  }
  const std::shared_ptr<Image> image = run.GetShared(yuv_image_);
  const std::shared_ptr<Image> mask = run.GetShared(blending_mask_);
  const BlendingMetadata* const metadata = run.Get(blending_metadata_);
  RETURN_IF_ERROR(RecursivelyCreateDir(DevicePath(kDumpDirectory)));
  if (image == nullptr || mask == nullptr || (spec_.has_metadata_input && metadata == nullptr)) return OkStatus();

  const std::string prefix = StrCat(kDumpDirectory, GetInstanceName(), "_FN_", run.frame_number());
  const std::string image_path = StrCat(prefix, DescribeForName(*image), "_yuv.yuv");
  const std::string mask_path = StrCat(prefix, DescribeForName(*mask), "_mask.yuv");
  LOG(INFO) << "Dump " << image_path << ", " << mask_path;
  RETURN_IF_ERROR(WriteImageToFile(image, image_path));
  RETURN_IF_ERROR(WriteImageToFile(mask, mask_path));
  if (metadata == nullptr) return OkStatus();
  const std::string metadata_path = StrCat(prefix, "_", metadata->bytes.size(), ".metadata");
  LOG(INFO) << "Dump " << metadata_path;
  return WriteFileAtomically(DevicePath(metadata_path),
                             {reinterpret_cast<const char*>(metadata->bytes.data()), metadata->bytes.size()});
}

}  // namespace rezaz
