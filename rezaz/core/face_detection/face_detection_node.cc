#include "rezaz/core/face_detection/face_detection_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/data_types/feature_dump_metadata.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/face_detection/face_geometry.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<bool> kStateTracker{"vendor.camera.debug.enable_face_detection_state_tracker", false,
                                       "the face detector's states are recorded, where focus is known to it"};

constexpr uint8_t kPhotoCapture = 1;  // of kCaptureState

absl::flat_hash_set<int32_t> FindVideoStreams(const std::vector<StreamInfo>& streams) {
  absl::flat_hash_set<int32_t> ids;
  for (const StreamInfo& stream : streams) {
    if (IsVideoUseCase(stream.use_case, stream.usage)) ids.insert(stream.stream_id);
  }
  return ids;
}

}  // namespace

StatusOr<std::shared_ptr<FaceDetectionNode>> FaceDetectionNode::Make(std::string_view name,
                                                                     const DeviceContext& device_context,
                                                                     FaceDetectionNodeSpec spec) {
  const PerfTrace trace(0, "FaceDetectionNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<FaceDetectionController>(),
                   "Face Detection: FaceDetectionNode failed to get FaceDetectionController from device_context.");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Face Detection: FaceDetectionNode failed to get PowerThrottleController from device_context.");
  return std::make_shared<FaceDetectionNode>(name, std::move(controller), std::move(throttle), std::move(spec));
}

FaceDetectionNode::FaceDetectionNode(std::string_view name, std::shared_ptr<FaceDetectionController> controller,
                                     std::shared_ptr<PowerThrottleController> throttle, FaceDetectionNodeSpec spec)
    : Node(name, /*instance_parallelizable=*/true, {.async_start = true}),
      spec_(std::move(spec)),
      video_stream_ids_(FindVideoStreams(spec_.streams)),
      debug_logging_(kEnableFaceDetectionDebuggingLog.Get()),
      tracks_states_(spec_.use_af_frame_data && kStateTracker.Get()),
      controller_(std::move(controller)),
      power_mode_(spec_.camera_id, std::move(throttle)),
      request_("request",
               MetadataAccessList({ANDROID_CONTROL_ZOOM_RATIO, ANDROID_STATISTICS_FACE_DETECT_MODE, tags::kCaptureState,
                                   tags::kToggleZoomRequest, tags::kAdaptiveStreamRequest, tags::kMulticamState}),
               {.skip = spec_.batch_size}),
      shutter_("shutter", {.skip = spec_.batch_size, .asynchronous = true}),
      image_("image", {.skip = spec_.batch_size}),
      ae_frame_data_("ae_frame_data", {.skip = spec_.batch_size}),
      af_frame_data_("af_frame_data", {.skip = spec_.batch_size}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = spec_.batch_size}) {
  AddNamedInputGroup("process_group",
                     EnabledInputs({{&request_},
                                    {&shutter_},
                                    {&image_},
                                    {&ae_frame_data_, spec_.use_ae_frame_data},
                                    {&af_frame_data_, spec_.use_af_frame_data},
                                    {&dpm_mode_}}),
                     EnabledOutputs({{&face_detect_data_}, {&dump_data_, spec_.enable_dump_output}}));
  expected_scaled_image_size_.Compute(
      [controller = controller_, fd_inference = spec_.fd_inference](Size picture) {
        const Size size = fd_inference ? controller->GetFdInferenceScaledImageSize()
                                       : controller->GetExpectedScaledImageSize(picture);
        LOG(INFO) << "Face Detection: update expected scaled image size to " << size.width << " x " << size.height;
        return size;
      },
      output_size_);
}

FaceDetectionNode::~FaceDetectionNode() = default;

Status FaceDetectionNode::StartImpl() {
  CHECK(output_size_.HasValue()) << "Face Detection: Output_size_ deferrable unset";
  CHECK(active_array_size_.HasValue()) << "Face Detection: Active_array_size deferrable unset";
  const FaceDetectionContextOptions options = {
      .specification = {.image_size = active_array_size_.Get(),
                        .position = spec_.camera_id.GetModuleSpec().position,
                        .focal_length = spec_.focal_length,
                        .sensor_size = spec_.sensor_size,
                        .fd_inference = spec_.fd_inference,
                        .engine_cache_size = spec_.engine_cache_size},
      .state_tracking = tracks_states_,
      .frame_rate = spec_.frame_rate,
  };
  ASSIGN_OR_RETURN(context_, controller_->AcquireContext(options),
                   "Face Detection: Failed to acquire processing context");
  return OkStatus();
}

Status FaceDetectionNode::StopImpl() {
  const PerfTrace trace(0, "FaceDetectionNode::Stop");
  if (context_ != nullptr && debug_logging_) context_->ReportDetectorStatistics();
  context_.reset();
  power_mode_.Reset();
  last_result_.reset();
  last_capture_state_ = 0;
  return OkStatus();
}

Status FaceDetectionNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Detect(run));
}

