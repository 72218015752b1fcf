/*
 * Runs the statistics stage of the front end: for each batch of frames it gathers the settings
 * from the input ports, has the front end context process them and sends the resulting buffers to
 * the output ports. Make fetches the controllers, the constructor declares the ports, and
 * StartImpl acquires the context, for which the deferrable sizes must be set by then. ProcessInput
 * decides what counts as a drop and hands the rest to ProcessBatch, which builds one input per
 * exposure, gets one result per exposure and distributes them. The last color correction and the
 * output counters carry over from one batch to the next. StopImpl releases the context and forgets
 * the color correction.
 */
#include "rezaz/core/statistics/statistics_node.h"

#include <bitset>
#include <utility>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/statistics/front_end_exposure_statistics.h"
#include "rezaz/drivers/sensors/pdaf_calibration_choice.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;
// ReadColorCorrection converts color spaces with a higher value than this one and takes the others
// as they are.
constexpr uint32_t kSrgb = 1;

// The tone curve is computed from earlier frames' statistics.
constexpr int32_t kToneMappingLag = 4;  // batches
// In batches too. With a batch size of 2 the port gets a skip of 2 frames, an offset of -8 and an
// acceptable slack of 4.
constexpr int32_t kToneMappingSlack = 2;

// A framework output of -1 means that there is no such stream, and the routing then keeps its
// default stream id.
YuvOutputRouting MakeYuvRouting(const StatisticsNodeConfig& config) {
  YuvOutputRouting routing{.autocal_node_enabled = config.autocal_node_enabled};
  if (config.framework_yuv_output != -1) routing.framework_stream_id = config.framework_yuv_output;
  return routing;
}

// One entry of every exposure's result; null when no exposure has it or, with `need_all`, when one has not.
template <typename Results, typename Get>
auto Collect(rezaz_api::ExposureMode mode, const Results& results, bool need_all, Get get) {
  using Entry = std::decay_t<std::invoke_result_t<Get, const FrontEndStatsResult&>>;
  // Keeps the order of the exposures, with null in the place of one that has no entry.
  absl::InlinedVector<Entry, 2> entries;
  for (const FrontEndStatsResult& result : results) entries.push_back(std::invoke(get, result));
  const auto missing = absl::c_count(entries, nullptr);
  // With two exposures of which one lacks the entry, missing is 1: `need_all` gives null,
  // otherwise the set is made with one null entry in it. With both lacking it, missing equals the
  // size and either way gives null.
  if (need_all ? missing > 0 : missing == std::ssize(entries)) return std::shared_ptr<ExposureSet<Entry>>();
  return std::make_shared<ExposureSet<Entry>>(ExposureSetBase<Entry>(mode, std::move(entries)));
}

// A list shorter than the batch yields null for the frames past its end: with one entry, index 1
// fails 1 < 1. The index must not be negative.
template <typename T>
std::shared_ptr<T> EntryOrNull(const std::vector<std::shared_ptr<T>>& list, int32_t index) {
  return index < std::ssize(list) ? list[index] : nullptr;
}

// Called once per batch. Single buffers count as 0 or 1 however many frames of the batch they were
// sent for, while alias maps, pyramids and the like count their entries.
void CountOutputs(const FrontEndStatsResult& result, OutputFrameStats& stats) {
  // Counts the entries that are not null, so a list of four with one null gives 3.
  const auto count = [](const auto& list) { return static_cast<uint32_t>(list.size() - absl::c_count(list, nullptr)); };
  // Contrast and phase detection focus each deliver two buffers and count only when both are
  // there.
  const std::pair<OutputFrameStats::Counter, uint32_t> counts[] = {
      {OutputFrameStats::kAe, result.ae_stats != nullptr},
      {OutputFrameStats::kPreLscAe, result.pre_lsc_ae_stats != nullptr},
      {OutputFrameStats::kUae, result.uae_stats != nullptr},
      {OutputFrameStats::kAwb, result.awb_stats != nullptr},
      {OutputFrameStats::kLsc, result.lsc_stats != nullptr},
      {OutputFrameStats::kBilateralGrid, result.bilateral_grid_stats != nullptr},
      {OutputFrameStats::kMotion, result.motion_metering_stats != nullptr},
      {OutputFrameStats::kFlicker, result.flicker_stats != nullptr},
      {OutputFrameStats::kHistogram, count(result.histograms) > 0},
      {OutputFrameStats::kCdaf, result.cdaf_roi_stats != nullptr && result.cdaf_window_stats != nullptr},
      {OutputFrameStats::kPdaf, result.pdaf_full_frame_stats != nullptr && result.pdaf_window_stats != nullptr},
      {OutputFrameStats::kAlign, result.align_stats != nullptr},
      {OutputFrameStats::kAliasMap, count(result.alias_maps)},
      {OutputFrameStats::kGaussianPyramid, count(result.gaussian_pyramids)},
      {OutputFrameStats::kScaledRgbStats, result.scaled_rgb != nullptr},
      {OutputFrameStats::kScaledYuvStats, count(result.scaled_yuv) > 0},
      {OutputFrameStats::kCamDataDump, result.dump != nullptr},
  };
  for (const auto& [counter, number] : counts) stats.Add(counter, number);
}

}  // namespace

