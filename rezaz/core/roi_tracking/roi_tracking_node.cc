#include "rezaz/core/roi_tracking/roi_tracking_node.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/utils/warp_mesh/roi_coord_conversion.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using Initiator = rezaz_api::RoiTrackingInitiator;
using Mode = RoiTrackingOperationMode;
using Request = rezaz_api::RoiTrackingRequest;

constexpr Property<int32_t> kSelfTestFps{"vendor.camera.debug.roi_tracking_running_fps", 30,
                                         "updates a second in the self test of region tracking at a limited rate"};

constexpr char kTrackingGroup[] = "roi_tracking_group";
constexpr char kResultGroup[] = "metadata_result_group";
constexpr SchedulingParams kScheduling = {{.priority = Priority::kHigh, .cpu_affinity = CpuAffinity::kBigCore}};

constexpr int64_t kMostMeshDistance = 8;  // frames between a picture and a mesh that will do for it
constexpr int64_t kSelfTestFrames = 100;  // from one start to the next

MetadataAccessList MakeRequestTags() {
  return MetadataAccessList({ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_AF_REGIONS, ANDROID_CONTROL_AWB_REGIONS,
                             ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, ANDROID_CONTROL_ZOOM_RATIO,
                             ANDROID_SCALER_CROP_REGION, tags::kRoiTrackingScore, tags::kAeRoiTrackingRequest,
                             tags::kAfRoiTrackingRequest, tags::kAwbRoiTrackingRequest, tags::kTrackedRegion,
                             tags::kRoiTrackingTimestamp, tags::kMulticamState});
}

bool HasSalientRegions(const SaliencyData* saliency) {
  return saliency != nullptr && !saliency->GetRegionsOfInterest().empty();
}

}  // namespace

