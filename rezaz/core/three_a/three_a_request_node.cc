/*
 * Turns each camera request into the messages that the 3A consumers read, and gathers detection
 * and segmentation results that belong to the same frame. ProcessInput chooses between two
 * independent input groups by name. For a request, the power mode is updated first, then come the
 * common head, the data space and the crops, which go out to the whole batch; the throttle
 * decision is last. The power mode, the last frame rate range and the throttler carry state from
 * frame to frame, so requests must be worked off one after the other. Stopping clears what one
 * session must not hand to the next.
 */
#include "rezaz/core/three_a/three_a_request_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/data_types/segmentation_mask.h"
#include "rezaz/core/multicam/multicam_routing_utils.h"
#include "rezaz/core/three_a/request_regions.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/tuning/tuning_utils.h"

namespace rezaz {
namespace {

using rezaz_api::StreamMode;

constexpr Property<int32_t> kStreamModeOverride{"vendor.camera.debug.3a_stream_mode_override", -1,
                                                "0 to 6: the stream mode that 3A is told for every request"};

// The groups are registered under these names, and ProcessInput tells its inputs apart by them.
constexpr std::string_view kRequestGroup = "request";
constexpr std::string_view kAlignmentGroup = "fd_segmentation_frame_alignment";
constexpr uint8_t kRequestMetric = 9;

std::optional<StreamMode> ReadStreamModeOverride() {
  const int32_t value = kStreamModeOverride.Get();
  // Checked before the cast, so that the result is a real mode. The default of -1 and anything
  // above kRawish mean no override.
  if (value < 0 || value > static_cast<int32_t>(StreamMode::kRawish)) return std::nullopt;
  return static_cast<StreamMode>(value);
}

// Of the three uses in the mask the encoder must be the only one: encoder with display fails,
// while encoder with some use outside the mask passes. A null stream, as for an unknown id, counts
// as no.
bool IsForEncoderAlone(const StreamInfo* stream) {
  constexpr uint64_t kUsers = kUsageVideoEncoder | kUsageGpuTexture | kUsageDisplay;
  return stream != nullptr && (stream->usage & kUsers) == kUsageVideoEncoder;
}

}  // namespace

// A missing tuning controller or missing characteristics make this fail with an error, while a
// missing throttle controller is accepted.
StatusOr<std::shared_ptr<ThreeARequestNode>> ThreeARequestNode::Make(std::string_view name,
                                                                     const DeviceContext& device_context,
                                                                     const InputSpec& spec,
                                                                     GraphConfiguration graph_configuration,
                                                                     const CameraId& camera_id) {
  const PerfTrace trace(0, "ThreeARequestNode::Make");
  ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>(),
                   "Failed to create ThreeARequestNode ["
                       << name << "]: failed to get ModelSpecificDataController from device_context.");
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics, model_data->GetCameraCharacteristics(camera_id),
                   "Failed to create ThreeARequestNode [" << name << "]: failed to get camera characteristics.");
  CHECK(camera_characteristics != nullptr)
      << "Failed to create ThreeARequestNode [" << name << "]: null camera_characteristics";

  // Any error becomes a null pointer, on which the constructor tells the throttler that there is
  // no power throttle.
  auto throttle = device_context.GetController<PowerThrottleController>().value_or(nullptr);
  if (throttle != nullptr) {
    LOG(VERBOSE) << name << " using power throttle controller: " << throttle->GetName();
  } else {
    LOG(VERBOSE) << name << " no power throttle controller available on this device";
  }
  return std::make_shared<ThreeARequestNode>(name, spec, std::move(graph_configuration), camera_id,
                                             camera_characteristics->sensor.info.active_array_size,
                                             std::move(throttle));
}