// A controller that cannot be had ends this with its error before a node exists. The calibration
// data is asked for by camera, the other two controllers are not.
StatusOr<std::shared_ptr<StatisticsNode>> StatisticsNode::Make(std::string_view name,
                                                               const DeviceContext& device_context,
                                                               std::shared_ptr<Allocator> allocator,
                                                               Size sensor_output_size, const CameraId& camera,
                                                               const Config& config) {
  const PerfTrace trace(0, "StatisticsNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.front_end, device_context.GetController<FrontEndStatsController>());
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller");
  ASSIGN_OR_RETURN(controllers.calibration_data, device_context.GetController<CalibrationDataController>(camera),
                   "Failed to get calibration data controller");
  return std::make_shared<StatisticsNode>(name, std::move(controllers), std::move(allocator), sensor_output_size,
                                          camera, config);
}

// The node must not run in parallel with itself, because a batch without white balance data falls
// back on the color correction that an earlier batch stored.
StatisticsNode::StatisticsNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
                               Size sensor_output_size, const CameraId& camera, const Config& config)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      config_(config),
      controllers_(std::move(controllers)),
      camera_(camera),
      sensor_output_size_(sensor_output_size),
      yuv_routing_(MakeYuvRouting(config)),
      front_end_event_log_enabled_(IsFrontEndEventLogEnabled()),
      tone_mapping_("tone_mapping", {.skip = config.batch_size,
                                     .offset = -kToneMappingLag * config.batch_size,
                                     .acceptable_slack = kToneMappingSlack * config.batch_size}),
      sensor_input_image_set_("sensor_input_image_set", FrameTypePattern::ForImageSet(config.exposure_mode),
                              FirstOfBatch(config.batch_size, /*asynchronous=*/true)),
      request_("request",
               MetadataAccessList({rezaz_vendor_tags::kAdaptiveStreamRequest, rezaz_vendor_tags::kMulticamState}),
               window_),
      role_("stats", camera, controllers_.power_throttle) {
  // The position in this list is the number of the scaler output. The loop reads one entry per
  // port, so the list must not be shorter than kMaxNumberOfYuvOutputPorts.
  constexpr YuvOutputUse kScalerUses[] = {YuvOutputUse::kFaceDetection, YuvOutputUse::kMesh, YuvOutputUse::kFeatures};
  for (int output = 0; output < kMaxNumberOfYuvOutputPorts; ++output) {
    // The use is captured by value, so the callback does not depend on the loop variable, whenever
    // it runs.
    general_scaler_output_sizes_[output].Compute(
        [this, use = kScalerUses[output]](Size target) { return GetScalerOutputSize(target, use); },
        target_yuv_output_size_);
  }
  // Comes last because it reads the configuration, the controllers and the YUV routing set above.
  DeclareGroup();
}

// Asks with the same routing that StartImpl puts into the requirements, so the ports declared here
// match the outputs that the front end context is set up with.
int StatisticsNode::GetYuvOutputIndex(YuvOutputUse use) const {
  const int index = controllers_.front_end->GetYuvOutputIndex(use, yuv_routing_);
  // The result indexes the port array and a bitset, so a value out of range has to stop the
  // process here.
  CHECK_LT(index, kMaxNumberOfYuvOutputPorts);
  return index;
}

