/*
 * Runs autofocus for one camera during a session. Process fetches the stored session state, asks
 * the library for an early run when the newest batch is worth one and for a bookkeeping run
 * otherwise, and stores the returned state for the next call. Gyro and gravity samples are
 * gathered into histories just before the library is called, and the input gets references to
 * them. The constructor registers the camera with the multi-camera controller, if there is one;
 * the destructor releases it in the library, saves the session info that comes back and removes
 * the registration.
 */
#include "rezaz/controllers/external_3a/external_auto_focus_context.h"

#include <algorithm>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/controllers/multicam_3a_controller.h"
#include "rezaz/controllers/external_3a/external_auto_focus_controller_proxy.h"
#include "rezaz/controllers/z3a_parser/z3a_parser_controller.h"
#include "rezaz/utils/three_a/algo_parsers/af_output_parser.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;
constexpr int kLogPeriodSeconds = 5;
constexpr Duration kDefaultFrameDuration = Nanoseconds(33'333'333);

// The AfStatsSource bits of what the frame carries.
uint32_t MeasuredSources(const AfSynchronizedInput& frame) {
  return (frame.cdaf_roi_stats != nullptr ? kAfStatsCdaf : 0U) |
         (frame.hw_pdaf_stats != nullptr ? kAfStatsHwPdaf : 0U) |
         (frame.sw_pdaf_stats != nullptr ? kAfStatsSwPdaf : 0U) |
         (frame.sparse_pdaf_stats != nullptr ? kAfStatsSparsePdaf : 0U);
}

// Contrast counts only with its windows; with sparse phase detection every frame is worth a run.
bool IsWorthAnEarlyCall(const AfSynchronizedFrame& frame, uint32_t enabled_sources) {
  if (frame.input == nullptr) return false;
  // The sparse bit is set without looking, so with that source enabled any frame that has an input
  // passes. If contrast is the only enabled source and a frame has contrast regions but no
  // windows, its contrast bit is cleared and the result is false.
  uint32_t usable = MeasuredSources(*frame.input) | kAfStatsSparsePdaf;
  if (frame.input->cdaf_window_stats == nullptr) usable &= ~kAfStatsCdaf;
  return (usable & enabled_sources) != 0;
}

void CheckResponseMetadata(ResultMetadata response_metadata) {
  CHECK(!response_metadata.empty());
  for (const CameraMetadata* metadata : response_metadata) CHECK(metadata != nullptr) << "response_metadata is null";
}

}  // namespace

// A batch size of 0 is raised to 1, which lets the other methods take front() of the newest batch
// of any non-empty input. Requirements without an analyzer get an empty one, so performance_
// always has a value.
ExternalAutoFocusContext::ExternalAutoFocusContext(ExternalAutoFocusControllerProxy& controller, AfInterface& instance,
                                                   uint32_t camera_id, const ControllerRequirements& requirements,
                                                   const AfConfigData& config)
    : controller_(controller),
      instance_(instance),
      physical_camera_id_(camera_id),
      name_(requirements.name),
      performance_(requirements.performance.value_or(NodePerformanceAnalyzer(nullptr, {}))),
      config_(config),
      batch_size_(std::max(config.batch_size, 1U)),
      parser_(controller.parser_controller_->CreateAfInputParser()) {
  if (controller_.multicam_controller_ != nullptr) controller_.multicam_controller_->RegisterCamera(camera_id);
}

ExternalAutoFocusContext::~ExternalAutoFocusContext() {
  const std::shared_ptr<AfSessionInfo> info =
      instance_.ReleaseCamera(physical_camera_id_, controller_.GetSessionInfo(physical_camera_id_).session_state);
  // A null answer leaves in the store whatever the last Process put there. A later context for
  // this camera reads its first state from the same place.
  if (info != nullptr) controller_.StoreSessionInfo(physical_camera_id_, *info);
  if (controller_.multicam_controller_ != nullptr) controller_.multicam_controller_->RemoveCamera(physical_camera_id_);
}