// The offsets make the feedback inputs look back by whole batches. With a batch of 2 and a delay
// of 3, frame 20 takes the sensor properties of frame 20 - 2 * 3 = 14 and the crop of frame 20 - 2
// * 4 = 12, the latter with a slack of 6 frames. One instance is not run in parallel with itself,
// since frames build on the state of earlier ones. The throttler is built on current_power_mode_,
// which therefore has to be updated before the throttler is asked.
ThreeARequestNode::ThreeARequestNode(std::string_view name, const InputSpec& spec,
                                     GraphConfiguration graph_configuration, const CameraId& camera_id,
                                     const Rect& active_array,
                                     std::shared_ptr<PowerThrottleController> power_throttle_controller)
    : Node(name, /*instance_parallelizable=*/false, {.should_start_first = true}),
      input_spec_(spec),
      graph_configuration_(std::move(graph_configuration)),
      active_array_(active_array),
      stream_mode_override_(ReadStreamModeOverride()),
      enable_color_space_logs_(kEnableColorSpaceLogs.Get()),
      // All tags: the settings go on to the algorithms, which do not say what they read. And as they were sent: this is
      // the first node to get a request, which until it is exposed may still take the zoom of the next one.
      request_("request", MetadataAccessList(), {.skip = spec.batch_size}, /*skips_request_reprocessing=*/true),
      power_mode_("power_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()),
                  {.skip = spec.batch_size}),
      crop_roi_input_("crop_roi", {.skip = spec.batch_size,
                                   .offset = -spec.batch_size * (spec.sensor_pipeline_delay + 1),
                                   .acceptable_slack = 3 * spec.batch_size}),
      sensor_properties_("sensor_properties",
                         {.skip = spec.batch_size, .offset = -spec.batch_size * spec.sensor_pipeline_delay}),
      alignment_request_("detection_and_segmentation_request_input",
                         MetadataAccessList(absl::flat_hash_set<uint32_t>()), {}, /*skips_request_reprocessing=*/true),
      segmentation_mask_("segmentation_mask", FrameTypePattern::ForAnyImage().AddHalImageFormat(HalPixelFormat::Y8)),
      faces_(MakeAlignedPorts("face_detection", "frame_aligned_face_detection", &Aligned::face_detection)),
      classes_(
          MakeAlignedPorts("mcsegmentor_class_mask", "frame_aligned_mcsegmentor_class_mask", &Aligned::class_mask)),
      class_probabilities_(MakeAlignedPorts("mcsegmentor_class_probability_mask",
                                            "frame_aligned_mcsegmentor_class_probability_mask",
                                            &Aligned::class_probability_mask)),
      person_probabilities_(MakeAlignedPorts("mcsegmentor_person_probability_mask",
                                             "frame_aligned_mcsegmentor_person_probability_mask",
                                             &Aligned::person_probability_mask)),
      skin_probabilities_(MakeAlignedPorts("mcsegmentor_skin_probability_mask",
                                           "frame_aligned_mcsegmentor_skin_probability_mask",
                                           &Aligned::skin_probability_mask)),
      bodies_(MakeAlignedPorts("mcsegmentor_mcssd_detection", "frame_aligned_mcsegmentor_mcssd_detection",
                               &Aligned::mcssd_detection)),
      instance_ids_(MakeAlignedPorts("segmentation_person_instance_id_mask", "frame_aligned_person_instance_id_mask",
                                     &Aligned::person_instance_id_mask)),
      instance_probabilities_(MakeAlignedPorts("segmentation_person_instance_probability_map",
                                               "frame_aligned_person_instance_probability_map",
                                               &Aligned::person_instance_probability_map)),
      face_instances_(MakeAlignedPorts("segmentation_person_face_instance_map",
                                       "frame_aligned_person_face_instance_map", &Aligned::person_face_instance_map)),
      face_bodies_(MakeAlignedPorts("segmentation_person_pet_face_body_maps", "frame_aligned_person_pet_face_body_maps",
                                    &Aligned::person_pet_face_body_maps)),
      current_power_mode_(camera_id, power_throttle_controller),
      throttler_({.name = std::string(name),
                  .batch_size = spec.batch_size,
                  .fixed_frame_rate = spec.fixed_frame_rate,
                  .has_power_throttle = power_throttle_controller != nullptr},
                 current_power_mode_) {
  const SchedulingParams scheduling = {{.priority = spec.realtime_priority ? Priority::kRealtime : Priority::kHigh}};
  AddRequestGroup(scheduling);
  // Either flag is enough for the group to exist. The flags for class masks and person instances
  // only add ports to it and do not create it by themselves.
  if (spec.enable_face_detection_alignment || spec.enable_segmentation_mask_alignment) AddAlignmentGroup(scheduling);
  if (stream_mode_override_)
    LOG(INFO) << name << " has override stream mode: " << rezaz_api::ToString(*stream_mode_override_);
}