StatusOr<std::shared_ptr<RoiTrackingNode>> RoiTrackingNode::Make(std::string_view name,
                                                                 const DeviceContext& device_context,
                                                                 const RoiTrackingNodeSpec& spec) {
  const PerfTrace trace(0, "RoiTrackingNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.tracking, device_context.GetController<RoiTrackingController>(),
                   name << " failed to get rear roi_tracking_controller from device_context.");
  ASSIGN_OR_RETURN(controllers.motion, device_context.GetController<MotionSensorController>(),
                   name << " failed to get MotionSensorController from device_context.");
  ASSIGN_OR_RETURN(controllers.throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController for camera_id(" << CameraIdToString(spec.camera_id)
                        << ") from device_context.");
  controllers.multicam = device_context.GetController<MulticamController>().value_or(nullptr);
  CHECK(spec.batch_size > 0);
  CHECK(spec.number_of_frame_inputs > 0);
  return std::make_shared<RoiTrackingNode>(name, std::move(controllers), spec);
}

RoiTrackingNode::RoiTrackingNode(std::string_view name, Controllers controllers, const RoiTrackingNodeSpec& spec)
    : Node(name, /*instance_parallelizable=*/true),
      spec_(spec),
      log_(kEnableRoiTrackingLog.Get()),
      digital_zoom_(kRawToYuvPostScalerDigitalZoom.Get()),
      self_test_fps_(std::clamp(kSelfTestFps.Get(), 1, 30)),
      controllers_(std::move(controllers)),
      power_mode_(spec.camera_id, controllers_.throttle),
      initiator_(spec.initiator),
      request_("roi_tracking_request", MakeRequestTags(), {.skip = spec.batch_size}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = spec.batch_size}),
      config_("roi_tracking_config", {.skip = spec.batch_size, .offset = -spec.batch_size * spec.config_delay}),
      yuv_image_("yuv_image", {.size = spec.number_of_frame_inputs,
                               .skip = spec.batch_size,
                               .offset = 1 - spec.number_of_frame_inputs - spec.batch_size * spec.picture_delay}),
      processed_flag_in_("tracker_processed_flag_in",
                         {.skip = spec.batch_size, .offset = -spec.batch_size * spec.processed_flag_delay}),
      scaler_crop_("scaler_crop", {.skip = spec.batch_size, .offset = -spec.batch_size * spec.picture_delay}),
      saliency_data_("saliency_data", {.skip = spec.batch_size,
                                       .offset = -spec.batch_size * spec.saliency_delay,
                                       .acceptable_slack = 2 * spec.batch_size}),
      sensor_frame_properties_("sensor_frame_properties", {.skip = spec.batch_size}),
      shutter_notification_("shutter_notification", {.skip = spec.batch_size}),
      eis_crop_roi_("eis_crop_roi",
                    {.skip = spec.batch_size, .offset = spec.batch_size * (1 - spec.number_of_frame_inputs)}),
      raw_to_yuv_crop_("raw_to_yuv_crop", eis_crop_roi_.window_params()),
      warp_mesh_("roi_tracking_warp_mesh", {.size = std::max(1, spec.number_of_frame_inputs - spec.isp_pipeline_delay),
                                            .skip = spec.batch_size,
                                            .offset = 1 - spec.number_of_frame_inputs}),
      result_request_("metadata_result_request", MakeRequestTags(), {.skip = spec.batch_size}),
      touch_tracking_data_("touch_roi_tracking_data", {.skip = spec.batch_size}),
      current_eis_crop_roi_("current_frame_eis_crop_roi", {.skip = spec.batch_size}),
      preview_warp_mesh_("preview_warp_mesh", {.skip = spec.batch_size}),
      current_raw_to_yuv_crop_("current_frame_raw_to_yuv_crop", {.skip = spec.batch_size}) {
  const bool application = serves_application();
  const bool maps = application && spec.operation_mode == Mode::kNormalOperation;
  AddNamedInputGroup(kTrackingGroup,
                     EnabledInputs({{&request_},
                                    {&dpm_mode_},
                                    {&config_, !application},
                                    {&yuv_image_},
                                    {&processed_flag_in_, !application},
                                    {&scaler_crop_, spec.use_scaler_crop},
                                    {&saliency_data_, application && spec.operation_mode == Mode::kSelfTestSaliency},
                                    {&sensor_frame_properties_, application},
                                    {&shutter_notification_, application},
                                    {&eis_crop_roi_, application && spec.use_eis_crop_roi},
                                    {&raw_to_yuv_crop_, maps && spec.use_raw_to_yuv_crop},
                                    {&warp_mesh_, maps && spec.use_preview_warp_mesh}}),
                     {&tracking_data_, &processed_flag_out_}, kScheduling);
  if (!application) return;
  AddNamedInputGroup(kResultGroup,
                     EnabledInputs({{&result_request_},
                                    {&touch_tracking_data_},
                                    {&current_eis_crop_roi_, spec.use_eis_crop_roi},
                                    {&preview_warp_mesh_, maps && spec.use_preview_warp_mesh},
                                    {&current_raw_to_yuv_crop_, maps && spec.use_raw_to_yuv_crop}}),
                     {&response_metadata_}, kScheduling);
}

RoiTrackingNode::~RoiTrackingNode() = default;

Status RoiTrackingNode::StartImpl() {
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode.";
  CHECK(!spec_.use_preview_warp_mesh || pre_warp_image_size_.HasValue()) << *this << " missing pre warp image size";
  const bool dual_test = spec_.operation_mode == Mode::kSelfTestDualInstances && spec_.initiator == Initiator::kAf;
  context_ = controllers_.tracking->ConfigureForSession({
      .camera = spec_.camera_id,
      .wants_second_tracker = dual_test || spec_.camera_id.GetModuleSpec().position != CameraPosition::kRear,
      .active_array_size = sensor_mode_.Get().active_array_size,
      .multicam = controllers_.multicam,
      .logical_camera = spec_.logical_camera_id,
      .focal_length = spec_.focal_length,
      .sensor_width = spec_.sensor_width,
  });
  StatusOr<std::shared_ptr<DeviceOrientationContext>> orientation = controllers_.motion->GetDeviceOrientationContext();
  if (orientation.ok()) {
    orientation_ = *std::move(orientation);
  } else {
    LOG(INFO) << GetInstanceName() << " works without the device's orientation: " << orientation.status();
  }
  return OkStatus();
}

