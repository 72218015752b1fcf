/*
 * Takes the inputs of one batch, has the tone mapping context work out the local tone mapping and
 * sends it on. ProcessInput wraps MapTones, which applies the power mode first and then chooses
 * between sending nothing, sending identity data and running the controller. For a controller run,
 * AssembleInput gathers exposure, settings and optional inputs into one struct, and MakeDump
 * copies much of that struct into the dump. The context and the OIS handle live from StartImpl to
 * StopImpl, while the power mode and the next OIS timestamp carry over from one batch to the next.
 */
#include "rezaz/core/ltm/local_tone_mapping_node.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/allocate_local_tone_mapping_data_v1.h"
#include "rezaz/core/data_types/feature_dump_metadata.h"
#include "rezaz/utils/tuning/tuning_utils.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr uint32_t kInputsDumpType = 0x100;

// The request port is declared with this list, and every tag that this file reads by name is in
// it. The settings also go whole to the power mode and to GetStreamMode, so an entry that isn't
// read here by name may still be needed.
MetadataAccessList ReadTags() {
  return MetadataAccessList({tags::kToneMappingInputs, tags::kNibbeType, tags::kAdaptiveStreamRequest,
                             tags::kToggleZoomRequest, tags::kLaunchedByCameraApp, tags::kMulticamState,
                             ANDROID_CONTROL_MODE, ANDROID_CONTROL_AE_MODE, ANDROID_TONEMAP_MODE,
                             ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_ZOOM_RATIO,
                             ANDROID_FLASH_MODE, ANDROID_FLASH_STRENGTH_LEVEL});
}

// A missing control mode equals none of the constants, so it counts as active whatever the AE mode
// says. The AE mode matters only under ANDROID_CONTROL_MODE_AUTO, where anything but OFF, a
// missing tag included, means active.
bool IsAutoExposureActive(const CameraMetadata& settings) {
  const auto mode = settings.GetFirst<uint8_t>(ANDROID_CONTROL_MODE);
  if (mode == ANDROID_CONTROL_MODE_OFF || mode == ANDROID_CONTROL_MODE_OFF_KEEP_STATE) return false;
  return mode != ANDROID_CONTROL_MODE_AUTO ||
         settings.GetFirst<uint8_t>(ANDROID_CONTROL_AE_MODE) != ANDROID_CONTROL_AE_MODE_OFF;
}

}  // namespace

// Fails if a controller that the configuration needs can't be had. The OIS controller is asked for
// only with use_ois; otherwise its pointer stays null, which StartImpl takes to mean that there
// are no samples to fetch.
StatusOr<std::shared_ptr<LocalToneMappingNode>> LocalToneMappingNode::Make(
    std::string_view name, const DeviceContext& device_context, const CameraId& camera_id,
    const GraphConfiguration& graph_configuration, std::shared_ptr<Allocator> allocator, const Config& config) {
  const PerfTrace trace(0, "LocalToneMappingNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.tone_mapping, device_context.GetController<LocalToneMappingV1Controller>(),
                   "LocalToneMappingNode failed to get LocalToneMappingV1Controller");
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   "LocalToneMappingNode failed to get PowerThrottleController");
  if (config.use_ois) {
    ASSIGN_OR_RETURN(controllers.ois, device_context.GetController<OisController>(camera_id));
  }
  return std::make_shared<LocalToneMappingNode>(name, std::move(controllers), camera_id, graph_configuration,
                                                std::move(allocator), config);
}