// Ties an input to the output that passes it on and to the field of Aligned that keeps it, so that
// AddAlignmentGroup and ProcessFrameAlignment can treat all results alike. Each output takes its
// timing from alignment_request_.
template <typename T>
ThreeARequestNode::AlignedPorts<T> ThreeARequestNode::MakeAlignedPorts(const char* input, const char* output,
                                                                       std::shared_ptr<T> Aligned::* member) {
  return {TypedInputPort<T>(input), TypedOutputPort<T>(output, alignment_request_), member};
}

// The crop input belongs to the group only when its flag is set; the other three are always part
// of it. The four crop outputs are there in both cases, because SendCrops works out a crop itself
// when the input is off.
void ThreeARequestNode::AddRequestGroup(const SchedulingParams& scheduling) {
  AddNamedInputGroup(
      kRequestGroup,
      EnabledInputs(
          {{&request_}, {&power_mode_}, {&sensor_properties_}, {&crop_roi_input_, input_spec_.enable_crop_roi}}),
      {&ae_request_, &af_request_, &awb_request_, &asd_request_, &flicker_processing_request_, &throttle_control_,
       &crop_roi_, &crop_roi_af_, &crop_roi_tracked_, &eis_crop_roi_with_margin_},
      scheduling, kRequestMetric);
}

// Each flag counts only together with the ones it builds on: face and body maps need person
// instances, and those need the class masks. With enable_person_instance_alignment alone, no
// instance port is added.
void ThreeARequestNode::AddAlignmentGroup(const SchedulingParams& scheduling) {
  const bool classes = input_spec_.enable_mcsegmentor_alignment;
  const bool extra = classes && input_spec_.enable_mcsegmentor_extra_alignment;
  const bool instances = classes && input_spec_.enable_person_instance_alignment;
  const bool maps = instances && input_spec_.enable_person_face_body_maps_alignment;

  std::vector<InputPort*> inputs = EnabledInputs({{&alignment_request_},
                                                  {&shutter_notification_},
                                                  {&segmentation_mask_, input_spec_.enable_segmentation_mask_alignment},
                                                  {&filtered_person_probability_mask_, extra}});
  std::vector<OutputPort*> outputs = {&aligned_detection_and_segmentation_};
  const auto add_if = [&](bool enabled, auto&... ports) {
    // Input and output go in as a pair, so a result that is taken in also has its way out.
    if (enabled) ((inputs.push_back(&ports.input), outputs.push_back(&ports.output)), ...);
  };
  add_if(input_spec_.enable_face_detection_alignment, faces_);
  add_if(classes, classes_, class_probabilities_, person_probabilities_);
  add_if(extra, skin_probabilities_, bodies_);
  add_if(instances, instance_ids_, instance_probabilities_);
  add_if(maps, face_instances_, face_bodies_);
  AddNamedInputGroup(kAlignmentGroup, inputs, outputs, scheduling);
}

// Whoever builds the graph must set the sensor mode before the start. The throttler takes its
// rates from it here, and MakeMapping later reads its size for each request.
Status ThreeARequestNode::StartImpl() {
  CHECK(sensor_mode_.HasValue());
  throttler_.Start(sensor_mode_.Get().max_frame_rate, sensor_mode_.Get().max_3a_rate);
  return OkStatus();
}