Status RoiTrackingNode::StopImpl() {
  context_.reset();
  orientation_.reset();
  power_mode_.Reset();
  initiator_ = spec_.initiator;
  return OkStatus();
}

Status RoiTrackingNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kResultGroup) {
    NodeRun run(*this, inputs, result_request_);
    TellApplication(run);
    return run.Finish();
  }
  NodeRun run(*this, inputs, request_);
  return run.Finish(Track(run));
}

void RoiTrackingNode::Skip(NodeRun& run, RoiTrackingDrop reason) {
  controllers_.tracking->NotifyFrameDrop(spec_.camera_id, initiator_, reason, run.frame_number());
  const bool processed = reason == RoiTrackingDrop::kAlreadyProcessed || reason == RoiTrackingDrop::kApplicationTracks;
  run.Send(processed_flag_out_, TrackerProcessedFlag{processed});
}

std::optional<RoiTrackingDrop> RoiTrackingNode::FindReasonToSkip(const NodeRun& run) {
  const PowerMode power_mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr || request->request_metadata() == nullptr) return RoiTrackingDrop::kRequestDropped;
  if (power_mode == PowerMode::kStandby) return RoiTrackingDrop::kStandby;
  if (power_mode_.IsBypassed(ThrottleFeature::kRoiTracker, run.frame_number())) return RoiTrackingDrop::kThrottled;
  const bool has_own_tracker =
      spec_.operation_mode == Mode::kSelfTestDualInstances && spec_.initiator == Initiator::kAf;
  const TrackerProcessedFlag* const processed = run.Get(processed_flag_in_);
  if (processed != nullptr && processed->value && !has_own_tracker) {
    return RoiTrackingDrop::kAlreadyProcessed;
  }
  return std::nullopt;
}

// Newest first.
std::vector<RoiTrackingNode::Picture> RoiTrackingNode::GetPictures(const NodeRun& run) const {
  std::vector<Picture> pictures;
  for (int32_t index = spec_.number_of_frame_inputs - 1; index >= 0; --index) {
    std::shared_ptr<Image> image = run.GetShared(yuv_image_, index);
    if (image == nullptr) continue;
    pictures.push_back({std::move(image), run.GetFrame(yuv_image_, index)->GetAbsoluteFrameNumber()});
  }
  return pictures;
}

StatusOr<RoiTrackingConfig> RoiTrackingNode::FindConfig(const NodeRun& run, const CameraMetadata& settings,
                                                        RoiTrackingDrop& reason) const {
  reason = RoiTrackingDrop::kNoRequest;
  const Status nothing = NotFoundError("nothing is to be tracked");
  if (spec_.operation_mode != Mode::kNormalOperation) {
    if (spec_.operation_mode == Mode::kSelfTestIdle) reason = RoiTrackingDrop::kSelfTestIdle;
    if (spec_.operation_mode == Mode::kSelfTestSaliency) reason = RoiTrackingDrop::kNoSaliency;
    const std::optional<RoiTrackingConfig> config = MakeSelfTestConfig(run);
    return config ? StatusOr<RoiTrackingConfig>(*config) : nothing;
  }
  std::optional<RoiTrackingConfig> config;
  if (serves_application()) {
    if (spec_.takes_requests) config = ReadTrackingRequest(settings);
    // With a region and no request the application follows the subject by itself.
    if (!config && ReadTouchRegion(settings, ANDROID_CONTROL_AF_REGIONS)) reason = RoiTrackingDrop::kApplicationTracks;
  } else if (const RoiTrackingConfigList* const list = run.Get(config_);
             list != nullptr && !list->empty() && list->front() != nullptr) {
    config = *list->front();
  }
  if (!config || config->tracking_request == Request::kIdle) return nothing;
  return *std::move(config);
}