void StatisticsNode::DeclareGroup() {
  // Five uses are spread over three ports, so some share one. A bit set twice is harmless, and a
  // port that no use maps to stays disabled.
  std::bitset<kMaxNumberOfYuvOutputPorts> yuv_ports_enabled;
  for (const YuvOutputUse use : {YuvOutputUse::kAutocal, YuvOutputUse::kFaceDetection, YuvOutputUse::kMesh,
                                 YuvOutputUse::kFeatures, YuvOutputUse::kFramework}) {
    yuv_ports_enabled[GetYuvOutputIndex(use)] = true;
  }
  // Bypassing in the configuration removes these ports for good. A bypass decided for a single
  // batch leaves them declared and merely skips the sends in ProduceMultiExposureStatsOutputs.
  const bool aligns = !config_.bypass_tnr_align_stats;
  AddInputGroup(EnabledInputs({{&tuning_point_set_, config_.tuning_input_enabled},
                               {&tone_mapping_, config_.tone_mapping_enabled},
                               {&ae_config_, config_.ae_config_enabled},
                               {&awb_config_, config_.awb_config_enabled},
                               {&awb_data_, config_.awb_data_enabled},
                               {&white_balance_config_, config_.white_balance_config_enabled},
                               {&sensor_properties_, config_.sensor_properties_enabled},
                               {&cdaf_config_, config_.cdaf_config_enabled},
                               {&pdaf_config_, config_.pdaf_config_enabled},
                               {&ae_data_},
                               {&lsc_tuning_, config_.lsc_tuning_enabled},
                               {&gp_scaler_request_, config_.gp_scaler_request_enabled},
                               {&sensor_input_image_set_},
                               {&dpm_mode_},
                               {&request_},
                               {&exposure_config_}}),
                EnabledOutputs({{&exposure_stats_},
                                {&motion_metering_stats_},
                                {&cdaf_roi_},
                                {&cdaf_window_},
                                {&pdaf_full_frame_},
                                {&pdaf_window_},
                                {&lsc_},
                                {&scaled_rgb_},
                                {&scaled_yuv_[0], yuv_ports_enabled[0]},
                                {&scaled_yuv_[1], yuv_ports_enabled[1]},
                                {&scaled_yuv_[2], yuv_ports_enabled[2]},
                                {&scaled_yuv_image_set_, config_.scaled_yuv_image_set_enabled},
                                {&alias_map_, aligns},
                                {&align_stats_, aligns},
                                {&gaussian_pyramid_set_, aligns},
                                {&drc_stats_set_, config_.drc_stats_enabled},
                                {&dump_data_, config_.dump_options.any()}}),
                kFrontEndScheduling);
}

// Passes the deferrable sizes on without reading them, so this call does not itself require them
// to be set.
std::unique_ptr<CropCoordinator> StatisticsNode::CreateCropCoordinator() {
  return controllers_.front_end->CreateCropCoordinator(sensor_output_size_, scaled_rgb_size_,
                                                       general_scaler_output_sizes_);
}

Status StatisticsNode::StartImpl() {
  // Whoever wires the graph must set these three before the start, and an unset one stops the
  // process. A missing sensor mode is reported as an ordinary error instead.
  CHECK(scaled_rgb_size_.HasValue()) << "scaled_rgb_size_ deferrable unset";
  CHECK(color_filter_arrangement_.HasValue()) << "Color filter arrangement deferrable unset";
  CHECK(target_yuv_output_size_.HasValue()) << "target_yuv_output_size_ deferrable unset";
  // Makes the counts that Flush logs begin with this start.
  output_frame_stats_.Clear();
  if (!sensor_mode_.HasValue()) return FailedPreconditionError("sensor mode information unavailable");
  const rezaz_api::SensorModeInfo& mode = sensor_mode_.Get();

  FrontEndStatsRequirements requirements;
  requirements.camera_id = camera_;
  requirements.sensor_mode = mode;
  requirements.security = config_.security;
  requirements.max_fps = GetMaxFps(mode);
  requirements.batch_size = config_.batch_size;
  requirements.bayer_size = sensor_output_size_;
  requirements.target_yuv_output_size = target_yuv_output_size_.Get();
  requirements.yuv_routing = yuv_routing_;
  requirements.color_filter_arrangement = color_filter_arrangement_.Get();
  requirements.bypass_tnr_align_stats = config_.bypass_tnr_align_stats;
  requirements.bayer_output_to_ipp = config_.bayer_output_to_ipp;
  // Needs both the configuration and a sensor mode with a phase detection output. The second half
  // is what allows pd to be dereferenced below.
  requirements.pd_enabled = config_.pdaf_enabled && mode.output.pd.has_value();
  if (front_end_event_log_enabled_) LOG(INFO) << "Sensor mode PD support = " << requirements.pd_enabled;
  if (requirements.pd_enabled) {
    requirements.pd_size = mode.output.pd->size;
    // Looks the calibration up by sensor mode, so it has to follow the assignment of
    // requirements.sensor_mode.
    AddPdafCalibration(requirements);
  }
  // On failure the member stays null and the role is not started. StopImpl copes with a null
  // context.
  ASSIGN_OR_RETURN(front_end_context_, controllers_.front_end->AcquireStatsContext(requirements));
  // The role gets a plain pointer to the context, which therefore has to outlive it until StopImpl
  // has stopped the role.
  role_.Start(front_end_context_.get(), GetAllocator().get());
  return OkStatus();
}

