/*
 * Turns the measurements of earlier frames into exposure settings for the batch that a request
 * opens. A run takes in the power mode, gathers the input windows and motion samples into one
 * controller input, has the session's context process it and publishes a result for each frame;
 * only then does it trigger the decider, which may be waiting for those results. The throttle hint
 * and the streaming status are sent out to be read again one batch later. `mutex_` guards the
 * context, the statistics and the number of the last flushed frame, which runs share with `Flush`.
 * The context exists only between `StartImpl` and `StopImpl`, and a request that is not dropped
 * needs it unless the camera is in standby.
 */
#include "rezaz/core/ae/auto_exposure_node.h"

#include <algorithm>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/node_utils/batch_results.h"
#include "rezaz/core/node_utils/gather_window.h"
#include "rezaz/core/node_utils/lens_characteristics.h"
#include "rezaz/core/node_utils/shutter_times.h"
#include "rezaz/core/node_utils/side_sensors.h"
#include "rezaz/core/node_utils/three_a_inputs.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"

namespace rezaz {
namespace {

using Record = AeSynchronizedInput;
using TrackedRois = FencedPayload<RoiTrackingOutputs>;

// Read once, when the node is constructed, so a change takes effect only with a new node.
constexpr Property<bool> kParseOutputArguments{"vendor.camera.debug.project_skerl_parse_ae_output_arguments", false,
                                               "hands the exposure results back to their controller"};

constexpr uint8_t kExposureMetric = 1;
constexpr size_t kExpectedResultEntries = 30;
// A motion query that takes longer than this is reported as a performance warning; the run goes on
// with its samples.
constexpr Duration kLongMotionQuery = Microseconds(250);

// The bits of AeControllerInput::throttled_features.
constexpr std::pair<ThrottleFeature, uint32_t> kThrottleBits[] = {
    {ThrottleFeature::kAeStats, 1},
    {ThrottleFeature::kAeFlickerDetection, 2},
    {ThrottleFeature::kAeQuillmarkMotionCalculation, 4},
    {ThrottleFeature::kAeDidoroviz, 8},
    {ThrottleFeature::kAeDebugData, 16},
    {ThrottleFeature::kAeFlashLed, 64},
};
// Kept out of the table, where a bypassed feature sets its bit on each frame: this one is set only
// on the frames that are thinned out.
constexpr uint32_t kMotionCalculationBit = 32;

// Counts the inner and outer front cameras too. `FindSideSensors` leaves out the ranging sensor
// for these.
bool FacesFront(const CameraId& camera) {
  const CameraPosition position = camera.GetModuleSpec().position;
  return position == CameraPosition::kFront || position == CameraPosition::kFrontInner ||
         position == CameraPosition::kFrontOuter;
}

// The names are looked up by the enumerator's value, so they must stay in the order of
// `CpuAffinity`. A value beyond the table gets the fallback name instead of reading past the end.
std::string_view DescribeCores(CpuAffinity affinity) {
  constexpr std::string_view kNames[] = {"Small Core", "Medium Core", "Big Core", "Auto"};
  const auto index = static_cast<size_t>(affinity);
  return index < std::size(kNames) ? kNames[index] : "Unrecognized Core";
}

// Motion sensors are required, and without them the node is not made. Ambient light, display and
// ranging are optional: where the device has no such controller, the pointer stays null.
StatusOr<SideSensors::Controllers> FindSideSensors(std::string_view name, const DeviceContext& device,
                                                   const CameraId& camera, bool use_ranging) {
  SideSensors::Controllers sensors = {.use_accelerometer = true,
                                      .ambient_light = device.GetController<AmbientLightController>().value_or(nullptr),
                                      .display = device.GetController<DisplayBrightnessController>().value_or(nullptr)};
  ASSIGN_OR_RETURN(sensors.motion, device.GetController<MotionSensorController>(),
                   name << " failed to get MotionSensorController for camera_id(" << CameraIdToString(camera)
                        << ") from device_context.");
  if (sensors.ambient_light != nullptr) {
    // Flicker is looked up only along with ambient light, but is then required: a failure here
    // fails `Make`.
    ASSIGN_OR_RETURN(sensors.flicker, device.GetController<FlickerController>(),
                     name << " failed to get FlickerController from device_context.");
  }
  if (use_ranging && !FacesFront(camera)) sensors.tof = device.GetController<TofController>().value_or(nullptr);
  return sensors;
}

// Null if there is no payload, the list is empty, its first entry is null or that entry has no
// results. Later entries are not looked at. The pointer leads into the record's payload, so it
// must not be used after `roi_tracking_data` has been replaced.
const RoiTrackingResult* FirstTrackedRegion(const Record& record) {
  const RoiTrackingOutputs* const outputs = record.roi_tracking_data.get();
  if (outputs == nullptr || outputs->empty() || outputs->front() == nullptr) return nullptr;
  return outputs->front()->results.empty() ? nullptr : &outputs->front()->results.front();
}

// The application's tracker comes first, then that of focus, then that of exposure.
void AddExposureRois(Record& record, const TrackedRois& tracked) {
  // Only fills a gap: a region that the record already holds stays, whoever began its tracking.
  if (FirstTrackedRegion(record) == nullptr) record.roi_tracking_data = tracked.payload;
}

// Takes the place of a missing region or of one that exposure began, which the initiator tells. A
// region with another initiator stays.
void AddFocusRois(Record& record, const TrackedRois& tracked) {
  const RoiTrackingResult* const held = FirstTrackedRegion(record);
  if (held == nullptr || held->initiator == rezaz_api::RoiTrackingInitiator::kAe) {
    record.roi_tracking_data = tracked.payload;
  }
}

// The stabilization window lies one frame before that of the statistics, so the record keeps the
// number of the frame that the motion really belongs to. A result without a motion status gives an
// empty vector, not an error.
void AddCameraMotion(Record& record, const EisResult& result, const Frame& frame) {
  record.cam_motion_status = result.GetCamMotionStatus().value_or(std::vector<float>());
  record.eis_frame_number = frame.GetAbsoluteFrameNumber();
}

// Makes the setter for one of the record's two transforms, that of the measured frame or that of
// the newest white balance. The member pointer lets both share the code that reads the transform
// from the frame data.
auto ColorTransformInto(std::optional<rezaz_api::ColorCorrectionTransformParams> Record::* member) {
  return [member](Record& record, const AwbFrameData& data) { record.*member = data.GetColorCorrectionTransform(); };
}

// Without a multicam state both flags are false, so the next request will not be taken for the
// second frame of a stream.
StreamingStatusHistory MakeStatusHistory(const AeRequest& request) {
  const std::optional<MulticamState>& state = request.multicam_state;
  return {request.request_id, state && state->is_switching, state && state->is_other_camera_switching};
}

// Whether the camera leads in the request right after a switch.
bool IsSecondFrameOfStream(const AeRequest& request, const StreamingStatusHistory* previous) {
  // Say request 7 was switching. Request 8 qualifies if the current camera is the lead camera;
  // request 9 does not, unless 8 was switching too. If 8 never came, 9 fails the test for
  // consecutive ids. The first request has no history and does not qualify either.
  const std::optional<MulticamState>& state = request.multicam_state;
  return previous != nullptr && state.has_value() && previous->request_id + 1 == request.request_id &&
         state->current_camera_id == state->lead_camera_id &&
         (previous->is_switching || previous->is_other_camera_switching);
}

// The metadata is shared, not copied, so it has to be in its final state before this is called.
std::shared_ptr<AeFrameData> MakeFrameData(const AeControllerResult& result, std::shared_ptr<CameraMetadata> metadata) {
  auto data = std::make_shared<AeFrameData>();
  data->led = result.led;
  data->brightness = result.brightness;
  data->algo_result = result.algo_result;
  data->ltm_exposure = result.ltm_exposure;
  data->tone_mapping = result.tone_mapping;
  data->flash_result = result.flash_result;
  data->zova = result.zova;
  data->metadata = std::move(metadata);
  data->shots = result.shots;
  return data;
}

std::shared_ptr<CamDataDump> MakeSimulatorDump(const std::string& simulator_metadata) {
  auto text = std::make_shared<FencedText>();
  text->text = simulator_metadata;
  // The text is complete already. Left unsignaled, the fence would hold up whoever waits on it
  // before reading.
  text->fence.Signal(OkStatus());
  auto dump = std::make_shared<CamDataDump>();
  dump->string_dumps.push_back({"ae_simulator_metadata", ".binarypb", std::move(text)});
  return dump;
}

}  // namespace

// Where the inputs lie, seen from the request's batch.
struct AutoExposureNode::Windows {
  // Offsets and slack are counted in frames, while the spec gives its delays in batches, hence the
  // factors of `batch`. Without a sliding window a single frame stands for the batch, so `size` is
  // 1.
  Windows(const ThreeAInputWindowConfig& config, const InputSpec& spec) : batch(config.period) {
    const int32_t size = config.sliding ? config.stats_window_size : 1;
    plain = {.skip = batch};
    previous = {.skip = batch, .offset = -batch};
    current = MakeSlidingWindowParams(config);
    stats = MakeDelayedWindowParams(config);
    latest = {.size = size, .skip = batch, .acceptable_slack = WindowParams::kAlwaysReady};
    last_group = latest;
    // Moves the window back far enough to end before this batch: by 3 for a sliding window of 3
    // frames, or by 4 without one if the batch has 4 frames.
    last_group.offset = config.sliding ? -size : -batch;
    look_ahead = WithSlack(current, 2);
    // `roi_delay_frames` counts batches here: with a delay of 2 and a batch of 4 the window moves
    // 8 frames on from `current`.
    look_ahead.offset = current.offset.GetValue() + static_cast<int32_t>(spec.roi_delay_frames) * batch;
  }

