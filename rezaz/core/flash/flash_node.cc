#include "rezaz/core/flash/flash_node.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<bool> kForceStrobe{"vendor.camera.debug.force_flash_control_by_strobe", false,
                                      "whether the sensor fires the flash; unset: where it can"};
constexpr Property<float> kMaxFlashCurrent{"vendor.camera.max_flash_current", 0,
                                           "mA that exposure may ask of the flash; unset: what it can take"};

constexpr std::string_view kStateGroup = "flash_state_group";
constexpr std::string_view kControlGroup = "flash_control_group";
constexpr std::string_view kTorchGroup = "torch_group";
constexpr Duration kLongExposure = Milliseconds(30);
constexpr Duration kCapRefreshPeriod = Seconds(1);

WindowParams Batch(int32_t size, int32_t offset = 0) { return {.size = size, .skip = size, .offset = offset}; }

MetadataAccessList ControlTags() {
  return MetadataAccessList({tags::kVendorFlashLevel, tags::kVendorFlashLevelEnabled, ANDROID_CONTROL_AE_MODE,
                             ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_FLASH_MODE,
                             ANDROID_FLASH_STATE, ANDROID_FLASH_STRENGTH_LEVEL, tags::kMulticamState});
}

// The cameras of a logical camera share one flash, which the lead drives.
bool IsLedByAnotherCamera(const CameraMetadata& settings, const CameraId& camera) {
  const StatusOr<MulticamState> state = GetMulticamState(settings);
  return state.ok() && state->lead_camera_id != camera.GetVorivuCameraHalIdDeprecated();
}

StatusOr<TorchAppliedResult> GetLatestTorch(const FlashController& flash) {
  constexpr int64_t kLatest = std::numeric_limits<int64_t>::max();
  return flash.GetTorchAppliedResult(kLatest, kLatest);
}

Status AddVendorLevel(const FlashController& flash, CameraMetadata& result) {
  ASSIGN_OR_RETURN(const TorchAppliedResult torch, GetLatestTorch(flash), "Failed to get current torch current");
  const float current = torch.torch_current.value_or(0);
  if (current == 0) return InternalError("Unexpected to get zero torch current when torch is on");
  ASSIGN_OR_RETURN(const int32_t level, flash.GetDeviceSpec().VendorFlashLevelFromTorchCurrent(current),
                   "Failed to convert torch current to vendor flash level");
  return UpdateMetadata(tags::kVendorFlashLevel, level, &result);
}

Status AddStrengthLevel(const rezaz_api::FlashDeviceSpec& device, const FlashSetting& setting, CameraMetadata& result) {
  if (setting.currents.empty()) return OkStatus();
  const float current = std::reduce(setting.currents.begin(), setting.currents.end());
  ASSIGN_OR_RETURN(const int32_t level, setting.mode == FlashControlMode::kFlash
                                            ? device.FlashLevelFromStrobeCurrent(current)
                                            : device.FlashLevelFromTorchCurrent(current));
  return level != 0 ? UpdateMetadata(ANDROID_FLASH_STRENGTH_LEVEL, level, &result) : OkStatus();
}

}  // namespace