// Members are initialized in the order of the header, not of this list. The face detection window
// depends on the masks: with a batch size of 4 its offset is -4 when masks are used and 0 when
// they aren't.
LocalToneMappingNode::LocalToneMappingNode(std::string_view name, Controllers controllers, const CameraId& camera_id,
                                           const GraphConfiguration& graph_configuration,
                                           std::shared_ptr<Allocator> allocator, const Config& config)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      config_(config),
      controllers_(std::move(controllers)),
      camera_id_(camera_id),
      graph_configuration_(graph_configuration),
      logs_progress_(kEnableAutoFeatureParityValidation.Get()),
      request_("request", ReadTags(), batch_),
      // Faces are found at leisure; masks go by those of the batch before, too.
      face_detection_("face_detection",
                      {.skip = config.batch_size, .offset = config.use_segmentation_mask ? -config.batch_size : 0}),
      power_mode_(camera_id, controllers_.power_throttle) {
  // The delay is a factor in both the offset and the slack of latest_, so a negative one would
  // turn that window towards earlier batches.
  CHECK_GE(config_.sensor_pipeline_delay, 0) << "Invalid sensor pipeline delay";
  // The inputs that serve the data dump alone are left out without it, so a dump changes what the node waits for.
  AddInputGroup(EnabledInputs({{&request_},
                               {&dpm_mode_},
                               {&ae_data_},
                               {&latest_ae_data_, config_.enable_dump && config_.sensor_pipeline_delay > 0},
                               {&scaled_image_},
                               {&sensor_properties_},
                               {&post_sensor_gain_set_},
                               {&tuning_point_set_, config_.use_tuning_point_set},
                               {&flash_state_, config_.use_flash_state},
                               {&segmentation_mask_, config_.use_segmentation_mask},
                               {&face_detection_, config_.use_face_detection},
                               {&ois_luma_shading_, config_.use_ois_luma_shading},
                               {&sls_dehaze_, config_.use_sls_dehaze && config_.enable_dump}}),
                EnabledOutputs({{&local_tone_mapping_}, {&dump_data_, config_.enable_dump}}),
                {.thread_config = {.priority = config_.realtime_priority ? Priority::kRealtime : Priority::kHigh}});
}

Status LocalToneMappingNode::StartImpl() {
  // Leaving context_ null is how the bypass works: MapTones sends identity data whenever there is
  // no context. The OIS handle isn't needed then either, because samples are fetched only for a
  // controller run.
  if (config_.bypass_controller) return OkStatus();
  ASSIGN_OR_RETURN(context_, controllers_.tone_mapping->CreateContext(),
                   "LocalToneMappingNode failed to acquire processing context");
  // The handle is taken with power_up set to false; here it serves only to fetch samples. If this
  // step fails, the start fails although the context already exists.
  if (controllers_.ois != nullptr) {
    ASSIGN_OR_RETURN(ois_, controllers_.ois->PowerUp({.camera_id = camera_id_, .power_up = false}));
  }
  if (logs_progress_) LOG(INFO) << "LTM processing context ready.";
  return OkStatus();
}

// Clears all that is carried between batches, so a later start begins with a new context, a reset
// power mode and OIS samples from timestamp 0 on.
Status LocalToneMappingNode::StopImpl() {
  context_.reset();
  ois_.reset();
  next_ois_sample_ns_ = 0;
  power_mode_.Reset();
  return OkStatus();
}

Status LocalToneMappingNode::ProcessInput(const InputFrameMap& inputs) {
  const PerfTrace trace(0, GetInstanceName());
  NodeRun run(*this, inputs, request_);
  // Whatever MapTones returns, early or late, success or error, goes through Finish, so the run
  // ends in one place.
  return run.Finish(MapTones(run));
}

