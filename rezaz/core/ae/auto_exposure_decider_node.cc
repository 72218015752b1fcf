#include "rezaz/core/ae/auto_exposure_decider_node.h"

#include <sched.h>

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kFrontEndDelayMs{"vendor.camera.debug.ae_decider_isp_fe_delay_ms", 1,
                                             "what the decider's deadline allows the front end after a readout"};
constexpr Property<int32_t> kExposureMarginMs{"vendor.camera.debug.ae_decider_ae_margin_ms", 10,
                                              "what the decider's deadline allows the exposure node"};

constexpr std::string_view kDecisionGroup = "decision";
constexpr std::string_view kSchedulerGroup = "scheduler";

FrameTypePattern PowerModePattern() { return FrameTypePattern::ForControlType(DpmFrame::control_type_id()); }

}  // namespace

StatusOr<std::shared_ptr<AutoExposureDeciderNode>> AutoExposureDeciderNode::Make(std::string_view name,
                                                                                 const DeviceContext& device_context,
                                                                                 const Spec& spec) {
  CHECK_GT(spec.sensor_pipeline_delay, 0);
  ASSIGN_OR_RETURN(auto decision, device_context.GetController<ExposureDecisionController>(),
                   name << " failed to get ExposureDecisionController from device_context.");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController from device_context.");
  return std::make_shared<AutoExposureDeciderNode>(name, spec, std::move(decision), std::move(throttle));
}

AutoExposureDeciderNode::AutoExposureDeciderNode(std::string_view name, const Spec& spec,
                                                 std::shared_ptr<ExposureDecisionController> decision_controller,
                                                 std::shared_ptr<PowerThrottleController> power_throttle_controller)
    : Node(name),
      spec_(spec),
      deadline_margin_(Milliseconds(kFrontEndDelayMs.Get()) + Milliseconds(kExposureMarginMs.Get())),
      result_window_{.size = spec.batch_size, .skip = spec.batch_size, .acceptable_slack = WindowParams::kAlwaysReady},
      decision_controller_(std::move(decision_controller)),
      scheduler_request_("scheduler_request", MetadataAccessList({rezaz_vendor_tags::kMulticamState}, true),
                         {.skip = spec.batch_size}, /*skips_request_reprocessing=*/true),
      scheduler_dpm_mode_("scheduler_dpm_mode", PowerModePattern(), {.skip = spec.batch_size}),
      shutter_notification_("shutter_notification",
                            WindowParams{.skip = spec.batch_size}.WithOffset(-spec.sensor_pipeline_delay)),
      sensor_per_frame_properties_("sensor_per_frame_properties", shutter_notification_.window_params()),
      next_sensor_per_frame_properties_(
          "next_sensor_per_frame_properties",
          {.skip = spec.batch_size,
           .offset = (1 - spec.sensor_pipeline_delay) * spec.batch_size,
           // With a delay of one this is the frame that is being decided, whose properties follow from the decision.
           .acceptable_slack = spec.sensor_pipeline_delay == 1 ? spec.batch_size : 0}),
      request_("request", MetadataAccessList(), {.skip = spec.batch_size}, /*skips_request_reprocessing=*/true),
      dpm_mode_("dpm_mode", PowerModePattern(), {.skip = spec.batch_size}),
      signal_input_("signal", {.skip = spec.batch_size}),
      decision_power_mode_(spec.camera_id, std::move(power_throttle_controller)) {
  AddInputGroups();
}

void AutoExposureDeciderNode::AddInputGroups() {
  const SchedulingParams scheduling = {{.cpu_affinity = spec_.cpu_affinity}};
  const bool dumps = spec_.cam_data_dump_switches.any();
  std::vector<InputPort*> inputs =
      EnabledInputs({{&request_}, {&dpm_mode_}, {&signal_input_}, {&cam_data_dump_input_, dumps}});
  std::vector<OutputPort*> outputs = EnabledOutputs({{&cam_data_dump_output_, dumps}});
  const auto add_if = [&](bool enabled, auto&... ports) {
    if (enabled) ((inputs.push_back(&ports.input), outputs.push_back(&ports.output)), ...);
  };
  add_if(true, exposure_config_, ae_data_, stats_config_, moon_detection_result_);
  add_if(spec_.enable_final_metadata, final_metadata_);
  add_if(spec_.enable_saliency_config, saliency_config_);
  add_if(spec_.enable_roi_tracking, roi_tracking_config_);
  add_if(spec_.enable_ois_angle_limit, ois_angle_limit_);
  AddNamedInputGroup(kDecisionGroup, inputs, outputs, scheduling);

  AddNamedInputGroup(kSchedulerGroup,
                     {&scheduler_request_, &scheduler_dpm_mode_, &shutter_notification_, &sensor_per_frame_properties_,
                      &next_sensor_per_frame_properties_},
                     {&signal_output_, &signal_trigger_}, scheduling);
}