// No controller of this program reads the gain maps, so the warnings mean nothing for the picture.
void StatisticsNode::AddPdafCalibration(FrontEndStatsRequirements& requirements) const {
  // Each failure in here ends in a warning and a start without gain maps, never in an error for
  // the caller.
  const StatusOr<std::vector<PdafCalibration>> entries = controllers_.calibration_data->GetPdafCalibration();
  if (!entries.ok() || entries->empty()) {
    LOG(WARNING) << "Failed to get pdaf calibration data";
  } else if (const PdafCalibration* entry = FindPdafCalibration(*entries, requirements.sensor_mode); entry == nullptr) {
    LOG(WARNING) << "No PDAF calibration data with type: "
                 << static_cast<uint32_t>(GetPdafCalibrationType(requirements.sensor_mode));
  } else if (!entry->right_gain_map.empty()) {
    // Both maps are set together. An entry whose right map is empty leaves both as they were,
    // without a warning.
    requirements.pd_left_gain_map = entry->left_gain_map;
    requirements.pd_right_gain_map = entry->right_gain_map;
  }
}

Status StatisticsNode::StopImpl() {
  // The context is null when the node was never started or the start failed. A failed notification
  // does not cut the stop short: the remaining steps still run.
  const Status notified = front_end_context_ != nullptr ? front_end_context_->NotifyGraphStop() : OkStatus();
  // Must come before the reset below, since the role was started with a plain pointer to the
  // context.
  const Status stopped = role_.Stop();
  front_end_context_.reset();
  // Otherwise the first batches after a restart could be given the color correction of the
  // previous run.
  last_valid_ccm_ = {};
  // When both steps fail, the error of the notification is the one returned.
  return notified.ok() ? stopped : notified;
}

// Resets nothing but the counters. The last color correction survives a flush and serves until new
// white balance data arrives.
void StatisticsNode::Flush(const FlushMarks&) {
  LOG(INFO) << "Statistics output frame stats (ignores fence-signaled drops): " << output_frame_stats_;
  // Each log line thus covers the time since the previous flush or the start.
  output_frame_stats_.Clear();
}

Status StatisticsNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, dpm_mode_);
  UseMulticamStateOfRequest(run, request_);
  // A lost tuning point counts as a drop only where it was expected and alignment is on. Without
  // alignment the batch goes ahead without it.
  const bool tuning_dropped =
      config_.tuning_input_enabled && !config_.bypass_tnr_align_stats && run.Get(tuning_point_set_) == nullptr;
  const bool request_dropped = run.Get(request_) == nullptr;
  const bool image_dropped = run.Get(sensor_input_image_set_) == nullptr;
  if (front_end_event_log_enabled_) {
    LOG(INFO) << GetInstanceName() << ", tuning point drop: " << tuning_dropped
              << ", frame number: " << run.frame_number() << ", tuning input enabled: " << config_.tuning_input_enabled
              << ", bypass tnr align stats: " << config_.bypass_tnr_align_stats
              << ", is request frame drop: " << request_dropped << ", is sensor image frame drop: " << image_dropped;
  }

  // Stays false when the callback below does not run as well as when it fails, so both cases are
  // counted as dropped.
  bool measured = false;
  // One missing input out of the three marks the whole window as dropped, not just the frame that
  // lacks it.
  const Status finished = role_.RunWindow(run, dpm_mode_, tuning_dropped || request_dropped || image_dropped, [&] {
    const Status status = ProcessBatch(run);
    measured = status.ok();
    // NotFound stands for a configuration that came too late. It costs this batch its outputs but
    // is turned into OK below, so that the caller does not see an error; other codes are passed
    // on.
    if (status.code() != StatusCode::kNotFound) return status;
    performance_analyzer().RecordLateConfiguration(camera_.GetVorivuCameraHalIdDeprecated(), run.frame_number(),
                                                   LateConfigurationStage::kStatistics, 0);
    LOG(WARNING) << GetInstanceName() << " producing a frame drop for frame " << run.frame_number()
                 << " due to late configuration:" << status;
    return OkStatus();
  });
  output_frame_stats_.Add(OutputFrameStats::kProcessInputCount);
  // Counts frames, while kProcessInputCount goes up by one per call: a lost batch of 4 adds 4 here
  // and 1 there. A late configuration is included, although its status is OK.
  if (!measured) output_frame_stats_.Add(OutputFrameStats::kDroppedAllOutputs, run.batch_size());
  return finished;
}

