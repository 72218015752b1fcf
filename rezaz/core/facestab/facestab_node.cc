#include "rezaz/core/facestab/facestab_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/core/motion_inputs/query_results.h"

namespace rezaz {
namespace {

constexpr std::string_view kSampleQueryGroup = "sample_query_group";
constexpr std::string_view kPreviewGroup = "preview_group";
constexpr std::string_view kVideoGroup = "video_group";

constexpr Duration kLookahead = Milliseconds(343);

MetadataAccessList ReadTags() {
  return MetadataAccessList({ANDROID_SCALER_CROP_REGION, ANDROID_CONTROL_VIDEO_STABILIZATION_MODE});
}

}  // namespace

StatusOr<std::shared_ptr<FacestabNode>> FacestabNode::Make(std::string_view name, const FacestabNodeSpec& spec,
                                                           const DeviceContext& device_context) {
  const PerfTrace trace(0, "FacestabNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<FacestabController>(),
                   "FacestabNode failed to get FacestabController");
  ASSIGN_OR_RETURN(auto motion_sensor_controller, device_context.GetController<MotionSensorController>(),
                   name << " failed to get MotionSensorControllerProxy");
  return std::make_shared<FacestabNode>(name, spec, std::move(controller), std::move(motion_sensor_controller));
}

FacestabNode::FacestabNode(std::string_view name, const FacestabNodeSpec& spec,
                           std::shared_ptr<FacestabController> controller,
                           std::shared_ptr<MotionSensorController> motion_sensor_controller)
    : Node(name, /*instance_parallelizable=*/true),
      spec_(spec),
      controller_(std::move(controller)),
      motion_sensor_controller_(std::move(motion_sensor_controller)),
      camera_number_(NumberOf(spec.camera_id)),
      logs_progress_(kEnableAutoFeatureParityValidation.Get()),
      crops_(spec.active_array_size, spec.sensor_mode_crop),
      sample_query_request_("sample_query_request", ReadTags()),
      preview_request_("preview_request", ReadTags()),
      video_request_("video_request", ReadTags()) {
  const bool looks_ahead = controller_->IsLookaheadEnabled();
  AddNamedInputGroup(
      kSampleQueryGroup,
      {&sample_query_request_, &shutter_notification_for_sample_query_, &sensor_properties_for_sample_query_,
       &last_gyro_sample_timestamp_input_},
      EnabledOutputs({{&gyro_query_result_output_}, {&gyro_query_result_lookahead_output_, looks_ahead}}));
  AddNamedInputGroup(
      kPreviewGroup,
      EnabledInputs({{&preview_request_},
                     {&sensor_properties_for_preview_},
                     {&shutter_notification_for_preview_},
                     {&face_detection_, spec.has_face_detection_input},
                     {&yuv_image_preview_input_},
                     {&raw_to_yuv_crop_},
                     {&gyro_query_result_input_}}),
      {&eis_result_, &preview_warp_mesh_, &request_timestamp_output_, &last_gyro_sample_timestamp_output_});
  AddNamedInputGroup(kVideoGroup,
                     EnabledInputs({{&video_request_},
                                    {&request_timestamp_},
                                    {&yuv_image_video_input_},
                                    {&gyro_query_result_lookahead_input_, looks_ahead}}),
                     {&video_warp_mesh_});
}

FacestabNode::~FacestabNode() = default;

Status FacestabNode::StartImpl() {
  if (!frame_size_.HasValue()) return FailedPreconditionError("Pre-warp image size deferrable unset");
  ASSIGN_OR_RETURN(gyro_context_, motion_sensor_controller_->GetGyroContext());
  ASSIGN_OR_RETURN(context_, controller_->CreateContext({.camera_id = spec_.camera_id,
                                                         .input_frame_size = frame_size_.Get(),
                                                         .active_array_size = spec_.active_array_size,
                                                         .sensor_mode_crop = spec_.sensor_mode_crop,
                                                         .binning_factor = spec_.binning_factor,
                                                         .focal_length_mm = spec_.focal_length_mm,
                                                         .sensor_width_mm = spec_.sensor_width_mm}));
  if (logs_progress_) LOG(INFO) << "Facestab acquired context.";
  return OkStatus();
}

Status FacestabNode::StopImpl() {
  context_.reset();
  gyro_context_.reset();
  crops_ = CameraCrops(spec_.active_array_size, spec_.sensor_mode_crop);
  is_gyro_awake_ = false;
  return OkStatus();
}

Status FacestabNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kSampleQueryGroup) {
    NodeRun run(*this, inputs, sample_query_request_);
    return run.Finish(Query(run));
  }
  if (inputs.input_group_name == kVideoGroup) {
    NodeRun run(*this, inputs, video_request_);
    return run.Finish(ProcessVideo(run));
  }
  NodeRun run(*this, inputs, preview_request_);
  const Status status = ProcessPreview(run);
  run.Send(last_gyro_sample_timestamp_output_, FacestabGroupDone());
  return run.Finish(status);
}

