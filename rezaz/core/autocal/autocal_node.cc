#include "rezaz/core/autocal/autocal_node.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/motion_inputs/routed_camera.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<bool> kRanging{"vendor.camera.debug.enable_autocal_multizone_ranging_data", false,
                                  "the calibration between cameras uses measured distances"};

std::optional<std::array<float, 3>> GetThree(const CameraMetadata& metadata, Tag<float> tag) {
  const auto values = metadata.GetEntryData<float>(tag);
  if (values.size() < 3) return std::nullopt;
  return std::array{values[0], values[1], values[2]};
}

// With its corners in order; sizes may be negative.
NormalizedCrop InOrder(const NormalizedCrop& crop) {
  return {std::min(crop.x(), crop.x() + crop.width()), std::min(crop.y(), crop.y() + crop.height()),
          std::abs(crop.width()), std::abs(crop.height())};
}

}  // namespace

StatusOr<std::shared_ptr<AutocalNode>> AutocalNode::Make(std::string_view name, const DeviceContext& device_context,
                                                         const AutocalNodeSpec& spec) {
  const PerfTrace trace(0, "AutocalNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<AutocalController>(),
                   "Failed to get autocal controller.");
  return std::make_shared<AutocalNode>(name, device_context, std::move(controller), spec);
}

AutocalNode::AutocalNode(std::string_view name, const DeviceContext& device_context,
                         std::shared_ptr<AutocalController> controller, const AutocalNodeSpec& spec)
    : Node(name),
      device_context_(device_context),
      controller_(std::move(controller)),
      spec_(spec),
      logs_(kEnableAutocalLog.Get()),
      request_("request", MetadataAccessList({tags::kMulticamState})),
      yuv_image_(MakeCameraPort<Image>(spec.multicam, "yuv_image")),
      ois_(spec.multicam ? MakeMulticamInputPort<OisSamplePacket>("multicam_ois_input")
                         : InputPort("ois", FrameTypePattern::For<OisSamplePacket>())),
      af_(MakeCameraPort<AfFrameData>(spec.multicam, "af")),
      sensor_properties_(MakeCameraPort<SensorProperties>(spec.multicam, "sensor_properties")),
      shutter_notification_(MakeCameraPort<ShutterNotification>(spec.multicam, "shutter_notification")) {
  // With several cameras all inputs are on, since another camera may feed one that this camera does not.
  AddInputGroup(EnabledInputs({{&request_},
                               {&sensor_properties_},
                               {&af_, spec.use_af || spec.multicam},
                               {&shutter_notification_, spec.use_af || spec.multicam},
                               {&ois_, spec.use_ois || spec.multicam},
                               {&yuv_image_}}),
                {});
}

void AutocalNode::SetCameraSpecs(const std::vector<AutocalNodeSpec>& specs) {
  cameras_.clear();
  for (const AutocalNodeSpec& spec : specs) cameras_[NumberOf(spec.camera_id)].spec = spec;
}

Status AutocalNode::OnGraphFinalize() {
  if (cameras_.empty()) SetCameraSpecs({spec_});
  if (!cameras_.contains(NumberOf(spec_.camera_id))) {
    return InternalErrorBuilder() << "No autocal spec for camera " << CameraIdToString(spec_.camera_id);
  }
  for (auto& [number, camera] : cameras_) {
    if (!camera.spec.use_af) continue;
    camera.actuator = device_context_.GetController<ActuatorController>(camera.spec.camera_id).value_or(nullptr);
  }
  return OkStatus();
}

Status AutocalNode::StartImpl() {
  ASSIGN_OR_RETURN(context_,
                   controller_->AcquireContext(
                       {.camera_id = spec_.camera_id, .require_ois = spec_.use_ois, .require_af = spec_.use_af}));
  if (!kRanging.Get()) return OkStatus();
  if (const auto tof = device_context_.GetController<TofController>(); tof.ok()) {
    ranging_ = (*tof)->AcquireContext({}).value_or(nullptr);
  }
  return OkStatus();
}

Status AutocalNode::StopImpl() {
  context_.reset();
  ranging_.reset();
  for (auto& [number, camera] : cameras_) camera.next_lens_sample_ns = 0;
  return OkStatus();
}

Status AutocalNode::ProcessInput(const InputFrameMap& inputs) {
  if (context_ == nullptr) return FailedPreconditionErrorBuilder() << *this << ": Invalid processing context.";
  NodeRun run(*this, inputs, request_);
  return run.Finish(Process(run));
}

Status AutocalNode::Process(NodeRun& run) {
  AutocalInputData data = {.performance_analyzer =
                               NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number())};
  if (const RequestPayload* const request = run.Get(request_)) {
    data.framework_request_id = request->request_id();
    data.request_metadata = request->request_metadata();
  } else {
    ReportDrop("Request", run);
    if (spec_.multicam) return OkStatus();
  }

  Camera& own = cameras_.at(NumberOf(spec_.camera_id));
  if (spec_.multicam) {
    ASSIGN_OR_RETURN(const MulticamState state, GetMulticamState(*data.request_metadata));
    if (state.lead_camera_id != NumberOf(spec_.camera_id) || state.num_active_cameras == 1) return OkStatus();
    const auto follower = cameras_.find(state.first_follower());
    if (follower == cameras_.end()) return OkStatus();
    const auto follower_data = std::make_shared<AutocalInputData>();
    const bool has_lead = Gather(run, MulticamRole::kLeader, own.spec, data);
    const bool has_follower = Gather(run, MulticamRole::kFollower, follower->second.spec, *follower_data);
    if (!has_lead || !has_follower) return OkStatus();  // the next frame then has their moves of the lens too
    RETURN_IF_ERROR(AddLensPositions(run, MulticamRole::kFollower, follower->second, *follower_data));
    data.follower = follower_data;
  } else {
    // Incomplete frames too: the controller must know which requests cannot be used, also for the other camera.
    Gather(run, MulticamRole::kLeader, own.spec, data);
  }
  RETURN_IF_ERROR(AddLensPositions(run, MulticamRole::kLeader, own, data));
  if (ranging_ != nullptr) data.ranging = ranging_->GetRangingResults();
  context_->Process(data, /*calibration=*/nullptr);
  return OkStatus();
}