// The order of the steps matters: the power mode is brought up to date before the request is
// looked at, so a batch without a request still passes on a change of mode.
Status LocalToneMappingNode::MapTones(NodeRun& run) {
  const PowerMode announced = GetPowerModeFromFrame(*run.GetFrame(dpm_mode_));
  // The first frame only says in which mode the context has started, unless the camera begins with a rest.
  const bool is_started_in = run.frame_number() == 0 && announced != PowerMode::kStandby;
  // An undefined mode leaves the last one in force. On frame 0, kStandby goes to both power_mode_
  // and the context, while any other mode goes to neither.
  if (announced != PowerMode::kUndefined && !is_started_in) {
    power_mode_.Update(announced);
    // With the controller bypassed there is no context to tell, but power_mode_ must still follow,
    // as it decides on standby below. An error here ends the batch before anything is sent.
    if (context_ != nullptr) RETURN_IF_ERROR(context_->UpdatePowerMode(announced));
  }
  const RequestPayload* const request = run.Get(request_);
  // Nothing is sent in these two cases, not even identity data, and the run still counts as a
  // success.
  if (request == nullptr || power_mode_.IsStandby()) return OkStatus();
  const CameraMetadata* const settings = request->request_metadata().get();
  // The settings are dereferenced from here on, also in AssembleInput and IsVideo, which don't
  // check again.
  CHECK(settings != nullptr) << GetInstanceName() << ": request metadata is a nullptr";

  const ThrottleDecision throttle = power_mode_.Ask(ThrottleFeature::kLocalToneMapping, run.frame_number(), settings);
  const bool has_own_curve = settings->GetFirst<uint8_t>(ANDROID_TONEMAP_MODE) == ANDROID_TONEMAP_MODE_CONTRAST_CURVE;
  // Each of these alone is enough for identity data: no context, a throttle decision to bypass, or
  // a contrast curve supplied with the request. Deciding before AssembleInput means that such a
  // batch needs no exposure data and doesn't move next_ois_sample_ns_ forward.
  if (context_ == nullptr || throttle.IsBypass() || has_own_curve) return SendIdentity(run);

  ASSIGN_OR_RETURN(LocalToneMappingControllerInput input, AssembleInput(run, *request));
  input.throttle = throttle;
  // Must come after AssembleInput has succeeded, since MakeDump relies on the checks made there.
  // The dump exists before Process runs because the context is given a pointer to it, which is
  // null when dumps are off.
  const std::shared_ptr<CamDataDump> dump = MakeDump(run, input);
  ASSIGN_OR_RETURN(const auto result, context_->Process(*GetAllocator(), input, dump.get()),
                   "LocalToneMappingNode producing frame drop due to controller error");
  if (dump != nullptr) {
    auto record = std::make_shared<LtmControllerOutputMetadata>();
    record->data = result;
    // The elements of a braced list are evaluated from left to right, so the name is read before
    // record is moved away.
    dump->tuning_records.push_back({std::string(record->kName), std::move(record)});
  }
  run.SendToBatch(local_tone_mapping_, result);
  // When dumps are off the pointer is null, and dump_data_ isn't among the enabled outputs either.
  run.SendToBatch(dump_data_, dump);
  if (logs_progress_) LOG_EVERY_N_SEC(INFO, 1) << "LTM data produced.";
  return OkStatus();
}

// Gives the consumers data that leaves the tones alone, so a batch that skips the controller still
// has a local tone mapping to go with it.
Status LocalToneMappingNode::SendIdentity(NodeRun& run) {
  ASSIGN_OR_RETURN(const std::shared_ptr<LocalToneMappingDataV1> identity,
                   AllocateLocalToneMappingDataV1({}, *GetAllocator()), "Failed to allocate LocalToneMappingDataV1");
  identity->SetIdentity();
  run.SendToBatch(local_tone_mapping_, identity);
  // The dump is an empty object here, without the input record that MakeDump would add.
  run.SendToBatch(dump_data_, std::make_shared<CamDataDump>());
  if (logs_progress_) LOG_EVERY_N_SEC(INFO, 1) << "LTM producing identity data.";
  return OkStatus();
}

