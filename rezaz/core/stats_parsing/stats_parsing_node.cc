#include "rezaz/core/stats_parsing/stats_parsing_node.h"

#include <utility>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/z3a_parser/z3a_parser_controller.h"
#include "rezaz/core/node_utils/gather_window.h"
#include "rezaz/core/node_utils/shutter_times.h"
#include "rezaz/core/node_utils/three_a_inputs.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"

namespace rezaz {
namespace {

constexpr std::string_view kAwbGroup = "awb_input_group";
constexpr std::string_view kAeGroup = "ae_input_group";
constexpr std::string_view kFlickerGroup = "flicker_input_group";

}  // namespace

StatusOr<std::shared_ptr<StatsParsingNode>> StatsParsingNode::Make(std::string_view name,
                                                                   const DeviceContext& device_context,
                                                                   std::shared_ptr<Allocator> allocator,
                                                                   const StatsParsingNodeOptions& options,
                                                                   const CameraId& camera_id) {
  const PerfTrace trace(0, "StatsParsingNode::Make");
  CHECK(allocator != nullptr);
  ASSIGN_OR_RETURN(auto parser_controller, device_context.GetController<Z3aParserController>(),
                   "Failed to get Z3aParserController from device_context.");
  ASSIGN_OR_RETURN(const auto exposure, device_context.GetController<AutoExposureController>(),
                   name << " failed to get AutoExposureController from device_context.");
  return std::make_shared<StatsParsingNode>(
      name, std::move(allocator), options,
      MakeAeWindowConfig(*exposure, camera_id, options.decimation, options.stats_delay), std::move(parser_controller),
      camera_id);
}

StatsParsingNode::StatsParsingNode(std::string_view name, std::shared_ptr<Allocator> allocator,
                                   const StatsParsingNodeOptions& options, const ThreeAInputWindowConfig& ae_window,
                                   std::shared_ptr<Z3aParserController> parser_controller, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator), {.should_start_first = true}),
      options_(options),
      frame_window_{.period = options.decimation, .delay = options.stats_delay},
      camera_id_(camera_id.GetVorivuCameraHalIdDeprecated()),
      z3a_parser_controller_(std::move(parser_controller)),
      awb_request_("awb_request", {.skip = options.decimation}),
      awb_throttle_control_("awb_throttle_control", {.skip = options.decimation}),
      awb_exposure_stats_("awb_exposure_stats", MakeDelayedWindowParams(frame_window_)),
      awb_face_detection_("awb_face_detection", MakeDoubledWindowParams(frame_window_)),
      ae_data_for_awb_(
          "ae_data_for_awb",
          {.skip = options.decimation, .acceptable_slack = options.ae_data_for_awb_strict ? 0 : options.decimation}),
      awb_parsing_param_input_("awb_parsing_param_input",
                               {.skip = options.decimation, .acceptable_slack = WindowParams::kAlwaysReady}),
      ae_request_("ae_request", {.skip = options.decimation}),
      ae_throttle_control_("ae_throttle_control", {.skip = options.decimation}),
      ae_exposure_stats_("ae_exposure_stats", MakeDelayedWindowParams(ae_window)),
      motion_stats_("motion_stats", MakeDelayedWindowParams(ae_window)),
      ae_sensor_properties_("ae_sensor_properties", MakeDelayedWindowParams(ae_window)),
      ae_shutter_notification_("ae_shutter_notification", MakeDelayedWindowParams(ae_window)),
      ae_face_detection_("ae_face_detection", MakeDoubledWindowParams(ae_window)),
      crop_roi_("crop_roi", MakeSlidingWindowParams(ae_window)),
      crop_roi_tracked_("crop_roi_tracked", MakeSlidingWindowParams(ae_window)),
      parsed_ae_feedback_input_("parsed_ae_feedback_input", {.skip = options.decimation, .offset = -1}),
      eis_crop_roi_with_margin_("eis_crop_roi_with_margin", MakeSlidingWindowParams(ae_window)),
      flicker_request_("flicker_request", {.skip = options.decimation}),
      flicker_exposure_stats_("flicker_exposure_stats", MakeDelayedWindowParams(frame_window_)),
      flicker_sensor_properties_("flicker_sensor_properties", MakeDelayedWindowParams(frame_window_)),
      flicker_shutter_notification_("flicker_shutter_notification", MakeDelayedWindowParams(frame_window_)),
      ae_work_buffer_(std::make_unique<AeStatsWorkRecord>()) {
  AddInputGroups();
}

StatsParsingNode::~StatsParsingNode() = default;

void StatsParsingNode::AddInputGroups() {
  const auto threads = [&](bool realtime) {
    return ThreadConfig{realtime ? Priority::kRealtime : Priority::kHigh, options_.cpu_affinity};
  };
  AddNamedInputGroup(kAwbGroup,
                     EnabledInputs({{&awb_request_},
                                    {&awb_throttle_control_},
                                    {&awb_parsing_param_input_},
                                    {&awb_exposure_stats_, options_.enable_awb_exposure_stats},
                                    {&awb_face_detection_, options_.enable_face_detection},
                                    {&ae_data_for_awb_, options_.enable_ae_data_for_awb}}),
                     {&awb_parsed_output_},
                     {.thread_config = threads(options_.awb_realtime),
                      .push_mode = options_.awb_realtime ? PushToQueueMode::kWakeThread : PushToQueueMode::kNormal});
  AddNamedInputGroup(kAeGroup,
                     EnabledInputs({{&ae_request_},
                                    {&ae_sensor_properties_},
                                    {&crop_roi_tracked_},
                                    {&crop_roi_},
                                    {&ae_throttle_control_},
                                    {&parsed_ae_feedback_input_},
                                    {&eis_crop_roi_with_margin_},
                                    {&ae_exposure_stats_, options_.enable_ae_exposure_stats},
                                    {&motion_stats_, options_.enable_motion_stats},
                                    {&ae_shutter_notification_, options_.enable_ae_shutter_notification},
                                    {&ae_face_detection_, options_.enable_face_detection}}),
                     {&ae_parsed_output_}, {threads(options_.ae_realtime)});
  if (!options_.enable_flicker) return;
  AddNamedInputGroup(
      kFlickerGroup,
      {&flicker_request_, &flicker_exposure_stats_, &flicker_sensor_properties_, &flicker_shutter_notification_},
      {&flicker_parsed_output_}, {threads(/*realtime=*/false)});
}