// Logs the counters before clearing them. The power mode and the frame rate range are forgotten
// too, so the first range of the next session counts as changed even if it is the same as before.
Status ThreeARequestNode::StopImpl() {
  LOG(INFO) << GetInstanceName()
            << ": Performance statistics for this session: {process_input_count = " << statistics_.process_input_count
            << ", dropped_request_count = " << statistics_.dropped_request_count << "}";
  statistics_ = {};
  current_power_mode_.Reset();
  last_target_fps_range_.reset();
  return OkStatus();
}

// The port given to NodeRun decides which input the outputs follow: the request in one group, the
// alignment request in the other. Finish gets the status of the work, so it is called on errors as
// well.
Status ThreeARequestNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kRequestGroup) {
    NodeRun run(*this, inputs, request_);
    return run.Finish(ProcessRequest(run));
  }
  if (inputs.input_group_name == kAlignmentGroup) {
    NodeRun run(*this, inputs, alignment_request_);
    return run.Finish(ProcessFrameAlignment(run));
  }
  return InvalidArgumentErrorBuilder() << "Invalid input group name: " << inputs.input_group_name;
}

// All that can fail comes before the first output, so a request that ends in an error has sent
// none of its messages.
Status ThreeARequestNode::ProcessRequest(NodeRun& run) {
  ++statistics_.process_input_count;
  // Read before the update, since the focus request below reports whether the mode has changed.
  const PowerMode previous_power_mode = current_power_mode_.mode();
  // Done even if the request turns out to be missing, so that the mode keeps up with dropped
  // frames.
  const PowerMode power_mode = current_power_mode_.Update(*run.GetFrame(power_mode_));
  const RequestPayload* const request = run.Get(request_);
  // A dropped request is no error: it is counted for the log at stop, and nothing is sent for it.
  if (request == nullptr) {
    ++statistics_.dropped_request_count;
    return OkStatus();
  }
  CHECK(request->request_metadata() != nullptr) << "ThreeARequestNode: request metadata is a nullptr";
  const CameraMetadata& settings = *request->request_metadata();

  // Only after current_power_mode_ has this frame's mode, by which the throttler limits the frame rate.
  const ThreeARequestHead head = MakeHead(*request, run.frame_number());
  // A state that the frame already carries takes precedence over the one read from the settings.
  if (head.multicam_state && !run.GetMulticamState()) run.SetMulticamState(ToFrameMulticamState(*head.multicam_state));
  // Uses the mode already chosen for the head, so that data space and messages agree on it.
  const DataSpace data_space = ChooseReferenceDataSpace(*request, head.stream_mode);

  const std::optional<RectF> crop_region = ReadCropRegion(settings);
  // Stays empty if the crop input is switched off or has no result for this frame, as may happen
  // for the first requests, whose offset points before the start.
  std::optional<EisCropRoi> eis_crop;
  if (const EisResult* const eis_result = run.Get(crop_roi_input_)) {
    ASSIGN_OR_RETURN(eis_crop, eis_result->GetCropRoi());
  }
  // A tracked region is used by both callers if there is one; otherwise each falls back to the
  // field it names, tracked_point for exposure and crop_window for focus. Without an EIS result
  // the window is left out and the mapping has the crop region alone.
  const auto read_regions = [&](Tag<int32_t> tag, RectF EisCropRoi::* untracked) {
    const auto window = eis_crop ? std::optional(eis_crop->track_region.value_or(*eis_crop.*untracked)) : std::nullopt;
    return GetMeteringRegions(tag, settings, MakeMapping(crop_region, window));
  };

  // The two that hold lists are shared by the frames of a batch.
  run.SendToBatch(ae_request_, std::make_shared<AeRequest>(
                                   AeRequest{head, read_regions(ANDROID_CONTROL_AE_REGIONS, &EisCropRoi::tracked_point),
                                             data_space, UpdateTargetFpsRange(settings)}));
  // The last field is true only for the request at which the mode differs from the frame before:
  // normal, then low, then low again gives true for the second and false for the third.
  run.SendToBatch(af_request_, std::make_shared<AfRequest>(
                                   AfRequest{head, read_regions(ANDROID_CONTROL_AF_REGIONS, &EisCropRoi::crop_window),
                                             power_mode, power_mode != previous_power_mode}));
  // White balance gets the data space but no metering regions; the two messages after it are the
  // bare head.
  run.SendToBatch(awb_request_, {head, data_space});
  run.SendToBatch(asd_request_, {head});
  run.SendToBatch(flicker_processing_request_, {head});
  SendCrops(run, crop_region, eis_crop);

  const SensorProperties* const sensor = run.Get(sensor_properties_);
  // Without sensor properties, as before the first frame has come back from the sensor, the
  // throttler is told a duration of zero.
  run.SendToBatch(throttle_control_,
                  throttler_.Decide(head, sensor != nullptr ? sensor->frame_duration : ZeroDuration()));
  return OkStatus();
}

