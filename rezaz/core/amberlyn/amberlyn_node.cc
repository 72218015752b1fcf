#include "rezaz/core/amberlyn/amberlyn_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/actuator_base/sampled_history.h"

namespace rezaz {
namespace {

constexpr std::string_view kRequestGroup = "request_group";
constexpr std::string_view kVsyncGroup = "vsync_update_group";
constexpr std::string_view kMetadataGroup = "metadata_update_group";

namespace tags = rezaz_vendor_tags;

MetadataAccessList ReadTags() {
  return MetadataAccessList({ANDROID_LENS_APERTURE, tags::kMulticamState, tags::kVirtualTransition});
}

template <typename T>
std::optional<T> GetSetting(const RequestPayload* request, Tag<T> tag) {
  const bool has_settings = request != nullptr && request->request_metadata() != nullptr;
  return has_settings ? request->request_metadata()->GetFirst(tag) : std::nullopt;
}

}  // namespace

StatusOr<std::shared_ptr<AmberlynNode>> AmberlynNode::Make(std::string_view name, const DeviceContext& device_context,
                                                           const CameraId& camera_id, const AmberlynNodeSpec& spec) {
  const PerfTrace trace(0, "AmberlynNode::Make");
  ASSIGN_OR_RETURN(
      auto controller, device_context.GetController<AmberlynController>(camera_id),
      " failed to get AmberlynController for camera_id:" << CameraIdToString(camera_id) << " from device_context.");
  return std::make_shared<AmberlynNode>(name, std::move(controller), camera_id, spec);
}

AmberlynNode::AmberlynNode(std::string_view name, std::shared_ptr<AmberlynController> controller,
                           const CameraId& camera_id, const AmberlynNodeSpec& spec)
    : Node(name, /*instance_parallelizable=*/true),
      spec_(spec),
      controller_(std::move(controller)),
      forced_value_(kAmberlynValue.Find()),
      request_("request", ReadTags(), first_of_batch_),
      sensor_properties_("sensor_properties", {.skip = spec.batch_size, .offset = -1}),
      request_metadata_("request_metadata", ReadTags(), first_of_batch_),
      power_mode_(camera_id, /*throttle=*/nullptr) {
  AddNamedInputGroup(kRequestGroup, {&request_, &dpm_mode_, &sensor_properties_, &previous_shutter_, &exposure_config_},
                     EnabledOutputs({{&settling_fence_output_}, {&settling_duration_, spec.report_settlement_time}}));
  AddNamedInputGroup(kVsyncGroup, {&shutter_notification_vsync_}, {});
  AddNamedInputGroup(
      kMetadataGroup,
      {&request_metadata_, &sensor_properties_metadata_, &shutter_notification_metadata_, &settling_fence_input_},
      {&aperture_metadata_});
}

Status AmberlynNode::StartImpl() {
  CHECK(context_ == nullptr) << *this << " has amberlyn context already. Start() might be called for twice";
  ASSIGN_OR_RETURN(context_, controller_->CreateContext());
  context_->UpdatePowerMode(PowerMode::kNormal).IgnoreError();  // the first request repeats it
  return OkStatus();
}

Status AmberlynNode::StopImpl() {
  context_.reset();
  power_mode_.Reset();
  last_shutter_.reset();
  exposure_start_offset_ = 0;
  return OkStatus();
}

Status AmberlynNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kRequestGroup) {
    NodeRun run(*this, inputs, request_);
    return run.Finish(ProcessRequest(run));
  }
  if (inputs.input_group_name == kMetadataGroup) {
    NodeRun run(*this, inputs, request_metadata_);
    return run.Finish(ReportValue(run));
  }
  NodeRun run(*this, inputs, shutter_notification_vsync_);
  return run.Finish(UpdateVsync(run));
}

Status AmberlynNode::ProcessRequest(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  const ExposureConfig* const exposure = run.Get(exposure_config_);
  // Also for frames that are dropped: a mode is announced only once. A camera that hands over to its virtual sibling
  // leaves it the aperture.
  const PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  if (mode != PowerMode::kStandby || GetSetting<uint8_t>(request, tags::kVirtualTransition) != 1) {
    RETURN_IF_ERROR(context_->UpdatePowerMode(mode));
  }
  if (auto shutter = run.GetShared(previous_shutter_)) last_shutter_ = std::move(shutter);
  if (request == nullptr || exposure == nullptr) return OkStatus();

  AmberlynSetValueResult move;
  if (const std::optional<float> value = ChooseValue(*request, *exposure)) {
    ASSIGN_OR_RETURN(move, UpdateValue(request->request_id(), *value));
  }
  const std::optional<float> taken = context_->GetCurrentValue();
  for (int32_t i = 0; i < run.batch_size(); ++i) {
    run.Send(settling_duration_, LensSettlingDuration{i == 0 ? move.settling_duration : ZeroDuration()}, i);
    run.Send(settling_fence_output_, AmberlynSettlingFence{move.completion, taken}, i);
  }
  return OkStatus();
}

std::optional<float> AmberlynNode::ChooseValue(const RequestPayload& request, const ExposureConfig& exposure) const {
  if (forced_value_) {
    LOG_EVERY_N_SEC(INFO, 5) << " test amberlyn value " << *forced_value_;
    return forced_value_;
  }
  return exposure.IsManualExposure() ? GetSetting<float>(&request, ANDROID_LENS_APERTURE) : exposure.aperture;
}

StatusOr<AmberlynSetValueResult> AmberlynNode::UpdateValue(uint32_t request_id, float value) {
  if (!context_->IsValidValue(value)) {
    LOG_EVERY_N_SEC(WARNING, 5) << GetInstanceName() << " Invalid value: " << value;
    return AmberlynSetValueResult();
  }
  // Once the frame before is exposed, which would else be taken with this one's aperture.
  const std::shared_ptr<Fence> start(last_shutter_, last_shutter_ != nullptr ? last_shutter_->GetFence() : nullptr);
  if (context_->GetCurrentValue() != value) {
    LOG(INFO) << "amberlyn value update: " << value << " at request id: " << request_id;
  }
  return context_->SetValueWithFence(start, value);
}

Status AmberlynNode::ReportValue(NodeRun& run) {
  const AmberlynSettlingFence* const settling = run.Get(settling_fence_input_);
  if (run.Get(request_metadata_) == nullptr || run.Get(shutter_notification_metadata_) == nullptr ||
      run.Get(sensor_properties_metadata_) == nullptr || settling == nullptr || !settling->value) {
    return OkStatus();
  }
  const auto metadata = std::make_shared<CameraMetadataImplementation>(/*entry_capacity=*/1);
  UpdateMetadataOrDie(ANDROID_LENS_APERTURE, *settling->value, metadata.get());
  run.SendToBatch(aperture_metadata_, std::make_shared<AmberlynMetadataPayload>(metadata, settling->fence));
  return OkStatus();
}

// Without a shutter the time is now, and the offset that of the frame before.
Status AmberlynNode::UpdateVsync(NodeRun& run) {
  int64_t exposure_start = GetCurrentBootTimeNanos();
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_vsync_)) {
    ASSIGN_OR_RETURN(exposure_start, shutter->GetTimestamp());
    exposure_start_offset_ = shutter->GetOptionalTimeOrZero();
  }
  controller_->AddTimestampPair({exposure_start - exposure_start_offset_, exposure_start});
  return OkStatus();
}

}  // namespace rezaz