  // Three batches of 4 frames give a slack of 12 frames. A negative count becomes zero, which
  // matters for the slack that the spec sets for `zova_ae_result`. The window is taken by value,
  // so the one passed in keeps its own slack.
  WindowParams WithSlack(WindowParams window, int32_t batches) const {
    window.acceptable_slack = std::max(batches, 0) * batch;
    return window;
  }

  // For inputs that must not hold up a run. What reads them has to cope with their absence.
  static WindowParams AlwaysReady(WindowParams window) {
    window.acceptable_slack = WindowParams::kAlwaysReady;
    return window;
  }

  const int32_t batch;
  WindowParams plain;       // its first frame
  WindowParams previous;    // that of the batch before
  WindowParams current;     // as many frames as exposure wants, up to this batch
  WindowParams stats;       // the same, of the frames that were measured
  WindowParams latest;      // whatever there is, from this batch on
  WindowParams last_group;  // whatever there is, before this batch
  WindowParams look_ahead;
};

// Looks up whatever can be missing before the node exists, since a constructor cannot return a
// status. The first required controller that is not there ends the attempt, and its name goes into
// the error.
StatusOr<std::shared_ptr<AutoExposureNode>> AutoExposureNode::Make(std::string_view name,
                                                                   const DeviceContext& device_context,
                                                                   const InputSpec& spec, const CameraId& camera_id) {
  const PerfTrace trace(0, "AutoExposureNode::Make");
  // A caller's mistake, not a state of the device, so it ends the process instead of returning a
  // status.
  CHECK_GT(spec.sensor_pipeline_delay, 0) << "Invalid sensor pipeline delay";
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.exposure, device_context.GetController<AutoExposureController>(),
                   name << " failed to get AutoExposureController from device_context.");
  ASSIGN_OR_RETURN(controllers.model_specific_data, device_context.GetController<ModelSpecificDataController>(),
                   name << " failed to get ModelSpecificDataController from device_context.");
  ASSIGN_OR_RETURN(controllers.calibration_data, device_context.GetController<CalibrationDataController>(camera_id),
                   name << " failed to get CalibrationDataController for camera_id(" << CameraIdToString(camera_id)
                        << ") from device_context.");
  ASSIGN_OR_RETURN(auto sensors, FindSideSensors(name, device_context, camera_id, spec.enable_ldaf_input_at_ae));
  ASSIGN_OR_RETURN(controllers.eco, device_context.GetController<EcoController>(),
                   name << " failed to get EcoController");
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController for camera_id(" << CameraIdToString(camera_id)
                        << ") from device_context.");

