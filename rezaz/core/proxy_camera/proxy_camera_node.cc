#include "rezaz/core/proxy_camera/proxy_camera_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/privacy_switch/camera_off_metadata.h"
#include "rezaz/core/proxy_camera/proxy_camera_crop.h"
#include "rezaz/core/scaler_request/rotation.h"
#include "rezaz/metadata/aggregate_metadata.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

// All that the remote camera learns of a request.
MetadataAccessList RemoteSettings() {
  return MetadataAccessList({ANDROID_SCALER_CROP_REGION,
                             ANDROID_CONTROL_MODE,
                             ANDROID_CONTROL_AF_MODE,
                             ANDROID_CONTROL_AF_TRIGGER,
                             ANDROID_CONTROL_AE_ANTIBANDING_MODE,
                             ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION,
                             ANDROID_CONTROL_AE_LOCK,
                             ANDROID_CONTROL_AE_MODE,
                             ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER,
                             ANDROID_CONTROL_AE_REGIONS,
                             ANDROID_CONTROL_AE_TARGET_FPS_RANGE,
                             ANDROID_CONTROL_AWB_LOCK,
                             ANDROID_CONTROL_AWB_MODE,
                             ANDROID_CONTROL_CAPTURE_INTENT,
                             ANDROID_CONTROL_EFFECT_MODE,
                             ANDROID_CONTROL_SCENE_MODE,
                             ANDROID_CONTROL_VIDEO_STABILIZATION_MODE,
                             ANDROID_CONTROL_ZOOM_RATIO,
                             tags::kGlimwickCameraId,
                             tags::kProxyOption});
}

// Each tag of a result has one source: the geometry below, or the shutter, the faces and the aggregator of this graph.
// Nobody supplies the regions and the physical camera, which mean nothing outside the remote device. A tag that one of
// these sources begins to write must be added here: two sources are fatal to the aggregator.
constexpr uint32_t kTagsOfOtherSources[] = {
    ANDROID_SCALER_CROP_REGION,
    ANDROID_CONTROL_ZOOM_RATIO,
    ANDROID_CONTROL_AE_REGIONS,
    ANDROID_CONTROL_AF_REGIONS,
    ANDROID_CONTROL_AWB_REGIONS,
    ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID,
    ANDROID_SENSOR_TIMESTAMP,
    ANDROID_SENSOR_FRAME_DURATION,
    ANDROID_CONTROL_SETTINGS_OVERRIDE,
    ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER,
    tags::kMakerNote,
    tags::kIsFinalResult,
    ANDROID_STATISTICS_FACE_DETECT_MODE,
    ANDROID_STATISTICS_FACE_RECTANGLES,
    ANDROID_STATISTICS_FACE_SCORES,
    ANDROID_STATISTICS_FACE_IDS,
    ANDROID_STATISTICS_FACE_LANDMARKS,
    tags::kFaceLandmarkCounts,
    tags::kFaceAngles,
    tags::kFaceResultFlag,
    tags::kFaceLandmarkIndices,
    tags::kFaceLandmarksXy,
    tags::kFaceLandmarksZ,
    tags::kFaceAttributeCounts,
    tags::kFaceAttributeTypes,
    tags::kFaceAttributeConfidences,
    tags::kFaceAttributeValues,
    tags::kFaceTimestamp,
    tags::kUncoveredFaceRectangles,
    tags::kPetRectangles,
    tags::kPetCount,
    tags::kPetIds,
    tags::kPetKinds,
    tags::kPetScores,
    tags::kHeadFlags,
};

std::shared_ptr<const CameraMetadata> MakeDefaultMetadata() {
  const auto metadata = std::make_shared<CameraMetadataImplementation>();
  CHECK_EQ(CopyAllMetadata(*CameraOffMetadataSource().GetMetadata(), metadata.get()), OkStatus());
  UpdateMetadataOrDie(ANDROID_INFO_REMOTE_CAMERA, uint8_t{1}, metadata.get());
  metadata->Erase(ANDROID_SCALER_CROP_REGION);
  metadata->Finalize();
  return metadata;
}