Status AutoExposureDeciderNode::StartImpl() {
  ASSIGN_OR_RETURN(decision_context_, decision_controller_->AcquireContext(spec_.camera_id));
  return OkStatus();
}

Status AutoExposureDeciderNode::StopImpl() {
  decision_context_.reset();
  scheduler_power_mode_ = PowerMode::kUndefined;
  has_first_frame_ = false;
  decision_power_mode_.Reset();
  return OkStatus();
}

void AutoExposureDeciderNode::Flush(const FlushMarks&) { has_first_frame_ = false; }

Status AutoExposureDeciderNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kSchedulerGroup) {
    NodeRun run(*this, inputs, scheduler_request_);
    return run.Finish(ProcessScheduler(run));
  }
  CHECK(inputs.input_group_name == kDecisionGroup) << "Unknown port group name: " << inputs.input_group_name;
  NodeRun run(*this, inputs, request_);
  return run.Finish(ProcessDecision(run));
}

Status AutoExposureDeciderNode::ProcessScheduler(NodeRun& run) {
  const PowerMode announced = GetPowerModeFromFrame(*run.GetFrame(scheduler_dpm_mode_));
  if (announced != PowerMode::kUndefined) scheduler_power_mode_ = announced;
  const RequestPayload* const request = run.Get(scheduler_request_);
  if (request == nullptr || scheduler_power_mode_ == PowerMode::kStandby) has_first_frame_ = false;
  if (request == nullptr) {
    LOG_EVERY_N_SEC(INFO, 5) << GetInstanceName() << ": Request or DPM fn " << run.frame_number() << " is a drop. ";
    return OkStatus();
  }
  const std::shared_ptr<DeciderNodeExecutionSignal> signal = MakeSignal(run, *request);
  run.SendToBatch(signal_output_, signal);
  run.SendToBatch(signal_trigger_, {signal});
  return OkStatus();
}

std::shared_ptr<DeciderNodeExecutionSignal> AutoExposureDeciderNode::MakeSignal(const NodeRun& run,
                                                                                const RequestPayload& request) {
  if (scheduler_power_mode_ == PowerMode::kStandby) {
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << " stream off frame fn: " << run.frame_number()
                             << " going to drop all output on decision portgroup";
    return DeciderNodeExecutionSignal::MakeSignaledByScheduler();
  }
  if (!has_first_frame_.exchange(true)) {
    first_frame_number_ = run.frame_number();
    LOG(INFO) << GetInstanceName() << " stream on first frame fn: " << run.frame_number() << " wait for ae_node's data";
    return DeciderNodeExecutionSignal::MakeUntriggered();
  }
  return MakeDeadlineSignal(run, request);
}

std::shared_ptr<DeciderNodeExecutionSignal> AutoExposureDeciderNode::MakeDeadlineSignal(const NodeRun& run,
                                                                                        const RequestPayload& request) {
  const ShutterNotification* const shutter = run.Get(shutter_notification_);
  const SensorProperties* const measured = run.Get(sensor_per_frame_properties_);
  const int64_t measured_number = run.GetFrame(shutter_notification_)->GetAbsoluteFrameNumber();
  // Until the sensor has begun there is nothing to be late for, and every request can have its own exposure.
  if (measured_number < first_frame_number_) return DeciderNodeExecutionSignal::MakeUntriggered();
  const StatusOr<int64_t> start_of_frame = shutter != nullptr ? shutter->GetTimestamp() : UnavailableError("");
  if (!start_of_frame.ok() || measured == nullptr) {
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << " Sensor information fn: " << measured_number << " is a drop. "
                             << GetCurrentBootTimeNanos();
    return DeciderNodeExecutionSignal::MakeSignaledByScheduler();
  }

  const SensorProperties* actual_next_frame_settings = run.Get(next_sensor_per_frame_properties_);
  const StatusOr<MulticamState> state = GetMulticamState(*request.request_metadata());
  if (actual_next_frame_settings == nullptr || (state.ok() && state->multicam_frame_number > 1)) {
    actual_next_frame_settings = measured;
  }
  const Duration next_delay = actual_next_frame_settings->rolling_shutter_skew + deadline_margin_;
  if (spec_.enable_debug_log) {
    LOG(INFO) << GetInstanceName() << " fn: " << run.frame_number() << " sof_fn: " << measured_number
              << " sensor_fn: " << run.GetFrame(sensor_per_frame_properties_)->GetAbsoluteFrameNumber()
              << " ts: " << GetCurrentBootTimeNanos() << " sof: " << *start_of_frame << " next_delay: " << next_delay;
  }
  return DeciderNodeExecutionSignal::MakeTimeTriggered(*start_of_frame + ToInt64Nanoseconds(next_delay), task_pool_);
}