  // Asks the exposure controller, so it has to come before `controllers` is moved into the node.
  const ThreeAInputWindowConfig window =
      MakeAeWindowConfig(*controllers.exposure, camera_id, spec.batch_size, spec.sensor_pipeline_delay);
  return std::make_shared<AutoExposureNode>(name, std::move(controllers),
                                            std::make_unique<SideSensors>(std::string(name), std::move(sensors)), spec,
                                            window, camera_id);
}

// Works the windows out once for the many port initializers of the constructor below. They are a
// temporary that is gone when construction ends, so no reference to them may be kept.
AutoExposureNode::AutoExposureNode(std::string_view name, Controllers controllers,
                                   std::unique_ptr<SideSensors> side_sensors, const InputSpec& spec,
                                   const ThreeAInputWindowConfig& window, const CameraId& camera_id)
    : AutoExposureNode(name, std::move(controllers), std::move(side_sensors), spec, Windows(window, spec), camera_id) {}

// Inputs about the measured frame use the `stats` window. What this node sends to itself uses
// `previous`, since a run cannot wait for outputs that it has yet to send. Relaxed timing gives
// the stabilization result a third batch of slack. By the time `power_mode_` is set up the
// parameter `controllers` has been moved from, so it reads the member, which must be initialized
// earlier.
AutoExposureNode::AutoExposureNode(std::string_view name, Controllers controllers,
                                   std::unique_ptr<SideSensors> side_sensors, const InputSpec& spec,
                                   const Windows& windows, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/false, {.should_start_first = true}),
      input_spec_(spec),
      camera_id_(camera_id),
      controllers_(std::move(controllers)),
      side_sensors_(std::move(side_sensors)),
      parse_ae_output_arguments_(kParseOutputArguments.Get()),
      request_("request", windows.plain),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), windows.plain),
      throttle_control_("throttle_control", windows.plain),
      sensor_properties_("sensor_properties", windows.stats),
      shutter_notification_("shutter_notification", windows.stats),
      lsc_tuning_("lsc_tuning", windows.stats),
      awb_data_for_stats_frame_("awb_data_for_stats_frame", windows.stats),
      white_balance_config_for_stats_frame_("white_balance_config_for_stats_frame", windows.stats),
      awb_data_for_last_frame_("awb_data_for_last_frame", windows.latest),
      white_balance_config_for_last_frame_("white_balance_config_for_last_frame", windows.latest),
      eis_result_("eis_result", windows.WithSlack(windows.stats.WithOffset(-1), spec.relaxed_input_timing ? 3 : 2)),
      flash_device_state_("flash_device_state", windows.plain),
      stage_detection_result_("stage_detection_result", windows.last_group),
      saliency_data_("saliency_data", windows.look_ahead),
      ae_roi_tracking_data_("ae_roi_tracking_data", windows.look_ahead),
      af_roi_tracking_data_("af_roi_tracking_data", windows.look_ahead),
      zir_roi_tracking_data_("zir_roi_tracking_data", windows.WithSlack(windows.stats, 1)),
      didoroviz_result_("didoroviz_result", windows.last_group),
      nerith_result_("nerith_result", windows.last_group),
      torch_applied_result_("torch_applied_result", windows.stats),
      scene_detect_data_("scene_detect_data", windows.last_group),
      flicker_detection_("flicker_detection", Windows::AlwaysReady(windows.stats)),
      isp_be_yuv_image_("isp_be_yuv_image",
                        FrameTypePattern::ForAnyImage().AddHalImageFormat(HalPixelFormat::YCBCR_10_PACKED),
                        windows.stats.WithOffset(-2)),
      parsed_ae_("parsed_ae", windows.current),
      ae_throttle_hint_("ae_throttle_hint", windows.previous),
      status_history_("multicam_streaming_status_history", windows.previous),
      decider_node_signal_trigger_("decider_node_signal_trigger", windows.plain),
      aligned_detection_and_segmentation_("aligned_detection_and_segmentation", windows.WithSlack(windows.stats, 2)),
      zova_ae_result_("zova_ae_result", windows.WithSlack(windows.current, spec.zova_ae_to_ae_slack_offset)),
      tuning_point_set_("tuning_point_set", windows.previous),
      af_shared_info_("af_shared_info", Windows::AlwaysReady(windows.plain)),
      awb_shared_info_("awb_shared_info", windows.latest),
      exchange_("ae", camera_id.GetVorivuCameraHalIdDeprecated(), spec.batch_size, request_),
      power_mode_(camera_id, controllers_.power_throttle) {
  // The inputs form a single group, so one run handles the whole request. The ports must have been
  // constructed by now, because the lists hold pointers to them.
  AddInputGroup(GetEnabledInputs(), GetEnabledOutputs(),
                {.thread_config = {spec.realtime_priority ? Priority::kRealtime : Priority::kHigh, spec.cpu_affinity},
                 .push_mode = spec.relaxed_input_timing ? PushToQueueMode::kNormal : PushToQueueMode::kWakeThread},
                kExposureMetric);
  LOG(INFO) << name << ": CPU affinity setting: " << DescribeCores(spec.cpu_affinity)
            << " : Priority: " << (spec.realtime_priority ? "Realtime" : "High");
}