std::optional<RoiTrackingConfig> RoiTrackingNode::MakeSelfTestConfig(const NodeRun& run) const {
  constexpr float kNear = 0.3125f;
  constexpr float kFar = 0.6875f;
  if (spec_.operation_mode == Mode::kSelfTestIdle) return std::nullopt;
  const Size array = sensor_mode_.Get().active_array_size;
  RectF region(kNear * array.width, kNear * array.height, kFar * array.width, kFar * array.height);
  if (spec_.operation_mode == Mode::kSelfTestSaliency) {
    const SaliencyData* const saliency = run.Get(saliency_data_);
    if (!HasSalientRegions(saliency)) return std::nullopt;
    region = saliency->GetRegionsOfInterest().front().rect;
  }
  if (run.frame_number() % kSelfTestFrames == 0) {
    return RoiTrackingConfig{.tracking_request = Request::kStart, .tracking_roi = {{.roi = region}}};
  }
  RoiTrackingConfig update = {.tracking_request = Request::kUpdate};
  if (spec_.operation_mode == Mode::kSelfTestLimitedRate) update.fps = self_test_fps_;
  return update;
}

// The one that the application has chosen, or else the newest.
const RoiTrackingNode::Picture& RoiTrackingNode::ChoosePicture(const std::vector<Picture>& pictures,
                                                               const RoiTrackingConfig& config) {
  if (config.selected_frame_index) {
    const int32_t index = *config.selected_frame_index;
    if (index >= 0 && index < std::ssize(pictures)) return pictures[index];
  }
  const Picture* chosen = &pictures.front();
  if (config.app_frame_timestamp == 0) return *chosen;
  int64_t least = std::numeric_limits<int64_t>::max();
  for (const Picture& picture : pictures) {
    const auto& start = picture.image->GetSideband().start_of_exposure;
    if (start == nullptr || !start->IsSet()) continue;
    const int64_t distance = std::abs(start->value() - config.app_frame_timestamp);
    if (distance >= least) continue;
    least = distance;
    chosen = &picture;
  }
  return *chosen;
}

// That of the picture or of one that is near.
const WarpMesh* RoiTrackingNode::FindMesh(const NodeRun& run, int64_t frame_number) const {
  const WarpMesh* nearest = nullptr;
  int64_t least = kMostMeshDistance + 1;
  for (int32_t index = warp_mesh_.window_params().size - 1; index >= 0; --index) {
    const WarpMesh* const mesh = run.Get(warp_mesh_, index);
    if (mesh == nullptr) continue;
    const int64_t distance = std::abs(run.GetFrame(warp_mesh_, index)->GetAbsoluteFrameNumber() - frame_number);
    if (distance >= least) continue;
    least = distance;
    nearest = mesh;
  }
  return nearest;
}

int32_t RoiTrackingNode::GetDeviceOrientation() const {
  constexpr int32_t kDegrees[] = {0, 270, 180, 90};
  if (orientation_ == nullptr) return 0;
  const auto samples = orientation_->GetDeviceOrientations(1);
  if (samples == nullptr || samples->empty()) return 0;
  const int32_t quarter = samples->back().orientation;
  return quarter >= 0 && quarter < std::ssize(kDegrees) ? kDegrees[quarter] : 0;
}

// Of the frame in which the application gets regions: a logical camera has its own, whichever camera leads.
Size RoiTrackingNode::GetViewSize() const {
  if (!spec_.logical_camera_id) return sensor_mode_.Get().active_array_size;
  const Rect& array = spec_.logical_camera_id->GetCameraCharacteristics()->sensor.info.active_array_size;
  return {array.width(), array.height()};
}