StatusOr<std::shared_ptr<FlashNode>> FlashNode::Make(std::string_view name, const DeviceContext& device_context,
                                                     FlashNodeSpec spec) {
  const PerfTrace trace(0, "FlashNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<FlashController>(), "Failed to get FlashController!");
  spec.strobe_controlled_flash_enabled = kForceStrobe.Find().value_or(spec.strobe_controlled_flash_enabled);
  return std::make_shared<FlashNode>(name, std::move(controller), spec);
}

FlashNode::FlashNode(std::string_view name, std::shared_ptr<FlashController> controller, const FlashNodeSpec& spec)
    : Node(name),
      spec_(spec),
      controller_(std::move(controller)),
      state_request_("flash_state_query_request_input", MetadataAccessList(absl::flat_hash_set<uint32_t>()),
                     Batch(spec.batch_size)),
      control_request_("flash_control_request_input", ControlTags(), Batch(spec.batch_size)),
      exposure_config_("exposure_config", Batch(spec.batch_size)),
      ae_frame_data_("ae_frame_data", Batch(spec.batch_size)),
      previous_shutter_("shutter_notification", Batch(spec.batch_size, -spec.batch_size)),
      sensor_properties_("sensor_properties", Batch(spec.batch_size)),
      torch_shutter_("torch_query_shutter_notification", Batch(spec.batch_size)),
      torch_exposure_stats_("torch_query_exposure_stats", Batch(spec.batch_size)),
      decider_(controller_->GetDeviceSpec()),
      max_flash_current_(controller_->GetDeviceSpec().max_strobe_current),
      max_torch_current_(controller_->GetDeviceSpec().max_torch_current) {
  CHECK(spec.enable_exposure_config_input != spec.enable_ae_frame_data_input)
      << "One, and only one input port must be enabled for the flash control input group";
  const ThreadConfig threads = {Priority::kHigh, CpuAffinity::kAuto};
  AddNamedInputGroup(kStateGroup, {&state_request_}, {&device_state_},
                     {.thread_config = threads, .push_mode = PushToQueueMode::kWakeThread});
  AddNamedInputGroup(kControlGroup,
                     EnabledInputs({{&exposure_config_, spec.enable_exposure_config_input},
                                    {&ae_frame_data_, spec.enable_ae_frame_data_input},
                                    {&previous_shutter_},
                                    {&sensor_properties_},
                                    {&control_request_}}),
                     {&response_metadata_, &synced_flash_state_}, {threads});
  if (spec.enable_torch_query) {
    AddNamedInputGroup(kTorchGroup, {&torch_shutter_, &torch_exposure_stats_}, {&torch_applied_result_}, {threads});
  }
}

Status FlashNode::StartImpl() {
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode.";
  RETURN_IF_ERROR(controller_->PowerUp());
  powered_ = true;
  if (!spec_.strobe_controlled_flash_enabled) return OkStatus();
  LOG(INFO) << GetInstanceName() << " Strobe controlled mode is enabled, will ignore per frame control.";
  const Status status = controller_->Apply({FlashControlMode::kStrobeControlled});
  if (!status.ok()) StopImpl().IgnoreError();
  return status;
}

Status FlashNode::StopImpl() {
  const rezaz_api::FlashDeviceSpec& device = controller_->GetDeviceSpec();
  {
    MutexLock lock(mutex_);
    decider_ = FlashDecider(device);
    last_flushed_frame_number_ = -1;
  }
  max_flash_current_ = device.max_strobe_current;
  max_torch_current_ = device.max_torch_current;
  caps_read_at_ns_.reset();
  if (!std::exchange(powered_, false)) return OkStatus();

  // Without power the LED is off too.
  if (const Status status = controller_->Apply({}); !status.ok()) {
    LOG(ERROR) << GetInstanceName() << " failed to switch the flash off: " << status;
  }
  return controller_->PowerDown();
}

Status FlashNode::ProcessInput(const InputFrameMap& inputs) {
  const auto process = [&](const InputPort& numbering, void (FlashNode::*work)(NodeRun&)) {
    NodeRun run(*this, inputs, numbering);
    (this->*work)(run);
    return run.Finish();
  };
  if (inputs.input_group_name == kStateGroup) return process(state_request_, &FlashNode::ReportDeviceState);
  if (inputs.input_group_name == kControlGroup) return process(control_request_, &FlashNode::ControlFlash);
  return process(torch_shutter_, &FlashNode::ReportTorch);
}

uint32_t FlashNode::ReadState() {
  const StatusOr<uint32_t> state = controller_->GetState();
  if (state.ok()) return *state;
  LOG_EVERY_N_SEC(ERROR, 1) << GetInstanceName() << " failed to get the flash state: " << state.status();
  return ANDROID_FLASH_STATE_UNAVAILABLE;
}

void FlashNode::ReportDeviceState(NodeRun& run) {
  RefreshCaps();
  const RealTimeFlashDeviceState state = {ReadState(), max_flash_current_, max_torch_current_,
                                          controller_->GetDeviceSpec().min_strobe_current};
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    if (run.Get(state_request_, index) != nullptr) run.Send(device_state_, state, index);
  }
}

void FlashNode::RefreshCaps() {
  const int64_t now = GetCurrentBootTimeNanos();
  if (caps_read_at_ns_ && Nanoseconds(now - *caps_read_at_ns_) <= kCapRefreshPeriod) return;
  caps_read_at_ns_ = now;
  const rezaz_api::FlashDeviceSpec& device = controller_->GetDeviceSpec();
  max_flash_current_ = std::clamp(kMaxFlashCurrent.Find().value_or(max_flash_current_), device.min_strobe_current,
                                  device.max_strobe_current);
  max_torch_current_ = std::clamp(kMaxTorchCurrent.Find().value_or(max_torch_current_), device.min_torch_current,
                                  device.max_torch_current);
}

// The next request may be long in coming, and those before the flush must not light the preflash again.
void FlashNode::Flush(const FlushMarks&) {
  const int64_t newest = control_request_.GetConnector()->GetOutputPort()->GetCounters().last_frame_produced;
  MutexLock lock(mutex_);
  last_flushed_frame_number_ = newest;
  if (decider_.EndPreflash()) Apply();
}