StatusOr<std::vector<AutoFocusResult>> ExternalAutoFocusContext::Process(AfInput& input,
                                                                         ResultMetadata response_metadata,
                                                                         GyroContext* gyro, GravityContext* gravity) {
  // Overwrites what the caller set, since the state is kept in the controller and so outlives this
  // context.
  input.session_state = controller_.GetSessionInfo(physical_camera_id_).session_state;
  // Standby leaves before the checks on camera, frames and metadata, so none of them applies to
  // it. The library's result and errors are dropped, no state is stored, and only here is an empty
  // list a normal answer.
  if (input.processing_mode == AfProcessingMode::kStandby) {
    const auto timer = TimeStep(performance_, input.frame_number, "standby_af_algo");
    instance_.Process(input, response_metadata).IgnoreError();
    return std::vector<AutoFocusResult>();
  }
  if (input.camera_id != physical_camera_id_) {
    return InvalidArgumentError(
        "ExternalAutoFocusContext: Physical camera ID does not match processing context: Unable to complete Process");
  }
  CHECK(!input.synchronized_input.empty());
  CheckResponseMetadata(response_metadata);
  Multicam3aController* const multicam = controller_.multicam_controller_.get();
  if (multicam != nullptr && input.multicam_state != nullptr)
    input.sync_data = multicam->GetAfSyncData(input, physical_camera_id_);

  // One such frame is enough: in a batch of 4, a single frame with enabled phase statistics turns
  // the whole call into an early run.
  const bool is_early = std::ranges::any_of(
      NewestBatch(input), [&](const auto& frame) { return IsWorthAnEarlyCall(frame, input.stats_sources); });
  ASSIGN_OR_RETURN(std::vector<AutoFocusResult> results,
                   is_early ? RunEarly(input, response_metadata, {gyro, gravity})
                            : RunBookkeeping(input, response_metadata, {gyro, gravity}));
  if (controller_.parse_af_output_arguments_) {
    ParseFrameSkipHint(frame_skip_state_, results, config_, input.synchronized_input.back().relative_frame_number,
                       input.throttle_control);
  }

  // Both runs turn an empty list into an error, so back() has an element. Only this last result
  // decides the stored state and what the multi-camera controller is told.
  const AutoFocusResult& last = results.back();
  controller_.StoreSessionInfo(physical_camera_id_, {.session_state = last.session_state});
  if (multicam != nullptr && last.sync_output != nullptr) multicam->ReportAfResult(last.sync_output.get());
  return results;
}

void ExternalAutoFocusContext::GetFrameDuration(const AfInput& input, ResultMetadata response_metadata, int32_t,
                                                Duration* duration) {
  // The default is written before the settings are read, so a request without settings and one
  // without a duration both leave 33.3 ms, one frame at 30 fps.
  CheckResponseMetadata(response_metadata);
  *duration = kDefaultFrameDuration;
  if (input.settings_view == nullptr) return;
  const auto requested = input.settings_view->GetEntryData<int64_t>(ANDROID_SENSOR_FRAME_DURATION);
  if (!requested.empty()) *duration = Nanoseconds(requested[0]);
}

void ExternalAutoFocusContext::CollectInstanceOutputs(ResultMetadata debug_metadata) {
  instance_.CollectInstanceOutputs(debug_metadata);
}

Status ExternalAutoFocusContext::Flush() {
  instance_.Flush(physical_camera_id_);
  return OkStatus();
}

std::span<const AfSynchronizedFrame> ExternalAutoFocusContext::NewestBatch(const AfInput& input) const {
  // The min keeps last() within the list: 5 frames with a batch size of 2 give the last two, and 1
  // frame gives just itself. The span points into the input and is good only while its frame list
  // isn't changed.
  return std::span(input.synchronized_input).last(std::min(input.synchronized_input.size(), batch_size_));
}

StatusOr<std::vector<AutoFocusResult>> ExternalAutoFocusContext::RunEarly(AfInput& input, ResultMetadata metadata,
                                                                          MotionSensors sensors) {
  PerfTrace trace(kTraceLevel, "ExternalAutoFocusContext::HandleAlgorithmProcess");
  const int64_t start_ns = GetCurrentBootTimeNanos();
  FillSensorMotionData(input, sensors);
  // Only the gathering of motion samples is measured here. A slow one is reported, but the run
  // goes on.
  if (const Duration elapsed = Nanoseconds(GetCurrentBootTimeNanos() - start_ns); elapsed > kLongQueryThreshold) {
    performance_.analyzer().RecordNodeWarning(performance_.key(), input.frame_number,
                                              "early_long_motion_sensor_call_warning", elapsed);
  }
  CountWithoutEnabledStatistics(input);
  input.processing_mode = AfProcessingMode::kEarly;
  RETURN_IF_ERROR(ParseRezazInputArguments(input));

  const auto timer = TimeStep(performance_, input.frame_number, "early_af_algo");
  auto results = instance_.Process(input, metadata);
  if (!results.ok()) {
    LOG(ERROR) << instance_.GetName() << "Early Process failed to return result with error " << results.status();
  } else if (results->empty()) {
    // An empty list becomes an error because Process takes the last result unchecked. This warning
    // is limited to one per period, while errors from the library itself are logged each time.
    results = InternalError(instance_.GetName() + "Early Process returned no results");
    LOG_EVERY_N_SEC(WARNING, kLogPeriodSeconds) << results.status();
  }
  return results;
}