Status StatisticsNode::ProcessBatch(NodeRun& run) {
  // The frame is dereferenced unchecked, so the caller must have ruled out a dropped image.
  // Differing numbers are merely logged, and the frame number of the run is the one used from here
  // on.
  const int64_t sensor_frame_number = run.GetFrame(sensor_input_image_set_)->GetAbsoluteFrameNumber();
  if (sensor_frame_number != run.frame_number()) {
    LOG(WARNING) << "DPM & sensor frame numbers don't match: " << run.frame_number() << ", and " << sensor_frame_number
                 << " respectively";
  }
  ASSIGN_OR_RETURN(const Inputs inputs, GetControllerInputsStats(run));
  // One result per exposure, in the order of the inputs, which ProduceMultiExposureStatsOutputs
  // relies on when it pairs them by index.
  Results results(inputs.size());
  // The first result carries the dump for the whole batch. Its pointer stays null when no dump
  // option is set, and that is what is tested before ProduceDump.
  if (config_.dump_options.any()) results[0].dump = std::make_shared<CamDataDump>();
  results[0].dump_options = config_.dump_options;
  // An error leaves here before the window is reported as programmed and before any output is
  // sent.
  RETURN_IF_ERROR(
      front_end_context_->Process(*GetAllocator(), inputs, run.frame_number(), results, performance_analyzer()));
  role_.OnWindowProgrammed();

  // The frames of a batch share one measurement: with a batch size of 4 the same buffers go out
  // four times, under index 0 to 3. These outputs come from the first exposure alone.
  for (int32_t index = 0; index < run.batch_size(); ++index) ProduceStatsOutputs(run, results[0], index);
  ProduceMultiExposureStatsOutputs(run, inputs, results);
  if (results[0].dump != nullptr) ProduceDump(run, results[0]);
  // Only the first exposure is counted, so two exposures do not double the numbers.
  CountOutputs(results[0], output_frame_stats_);
  return OkStatus();
}