// The first frame decides for its batch.
void FlashNode::ControlFlash(NodeRun& run) {
  const auto result = std::make_shared<CameraMetadataImplementation>();
  uint8_t state;
  {
    MutexLock lock(mutex_);
    const RequestPayload* const payload = run.Get(control_request_);
    if (payload == nullptr || (run.Get(exposure_config_) == nullptr && run.Get(ae_frame_data_) == nullptr)) return;
    const CameraMetadata* const settings = payload->request_metadata().get();
    if (!spec_.strobe_controlled_flash_enabled && settings != nullptr) Decide(run, *settings);
    state = static_cast<uint8_t>(ReadState());
    if (state == ANDROID_FLASH_STATE_FIRED && IsForAnotherFrame()) state = ANDROID_FLASH_STATE_READY;
    AddLevels(settings == nullptr || !IsLedByAnotherCamera(*settings, spec_.camera_id), *result);
  }
  UpdateMetadata(ANDROID_FLASH_STATE, state, result.get()).IgnoreError();
  run.SendToBatch(synced_flash_state_, FlashState{state});
  run.SendToBatch(response_metadata_, SharedMetadataSource(spec_.camera_id, result));
}

// A torch that refuses to go off lights this frame too, and so may the pulse of the batch before.
bool FlashNode::IsForAnotherFrame() const {
  if (spec_.strobe_controlled_flash_enabled || spec_.batch_size > 1) return false;
  const StatusOr<TorchAppliedResult> torch = GetLatestTorch(*controller_);
  return decider_.setting().mode == FlashControlMode::kOff && torch.ok() &&
         torch->state != TorchAppliedResult::State::kOn;
}

void FlashNode::Decide(const NodeRun& run, const CameraMetadata& settings) {
  const ExposureConfig* const exposure = run.Get(exposure_config_);
  const AeFrameData* const ae_data = run.Get(ae_frame_data_);
  FlashRequest request = FlashRequest::Read(settings);
  request.ae_result = ae_data != nullptr ? ae_data->flash_result.get() : nullptr;
  request.is_long_exposure = exposure != nullptr && Nanoseconds(exposure->exposure_time_ns) >= kLongExposure;
  const bool applies = decider_.Decide(request);
  if (run.frame_number() <= last_flushed_frame_number_) decider_.EndPreflash();
  if (applies && !IsLedByAnotherCamera(settings, spec_.camera_id)) Apply(run.Get(sensor_properties_));
}

void FlashNode::Apply(const SensorProperties* frame) {
  FlashSetting setting = decider_.setting();
  // The sensor runs on without requests, so the frame before this one need not be that of the request before. In a
  // batch one event stands for several frames.
  if (frame != nullptr && frame->frame_start_event && spec_.batch_size == 1) {
    setting.fires_at = frame->frame_start_event;
    --setting.fires_at->sensor_frame_count;
    setting.ends_at = frame->frame_end_event;
  }
  if (frame != nullptr) setting.fires_after = frame->stream_start;
  if (const Status status = controller_->Apply(setting); !status.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << GetInstanceName() << " failed to apply the flash setting: " << status;
  }
}

// Where another camera drives the flash, it may not have lit the torch yet.
void FlashNode::AddLevels(bool is_driver, CameraMetadata& result) const {
  if (decider_.setting().mode == FlashControlMode::kTorch) {
    const Status status = AddVendorLevel(*controller_, result);
    if (!status.ok() && is_driver) LOG_EVERY_N_SEC(ERROR, 1) << status;
  }
  if (const Status status = AddStrengthLevel(controller_->GetDeviceSpec(), decider_.setting(), result); !status.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << GetInstanceName() << " has no strength level for its current: " << status;
  }
}

// A frame from before all that the controller remembers gets a drop.
void FlashNode::ReportTorch(NodeRun& run) {
  const ShutterNotification* const shutter = run.Get(torch_shutter_);
  if (shutter == nullptr) return;
  const StatusOr<int64_t> first_row_start = shutter->GetStartOfExposureTimestamp();
  const StatusOr<int64_t> first_row_end = shutter->GetTimestamp();
  if (!first_row_start.ok() || !first_row_end.ok()) return;
  const int64_t last_row_end = *first_row_end + ToInt64Nanoseconds(sensor_mode_.Get().rolling_shutter_skew);
  if (const auto torch = controller_->GetTorchAppliedResult(*first_row_start, last_row_end); torch.ok()) {
    run.Send(torch_applied_result_, *torch);
  }
}

}  // namespace rezaz