// Collects what the messages have in common. The settings must not be null, which ProcessRequest
// has checked. Settings without a readable multicam state are not an error; the field then stays
// empty.
ThreeARequestHead ThreeARequestNode::MakeHead(const RequestPayload& request, int64_t frame_number) const {
  const CameraMetadata& settings = *request.request_metadata();
  const StatusOr<MulticamState> multicam_state = GetMulticamState(settings);
  return {.settings = request.request_metadata(),
          .frame_number = frame_number,
          .request_id = request.request_id(),
          .stream_mode = ChooseStreamMode(request),
          .multicam_state = multicam_state.ok() ? std::optional(*multicam_state) : std::nullopt,
          .throttled_fps_range = throttler_.ThrottleFpsRange(settings, frame_number)};
}

// Returns whether this request brings a new range, and remembers it for the next call. With 15 to
// 30 sent twice after a start, the first call returns true and the second false.
bool ThreeARequestNode::UpdateTargetFpsRange(const CameraMetadata& settings) {
  const std::optional<ThreeAThrottler::FpsRange> range = ReadTargetFpsRange(settings);
  // A request without a range leaves the remembered one alone, so the same range after a gap does
  // not count as new.
  if (!range.has_value()) return false;
  const bool changed = last_target_fps_range_ != range;
  last_target_fps_range_ = {std::min(range->min, range->max), std::max(range->min, range->max)};
  return changed;
}

// Three sources in order of rank: the check for encoder streams, the override from the property,
// and the mode derived from the use cases, formats and usage of the requested streams.
StreamMode ThreeARequestNode::ChooseStreamMode(const RequestPayload& request) const {
  const GraphConfiguration& configuration = graph_configuration_;
  const GraphConfiguration::StreamIds& ids = request.requested_output_streams();
  // Comes before the override, so with this check on, the override has effect only for requests
  // with a stream for the encoder alone. A request without any streams also ends here, since
  // none_of is true for an empty list.
  if (input_spec_.stream_flag_check &&
      std::ranges::none_of(ids, [&](int32_t id) { return IsForEncoderAlone(configuration.FindStream(id)); })) {
    return StreamMode::kVideoPreview;
  }
  if (stream_mode_override_.has_value()) return *stream_mode_override_;
  return GetStreamMode(configuration.GetTunableUseCases(ids), configuration.GetTunableFormats(ids),
                       configuration.GetCombinedTunableUsage(ids), *request.request_metadata());
}

DataSpace ThreeARequestNode::ChooseReferenceDataSpace(const RequestPayload& request, StreamMode stream_mode) const {
  const CameraMetadata& settings = *request.request_metadata();
  // Capture intent and focus mode help to choose the stream whose tuning counts. If none is found,
  // an empty StreamInfo takes its place below, so there is a data space for every request.
  const StatusOr<StreamInfo> stream = GetTuningStream(graph_configuration_, request.requested_output_streams(),
                                                      settings.GetFirst<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT),
                                                      settings.GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE));
  const DataSpace data_space = GetTuningStreamConfig(stream.value_or(StreamInfo()), stream_mode).color_space;
  if (enable_color_space_logs_) {
    LOG(INFO) << "Request ID: " << request.request_id() << " StreamMode: " << rezaz_api::ToString(stream_mode)
              << " reference: " << DataSpaceToString(data_space);
  }
  return data_space;
}