std::shared_ptr<const CameraMetadata> MakeGeometry(const CameraMetadata& settings, const Rect& crop) {
  const auto geometry = std::make_shared<CameraMetadataImplementation>(/*entries=*/2);
  CHECK_EQ(UpdateMetadataRect(ANDROID_SCALER_CROP_REGION, crop, geometry.get()), OkStatus());
  if (const std::optional<float> zoom_ratio = settings.GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO)) {
    UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, std::min(*zoom_ratio, kMaxProxyZoom), geometry.get());
  }
  return geometry;
}

// Consumers of the image take the whole frame for what the sensor has seen.
void CompleteSideband(int64_t start_of_exposure, Image& image) {
  Image::Sideband sideband = image.GetSideband();
  sideband.crop_region = NormalizedCrop();
  sideband.start_of_exposure = std::make_shared<FencedOptional<int64_t>>();
  sideband.start_of_exposure->Set(start_of_exposure);
  image.SetSideband(std::move(sideband));
}

}  // namespace

ProxyCameraNode::Scaler::Scaler(int32_t index, InputPort& request)
    : input(StrCat("scaler_request_", index)), output(StrCat("scaler_request_", index), request) {}

StatusOr<std::shared_ptr<ProxyCameraNode>> ProxyCameraNode::Make(std::string_view name,
                                                                 std::shared_ptr<Allocator> allocator,
                                                                 const DeviceContext& device_context,
                                                                 const ProxyCameraNodeConfig& config) {
  if (!config.camera.GetProxyCameraId()) {
    return FailedPreconditionErrorBuilder() << "Camera " << CameraIdToString(config.camera) << " is not a proxy camera";
  }
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<ProxyCameraController>());
  return std::make_shared<ProxyCameraNode>(name, std::move(allocator), std::move(controller), config);
}

ProxyCameraNode::ProxyCameraNode(std::string_view name, std::shared_ptr<Allocator> allocator,
                                 std::shared_ptr<ProxyCameraController> controller, const ProxyCameraNodeConfig& config)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      config_(config),
      camera_name_(CameraIdToString(config.camera)),
      controller_(std::move(controller)),
      default_metadata_(MakeDefaultMetadata()),
      request_("request", RemoteSettings()) {
  std::vector<InputPort*> inputs = {&request_, &dpm_mode_};
  std::vector<OutputPort*> outputs = {&metadata_, &geometry_, &image_, &dpm_mode_output_, &scaler_crop_};
  for (int32_t index = 0; index < config.num_scaler_requests; ++index) {
    Scaler& scaler = scalers_.emplace_back(index, request_);
    inputs.push_back(&scaler.input);
    outputs.push_back(&scaler.output);
  }
  AddInputGroup(inputs, outputs);
}

Status ProxyCameraNode::StartImpl() {
  ASSIGN_OR_RETURN(auto context,
                   controller_->CreateContext(*config_.camera.GetProxyCameraId(), config_.stream, GetAllocator()));
  const MutexLock lock(context_mutex_);
  context_ = std::move(context);
  return OkStatus();
}

Status ProxyCameraNode::StopImpl() {
  power_mode_ = PowerMode::kUndefined;
  std::shared_ptr<ProxyCameraContext> closing;  // outside the lock
  const MutexLock lock(context_mutex_);
  closing.swap(context_);
  return OkStatus();
}

void ProxyCameraNode::Flush(const FlushMarks&) {
  std::shared_ptr<ProxyCameraContext> context;
  {
    const MutexLock lock(context_mutex_);
    context = context_;
  }
  if (context == nullptr) return;
  if (const Status status = context->Flush(); !status.ok()) {
    LOG(ERROR) << "Unable to flush proxy camera context for camera " << camera_name_ << ": " << status;
  }
}