Status FaceDetectionNode::Detect(NodeRun& run) {
  const bool stands_by = power_mode_.Update(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby;
  if (stands_by) last_result_.reset();  // stale by the time the camera is used again
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return OkStatus();
  if (spec_.produce_fake_results) {
    SendFakeResults(run, *request);
    return OkStatus();
  }
  if (stands_by) return OkStatus();

  const CameraMetadata* const settings = request->request_metadata().get();
  if (settings != nullptr) {
    const StatusOr<MulticamState> state = GetMulticamState(*settings);
    if (state.ok() && state->multicam_frame_number == 0) return OkStatus();  // the session's first request
  }
  const ThrottleDecision throttle = power_mode_.Ask(ThrottleFeature::kFaceDetection, run.frame_number(), settings);
  if (throttle.IsBypass()) {
    LOG_EVERY_N_SEC(INFO, 1) << "Face Detection: producing fake results due to thermal throttling";
    SendFakeResults(run, *request);
    return OkStatus();
  }
  const std::optional<uint8_t> mode =
      settings != nullptr ? settings->GetFirst<uint8_t>(ANDROID_STATISTICS_FACE_DETECT_MODE) : std::nullopt;
  FaceDetectionContextInput input = MakeContextInput(run, *request);
  input.throttle = throttle;
  if (!mode || input.image == nullptr || input.shutter_notification == nullptr) {
    if (last_result_ == nullptr) return OkStatus();
    LOG_EVERY_N_SEC(INFO, 1) << "Face Detection: will return last valid result for frame " << run.frame_number();
    Send(run, last_result_);
    return OkStatus();
  }

  const Image& image = *input.image;
  CHECK(image.GetSideband().crop_region.has_value())
      << "Face Detection: scaled_image.sideband.crop_region does not has value";
  const auto result = std::make_shared<FaceDetectDataImpl>(*mode, spec_.detect_pets);
  Send(run, result);
  const StatusOr<std::shared_ptr<const FaceDetections>> found = context_->Process(input);
  if (!found.ok()) {
    result->Fail(found.status());
    return found.status();
  }
  result->Complete(MapToActiveArray(**found, image.GetSize(), *image.GetSideband().crop_region,
                                    active_array_size_.Get(),
                                    GetOutputRegion(active_array_size_.Get(), spec_.aspect_ratio)));
  last_result_ = result;
  if (debug_logging_) {
    if (const std::string text = result->DebugStr(); !text.empty()) {
      LOG(INFO) << "Face Detection: Result for frame " << run.frame_number() << " " << text;
    }
  }
  return OkStatus();
}

FaceDetectionContextInput FaceDetectionNode::MakeContextInput(const NodeRun& run, const RequestPayload& request) {
  FaceDetectionContextInput input = {.frame_number = run.frame_number(),
                                     .image = run.GetShared(image_),
                                     .shutter_notification = run.GetShared(shutter_),
                                     .request_metadata = request.request_metadata()};
  const AeFrameData* const exposure = run.Get(ae_frame_data_);
  if (exposure != nullptr && exposure->tone_mapping != nullptr) {
    const AeToneMapping& tone = *exposure->tone_mapping;
    input.ae_values = {tone.low_sensitivity, tone.mid_sensitivity, tone.high_sensitivity, tone.exposure_ratio};
  }
  if (tracks_states_) TrackStates(run, request, input);
  return input;
}

void FaceDetectionNode::TrackStates(const NodeRun& run, const RequestPayload& request,
                                    FaceDetectionContextInput& input) {
  const AfFrameData* const focus = run.Get(af_frame_data_);
  if (focus == nullptr || focus->metadata == nullptr || input.request_metadata == nullptr) return;
  input.af_state = focus->metadata->GetFirst<uint8_t>(ANDROID_CONTROL_AF_STATE);
  if (!input.af_state) return;
  if (spec_.state_tracking == FaceStateTracking::kVideo) {
    input.is_video_request = std::ranges::any_of(request.requested_output_streams(),
                                                 [&](int32_t stream) { return video_stream_ids_.contains(stream); });
  } else if (spec_.state_tracking == FaceStateTracking::kPhoto) {
    const uint8_t state = input.request_metadata->GetFirst<uint8_t>(tags::kCaptureState).value_or(last_capture_state_);
    input.force_state_tracking = state == kPhotoCapture && last_capture_state_ != kPhotoCapture;
    last_capture_state_ = state;
  }
}

void FaceDetectionNode::Send(NodeRun& run, const std::shared_ptr<FaceDetectDataImpl>& result) {
  run.SendToBatch(face_detect_data_, std::shared_ptr<rezaz_api::FaceDetectData>(result));
  if (!spec_.enable_dump_output) return;
  CamDataDump dump;
  auto record = std::make_shared<FaceDetectionOutputMetadata>();
  record->faces = result;
  dump.tuning_records.push_back({std::string(record->kName), std::move(record)});
  run.SendToBatch(dump_data_, std::move(dump));
}

// They are stamped, since readers may want to know when the faces were seen.
void FaceDetectionNode::SendFakeResults(NodeRun& run, const RequestPayload& request) {
  const CameraMetadata* const settings = request.request_metadata().get();
  const std::optional<uint8_t> mode =
      settings != nullptr ? settings->GetFirst<uint8_t>(ANDROID_STATISTICS_FACE_DETECT_MODE) : std::nullopt;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const int64_t frame_number = run.frame_number(index);
    auto shutter = std::make_shared<ShutterNotification>(request.request_id(), std::nullopt, Duration(),
                                                         SensorFrameTiming(), frame_number, frame_number);
    shutter->SignalWithCurrentTimeIfPending();
    const auto result = std::make_shared<FaceDetectDataImpl>(mode.value_or(ANDROID_STATISTICS_FACE_DETECT_MODE_FULL));
    result->Complete({.shutter_notification = std::move(shutter)});
    run.Send(face_detect_data_, std::shared_ptr<rezaz_api::FaceDetectData>(result), index);
  }
}

}  // namespace rezaz