PictureGeometry RoiTrackingNode::MakeGeometry(const CameraMetadata& settings, const EisResult* stabilisation,
                                              const WarpMesh* mesh, const NormalizedCrop* raw_to_yuv_crop) const {
  const Rect& corrected = spec_.camera_id.GetCameraCharacteristics()->sensor.info.active_array_size;
  PictureGeometry geometry = {
      .array_size = sensor_mode_.Get().active_array_size,
      .corrected_array_size = {corrected.width(), corrected.height()},
      .scaler_crop = GetRequestedCrop(settings),
      .mesh = mesh,
      .raw_to_yuv_crop = raw_to_yuv_crop != nullptr ? *raw_to_yuv_crop : NormalizedCrop(),
      .maps_by_crop_only = spec_.apply_eis_crop_conversion,
      .quiet = !log_,
  };
  if (stabilisation != nullptr) {
    if (const StatusOr<EisCropRoi> crop = stabilisation->GetCropRoi(); crop.ok()) geometry.stabilisation = *crop;
  }
  if (const StatusOr<MulticamState> state = GetMulticamState(settings); state.ok()) {
    geometry.zoom_ratio = state->zoom_ratio;
  }
  return geometry;
}

// An application gives its regions in what the user saw of the picture.
void RoiTrackingNode::MapRegionsToPicture(const NodeRun& run, const CameraMetadata& settings, int64_t picture_frame,
                                          RoiTrackingConfig& config) const {
  if (digital_zoom_) {
    const PictureGeometry geometry =
        MakeGeometry(settings, run.Get(eis_crop_roi_), FindMesh(run, picture_frame), run.Get(raw_to_yuv_crop_));
    for (TrackingRoi& roi : config.tracking_roi) roi = MapToTrackedPicture(roi, geometry, initiator_);
  } else if (const std::optional<Rect> shown = GetRequestedCrop(settings);
             shown && spec_.operation_mode == Mode::kNormalOperation) {
    const Size picture_size = sensor_mode_.Get().active_array_size;
    for (TrackingRoi& roi : config.tracking_roi) roi = MapRoiIntoScalerCrop(*shown, picture_size, roi);
  }
}

// Chooses the picture and completes `config`, to which the result points.
RoiTrackingInput RoiTrackingNode::MakeInput(const NodeRun& run, const CameraMetadata& settings,
                                            const std::vector<Picture>& pictures, RoiTrackingConfig& config) {
  RoiTrackingInput input = {
      .config = &config, .operation_mode = spec_.operation_mode, .orientation = GetDeviceOrientation()};
  if (serves_application() && spec_.operation_mode == Mode::kNormalOperation) {
    initiator_ = config.tracking_initiator;
    if (config.tracking_request == Request::kStart) {
      // The application touched what it saw, which by now is some frames old.
      if (const auto timestamp = settings.GetFirst<int64_t>(tags::kRoiTrackingTimestamp)) {
        config.app_frame_timestamp = *timestamp;
      } else {
        config.selected_frame_index = spec_.number_of_frame_inputs - 1;
      }
      input.current_image = pictures.front().image;
      input.current_frame_number = pictures.front().frame_number;
    }
  }
  const Picture& picture = ChoosePicture(pictures, config);
  if (picture.image == input.current_image) input.current_image = nullptr;  // there is nothing to catch up
  input.initiator = initiator_;
  input.image = picture.image;
  input.frame_number = picture.frame_number;
  if (const PixelCropRect* const crop = run.Get(scaler_crop_)) input.scaler_crop = *crop;
  if (const StatusOr<MulticamState> state = GetMulticamState(settings); state.ok()) {
    input.lead_camera = state->lead_camera_id;
  }
  if (!serves_application()) return input;

  MapRegionsToPicture(run, settings, picture.frame_number, config);
  input.sensor_properties = run.GetShared(sensor_frame_properties_);
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_)) {
    const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp();
    if (start.ok()) input.start_of_exposure = *start;
  }
  return input;
}

