#include "rezaz/core/actuator/actuator_node.h"

#include <algorithm>
#include <limits>

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/actuator_base/sampled_history.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<int32_t> kMacroMargin{"vendor.camera.debug.actuator_macro_margin", 0,
                                         "codes by which the lens may go beyond its closest focus"};
constexpr Property<int32_t> kInfinityMargin{"vendor.camera.debug.actuator_infinity_margin", 0,
                                            "codes by which the lens may go beyond infinity"};

constexpr int64_t kDefaultFrameDurationNs = 33'333'333;
constexpr int64_t kSamplesBeforeExposureNs = 5'000'000;

WindowParams BatchesBack(const ActuatorNodeSpec& spec, int32_t batches) {
  return WindowParams{.size = spec.batch_size, .skip = spec.batch_size}.WithOffset(-batches);
}

template <typename T>
std::optional<T> GetSetting(const AfRequest& request, Tag<T> tag) {
  return request.settings != nullptr ? request.settings->GetFirst(tag) : std::nullopt;
}

}  // namespace

StatusOr<std::shared_ptr<ActuatorNode>> ActuatorNode::Make(std::string_view name, const DeviceContext& device_context,
                                                           const ActuatorNodeSpec& spec, const CameraId& camera_id) {
  const std::string for_camera = " for camera_id(" + CameraIdToString(camera_id) + ") from device_context.";
  ASSIGN_OR_RETURN(auto actuator, device_context.GetController<ActuatorController>(camera_id),
                   name << " failed to get ActuatorController" << for_camera);
  ASSIGN_OR_RETURN(auto calibration, device_context.GetController<CalibrationDataController>(camera_id),
                   name << " failed to get CalibrationDataController" << for_camera);
  return std::make_shared<ActuatorNode>(name, std::move(actuator), std::move(calibration), spec, camera_id);
}

ActuatorNode::ActuatorNode(std::string_view name, std::shared_ptr<ActuatorController> actuator,
                           std::shared_ptr<CalibrationDataController> calibration, const ActuatorNodeSpec& spec,
                           const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/true, {.should_start_first = true}),
      spec_(spec),
      camera_id_(camera_id),
      actuator_(std::move(actuator)),
      calibration_(std::move(calibration)),
      statistics_shutter_("actuator_statistics_prev_shutter_notification",
                          BatchesBack(spec, spec.sensor_pipeline_delay + 1)),
      statistics_sensor_("actuator_statistics_sensor_properties", BatchesBack(spec, spec.sensor_pipeline_delay)),
      statistics_contrast_("actuator_statistics_roi_stats_set", BatchesBack(spec, spec.sensor_pipeline_delay)) {
  const Priority urgent = spec.use_realtime_priority ? Priority::kRealtime : Priority::kHigh;
  AddGroup("movement_group", &ActuatorNode::MoveLens,
           {&request_, &lens_position_, &bracket_, &previous_shutter_, &af_data_}, {}, urgent);
  AddGroup("vsync_updating_group", &ActuatorNode::UpdateVsync, {&vsync_shutter_}, {}, Priority::kHigh);
  AddGroup("power_updating_group", &ActuatorNode::UpdatePower, {&power_request_}, {}, Priority::kHigh);
  AddGroup(
      "statistics_updating_group", &ActuatorNode::ReportStatistics,
      {&statistics_request_, &statistics_shutter_, &statistics_sensor_, &statistics_contrast_},
      EnabledOutputs(
          {{&statistics_}, {&target_position_}, {&metadata_, spec.report_lens_temperature || spec.report_ltc_offset}}),
      urgent);
  AddGroup("sampling_report_group", &ActuatorNode::ReportSamples, {&report_request_, &report_shutter_, &report_sensor_},
           {&dac_samples_}, Priority::kNormal);
}

ActuatorNode::~ActuatorNode() = default;

// The first input numbers the group's runs.
void ActuatorNode::AddGroup(std::string_view name, Status (ActuatorNode::*process)(NodeRun&),
                            const std::vector<InputPort*>& inputs, const std::vector<OutputPort*>& outputs,
                            Priority priority) {
  AddNamedInputGroup(name, inputs, outputs, {.thread_config = {priority}});
  groups_.push_back({name, inputs.front(), process});
}

Status ActuatorNode::StartImpl() {
  CHECK(power_ == nullptr) << *this << " has actuator context already. Start() might be called for twice";
  ASSIGN_OR_RETURN(auto power, actuator_->PowerUp(/*defer_power_down=*/true));
  ASSIGN_OR_RETURN(const AutoFocusCalibration calibration, calibration_->GetAutoFocusCalibration(),
                   *this << ": failed to get calibration data");
  RETURN_IF_ERROR(actuator_->SetCalibration(calibration));
  RETURN_IF_ERROR(actuator_->SetMargins(kMacroMargin.Get(), kInfinityMargin.Get()));
  actuator_->EnableBracketLensPositionThread(spec_.batch_size > 1);
  sampling_window_.Reset();
  power_ = std::move(power);
  return OkStatus();
}