AutoExposureNode::~AutoExposureNode() = default;

// The first five ports do not depend on the spec; among them is `sensor_properties_`, on whose
// window `GatherInputs` builds its records. The streaming status input shares its switch with the
// output in `GetEnabledOutputs`, and the two must stay in step, or the input would wait for
// something that is not sent.
std::vector<InputPort*> AutoExposureNode::GetEnabledInputs() {
  const InputSpec& spec = input_spec_;
  return EnabledInputs({
      {&request_},
      {&throttle_control_},
      {&sensor_properties_},
      {&parsed_ae_},
      {&ae_throttle_hint_},
      {&dpm_mode_, spec.enable_dpm_mode},
      {&shutter_notification_, spec.enable_shutter_notification},
      {&lsc_tuning_, spec.enable_lsc_tuning},
      {&awb_data_for_stats_frame_, spec.enable_awb_inputs},
      {&white_balance_config_for_stats_frame_, spec.enable_awb_inputs},
      {&awb_data_for_last_frame_, spec.enable_awb_inputs},
      {&white_balance_config_for_last_frame_, spec.enable_awb_inputs},
      {&eis_result_, spec.enable_eis_result},
      {&flash_device_state_, spec.enable_flash_device_state},
      {&stage_detection_result_, spec.enable_stage_detection_result},
      {&saliency_data_, spec.enable_saliency_data},
      {&ae_roi_tracking_data_, spec.enable_roi_tracking},
      {&af_roi_tracking_data_, spec.enable_af_roi_tracking_data},
      {&zir_roi_tracking_data_, spec.enable_zir_roi_tracking_data},
      {&didoroviz_result_, spec.enable_didoroviz_result},
      {&nerith_result_, spec.enable_nerith_result},
      {&torch_applied_result_, spec.enable_torch_applied_result},
      {&scene_detect_data_, spec.enable_scene_detect_data},
      {&flicker_detection_, spec.enable_flicker_detection},
      {&isp_be_yuv_image_, spec.enable_isp_be_yuv_image},
      {&status_history_, spec.ae_lock_stream_on_second_frame_enabled},
      {&decider_node_signal_trigger_, spec.enable_ae_decider_node},
      {&aligned_detection_and_segmentation_, spec.enable_aligned_detection_and_segmentation},
      {&zova_ae_result_, spec.enable_zova_ae_result},
      {&tuning_point_set_, spec.enable_tuning_point_set},
      {&af_shared_info_, spec.enable_af_shared_info},
      {&awb_shared_info_, spec.enable_awb_shared_info},
      {&exchange_.input_from_lead_to_follower, spec.enable_lead_follower_ports},
      {&exchange_.input_from_lead_to_lead, spec.enable_lead_follower_ports},
  });
}