StatusOr<std::vector<AutoFocusResult>> ExternalAutoFocusContext::RunBookkeeping(AfInput& input, ResultMetadata metadata,
                                                                                MotionSensors sensors) {
  ++frames_missing_statistics_;
  // As for the first requests of every session, and after a flush or a standby.
  LOG_EVERY_N_SEC(INFO, kLogPeriodSeconds)
      << "ExternalAutoFocusControllerProxy: camera_id = " << physical_camera_id_
      << "; The total number of frames missing CDAF, HW PDAF, SW PDAF and Sparse PDAF statistics is "
      << frames_missing_statistics_;
  // Unlike in RunEarly, one dropped frame in the newest batch is enough to leave the motion data
  // out.
  if (std::ranges::all_of(NewestBatch(input), [](const auto& frame) { return frame.input != nullptr; }))
    FillSensorMotionData(input, sensors);
  input.processing_mode = AfProcessingMode::kBookkeeping;
  RETURN_IF_ERROR(ParseRezazInputArguments(input));

  const auto timer = TimeStep(performance_, input.frame_number, "bookkeeping_af_algo");
  ASSIGN_OR_RETURN(std::vector<AutoFocusResult> results, instance_.Process(input, metadata),
                   "AF algorithm error. No early software pdaf config found");
  if (results.empty()) return InternalError(instance_.GetName() + " AF algo returned no results");
  return results;
}

void ExternalAutoFocusContext::FillSensorMotionData(AfInput& input, MotionSensors sensors) {
  PerfTrace trace(kTraceLevel, "ExternalAutoFocusControllerProxy::FillSensorMotionData");
  const auto timer = TimeStep(performance_, input.frame_number, "fill_early_sensor_motion_data");
  // New samples have to be in the histories before references into them are made. The references
  // are asked for with all frames of the input, while new samples are fetched only from the newest
  // batch on.
  UpdateMotionHistories(input, sensors);
  input.early_gyro = gyro_history_.GetReferences(input.synchronized_input, batch_size_);
  input.early_gravity = gravity_history_.GetReferences(input.synchronized_input, batch_size_);
}

// From the exposure of the newest batch's first frame until now.
void ExternalAutoFocusContext::UpdateMotionHistories(const AfInput& input, MotionSensors sensors) {
  const AfSynchronizedFrame& anchor = NewestBatch(input).front();
  // Without an exposure time the window has no start, so nothing new is fetched, and the caller
  // goes on with the samples of earlier calls.
  if (anchor.input == nullptr || !anchor.input->soe_timestamp) {
    LOG_EVERY_N_SEC(INFO, kLogPeriodSeconds) << "Not able to get shutter notification timestamp";
    return;
  }
  const int64_t start_ns = *anchor.input->soe_timestamp;
  const int64_t end_ns = GetCurrentBootTimeNanos() + anchor.input->vsync_offset.value_or(0);
  if (sensors.gyro != nullptr) {
    const auto timer = TimeStep(performance_, input.frame_number, "update_early_gyro_sample_data");
    gyro_history_.Update(*sensors.gyro, anchor.frame_number, start_ns, end_ns);
  } else {
    LOG_EVERY_N_SEC(ERROR, kLogPeriodSeconds) << "Failed to get gyro samples, gyro_context is null";
  }
  if (sensors.gravity != nullptr) {
    const auto timer = TimeStep(performance_, input.frame_number, "update_early_gravity_sample_data");
    gravity_history_.Update(*sensors.gravity, anchor.frame_number, start_ns, end_ns);
  } else {
    LOG_EVERY_N_SEC(ERROR, kLogPeriodSeconds) << "Failed to get gravity samples, gravity_context is null";
  }
}

// Looks through the whole input and not just the newest batch, and returns at the first frame with
// an enabled source. Contrast statistics without windows are enough here, unlike in
// IsWorthAnEarlyCall.
void ExternalAutoFocusContext::CountWithoutEnabledStatistics(const AfInput& input) {
  for (const AfSynchronizedFrame& frame : input.synchronized_input) {
    if (frame.input != nullptr && (MeasuredSources(*frame.input) & input.stats_sources) != 0) return;
  }
  ++frames_without_valid_statistics_;
  const auto state = [&](AfStatsSource source) { return input.stats_sources & source ? "enabled" : "disabled"; };
  // As for the first frames of a lens with sparse phase detection, which are always worth a run.
  LOG_EVERY_N_SEC(INFO, kLogPeriodSeconds)
      << name_ << ": No valid AF stats for early processing: " << " CDAF: " << state(kAfStatsCdaf)
      << "; HWPD: " << state(kAfStatsHwPdaf) << "; SWPD: " << state(kAfStatsSwPdaf)
      << "; sparse PD: " << state(kAfStatsSparsePdaf) << "; Total frame number = " << frames_without_valid_statistics_;
}

// A newest frame that was dropped has nothing to parse.
Status ExternalAutoFocusContext::ParseRezazInputArguments(AfInput& input) const {
  // Parsing switched off or a missing parser also counts as success, and the input goes on
  // unparsed. An error from the parser itself ends the run before the library is called.
  if (!controller_.parse_af_arguments_ || parser_ == nullptr || input.synchronized_input.back().input == nullptr)
    return OkStatus();
  return Annotate(parser_->Parse(input, config_), "Af input argument parsing failed");
}

}  // namespace rezaz