// Aborted when the sensor has given the batch up, which it has reported itself.
auto StatisticsNode::GetControllerInputsStats(const NodeRun& run) -> StatusOr<Inputs> {
  const PerfTrace trace(kTraceLevel, "GetControllerInputsStats");
  const RawImageSet* const sensor_images = run.Get(sensor_input_image_set_);
  if (sensor_images == nullptr) return AbortedError("Sensor image input is dropped.");
  const SensorProperties* const properties = run.Get(sensor_properties_);
  // Fatal for the batch only when the input is enabled. If it is disabled, null is normal and the
  // exposure values are left out further down.
  if (config_.sensor_properties_enabled && properties == nullptr) {
    return AbortedError(
        "SensorPerFrameProperties payload is missing! Digital gain will not be properly set without this.");
  }

  // Collects what the exposures have in common. It is copied once per exposure below, so shared
  // values must be filled in before that point.
  FrontEndControllerInputs common;
  const RequestPayload* const request = run.Get(request_);
  // It stands for the framework's buffer, which only a request for that stream brings.
  if (request != nullptr && request->requested_output_streams().contains(config_.framework_yuv_output))
    common.framework_request_id = static_cast<int32_t>(request->request_id());
  // Holds when the streams to bypass are known and the request asks for no stream outside them.
  const bool only_bypassing_streams =
      bypass_stream_ids_.HasValue() && AreAllRequestedStreamsIn(request, bypass_stream_ids_.Get());
  // Three reasons, each enough alone: throttling, the configuration, or a request for bypassing
  // streams only. The exemption of the first window applies to the third and not to the other two.
  common.bypass_tnr_align_stats =
      role_.power_mode().IsBypassed(ThrottleFeature::kIppGaussianPyramid, run.frame_number(), nullptr,
                                    run.Get(exposure_config_)) ||
      config_.bypass_tnr_align_stats || (only_bypassing_streams && !role_.IsFirstWindow());
  // The first window is kept out of power saving even when throttling asks for it.
  common.front_end_power_save = role_.IsPowerSaveThrottled(request, run.frame_number()) && !role_.IsFirstWindow();
  // The sideband of the primary exposure stands for the whole set. ChooseGpInput reads the crop
  // region from it, so this must be set earlier.
  common.sensor_image_sideband = sensor_images->GetPrimaryExposure()->GetSideband();
  common.scaled_rgb_size = scaled_rgb_size_.Get();
  common.tuning_enabled = config_.tuning_input_enabled;
  ReadConfigurations(run, common);
  RETURN_IF_ERROR(ReadColorCorrection(run, common));
  RETURN_IF_ERROR(ChooseGpInput(run, common));

  Inputs inputs(GetExposureCount(config_.exposure_mode), common);
  // The set can be null here when tuning is off or alignment is bypassed by the configuration,
  // because ProcessInput does not treat that as a drop.
  RETURN_IF_ERROR(AddTuningPoints(run.Get(tuning_point_set_), inputs));
  // Null can only mean a disabled input at this point, since the enabled case has returned above.
  // Targets, exposure times and gains then keep their defaults.
  if (properties == nullptr) return inputs;
  for (size_t exposure = 0; exposure < inputs.size(); ++exposure) {
    FrontEndControllerInputs& input = inputs[exposure];
    const SensorExposure sensor = GetSensorExposure(*properties, config_.exposure_mode, exposure);
    input.target = GetSensorTarget(*properties);
    input.exposure_time = sensor.exposure_time;
    input.isp_gain = static_cast<float>(sensor.isp_gain);
    // The exposure time in milliseconds times the three gains. 10 ms with an analog gain of 2, a
    // digital gain of 1.5 and an ISP gain of 1.2 gives 20, then 30, then 36. The product is formed
    // in double and narrowed once at the end.
    input.total_exposure_ms = static_cast<float>(
        sensor.isp_gain * (sensor.digital_gain * (sensor.analog_gain * ToDoubleMilliseconds(sensor.exposure_time))));
  }
  return inputs;
}

// What is missing is not measured. That is usual after a flush, and no fault of this node.
void StatisticsNode::ReadConfigurations(const NodeRun& run, FrontEndControllerInputs& inputs) const {
  // Handed on just for the DRC statistics. The power mode check reads the same port whether they
  // are enabled or not.
  if (config_.drc_stats_enabled) inputs.exposure_config = run.GetShared(exposure_config_);
  inputs.ae_config = run.GetShared(ae_config_);
  inputs.awb_config = run.GetShared(awb_config_);
  inputs.cdaf_config = run.GetShared(cdaf_config_);
  inputs.pdaf_config = run.GetShared(pdaf_config_);
  inputs.lsc_tuning = run.GetShared(lsc_tuning_);
  inputs.tone_mapping = run.GetShared(tone_mapping_);
  if (const WhiteBalanceConfig* gains = run.Get(white_balance_config_)) inputs.white_balance_config = *gains;
  // The payload can arrive without its zova part, and the two viewfinder values then keep their
  // defaults.
  if (const AeFrameData* ae = run.Get(ae_data_); ae != nullptr && ae->zova != nullptr) {
    inputs.viewfinder_short_tet = ae->zova->viewfinder_short_tet;
    inputs.viewfinder_long_tet = ae->zova->viewfinder_long_tet;
  }

  // A null port switches a row off. Tone mapping comes from 4 batches earlier, so with a batch
  // size of 2 the frames 0 to 7 have no source yet and a message makes sense from frame 8 on.
  const std::pair<const InputPort*, std::string_view> messages[] = {
      {config_.drc_stats_enabled ? &exposure_config_ : nullptr, "ExposureConfig payload is dropped."},
      {&ae_config_, "AeStatsConfig payload is dropped."},
      {&awb_config_, "AwbStatsConfig payload is dropped."},
      {&awb_data_, "AwbFrameData payload is dropped; reusing the last valid CCM parameters"},
      {&white_balance_config_, "WhiteBalanceConfig payload is dropped."},
      {&cdaf_config_, "CdafStatsConfigV1 payload is missing."},
      {&pdaf_config_, "PdafStatsConfig payload is missing."},
      {&lsc_tuning_, "Lsc tuning payload is missing!"},
      {run.frame_number() >= kToneMappingLag * config_.batch_size ? &tone_mapping_ : nullptr,
       "LocalToneMappingDataV1 payload is dropped."},
      {&gp_scaler_request_, "ScalerRequest payload is missing."},
      {&tuning_point_set_, "TuningPoint payload is missing."},
  };
  for (const auto& [port, message] : messages) {
    const Frame* const frame = port != nullptr ? run.GetFrame(*port) : nullptr;
    // Needs a frame that is there but unusable; a port without a frame is passed over in silence.
    // The rate limit belongs to this statement, so the rows share it and one drop can hide the
    // message of another.
    if (frame != nullptr && !frame->IsUsable()) LOG_EVERY_N_SEC(INFO, 1) << message;
  }
}