// Exposure data is the one input that this can't do without. A missing payload gives an aborted
// error, a payload without its zova or algo_result part a failed precondition. AddExposure and
// MakeDump dereference these parts unchecked on the strength of that.
StatusOr<LocalToneMappingControllerInput> LocalToneMappingNode::AssembleInput(const NodeRun& run,
                                                                              const RequestPayload& request) {
  const AeFrameData* const ae = run.Get(ae_data_);
  constexpr std::string_view kNoExposure = "ZovaAeOutput from ae_data is missing";
  if (ae == nullptr) return AbortedError(kNoExposure);  // whoever dropped it has said why
  if (ae->zova == nullptr) return FailedPreconditionError(kNoExposure);
  if (ae->algo_result == nullptr) return FailedPreconditionError("AlgoResult from ae_data is missing");
  const CameraMetadata& settings = *request.request_metadata();
  // FetchOisSamples changes state, so it runs only after the exposure checks: a batch that fails
  // them uses up no samples. The face detection comes as the plain pointer from run, so the input
  // shouldn't be kept beyond the run. Missing flash or nibbe tags become 0.
  LocalToneMappingControllerInput input = {
      .frame_number = run.frame_number(),
      .camera = config_.camera,
      .scaled_image = run.GetShared(scaled_image_),
      .segmentation_mask = run.GetShared(segmentation_mask_),
      .face_detection = run.Get(face_detection_),
      .ois_samples = FetchOisSamples(),
      .residual_luma_shading = run.GetShared(ois_luma_shading_),
      .is_video = IsVideo(request),
      .flash_mode = settings.GetFirst<uint8_t>(ANDROID_FLASH_MODE).value_or(0),
      .flash_strength_level = settings.GetFirst<int32_t>(ANDROID_FLASH_STRENGTH_LEVEL).value_or(0),
      .ae_enabled = IsAutoExposureActive(settings),
      .nibbe_type = settings.GetFirst<int32_t>(tags::kNibbeType).value_or(0),
  };
  if (const TuningPointSet* const points = run.Get(tuning_point_set_))
    input.tuning_point = points->GetPrimaryExposure();
  if (const FlashState* const flash = run.Get(flash_state_)) input.flash_state = flash->state;
  const auto wishes = settings.GetEntryData<float>(tags::kToneMappingInputs);
  // The tag is taken whole or not at all. If it is missing, or has more or fewer values than the
  // array, the array keeps its defaults; copying a longer one would write past its end.
  if (wishes.size() == input.tone_mapping_inputs.size()) std::ranges::copy(wishes, input.tone_mapping_inputs.begin());
  AddExposure(run, *ae, input);
  return input;
}

void LocalToneMappingNode::AddExposure(const NodeRun& run, const AeFrameData& ae,
                                       LocalToneMappingControllerInput& input) const {
  input.viewfinder_short_tet = ae.zova->viewfinder_short_tet;
  input.viewfinder_long_tet = ae.zova->viewfinder_long_tet;
  input.viewfinder_portrait_tet = ae.zova->viewfinder_portrait_tet;
  input.ideal_portrait_tet = ae.zova->ideal_portrait_tet;
  input.face_drives_exposure = ae.algo_result->ae_result_flag;

  const SensorProperties* const sensor = run.Get(sensor_properties_);
  const AppliedGainSet* const gains = run.Get(post_sensor_gain_set_);
  // The sensor properties and the gains count only as a pair. If one is missing the other is
  // ignored too, so that measured values aren't mixed with fallback ones.
  input.sensor_properties_valid = sensor != nullptr && gains != nullptr;
  if (input.sensor_properties_valid) {
    input.exposure_time = sensor->exposure_time;
    input.sensor_total_gain = static_cast<float>(sensor->analog_gain * sensor->digital_gain);
    input.post_sensor_gain = gains->GetPrimaryExposure();
    return;
  }
  // Normal where only raw images are wanted.
  LOG_EVERY_N_SEC(INFO, 1) << "LocalToneMappingNode falling back to safe input tet due to a drop on "
                           << (sensor == nullptr ? sensor_properties_.name() : post_sensor_gain_set_.name());
  // Together these make up the short TET: with viewfinder_short_tet at 8, an exposure of 1 ms
  // times a gain of 8 gives 8 ms. The post sensor gain isn't touched and keeps its default.
  input.exposure_time = Milliseconds(1);
  input.sensor_total_gain = input.viewfinder_short_tet;
}

bool LocalToneMappingNode::IsVideo(const RequestPayload& request) const {
  using enum rezaz_api::StreamMode;
  // This setting wins over the streams, so even a request that records video is reported as no
  // video.
  if (config_.photo_preview_mode) return false;
  const GraphConfiguration& configuration = graph_configuration_;
  // Only the streams that this request asks for count, so the answer can change from one request
  // to the next under the same graph configuration.
  const GraphConfiguration::StreamIds& ids = request.requested_output_streams();
  const rezaz_api::StreamMode mode =
      GetStreamMode(configuration.GetTunableUseCases(ids), configuration.GetTunableFormats(ids),
                    configuration.GetCombinedTunableUsage(ids), *request.request_metadata());
  return mode == kVideoPreview || mode == kVideoRecording || mode == kVideoLiveshot;
}