// `Publish` sends telemetry and the ROI tracking config without looking at these switches, and
// `ProcessRequest` does the same with the streaming status. A new optional output therefore needs
// an entry here, not a check where it is sent.
std::vector<OutputPort*> AutoExposureNode::GetEnabledOutputs() {
  const InputSpec& spec = input_spec_;
  return EnabledOutputs({
      {&exposure_config_},
      {&stats_config_},
      {&ae_data_},
      {&moon_detection_result_},
      {&parsed_ae_feedback_output_},
      {&ae_throttle_hint_output_},
      {&final_metadata_, spec.enable_final_metadata},
      {&moon_metadata_, spec.enable_moon_detection_best_effort_metadata},
      {&saliency_config_, spec.enable_saliency_config},
      {&roi_tracking_config_, spec.enable_roi_tracking},
      {&ois_angle_limit_, spec.enable_ois_angle_limit},
      {&cam_data_dump_output_, spec.cam_data_dump_switches.any()},
      {&status_history_output_, spec.ae_lock_stream_on_second_frame_enabled},
      {&telemetry_, spec.enable_telemetry},
      {&exchange_.output_from_lead_to_follower, spec.enable_lead_follower_ports},
      {&exchange_.output_from_lead_to_lead, spec.enable_lead_follower_ports},
  });
}

// The checks come first because `ConfigureController` takes the addresses of both values. Their
// absence is an error in how the node was set up, so it ends the process.
Status AutoExposureNode::StartImpl() {
  CHECK(sensor_static_properties_.HasValue()) << *this << " missing sensor properties.";
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode.";
  RETURN_IF_ERROR(ConfigureController());

  // There is none for large streams, nor while the other side's camera has one.
  StatusOr<std::unique_ptr<EcoContext>> eco =
      controllers_.eco->CreateContext({camera_id_, input_spec_.eco_input_size, /*cached_only=*/true});
  // Running without eco is normal: the failure is only logged, and `AssembleInput` then leaves the
  // eco status at its default.
  if (eco.ok()) {
    eco_context_ = *std::move(eco);
  } else {
    LOG(INFO) << GetInstanceName() << " failed to acquire eco context: " << eco.status();
  }
  // Comes last, so that a failed configuration does not leave the sensors acquired.
  return side_sensors_->Acquire();
}

// Does the lookups that can fail before it takes the lock, so a failure there leaves the former
// context and statistics as they were.
Status AutoExposureNode::ConfigureController() {
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics,
                   GetCharacteristicsWithLens(*controllers_.model_specific_data, camera_id_, *this));
  ASSIGN_OR_RETURN(multicam_calibration_, controllers_.calibration_data->GetAecSyncCalibration(),
                   *this << " failed to get multicam calibration data.");

  const PerfTrace trace(0, "ae controller acquire context");
  // Holds pointers to members of the node and to the characteristics, so these must stay in place
  // while the controller is being configured.
  const AeRequirements requirements = {.camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
                                       .sensor_pipeline_delay = input_spec_.sensor_pipeline_delay,
                                       .batch_size = input_spec_.batch_size,
                                       .sensor_properties = &sensor_static_properties_.Get(),
                                       .sensor_mode = &sensor_mode_.Get(),
                                       .camera_characteristics = camera_characteristics,
                                       .multicam_calibration = &multicam_calibration_,
                                       .region_size = input_spec_.ae_region_size,
                                       .region = {MakeStatsGridRoi(input_spec_.ae_region_size).rect},
                                       .enable_ois_angle_limit = input_spec_.enable_ois_angle_limit,
                                       .enable_zova_ae_result = input_spec_.enable_zova_ae_result,
                                       .skip_processing_when_strobe_off = input_spec_.strobe_controlled_flash_enabled,
                                       .options = input_spec_.options};
  MutexLock lock(mutex_);
  statistics_ = {};
  // Frame numbers may start over in a new session. With -1 not even frame 0 counts as flushed; a
  // mark of 120 left from the last session would have `RunController` flush the context after each
  // of the frames 0 to 120.
  last_flushed_frame_number_ = -1;
  ae_context_.reset();  // the algorithm serves one session of a camera
  ASSIGN_OR_RETURN(ae_context_,
                   controllers_.exposure->ConfigureForSession({camera_id_, GetInstanceName()}, requirements),
                   " failed to get context from AE controller [" << GetInstanceName() << "]");
  return OkStatus();
}

// No run may reach the controller after this until the node is started again, since
// `RunController` uses the context without a null check. The power mode is reset as well, so that
// a standby is not carried into the next session.
Status AutoExposureNode::StopImpl() {
  eco_context_.reset();
  side_sensors_->Release();
  power_mode_.Reset();
  MutexLock lock(mutex_);
  ae_context_.reset();
  return OkStatus();
}

void AutoExposureNode::Flush(const FlushMarks&) {
  // The newest request that has been produced, which may not have reached this node yet. With 12
  // here, a late request 12 still runs, but `RunController` flushes the context again after it;
  // request 13 is left alone.
  const int64_t newest = request_.GetConnector()->GetOutputPort()->GetCounters().last_frame_produced;
  InputStatistics statistics;
  {
    MutexLock lock(mutex_);
    last_flushed_frame_number_ = newest;
    // Taken out and zeroed in one step under the lock, then logged after it, so that a run does
    // not wait for the logging. The counts thus cover the time since the last flush or start.
    statistics = std::exchange(statistics_, {});
    // A flush may come while the node is stopped and has no context. A failure is ignored, since
    // there is nobody here to report it to.
    if (ae_context_ != nullptr) ae_context_->Flush().IgnoreError();
  }
  if (statistics.process_input_count > 0) LOG(INFO) << *this << ": AE input statistics: " << statistics.ToString();
}