Status StatisticsNode::ReadColorCorrection(const NodeRun& run, FrontEndControllerInputs& inputs) {
  // Leaves inputs.color_correction at its default, since no white balance data will ever come.
  if (!config_.awb_data_enabled) return OkStatus();
  if (const AwbFrameData* awb = run.Get(awb_data_)) {
    rezaz_api::ColorCorrectionTransformParams ccm = awb->GetColorCorrectionTransform();
    if (ccm.color_space > kSrgb) {
      // A failed conversion returns before the stored matrix is touched, so the previous one
      // remains for later batches.
      ASSIGN_OR_RETURN(ccm, ConvertColorSpaceType(ccm, kSrgb), "Failed to convert CCM to sRGB");
    }
    // Stored after the conversion, so that a reused matrix is not converted again.
    last_valid_ccm_ = ccm;
  }
  // If batch 5 brought data and batch 6 did not, batch 6 gets the matrix of batch 5. Before the
  // first data after a start this is the default value.
  inputs.color_correction = last_valid_ccm_;
  return OkStatus();
}

Status StatisticsNode::ChooseGpInput(const NodeRun& run, FrontEndControllerInputs& inputs) const {
  // A size fixed for the node takes precedence over the one in the scaler request.
  if (gp_input_size_.HasValue()) inputs.gp_input_size = gp_input_size_.Get();
  const std::optional<NormalizedCrop>& sensor_crop = inputs.sensor_image_sideband.crop_region;
  if (!config_.gp_scaler_request_enabled || crop_calculator_ == nullptr || !sensor_crop.has_value()) {
    // Without a request, a calculator or a sensor crop there is nothing to compute from, so the
    // region is the full sensor output: 4000 by 3000 gives a rectangle from 0, 0 with that size.
    inputs.gp_input_region = Rect(0, 0, sensor_output_size_.width, sensor_output_size_.height);
    return OkStatus();
  }
  const ScalerRequest* const request = run.Get(gp_scaler_request_);
  // The request was expected but is missing. The region keeps its default and the batch goes on.
  if (request == nullptr) return OkStatus();
  if (!inputs.gp_input_size.has_value()) {
    // The size can come from the first requested output and no other. If that is absent, the
    // region is left unset as well.
    if (request->requested_outputs.empty() || !request->requested_outputs[0].has_value()) return OkStatus();
    inputs.gp_input_size = request->requested_outputs[0]->size;
  }
  // The size is certain to be set here, either by the node or by the block above, so it can be
  // dereferenced.
  ASSIGN_OR_RETURN(inputs.gp_input_region,
                   crop_calculator_->Calculate(run.frame_number(), sensor_output_size_, *sensor_crop,
                                               *inputs.gp_input_size, request->crop),
                   "Failed to calculate GP input ROI");
  return OkStatus();
}

void StatisticsNode::ProduceStatsOutputs(NodeRun& run, const FrontEndStatsResult& result, int32_t index) {
  const PerfTrace trace(kTraceLevel, "ProduceStatsOutputs");
  run.Send(motion_metering_stats_, result.motion_metering_stats, index);
  run.Send(pdaf_full_frame_, result.pdaf_full_frame_stats, index);
  run.Send(pdaf_window_, result.pdaf_window_stats, index);
  run.Send(lsc_, result.lsc_stats, index);
  run.Send(scaled_rgb_, result.scaled_rgb, index);
  // Holds back the separate YUV ports when neither the scaled output nor a framework stream is
  // configured. The YUV image set is sent elsewhere and does not depend on this.
  if (!config_.fe_scaled_yuv_enabled && config_.framework_yuv_output == -1) return;
  for (int output = 0; output < kMaxNumberOfYuvOutputPorts; ++output) {
    run.Send(scaled_yuv_[output], result.scaled_yuv[output], index);
  }
}