Status AutoExposureDeciderNode::ProcessDecision(NodeRun& run) {
  decision_power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  const DeciderNodeExecutionSignal* const signal = run.Get(signal_input_);
  if (request == nullptr || signal == nullptr) {
    LOG_EVERY_N_SEC(INFO, 5) << GetInstanceName() << " Signal fn: " << run.frame_number() << " is a drop.";
    return OkStatus();
  }
  CHECK(signal->IsSignaled());
  if (spec_.enable_debug_log) LogDrift(run, *signal);
  if (decision_power_mode_.IsStandby()) {
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << " going to standby mode so output exposure drops";
    return OkStatus();
  }

  const StatusOr<ExposureDecisionInput> input = FetchBrightnessAnalysisInputs(run);
  if (!input.ok()) {  // a flush took the results, or the exposure node has said why it has none
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << " FetchBrightnessAnalysisInputs failed with " << input.status();
    return OkStatus();
  }
  ASSIGN_OR_RETURN(ExposureDecision decision, decision_context_->Decide(*input));
  if (decision_power_mode_.IsBypassed(ThrottleFeature::kAeStats, run.frame_number(),
                                      request->request_metadata().get())) {
    decision.stats_config = std::make_shared<AeStatsConfig>();
  }
  for (int32_t index = 0; index < run.batch_size(); ++index) Publish(run, index, decision);
  return OkStatus();
}

void AutoExposureDeciderNode::LogDrift(const NodeRun& run, const DeciderNodeExecutionSignal& signal) const {
  const int64_t drift = run.frame_number() - run.GetFrame(exposure_config_.input)->GetAbsoluteFrameNumber();
  if (drift < 1) return;
  LOG(INFO) << GetInstanceName() << " exposure config drift: " << drift;
  LOG(INFO) << GetInstanceName() << " fn: " << run.frame_number()
            << " ExecutionSignal::scheduling_delay: " << signal.scheduling_delay()
            << " ExecutionSignal::fence_signal_latency: " << signal.fence_signal_latency()
            << " (schedule_time -> ProcessInput): " << Nanoseconds(GetCurrentBootTimeNanos() - signal.schedule_time())
            << " cpuid: " << sched_getcpu();
}

StatusOr<ExposureDecisionInput> AutoExposureDeciderNode::FetchBrightnessAnalysisInputs(const NodeRun& run) const {
  const InputPort* const required[] = {&exposure_config_.input, &ae_data_.input, &stats_config_.input,
                                       &final_metadata_.input, &ois_angle_limit_.input};
  for (const InputPort* port : required) {
    const Frame* const frame = run.GetFrame(*port);
    if (frame != nullptr && !frame->IsUsable()) return InvalidArgumentError(port->name() + " is a frame drop");
  }
  const OisAngleLimit* const angle_limit = run.Get(ois_angle_limit_.input);
  const MoonDetectionResult* const moon = run.Get(moon_detection_result_.input);
  return ExposureDecisionInput{.exposure_config = run.Get(exposure_config_.input),
                               .ae_data = run.Get(ae_data_.input),
                               .stats_config = run.Get(stats_config_.input),
                               .final_metadata = run.Get(final_metadata_.input),
                               .saliency_config = run.Get(saliency_config_.input),
                               .roi_tracking_config = run.Get(roi_tracking_config_.input),
                               .ois_angle_limit = angle_limit != nullptr ? &angle_limit->value : nullptr,
                               .moon_detection_result = moon != nullptr ? &moon->detected : nullptr};
}

void AutoExposureDeciderNode::Publish(NodeRun& run, int32_t index, const ExposureDecision& decision) {
  run.Send(exposure_config_.output, decision.exposure_config, index);
  run.Send(ae_data_.output, decision.ae_data, index);
  run.Send(stats_config_.output, decision.stats_config, index);
  run.Send(saliency_config_.output, decision.saliency_config, index);
  run.Send(roi_tracking_config_.output, decision.roi_tracking_config, index);
  if (const auto& moon = decision.moon_detection_result) {
    run.Send(moon_detection_result_.output, MoonDetectionResult{*moon}, index);
  }
  if (const auto& limit = decision.ois_angle_limit) run.Send(ois_angle_limit_.output, OisAngleLimit{*limit}, index);
  if (const auto& metadata = decision.final_metadata) {
    run.Send(final_metadata_.output, SharedMetadataSource(spec_.camera_id, metadata->GetMetadata()), index);
  }
  run.Send(cam_data_dump_output_, run.GetShared(cam_data_dump_input_, index), index);
}

}  // namespace rezaz