Status RoiTrackingNode::Track(NodeRun& run) {
  const PerfTrace trace(0, "RoiTrackingNode::ProcessRoiTrackingGroupInput");
  if (const std::optional<RoiTrackingDrop> reason = FindReasonToSkip(run)) {
    Skip(run, *reason);
    return OkStatus();
  }
  const std::vector<Picture> pictures = GetPictures(run);
  const CameraMetadata& settings = *run.Get(request_)->request_metadata();
  RoiTrackingDrop reason = RoiTrackingDrop::kNoImage;
  StatusOr<RoiTrackingConfig> config = NotFoundError("no picture");
  if (!pictures.empty()) config = FindConfig(run, settings, reason);
  if (!config.ok()) {
    Skip(run, reason);
    return OkStatus();
  }
  const RoiTrackingInput input = MakeInput(run, settings, pictures, *config);
  if (log_) {
    LOG(INFO) << GetInstanceName() << "; frame_number = " << run.frame_number()
              << "; image of frame = " << input.frame_number << "; tracking_request = " << config->tracking_request
              << "; tracking_roi = ["
              << (config->tracking_roi.empty() ? RectF() : config->tracking_roi.front().roi.value_or(RectF()))
              << "]; tracking_mode = " << config->tracking_mode;
  }

  const auto data = std::make_shared<TrackingData>();
  data->payload = std::make_shared<RoiTrackingOutputs>();
  if (spec_.operation_mode == Mode::kNormalOperation) {
    run.Send(tracking_data_, data);
    run.Drop(tracking_data_, run.batch_size() - 1);
  }
  const Status status = context_->Process(input, *data->payload);
  data->fence.Signal(OkStatus());
  run.Send(processed_flag_out_, TrackerProcessedFlag{true});
  if (!status.ok()) {
    LOG_EVERY_N_SEC(INFO, 5) << GetInstanceName() << "; frame_number = " << run.frame_number()
                             << "; Roi Tracking Failed due: " << status;
  }
  return OkStatus();
}

void RoiTrackingNode::TellApplication(NodeRun& run) {
  const PerfTrace trace(0, "RoiTrackingNode::ProcessMetadataResultGroupInput");
  const RequestPayload* const request = run.Get(result_request_);
  const TrackingData* const data = run.Get(touch_tracking_data_);
  if (request == nullptr || request->request_metadata() == nullptr || data == nullptr) return;
  if (data->payload->empty() || data->payload->front()->results.empty()) return;
  const RoiTrackingResult& result = data->payload->front()->results.front();

  TrackingRoi roi = {result.id, result.roi};
  const CameraMetadata& settings = *request->request_metadata();
  if (digital_zoom_) {
    const bool stabilised = !spec_.apply_eis_crop_conversion ||
                            settings.GetFirst<uint8_t>(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE).value_or(0) != 0;
    const NormalizedCrop* const crop = run.Get(current_raw_to_yuv_crop_);
    const WarpMesh* const mesh = stabilised && crop != nullptr ? run.Get(preview_warp_mesh_) : nullptr;
    const PictureGeometry geometry = MakeGeometry(settings, run.Get(current_eis_crop_roi_), mesh, crop);
    roi = MapToApplication(roi, geometry, result.initiator, GetViewSize());
  }
  const RectF region = roi.roi.value_or(RectF());
  const std::array<int32_t, 4> corners = {SaturatingCast<int32_t>(region.left()), SaturatingCast<int32_t>(region.top()),
                                          SaturatingCast<int32_t>(region.right()),
                                          SaturatingCast<int32_t>(region.bottom())};
  const std::array<int32_t, 1> score = {SaturatingCast<int32_t>(result.confidence * 100)};
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  metadata->InsertOrUpdateRaw(tags::kRoiTrackingScore, RawValues::Of(score));
  metadata->InsertOrUpdateRaw(tags::kTrackedRegion, RawValues::Of(corners));
  run.SendToBatch(response_metadata_, SharedMetadataSource(spec_.camera_id, metadata));
}

}  // namespace rezaz