// The trigger must come after the run is finished: the decider takes what is there when its signal
// fires, and would otherwise fall back on older results. It is also sent when the request was
// dropped or failed, so the decider does not wait in vain.
Status AutoExposureNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  const Status status = run.Finish(ProcessRequest(run));
  TriggerDecider(run);
  return status;
}

Status AutoExposureNode::ProcessRequest(NodeRun& run) {
  // Comes before the request is looked at, so a change of mode counts even if the request itself
  // is a drop.
  if (const Frame* const dpm_frame = run.GetFrame(dpm_mode_)) power_mode_.Update(*dpm_frame);
  exchange_.DropForOtherRoles(run);
  const AeRequest* const request = run.Get(request_);
  {
    // The block ends the lock early, because `RunController` takes the same mutex further down.
    MutexLock lock(mutex_);
    ++statistics_.process_input_count;
    statistics_.dropped_requests += request == nullptr;
  }
  // Neither case is an error. The run ends with OK and without results, after the request has been
  // counted.
  if (request == nullptr || power_mode_.IsStandby()) return OkStatus();

  const NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  const AeControllerInput input = AssembleInput(run, *request, performance);
  // One metadata object per frame. The controller fills them through the pointers, and `Publish`
  // then shares the same objects with the consumers.
  const BatchMetadata metadata(run.batch_size(), kExpectedResultEntries);
  ASSIGN_OR_RETURN(const auto results, RunController(input, metadata.pointers(), performance));

  for (int32_t index = 0; index < run.batch_size(); ++index) {
    Publish(run, index, ResultOfFrame(results, index, run.batch_size()), metadata[index], input.throttle_control);
    run.Send(status_history_output_, MakeStatusHistory(*request), index);
  }
  // Taken from the first result only, so the controller must return at least one. Sending it once
  // for the batch is enough, as the next batch reads just the first frame of this one.
  if (const std::optional<int32_t> hint = results.front().throttle_hint) {
    run.Send(ae_throttle_hint_output_, AeThrottleHint{*hint});
  }
  exchange_.SendTokens(run);
  return OkStatus();
}

// Collects what the controller gets for this batch. Optional inputs that are absent leave their
// fields at the default, so the controller has to cope with gaps.
AeControllerInput AutoExposureNode::AssembleInput(const NodeRun& run, const AeRequest& request,
                                                  const NodePerformanceAnalyzer& performance) {
  // Points to the request's regions instead of copying them, so the input must not outlive the run
  // that holds the request.
  AeControllerInput input = {
      request.ToInputHead(camera_id_.GetVorivuCameraHalIdDeprecated(), run.Get(throttle_control_)), &request.regions,
      request.reference_data_space, request.fps_range_changed};
  // The last entry of the window, which is the newest: index 2 for a window of 3. If the parsed
  // statistics are missing the pointer is null, and `Count` notes them as not ready.
  input.parsed_ae = run.GetShared(parsed_ae_, parsed_ae_.window_params().size - 1);
  input.tuning_point_set = run.GetShared(tuning_point_set_);
  input.stream_on_second_frame = IsSecondFrameOfStream(request, run.Get(status_history_));
  // Uses the throttle control that the input head has brought in, so it cannot move above that.
  input.throttled_features = GetThrottledFeatures(run, request, input.throttle_control);
  if (const FlashDeviceState* const flash = run.Get(flash_device_state_)) input.flash_device_state = *flash;
  if (const ZovaAeResult* const zova = run.Get(zova_ae_result_); zova != nullptr && !zova->outputs.empty()) {
    input.zova_ae_result = zova->outputs.front();
  }

  // Gathered before the motion queries, because they take the window to know which samples to
  // fetch.
  GatheredWindow<Record> window = GatherInputs(run);
  SideSensors& sensors = *side_sensors_;
  const int64_t query_start = GetCurrentBootTimeNanos();
  input.gravity_samples = sensors.gravity().QueryMotionSamples(window, sensor_mode_.Get());
  input.gyro_samples = sensors.gyro().QueryMotionSamples(window, sensor_mode_.Get());
  // The accelerometer may have no context; gravity and gyro samples are queried in either case.
  if (sensors.accelerometer().context() != nullptr) {
    input.accelerometer_samples = sensors.accelerometer().QueryMotionSamples(window, sensor_mode_.Get());
  }
  if (const Duration elapsed = Nanoseconds(GetCurrentBootTimeNanos() - query_start); elapsed > kLongMotionQuery) {
    performance.analyzer().RecordNodeWarning(performance.key(), run.frame_number(), "long_motion_sensor_query_warning",
                                             elapsed);
  }
  // Moves the frames out of the window, so it has to stay below the queries that still read them.
  input.synchronized_input = std::move(window.frames);

  input.device_orientation = sensors.GetDeviceOrientation();
  input.flicker_data = sensors.GetFlickerData();
  input.ambient_light = sensors.GetAmbientLight();
  input.display_data = sensors.GetDisplayData(run.frame_number());
  input.ranging_results = sensors.GetRangingResults();
  if (eco_context_ != nullptr)
    input.eco_status = eco_context_->Process(camera_id_).value_or(EcoSessionData()).eco_active;
  return input;
}