// False when something is missing that the camera has.
bool AutocalNode::Gather(const NodeRun& run, MulticamRole role, const AutocalNodeSpec& spec,
                         AutocalInputData& data) const {
  data.camera_id = NumberOf(spec.camera_id);
  data.yuv_image = GetOf<Image>(role, yuv_image_, run);
  if (data.yuv_image == nullptr) {
    ReportDrop("YUV", run);
  } else if (const auto& crop = data.yuv_image->GetSideband().crop_region) {
    data.crop = InOrder(*crop);
  }
  if (const auto sensor = GetOf<SensorProperties>(role, sensor_properties_, run)) {
    if (sensor->temperature) data.sensor_temperature = static_cast<int32_t>(*sensor->temperature);
    data.frame_duration = sensor->frame_duration;
    data.sync_lag = sensor->sync_difference;
  }
  if (spec.use_ois) {
    data.ois_samples = GetOf<OisSamplePacket>(role, ois_, run);
    if (data.ois_samples == nullptr) ReportDrop("OIS", run);
  }
  bool has_af = false;
  if (spec.use_af) {
    const auto af = GetOf<AfFrameData>(role, af_, run);
    has_af = af != nullptr;
    if (!has_af) ReportDrop("AF", run);
    if (has_af && af->metadata != nullptr) {
      const auto distance = af->metadata->GetEntryData<float>(ANDROID_LENS_FOCUS_DISTANCE);
      if (!distance.empty()) data.focus_distance = distance[0];
      data.object_distance_range = GetThree(*af->metadata, tags::kObjectDistanceRange);
      data.tof_target_distance = GetThree(*af->metadata, tags::kTofTargetDistance);
    }
  }
  return data.yuv_image != nullptr && (!spec.use_ois || data.ois_samples != nullptr) && (!spec.use_af || has_af);
}

// The moves of the lens up to the time in which the middle of the picture was exposed, and none twice; for the first
// frame the latest one.
Status AutocalNode::AddLensPositions(const NodeRun& run, MulticamRole role, Camera& camera,
                                     AutocalInputData& data) const {
  if (camera.actuator == nullptr) return OkStatus();
  const auto sensor = GetOf<SensorProperties>(role, sensor_properties_, run);
  const auto shutter = GetOf<ShutterNotification>(role, shutter_notification_, run);
  if (sensor == nullptr || shutter == nullptr) {
    ReportDrop(sensor == nullptr ? "Sensor properties" : "Shutter notification", run);
    return OkStatus();
  }
  std::vector<TargetPositionRecord> records;
  if (camera.next_lens_sample_ns == 0) {
    records = camera.actuator->GetRecentSetFocusRecords(/*until_ns=*/0, /*max_count=*/1);
  } else {
    const StatusOr<int64_t> start_of_exposure = shutter->GetStartOfExposureTimestamp();
    if (!start_of_exposure.ok()) {
      if (logs_) {
        LOG(WARNING) << *this << ": Failed to generate sample temporal interval on frame: " << run.frame_number()
                     << " status: " << start_of_exposure.status();
      }
      return OkStatus();
    }
    const int64_t skew = ToInt64Nanoseconds(sensor->rolling_shutter_skew);
    const int32_t denominator = camera.spec.skew_band_denominator;
    const auto band =
        denominator == 0
            ? skew
            : static_cast<int64_t>(static_cast<double>(skew) * camera.spec.skew_band_numerator / denominator);
    const int64_t start = *start_of_exposure - shutter->GetOptionalTimeOrZero() + (skew - band) / 2 +
                          ToInt64Nanoseconds(sensor->exposure_time) / 2;
    const int64_t end = start + band;
    if (const int64_t from = std::min(start, camera.next_lens_sample_ns); from <= end) {
      ASSIGN_OR_RETURN(records, camera.actuator->GetSetFocusRecords(from, end));
    }
  }
  if (!records.empty()) camera.next_lens_sample_ns = records.back().applied_time_ns + 1;
  for (const TargetPositionRecord& record : records) {
    const StatusOr<RawFocusTarget> raw = camera.actuator->ConvertFocusRequest(
        {.camera_id = NumberOf(camera.spec.camera_id), .position = record.target_position});
    if (raw.ok()) {
      data.raw_lens_positions.push_back(raw->code);
    } else if (logs_) {
      LOG(WARNING) << *this << ": Failed to convert logical lens position to raw on frame: " << run.frame_number()
                   << " status: " << raw.status();
    }
  }
  return OkStatus();
}

void AutocalNode::ReportDrop(std::string_view what, const NodeRun& run) const {
  if (logs_) LOG(WARNING) << *this << ": " << what << " frame is dropped on frame: " << run.frame_number();
}

}  // namespace rezaz