// Each sample goes to the controller once.
std::shared_ptr<const OisSamplePacket> LocalToneMappingNode::FetchOisSamples() {
  if (ois_ == nullptr) return nullptr;
  // Asks for everything from the first timestamp not yet handed on, with no upper bound, so
  // samples that came in during skipped batches are asked for as well.
  const auto packet = ois_->FetchSamples(next_ois_sample_ns_, std::numeric_limits<int64_t>::max());
  if (!packet.ok()) LOG_EVERY_N_SEC(ERROR, 1) << packet.status();
  // After a failure or an empty packet the timestamp stays where it is, so the next batch asks
  // again from the same point. The controller simply gets no samples this time.
  if (!packet.ok() || (*packet)->samples().empty()) return nullptr;
  // Relies on the last sample being the newest. The extra nanosecond keeps it out of the next
  // fetch: after a sample at 5000 the next fetch starts at 5001.
  next_ois_sample_ns_ = GetVsyncAlignedTimestamp((*packet)->samples().back()) + 1;
  return *packet;
}

// Copies the assembled input into a message, along with a few values that only the dump needs.
// Returns null when dumps are off.
std::shared_ptr<CamDataDump> LocalToneMappingNode::MakeDump(const NodeRun& run,
                                                            const LocalToneMappingControllerInput& input) const {
  if (!config_.enable_dump) return nullptr;
  auto holder = std::make_shared<TuningMetadataHolder<zeruzeve::LtmControllerInputs>>(kInputsDumpType, /*exposure=*/0);
  zeruzeve::LtmControllerInputs& message = holder->payload;
  // Dereferenced without a check, as are zova and algo_result below, because AssembleInput has
  // already failed the batch if one of them is missing.
  const AeFrameData& ae = *run.Get(ae_data_);
  float latest_long_tet = input.viewfinder_long_tet;
  if (const AeFrameData* const latest = run.Get(latest_ae_data_); latest != nullptr && latest->zova != nullptr) {
    // The short TET is the lower bound: with a later long TET of 5 and a short TET of 8, 8 is
    // recorded. Without later exposure data the batch's own long TET is used.
    latest_long_tet = std::max(latest->zova->viewfinder_long_tet, input.viewfinder_short_tet);
  }
  // Leaves a field unset when its value is zero or negative, so the dump shows it as absent. The
  // gains below are written whatever their value.
  const auto set_if_positive = [&](void (zeruzeve::LtmControllerInputs::*set)(float), float value) {
    if (value > 0) (message.*set)(value);
  };
  // Recorded in nanoseconds, so 1 ms becomes 1000000. A float holds every whole number only up to
  // 16777216, so exposures above about 16.8 ms may be rounded.
  set_if_positive(&zeruzeve::LtmControllerInputs::set_exposure_time,
                  static_cast<float>(ToInt64Nanoseconds(input.exposure_time)));
  message.set_sensor_total_gain(input.sensor_total_gain);
  message.set_post_sensor_gain(input.post_sensor_gain);
  set_if_positive(&zeruzeve::LtmControllerInputs::set_viewfinder_short_tet, input.viewfinder_short_tet);
  set_if_positive(&zeruzeve::LtmControllerInputs::set_viewfinder_long_tet, input.viewfinder_long_tet);
  set_if_positive(&zeruzeve::LtmControllerInputs::set_latest_ae_viewfinder_long_tet, latest_long_tet);
  set_if_positive(&zeruzeve::LtmControllerInputs::set_viewfinder_portrait_tet, input.viewfinder_portrait_tet);
  if (config_.sensor_orientation != 0) message.set_sensor_orientation(config_.sensor_orientation);
  message.set_log_scene_brightness(ae.zova->log_scene_brightness);
  message.set_viewfinder_post_ltm_gain_tet(ae.zova->viewfinder_post_ltm_gain_tet);
  message.set_is_video_mode(input.is_video);
  if (ae.algo_result->zova_ae_status) message.set_zova_ae_status(true);
  // This input is there only when both use_sls_dehaze and enable_dump are set. The values are
  // copied, so the message doesn't depend on the run.
  if (const SlsDehazeCoefficients* const dehaze = run.Get(sls_dehaze_)) {
    message.mutable_sls_dehaze_coef()->Assign(dehaze->values.begin(), dehaze->values.end());
  }
  auto dump = std::make_shared<CamDataDump>();
  dump->metadata.push_back(std::move(holder));
  return dump;
}

}  // namespace rezaz