// Builds one record for each frame in the window of the sensor properties. The regions of
// `zir_roi_tracking_data_` are set without a look at what the record holds, whereas
// `AddExposureRois` and `AddFocusRois` decide by that; so it must stay ahead of the two.
GatheredWindow<Record> AutoExposureNode::GatherInputs(const NodeRun& run) const {
  // clang-format off
  return GatherWindow<Record>(
      run, sensor_properties_,
      From(sensor_properties_, &Record::sensor_properties),
      From(shutter_notification_, AddShutterTimes()),
      From(lsc_tuning_, &Record::lsc_tuning),
      From(awb_data_for_stats_frame_, ColorTransformInto(&Record::awb_data_for_stats_frame)),
      From(white_balance_config_for_stats_frame_, &Record::white_balance_config_for_stats_frame),
      From(awb_data_for_last_frame_, ColorTransformInto(&Record::awb_data)),
      From(white_balance_config_for_last_frame_, &Record::white_balance_config),
      From(flicker_detection_, &Record::flicker_detection),
      From(saliency_data_, &Record::saliency_data),
      From(didoroviz_result_, &Record::didoroviz_result),
      From(nerith_result_, &Record::nerith_result),
      From(torch_applied_result_, &Record::torch_applied_result),
      From(scene_detect_data_, &Record::scene_detect_data),
      From(eis_result_, AddCameraMotion),
      From(stage_detection_result_, &Record::stage_detection_result),
      From(isp_be_yuv_image_, &Record::isp_be_yuv_image),
      From(zir_roi_tracking_data_, &Record::roi_tracking_data),
      From(ae_roi_tracking_data_, AddExposureRois),
      From(af_roi_tracking_data_, AddFocusRois),
      From(aligned_detection_and_segmentation_, &Record::aligned_detection_and_segmentation),
      From(af_shared_info_, &Record::af_shared_info),
      From(awb_shared_info_, &Record::awb_shared_info));
  // clang-format on
}

// Returns the sum of the bits of the features to skip: with `kAeStats` and `kAeDebugData` bypassed
// it is 1 + 16 = 17. Whether a feature is bypassed can change from one frame or request to the
// next, so the mask is worked out anew in each run.
uint32_t AutoExposureNode::GetThrottledFeatures(const NodeRun& run, const AeRequest& request,
                                                const ThrottleControl& throttle) const {
  const auto is_bypassed = [&](ThrottleFeature feature) {
    return power_mode_.IsBypassed(feature, run.frame_number(), request.settings.get());
  };
  uint32_t mask = 0;
  for (const auto& [feature, bit] : kThrottleBits) {
    if (is_bypassed(feature)) mask |= bit;
  }

  // The motion calculation is not switched off but thinned out, to the rate that exposure has asked for.
  const AeThrottleHint* const hint = run.Get(ae_throttle_hint_);
  // Besides a missing hint this turns away rates below 1, which also keeps the division below from
  // dividing by zero.
  if (hint == nullptr || hint->fps < 1 || !is_bypassed(ThrottleFeature::kAeMotionCalculation)) return mask;
  // With a skip factor of 1, a maximum of 30 fps and a hint of 10 the period is 3: frames 0, 3 and
  // 6 do the calculation, and those between get the bit. A hint of 20 gives 30 / 20 = 1 after
  // truncation, so no frame is thinned out. The product is taken in 64 bits to keep it from
  // overflowing.
  const int64_t period = int64_t{throttle.frame_skip_factor} * throttle.max_3a_fps / hint->fps;
  return period >= 2 && run.frame_number() % period != 0 ? mask | kMotionCalculationBit : mask;
}

// Holds the lock while the controller works, so a flush waits until the batch has been processed
// and cannot come in the middle of it.
StatusOr<std::vector<AeControllerResult>> AutoExposureNode::RunController(const AeControllerInput& input,
                                                                          std::span<CameraMetadata* const> metadata,
                                                                          const NodePerformanceAnalyzer& performance) {
  MutexLock lock(mutex_);
  // Counted before processing, so a batch that the controller fails on is in the statistics too.
  statistics_.Count(input);
  ASSIGN_OR_RETURN(std::vector<AeControllerResult> results, ae_context_->Process(input, metadata, performance));
  // A request may come here after the flush that ended it, and with it what it has begun.
  if (input.frame_number <= last_flushed_frame_number_) ae_context_->Flush().IgnoreError();
  // Only with the debug property. A failure here fails the run, and its results are not published.
  if (parse_ae_output_arguments_) RETURN_IF_ERROR(ae_context_->ParseInputs(results));
  return results;
}