Status StatsParsingNode::StartImpl() {
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode";
  awb_input_parser_ = z3a_parser_controller_->CreateAwbInputParser();
  ae_input_parser_ = z3a_parser_controller_->CreateAeInputParser(ae_work_buffer_.get());
  flicker_input_parser_ = z3a_parser_controller_->CreateFlickerInputParser();
  return OkStatus();
}

Status StatsParsingNode::StopImpl() {
  awb_input_parser_.reset();
  ae_input_parser_.reset();
  flicker_input_parser_.reset();
  return OkStatus();
}

Status StatsParsingNode::ProcessInput(const InputFrameMap& inputs) {
  const auto process = [&](const InputPort& request, Status (StatsParsingNode::*parse)(NodeRun&)) {
    NodeRun run(*this, inputs, request);
    return run.GetFrame(request)->IsUsable() ? run.Finish((this->*parse)(run)) : run.Finish();
  };
  if (inputs.input_group_name == kAeGroup) return process(ae_request_, &StatsParsingNode::ParseForAe);
  if (inputs.input_group_name == kAwbGroup) return process(awb_request_, &StatsParsingNode::ParseForAwb);
  if (inputs.input_group_name == kFlickerGroup) return process(flicker_request_, &StatsParsingNode::ParseForFlicker);
  return InternalErrorBuilder() << "Unexpected input group name: " << inputs.input_group_name;
}

Status StatsParsingNode::ParseForAwb(NodeRun& run) {
  AwbParserInput input = {run.Get(awb_request_)->ToInputHead(camera_id_, run.Get(awb_throttle_control_))};
  const Frame* const stats_frame = run.GetFrame(awb_exposure_stats_);
  input.stats_frame_number = stats_frame != nullptr ? stats_frame->GetAbsoluteFrameNumber() : run.frame_number();
  input.stats = CopyBundledPayloads(run.Get(awb_exposure_stats_));
  input.face_detection = run.GetShared(awb_face_detection_);

  AwbParseOptions options = {.region_mode = options_.parse_mode,
                             .sensor_mode = &sensor_mode_.Get(),
                             .multi_exposure = options_.awb_parse_flag,
                             .tracking_frame = MakeStatsGridRoi(options_.stats_image_size).rect};
  if (const AwbParsingParams* const periods = run.Get(awb_parsing_param_input_)) options.grid_parse_periods = *periods;

  ASSIGN_OR_RETURN(const auto parsed, awb_input_parser_->Parse(input, options, GetAllocator().get()));
  run.SendToBatch(awb_parsed_output_, parsed);
  return OkStatus();
}

Status StatsParsingNode::ParseForAe(NodeRun& run) {
  using Record = AeSynchronizedInputs;
  const AeRequest& request = *run.Get(ae_request_);
  AeParserInput input = {request.ToInputHead(camera_id_, run.Get(ae_throttle_control_)), &request.regions,
                         request.fps_range_changed};
  input.synchronized_inputs =
      GatherWindow<Record>(
          run, ae_sensor_properties_, From(ae_sensor_properties_, &Record::sensor_properties),
          From(ae_exposure_stats_,
               [](Record& record, const ExposureStats& stats) { record.exposure_stats = CopyBundledPayloads(&stats); }),
          From(motion_stats_, &Record::motion_stats), From(ae_shutter_notification_, AddShutterTimes()),
          From(ae_face_detection_, &Record::face_detection),
          From(crop_roi_, [](Record& record, const CropRoi& crop) { record.crop_roi = crop.rect; }),
          From(eis_crop_roi_with_margin_,
               [](Record& record, const CropRoi& crop) { record.eis_crop_roi_with_margin = crop.rect; }))
          .frames;

  const AeParseContext context = {&sensor_mode_.Get(), options_.stats_image_size, options_.parse_mode,
                                  options_.cap_ae_crop_window_at_high_zoom_level};
  ASSIGN_OR_RETURN(const auto parsed, ae_input_parser_->Parse(input, context));
  run.SendToBatch(ae_parsed_output_, parsed);
  return OkStatus();
}

// Without flicker statistics there is nothing to parse, as before the first frame and while exposure asks for none.
Status StatsParsingNode::ParseForFlicker(NodeRun& run) {
  struct {
    std::optional<int64_t> soe_timestamp;
  } times;
  if (const ShutterNotification* const shutter = run.Get(flicker_shutter_notification_)) {
    AddShutterTimes()(times, *shutter, *run.GetFrame(flicker_shutter_notification_));
  }
  const FlickerParserInput input = {.sensor_properties = run.GetShared(flicker_sensor_properties_),
                                    .stats = CopyBundledPayloads(run.Get(flicker_exposure_stats_)),
                                    .timestamp = static_cast<uint64_t>(times.soe_timestamp.value_or(0))};
  run.SendToBatch(flicker_parsed_output_,
                  flicker_input_parser_->Parse(input, options_.flicker_parser_value).value_or(nullptr));
  return OkStatus();
}

}  // namespace rezaz