void StatisticsNode::ProduceMultiExposureStatsOutputs(NodeRun& run, const Inputs& inputs, const Results& results) {
  const PerfTrace trace(kTraceLevel, "ProduceMultiExposureStatsOutputs");
  const rezaz_api::ExposureMode mode = config_.exposure_mode;
  absl::InlinedVector<std::shared_ptr<ExposureStatisticsSource>, 2> exposures;
  for (size_t exposure = 0; exposure < results.size(); ++exposure) {
    // Pairs settings and measurements by index, so inputs and results must have the same length
    // and order.
    exposures.push_back(std::make_shared<FrontEndExposureStatistics>(inputs[exposure], results[exposure]));
  }
  // Built once and shared by the frames of the batch, like the sets below.
  const auto exposure_stats = std::make_shared<ExposureStats>(ExposureSetBase(mode, std::move(exposures)));
  const auto cdaf_roi = Collect(mode, results, /*need_all=*/false, &FrontEndStatsResult::cdaf_roi_stats);
  const auto cdaf_window = Collect(mode, results, /*need_all=*/false, &FrontEndStatsResult::cdaf_window_stats);
  std::shared_ptr<ImageSet> yuv_images;
  if (config_.scaled_yuv_image_set_enabled) {
    const int output = GetYuvOutputIndex(YuvOutputUse::kFaceDetection);
    // The consumer gets the images of all exposures or none: one missing image makes the whole set
    // null.
    yuv_images =
        Collect(mode, results, /*need_all=*/true, [&](const auto& result) { return result.scaled_yuv[output]; });
    if (yuv_images == nullptr) LOG_EVERY_N_SEC(WARNING, 1) << "produce frame drop due to null scaled yuv image output";
  }

  for (int32_t index = 0; index < run.batch_size(); ++index) {
    run.Send(exposure_stats_, exposure_stats, index);
    // The pointer is checked first because it is wrapped in a structure together with the
    // settings, and the structure would hide that the statistics are null.
    if (cdaf_roi != nullptr) run.Send(cdaf_roi_, CdafRoiStatsSet{inputs[0].cdaf_config, cdaf_roi}, index);
    run.Send(cdaf_window_, cdaf_window, index);
    run.Send(scaled_yuv_image_set_, yuv_images, index);
    if (inputs[0].bypass_tnr_align_stats) continue;  // though the first frame of a stream is measured anyway
    // Alias maps come one per frame and from the first exposure, whereas the align statistics
    // below are one object for the whole batch.
    run.Send(alias_map_, EntryOrNull(results[0].alias_maps, index), index);
    run.Send(align_stats_, results[0].align_stats, index);
    // Built anew for each frame because the pyramids are listed by frame. For index 1 of two
    // exposures it gathers the second pyramid of both, and a null entry marks an exposure without
    // one.
    run.Send(gaussian_pyramid_set_,
             Collect(mode, results, /*need_all=*/false,
                     [&](const auto& result) { return EntryOrNull(result.gaussian_pyramids, index); }),
             index);
  }
}

// The caller must have checked that result.dump is set. Images are appended to the object that the
// front end context was given, so entries already in it are kept.
void StatisticsNode::ProduceDump(NodeRun& run, const FrontEndStatsResult& result) {
  std::vector<ImageDumpEntry>& images = result.dump->image_dumps;
  if (config_.dump_options.yuv && result.scaled_rgb != nullptr) {
    images.push_back(
        {MakeDumpName(camera_, "stats_scaled_rgb_output", run.frame_number()) + ".rgb", result.scaled_rgb, true});
  }
  for (int output = 0; output < kMaxNumberOfYuvOutputPorts && config_.dump_options.yuv; ++output) {
    // An output is dumped only if it has an image and its port is enabled.
    if (result.scaled_yuv[output] == nullptr || !ProxyOf(this, scaled_yuv_[output]).enabled()) continue;
    images.push_back(
        {fmt::format("{}_index_{}.yuv", MakeDumpName(camera_, "stats_scaled_yuv_output", run.frame_number()), output),
         result.scaled_yuv[output], true});
  }
  // Sent once per batch, without a frame index, and not at all when nothing was collected.
  if (!result.dump->IsEmpty()) run.Send(dump_data_, result.dump);
}

}  // namespace rezaz