Status ActuatorNode::StopImpl() {
  if (power_ == nullptr) return OkStatus();
  actuator_->EnableBracketLensPositionThread(false);
  const ModuleSpec& module = camera_id_.GetModuleSpec();
  const bool was_working = last_power_mode_ != PowerMode::kUndefined && last_power_mode_ != PowerMode::kStandby;
  if (was_working && module.position == CameraPosition::kRear && module.lens_type == LensType::kWide &&
      zoom_ratio_ >= 1) {
    LOG(INFO) << *this << ": Node stopped while on zoom ratio >= 1.0. Resetting actuator to initial mode.";
    if (const Status status = actuator_->UpdatePowerMode(PowerMode::kStandby); !status.ok()) {
      LOG(WARNING) << *this << ": Failed to reset actuator into initial mode. status: " << status;
    }
  }
  power_.reset();
  return OkStatus();
}

void ActuatorNode::Flush(const FlushMarks&) { actuator_->CancelPendingPositionQueries(); }

Status ActuatorNode::ProcessInput(const InputFrameMap& inputs) {
  const PerfTrace trace(5, "ActuatorNode::ProcessInput");
  const Group& group = *std::ranges::find(groups_, inputs.input_group_name, &Group::name);
  NodeRun run(*this, inputs, *group.numbering);
  return run.Finish((this->*group.process)(run));
}

Status ActuatorNode::MoveLens(NodeRun& run) {
  const int64_t start_time = GetCurrentBootTimeNanos();
  const AfRequest* const request = run.Get(request_);
  const ActuatorPosition* const position = run.Get(lens_position_);
  if (request == nullptr || position == nullptr) return OkStatus();
  const float target = position->value;
  if (spec_.batch_size == 1 || !MoveInSteps(run, *request, target).ok()) {
    RETURN_IF_ERROR(Annotate(actuator_->SetFocus(camera_number_, target), "SetFocus fail."));
  }
  if (spec_.enable_lens_movement_records) {
    LensMovementRecord record = {start_time, GetCurrentBootTimeNanos(), target};
    if (const auto raw = actuator_->ConvertFocusRequest({camera_number_, target}); raw.ok())
      record.dac_code = raw->code;
    performance_analyzer().RecordActuatorData(camera_number_, run.frame_number(), record);
  }
  if (const AfFrameData* const data = run.Get(af_data_)) {
    actuator_->SetAfMode(data->metadata ? data->metadata->GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE) : std::nullopt);
  }
  return OkStatus();
}

Status ActuatorNode::MoveInSteps(const NodeRun& run, const AfRequest& request, float target) {
  const LensBracketPositions* const bracket = run.Get(bracket_);
  if (bracket == nullptr) return UnavailableError("pending_lens_movement");
  // The application's value: the steps must not outlast the batch.
  const int64_t duration_ns =
      std::clamp<int64_t>(GetSetting<int64_t>(request, ANDROID_SENSOR_FRAME_DURATION).value_or(kDefaultFrameDurationNs),
                          0, kDefaultFrameDurationNs);
  return actuator_->BracketLensPosition(bracket->positions, Nanoseconds(duration_ns), spec_.batch_size, camera_number_,
                                        target);
}

Status ActuatorNode::UpdatePower(NodeRun& run) {
  const AfRequest* const request = run.Get(power_request_);
  if (request == nullptr) return OkStatus();
  if (request->multicam_state) zoom_ratio_ = request->multicam_state->zoom_ratio;
  if (request->power_mode == PowerMode::kUndefined) return OkStatus();
  last_power_mode_ = request->power_mode;
  // A camera that hands over to its virtual sibling leaves it the lens.
  if (last_power_mode_ == PowerMode::kStandby && GetSetting<uint8_t>(*request, tags::kVirtualTransition) == 1) {
    return OkStatus();
  }
  return actuator_->UpdatePowerMode(last_power_mode_);
}

Status ActuatorNode::UpdateVsync(NodeRun& run) {
  const ShutterNotification* const shutter = run.Get(vsync_shutter_);
  if (shutter != nullptr && shutter->GetTimestamp().ok()) vsync_offset_ = shutter->GetOptionalTimeOrZero();
  const int64_t now = GetCurrentBootTimeNanos();
  actuator_->AddTimestampPair({now - vsync_offset_, now});
  return OkStatus();
}