// Takes the width and height of the active array without its origin. The sensor mode is read anew
// with each call, so its value must still be set.
RegionMapping ThreeARequestNode::MakeMapping(const std::optional<RectF>& crop_region,
                                             const std::optional<RectF>& eis_window) const {
  return {.active_array_size = {active_array_.width(), active_array_.height()},
          .sensor_mode_size = {sensor_mode_.Get().width, sensor_mode_.Get().height},
          .crop_region = crop_region,
          .eis_window = eis_window};
}

// Three cases: with the crop input off, all four outputs get the same crop from the settings; with
// a result, each gets its own part of it; with the input on but no result, nothing is sent.
void ThreeARequestNode::SendCrops(NodeRun& run, const std::optional<RectF>& crop_region,
                                  const std::optional<EisCropRoi>& eis_crop) {
  if (!input_spec_.enable_crop_roi) {
    // A request without a crop region stands for the whole active array. The mapping gets neither
    // crop nor window here, because the region to convert is the crop itself.
    const RectF crop = ConvertRegionToSensorMode(crop_region.value_or(ToOrderedRectF(active_array_)),
                                                 MakeMapping(std::nullopt, std::nullopt));
    for (auto* port : {&crop_roi_, &crop_roi_af_, &crop_roi_tracked_, &eis_crop_roi_with_margin_}) {
      run.SendToBatch(*port, {crop});
    }
  } else if (eis_crop.has_value()) {
    run.SendToBatch(crop_roi_, {eis_crop->tracked_point});
    // Focus prefers the tracked region and falls back to the whole crop window.
    run.SendToBatch(crop_roi_af_, {eis_crop->track_region.value_or(eis_crop->crop_window)});
    // Without a tracked region an empty rectangle is sent rather than nothing, so the consumer
    // still gets a message for the frame.
    run.SendToBatch(crop_roi_tracked_, {eis_crop->track_region.value_or(RectF())});
    run.SendToBatch(eis_crop_roi_with_margin_, {eis_crop->margin});
  }
}

// Sends the results one by one first and the combined message last. The former do not depend on
// the request or the shutter; the latter needs both.
Status ThreeARequestNode::ProcessFrameAlignment(NodeRun& run) {
  Aligned aligned = {.filtered_person_probability_mask = run.GetShared(filtered_person_probability_mask_),
                     .frame_number = run.frame_number()};
  // Keeps each result in aligned and sends the same shared object on. A missing result stays null
  // in aligned and does not hold up the others.
  const auto pass_on = [&](auto&... ports) {
    ((aligned.*ports.member = run.GetShared(ports.input), run.Send(ports.output, aligned.*ports.member)), ...);
  };
  pass_on(faces_, classes_, class_probabilities_, person_probabilities_, skin_probabilities_, bodies_, instance_ids_,
          instance_probabilities_, face_instances_, face_bodies_);

  const ShutterNotification* const shutter = run.Get(shutter_notification_);
  // Without the request or the shutter there is no combined message, but the run still succeeds.
  // The log names one cause, the missing request if both are absent, and at most once a second, as
  // this could recur with every frame.
  if (const bool has_request = run.Get(alignment_request_) != nullptr; !has_request || shutter == nullptr) {
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << ", frame_number: " << run.frame_number()
                             << (has_request ? ", shutter notification is not available"
                                             : ", request frame is not available");
    return OkStatus();
  }
  // An error here or in the mask below suppresses the combined message alone; the single results
  // are already out.
  ASSIGN_OR_RETURN(aligned.start_of_exposure, shutter->GetStartOfExposureTimestamp());
  // The mask is optional, and the field stays empty without it. It has no output of its own and
  // goes on only inside the combined message.
  if (std::shared_ptr<Image> mask = run.GetShared(segmentation_mask_)) {
    ASSIGN_OR_RETURN(aligned.segmentation_mask, SegmentationMask::Make(std::move(mask)));
  }
  // Must stay last, since it moves aligned away.
  run.Send(aligned_detection_and_segmentation_, std::move(aligned));
  return OkStatus();
}

}  // namespace rezaz