Status FacestabNode::Query(NodeRun& run) {
  const ShutterNotification* const shutter = run.Get(shutter_notification_for_sample_query_);
  const SensorProperties* const sensor = run.Get(sensor_properties_for_sample_query_);
  if (run.Get(sample_query_request_) == nullptr || shutter == nullptr || sensor == nullptr) return OkStatus();
  const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp();
  const StatusOr<Duration> period = gyro_context_->GetSamplingPeriod();
  const auto window = context_->GenerateSampleTemporalInterval(
      {start.ok() ? std::optional(*start) : std::nullopt, sensor->exposure_time, sensor->rolling_shutter_skew},
      period.ok() ? std::optional(*period) : std::nullopt);
  if (!window) return OkStatus();
  run.Send(gyro_query_result_output_, gyro_context_->QuerySamplePacket(window->start, window->end));
  if (!controller_->IsLookaheadEnabled()) return OkStatus();
  // The video waits for this answer, and so until the movement after the frame is known. Its samples are not read.
  const int64_t later = window->end + ToInt64Nanoseconds(kLookahead);
  run.Send(gyro_query_result_lookahead_output_, gyro_context_->QuerySamplePacket(later, later));
  return OkStatus();
}

Status FacestabNode::ProcessPreview(NodeRun& run) {
  const RequestPayload* const request = run.Get(preview_request_);
  const ShutterNotification* const shutter = run.Get(shutter_notification_for_preview_);
  if (request == nullptr || shutter == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const int64_t start, shutter->GetStartOfExposureTimestamp(),
                   "Error getting start exposure timestamp");

  const CameraMetadata& settings = *request->request_metadata();
  const std::shared_ptr<Image> image = run.GetShared(yuv_image_preview_input_);
  const std::shared_ptr<rezaz_api::FaceDetectData> faces = run.GetShared(face_detection_);
  crops_.UpdateImage(image.get());
  crops_.UpdateRawToYuv(run.Get(raw_to_yuv_crop_));
  FacestabControllerInput input = {
      .request_id = request->request_id(),
      .physical_camera_id = camera_number_,
      .image = image.get(),
      .timing = {.start_of_exposure = start},
      .face_detect_data = faces.get(),
      .crop_region = GetRequestedCrop(settings).value_or(spec_.sensor_mode_crop),
      .image_crop = crops_.image(),
      .raw_to_yuv_crop = crops_.raw_to_yuv(),
      .is_stabilized = settings.GetFirst<uint8_t>(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE).value_or(0) != 0,
      .video_stream_requested = WantsVideo(*request)};
  if (const SensorProperties* const sensor = run.Get(sensor_properties_for_preview_)) {
    input.timing.exposure_time = sensor->exposure_time;
    input.timing.rolling_shutter_skew = sensor->rolling_shutter_skew;
  }
  input.gyro_samples = FindPacket(run.Get(gyro_query_result_input_), is_gyro_awake_);

  const auto mesh = std::make_shared<WarpMesh>(controller_->GetMeshSize());
  const auto result = std::make_shared<EisResult>();
  run.Send(eis_result_, result);
  run.Send(preview_warp_mesh_, mesh);
  context_->Process(input, {mesh, result});
  if (logs_progress_) LOG_EVERY_N_SEC(INFO, 1) << "Facestab preview data produced.";
  run.Send(request_timestamp_output_, FacestabGroupDone());
  return OkStatus();
}

Status FacestabNode::ProcessVideo(NodeRun& run) {
  const RequestPayload* const request = run.Get(video_request_);
  if (request == nullptr || run.Get(request_timestamp_) == nullptr) return OkStatus();
  const std::shared_ptr<Image> image = run.GetShared(yuv_image_video_input_);
  // Without a video the algorithm still sees the frame, so that it knows the movement when one begins.
  const auto mesh = WantsVideo(*request) ? std::make_shared<WarpMesh>(controller_->GetMeshSize()) : nullptr;
  run.Send(video_warp_mesh_, mesh);
  context_->Process({.request_id = request->request_id(),
                     .physical_camera_id = camera_number_,
                     .stream_kind = FacestabFrameKind::kVideo,
                     .image = image.get()},
                    {mesh, nullptr});
  if (logs_progress_ && mesh != nullptr) LOG_EVERY_N_SEC(INFO, 1) << "Facestab video data produced.";
  return OkStatus();
}

bool FacestabNode::WantsVideo(const RequestPayload& request) const {
  return std::ranges::any_of(spec_.video_stream_ids,
                             [&](int32_t id) { return request.requested_output_streams().contains(id); });
}

}  // namespace rezaz