Status ActuatorNode::ReportSamples(NodeRun& run) {
  const AfRequest* const request = run.Get(report_request_);
  const ShutterNotification* const shutter = run.Get(report_shutter_);
  const SensorProperties* const sensor = run.Get(report_sensor_);
  if (request != nullptr && request->power_mode == PowerMode::kStandby) {
    sampling_window_.Reset();
    return OkStatus();
  }
  if (request == nullptr || shutter == nullptr || sensor == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const int64_t start, shutter->GetStartOfExposureTimestamp());
  const auto interval = sampling_window_.Advance(start, start + ToInt64Nanoseconds(sensor->frame_duration));
  if (!interval.ok()) {  // happens when the exposure grows by more than a frame
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << ": Read dac position failed with status " << interval.status()
                             << " at frame: " << run.frame_number();
    return OkStatus();
  }
  ASSIGN_OR_RETURN(auto packet, actuator_->QueryPositionSamples(interval->from, interval->to));
  run.Send(dac_samples_, std::move(packet));
  return OkStatus();
}

// Also for a request that was dropped: focus waits for these.
Status ActuatorNode::ReportStatistics(NodeRun& run) {
  const bool has_request = run.Get(statistics_request_) != nullptr;
  const auto statistics = std::make_shared<ActuatorStatistics>();
  statistics->target_positions = actuator_->GetRecentSetFocusRecords(/*until_ns=*/0, /*max_count=*/1);
  if (!statistics->target_positions.empty())
    statistics->target_position = statistics->target_positions[0].target_position;
  if (has_request) statistics->dac_samples = ReadRecentSamples(run);
  statistics->lens_temperature = UpdateTemperature(run);
  statistics->driver_value = actuator_->GetDriverValue();
  const bool has_metadata = has_request && (spec_.report_lens_temperature || spec_.report_ltc_offset);
  const auto metadata = has_metadata ? std::make_shared<SharedMetadataSource>(MakeMetadata(*statistics)) : nullptr;
  run.SendToBatch(statistics_, statistics);
  run.SendToBatch(target_position_, {statistics->target_position});
  run.SendToBatch(metadata_, metadata);
  return OkStatus();
}

std::vector<ActuatorSample> ActuatorNode::ReadRecentSamples(const NodeRun& run) const {
  const ShutterNotification* const shutter = run.Get(statistics_shutter_);
  if (shutter == nullptr) return {};
  const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp();
  auto samples = start.ok()
                     ? actuator_->FetchPositionSamples(*start - kSamplesBeforeExposureNs, GetCurrentBootTimeNanos())
                     : start.status();
  if (!samples.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << GetInstanceName() << ": Update lens dac readout failed with status "
                                << samples.status();
    return {};
  }
  for (ActuatorSample& sample : *samples) {
    const auto target = actuator_->ConvertFocusRequest(
        {.camera_id = camera_number_, .code = static_cast<int32_t>(sample.dac), .unit = kFocusUnitRaw});
    sample.is_position_valid = target.ok();
    if (target.ok()) sample.lens_position = target->position;
  }
  return *std::move(samples);
}

// Gives the lens's, when that is to be reported.
std::optional<float> ActuatorNode::UpdateTemperature(const NodeRun& run) const {
  if (const SensorProperties* const sensor = run.Get(statistics_sensor_); sensor != nullptr && sensor->temperature) {
    if (const Status status = actuator_->UpdateTemperature(camera_id_, *sensor->temperature); !status.ok()) {
      LOG_EVERY_N_SEC(ERROR, 1) << GetInstanceName() << " actuator temperature update fail: " << status;
    }
  }
  if (!spec_.report_lens_temperature) return std::nullopt;
  const StatusOr<float> temperature = actuator_->GetTemperature();
  if (temperature.ok()) return *temperature;
  LOG_EVERY_N_SEC(WARNING, 1) << GetInstanceName() << ": Update lens temperature failed with status "
                              << temperature.status();
  return std::nullopt;
}

SharedMetadataSource ActuatorNode::MakeMetadata(const ActuatorStatistics& statistics) const {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  if (spec_.report_lens_temperature) {
    UpdateMetadataOrDie(tags::kLensTemperature, statistics.lens_temperature.value_or(std::numeric_limits<float>::min()),
                        metadata.get());
  }
  if (spec_.report_ltc_offset) {
    UpdateMetadataOrDie(tags::kLtcOffset, actuator_->GetAppliedLtcOffset().value_or(0), metadata.get());
  }
  return {camera_id_, std::move(metadata)};
}

}  // namespace rezaz