Status ProxyCameraNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  ForwardPowerMode(run);
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return run.Finish();
  if (request->request_metadata() == nullptr) return run.Finish(InvalidArgumentError("Request metadata is null"));
  return run.Finish(Capture(run, *request->request_metadata()));
}

// Also for a dropped request, and before the long wait.
void ProxyCameraNode::ForwardPowerMode(const NodeRun& run) {
  const Frame& frame = *run.GetFrame(dpm_mode_);
  if (const PowerMode mode = GetPowerModeFromFrame(frame); mode != PowerMode::kUndefined) power_mode_ = mode;
  dpm_mode_output_.Send(std::make_shared<DpmFrame>(dpm_mode_output_.GetTimeDomain(), run.frame_number(), power_mode_,
                                                   GetPowerModeUpdateInfo(frame)));
}

Status ProxyCameraNode::Capture(NodeRun& run, const CameraMetadata& settings) {
  const int64_t start_of_exposure = GetCurrentBootTimeNanos();
  const auto captured = context_->AllocateImage(Stretched(config_.capture_timeout), settings);
  if (!captured.ok()) {
    const bool flushed = captured.status().code() == StatusCode::kAborted;
    if (!flushed) LOG_EVERY_N_SEC(WARNING, 1) << "Remote CaptureResult status: " << captured.status();
    return OkStatus();
  }

  const std::shared_ptr<CameraMetadata> result = MergeResult((*captured)->metadata.get());
  ASSIGN_OR_RETURN(const uint32_t rotation, TakeRotation(*result));
  const NormalizedCrop crop = ComputeProxyNormalizedCrop(settings, config_.session_active_array_size);
  run.Send(scaler_crop_, PixelCropRect(NormalizedRect::ToPixelRect(crop, config_.active_array_size)));
  for (Scaler& scaler : scalers_) {
    const ScalerRequest* const planned = run.Get(scaler.input);
    if (planned == nullptr) continue;
    ScalerRequest aimed = *planned;
    aimed.crop = crop;
    aimed.rotation = rotation;
    run.Send(scaler.output, std::move(aimed));
  }
  const Rect session_crop = NormalizedRect::ToPixelRect(crop, config_.session_active_array_size);
  run.Send(geometry_, SharedMetadataSource(config_.camera, MakeGeometry(settings, session_crop)));
  run.Send(metadata_, SharedMetadataSource(config_.camera, result));
  CompleteSideband(start_of_exposure, *(*captured)->image);
  run.Send(image_, (*captured)->image);
  return OkStatus();
}

// What the remote camera says wins over the defaults.
std::shared_ptr<CameraMetadata> ProxyCameraNode::MergeResult(const CameraMetadata* remote) const {
  const auto result = std::make_shared<CameraMetadataImplementation>(default_metadata_->GetEntryCount() +
                                                                     (remote != nullptr ? remote->GetEntryCount() : 0));
  CHECK_EQ(CopyAllMetadata(*default_metadata_, result.get()), OkStatus());
  if (remote == nullptr) return result;
  for (const auto& [tag, entry] : *remote) {
    if (std::ranges::find(kTagsOfOtherSources, tag) == std::end(kTagsOfOtherSources)) {
      result->InsertOrUpdate(tag, entry, kNoMetadataType);
    }
  }
  return result;
}

StatusOr<uint32_t> ProxyCameraNode::TakeRotation(CameraMetadata& result) const {
  const uint32_t rotate_and_crop = GetRotateAndCropDegrees(result);
  result.Erase(ANDROID_SCALER_ROTATE_AND_CROP);
  const StatusOr<uint32_t> sensor_rotation = RotationFromDegrees(config_.session_sensor_orientation);
  if (!sensor_rotation.ok()) LOG_EVERY_N_SEC(WARNING, 1) << "Invalid sensor orientation: " << sensor_rotation.status();
  return ComputeOutputRotation(ReadRotationVendorTag(result), sensor_rotation.value_or(0), rotate_and_crop,
                               config_.is_mirrored);
}

}  // namespace rezaz