// What a result lacks becomes a drop. The sensor waits for the first, so it goes first.
void AutoExposureNode::Publish(NodeRun& run, int32_t index, const AeControllerResult& result,
                               const std::shared_ptr<CameraMetadata>& metadata, const ThrottleControl& throttle) {
  run.Send(exposure_config_, result.exposure_config, index);
  // Under throttling the consumer gets an empty config, not a drop, so it learns that statistics
  // are off. A config that the controller did not return stays a drop, throttled or not.
  if (result.stats_config != nullptr && (throttle.ae_awb_stats_throttled || throttle.ae_stats_throttled)) {
    LOG(VERBOSE) << GetInstanceName() << " dropping stats configurations for frame " << run.frame_number(index);
    run.Send(stats_config_, std::make_shared<AeStatsConfig>(), index);
  } else {
    run.Send(stats_config_, result.stats_config, index);
  }
  // Has to come before `MakeFrameData`: it takes tags out of the metadata object that the frame
  // data is about to share with its consumers.
  PublishMetadata(run, index, *metadata);
  run.Send(ae_data_, MakeFrameData(result, metadata), index);

  // The output is enabled if any of the dump switches is on, so the switch for this kind of dump
  // needs a check of its own.
  if (input_spec_.cam_data_dump_switches.proto && result.simulator_metadata) {
    run.Send(cam_data_dump_output_, MakeSimulatorDump(*result.simulator_metadata), index);
  }
  if (result.ois_angle_limit) run.Send(ois_angle_limit_, OisAngleLimit{*result.ois_angle_limit}, index);
  if (result.saliency_config) run.Send(saliency_config_, *result.saliency_config, index);
  if (result.moon_detected) run.Send(moon_detection_result_, MoonDetectionResult(), index);
  run.Send(telemetry_, result.telemetry, index);
  run.Send(roi_tracking_config_, result.roi_tracking_config, index);
  run.Send(parsed_ae_feedback_output_, ParsedAeFeedback(), index);
}

// The moon's tags move out of `metadata`, since a tag may have only one producer.
void AutoExposureNode::PublishMetadata(NodeRun& run, int32_t index, CameraMetadata& metadata) {
  if (input_spec_.enable_moon_detection_best_effort_metadata) {
    auto moon = std::make_shared<CameraMetadataImplementation>();
    for (const uint32_t tag : {rezaz_vendor_tags::kMoonDetected, rezaz_vendor_tags::kMoonRegion}) {
      // The copy must come before the erasure, or the tag would be lost.
      CopyMetadataTag(tag, metadata, moon.get());
      metadata.Erase(tag);
    }
    // If the controller wrote neither tag, nothing is sent for this frame.
    if (!moon->IsEmpty()) run.Send(moon_metadata_, SharedMetadataSource(camera_id_, std::move(moon)), index);
  }
  if (input_spec_.enable_final_metadata) {
    auto regions = std::make_shared<CameraMetadataImplementation>();
    // Passes on only the exposure regions out of what the controller wrote. Unlike the moon's
    // metadata, this is sent even if it turns out empty.
    CopyMetadataTag(ANDROID_CONTROL_AE_REGIONS, metadata, regions.get());
    run.Send(final_metadata_, SharedMetadataSource(camera_id_, std::move(regions)), index);
  }
}

// However the run has ended: a signal without a deadline waits for nothing else.
void AutoExposureNode::TriggerDecider(const NodeRun& run) const {
  // There is no trigger if the decider is disabled or if its scheduler has dropped the frame. Only
  // the second case is logged, at most once in five seconds, since it can recur with each request.
  if (const DeciderSignalTrigger* const trigger = run.Get(decider_node_signal_trigger_)) {
    TriggerDeciderNodeExecutionSignal(trigger->signal, "ae node");
  } else if (input_spec_.enable_ae_decider_node) {
    LOG_EVERY_N_SEC(INFO, 5) << GetInstanceName() << " Signal trigger fn: " << run.frame_number() << " is a drop.";
  }
}

// The caller must hold `mutex_`. Each comparison adds 0 or 1. Only the first record of the window
// is looked at, so there must be at least one. Dropped requests and those in standby do not get
// here, and the counts can therefore add up to less than `process_input_count`.
void AutoExposureNode::InputStatistics::Count(const AeControllerInput& input) {
  const Record& oldest = *input.synchronized_input.front().input;
  stats_not_ready_count += input.parsed_ae == nullptr;
  valid_flash_state += input.flash_device_state.state != 0;
  valid_exposure_timestamp += oldest.soe_timestamp.has_value();
  valid_sensor_properties += oldest.sensor_properties != nullptr;
  valid_wb_config += oldest.white_balance_config != nullptr;
  valid_color_correction += oldest.awb_data.has_value();
}

// The doubled braces are how fmt writes a literal one, so the text comes out as
// "{process_input_count = 12, ...}". The arguments are matched by position and must keep the order
// of the names.
std::string AutoExposureNode::InputStatistics::ToString() const {
  return fmt::format(
      "{{process_input_count = {}, dropped_requests = {}, stats_not_ready_count = {}, valid_flash_state = {}, "
      "valid_exposure_timestamp = {}, valid_sensor_properties = {}, valid_wb_config = {}, "
      "valid_color_correction = {}}}",
      process_input_count, dropped_requests, stats_not_ready_count, valid_flash_state, valid_exposure_timestamp,
      valid_sensor_properties, valid_wb_config, valid_color_correction);
}

}  // namespace rezaz
