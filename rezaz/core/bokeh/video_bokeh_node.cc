#include "rezaz/core/bokeh/video_bokeh_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/bokeh/bokeh_frame.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/motion_inputs/lens_positions.h"
#include "rezaz/utils/crop_exposure.h"

namespace rezaz {
namespace {

using enum MulticamRole;

constexpr Property<int32_t> kAfDataOffset{"vendor.camera.debug.video_bokeh.af_data_offset", 0,
                                          "frames by which the focus lies behind the picture that is blurred by it"};

constexpr auto kVoter = ActivationVoteClientId::kVideoBokeh;

MetadataAccessList ReadTags() { return MetadataAccessList({rezaz_vendor_tags::kMulticamState}); }

}  // namespace

StatusOr<std::shared_ptr<VideoBokehNode>> VideoBokehNode::Make(std::string_view name,
                                                               const DeviceContext& device_context,
                                                               const VideoBokehNodeSpec& spec,
                                                               std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "VideoBokehNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.bokeh, device_context.GetController<VideoBokehController>(),
                   "Failed to get VideoBokehController");
  ASSIGN_OR_RETURN(controllers.multicam, device_context.GetController<MulticamController>(),
                   name << " failed to get MulticamController");
  ASSIGN_OR_RETURN(controllers.throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController");
  if (spec.has_af_input) {
    ASSIGN_OR_RETURN(controllers.actuator, device_context.GetController<ActuatorController>(spec.camera_id),
                     "Failed to get ActuatorController");
  }
  if (spec.has_ois_input) {
    ASSIGN_OR_RETURN(controllers.ois, device_context.GetController<OisController>(spec.camera_id),
                     "Failed to get OisController");
  }
  std::optional<CameraId> ultrawide;
  if (GetCameraFov(spec.camera_id) == CameraFov::kWide) {
    ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>(),
                     name << " failed to get ModelSpecificDataController");
    ASSIGN_OR_RETURN(ultrawide, model_data->GetCameraIdFromModuleSpec(kUltrawideModule), "Fail to get camera ID");
  }
  return std::make_shared<VideoBokehNode>(name, std::move(controllers), spec, ultrawide, std::move(allocator));
}

VideoBokehNode::VideoBokehNode(std::string_view name, Controllers controllers, const VideoBokehNodeSpec& spec,
                               std::optional<CameraId> ultrawide, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      spec_(spec),
      controllers_(std::move(controllers)),
      ultrawide_(ultrawide),
      power_mode_(ultrawide.value_or(spec.camera_id), controllers_.throttle),
      query_request_("query_request", ReadTags()),
      request_("request", ReadTags()),
      multicam_yuv_image_("multicam_yuv_image",
                          FrameTypePattern::MakeMulticamPattern(FrameTypePattern::ForImage({{kBokehImageFormat}}))),
      multicam_af_data_(MakeMulticamInputPort<AfFrameData>("multicam_af_data", {.offset = kAfDataOffset.Get()})),
      yuv_image_("yuv_image", request_, FrameTypePattern::ForImage({{kBokehImageFormat}})) {
  AddNamedInputGroup(kQueryGroup, {&query_request_, &query_sensor_properties_, &query_shutter_notification_},
                     EnabledOutputs({{&query_actuator_readout_packet_, spec.has_af_input},
                                     {&query_ois_sample_packet_, spec.has_ois_input},
                                     {&multicam_data_output_}}));
  AddNamedInputGroup(kProcessGroup,
                     EnabledInputs({{&request_},
                                    {&dpm_mode_},
                                    {&sensor_properties_},
                                    {&shutter_notification_},
                                    {&pd_raw_buf_, spec.has_dual_pd_input},
                                    {&face_detection_, spec.has_face_detection_input},
                                    {&ois_sample_packet_, spec.has_ois_input},
                                    {&multicam_yuv_image_},
                                    {&multicam_af_data_},
                                    {&multicam_actuator_readout_packet_},
                                    {&multicam_data_input_}}),
                     {&yuv_image_});
}

Status VideoBokehNode::StartImpl() {
  ASSIGN_OR_RETURN(context_, controllers_.bokeh->CreateContext(spec_.camera_id, spec_.camera, spec_.output_size));
  if (spec_.has_ois_input) {
    ASSIGN_OR_RETURN(ois_context_, controllers_.ois->PowerUp({.camera_id = spec_.camera_id, .power_up = false}));
  }
  crops_.clear();
  uw_active_ = true;
  return ultrawide_ ? VoteForUltraWide(true, 0) : OkStatus();
}

Status VideoBokehNode::StopImpl() {
  if (ultrawide_) controllers_.multicam->RemoveClientVotes(kVoter);
  ois_context_.reset();
  context_.reset();
  ois_window_.Reset();
  power_mode_.Reset();
  return OkStatus();
}

// In place of the vote before, which an earlier session may have left: a second one for a request would be refused.
Status VideoBokehNode::VoteForUltraWide(bool wanted, int64_t frame_number) {
  controllers_.multicam->RemoveClientVotes(kVoter);
  if (!wanted) return OkStatus();
  return controllers_.multicam->SetActivationVote({.camera_id = NumberOf(*ultrawide_),
                                                   .client_id = kVoter,
                                                   .framework_request_id = static_cast<uint32_t>(frame_number),
                                                   .role = ActivationCameraRole::kFollower});
}

Status VideoBokehNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kQueryGroup) {
    NodeRun run(*this, inputs, query_request_);
    return run.Finish(Query(run));
  }
  NodeRun run(*this, inputs, request_);
  return run.Finish(Blur(run));
}

RoutedCamera VideoBokehNode::DescribeThisCamera() const {
  return {.camera_id = spec_.camera_id,
          .active_array_size = spec_.camera.active_array_size,
          .sensor_mode_crop = spec_.sensor_mode_crop,
          .actuator = controllers_.actuator};
}

Status VideoBokehNode::Query(NodeRun& run) {
  const ShutterNotification* const shutter = run.Get(query_shutter_notification_);
  const SensorProperties* const sensor = run.Get(query_sensor_properties_);
  const StatusOr<int64_t> start =
      shutter != nullptr ? shutter->GetStartOfExposureTimestamp() : UnavailableError("no shutter notification");
  if (run.Get(query_request_) == nullptr || sensor == nullptr || !start.ok()) {
    // The frame was lost, or the camera rests. What the lens did meanwhile does not belong to the next frame.
    ois_window_.Reset();
    return OkStatus();
  }
  run.Send(multicam_data_output_, DescribeThisCamera());

  const CropExposure crop = GetCropExposure(*start, sensor->exposure_time, sensor->rolling_shutter_skew,
                                            spec_.sensor_mode_crop.height(), spec_.camera.active_array_size.height);
  const int64_t end = *start + ToInt64Nanoseconds(sensor->exposure_time + sensor->frame_duration);
  Status outcome;  // of two questions, of which neither depends on the other
  if (controllers_.actuator != nullptr) {
    auto readout = controllers_.actuator->QueryPositionSamples(crop.middle, end);
    outcome = readout.status();
    if (readout.ok()) run.Send(query_actuator_readout_packet_, *std::move(readout));
  }
  const auto interval = ois_window_.Advance(crop.middle, end);
  if (ois_context_ != nullptr && interval.ok()) {  // otherwise the frame before has had the samples
    auto samples = ois_context_->QuerySamples(interval->from, interval->to);
    if (!samples.ok()) return samples.status();
    run.Send(query_ois_sample_packet_, *std::move(samples));
  }
  return outcome;
}

// The ultra-wide camera rests while the phone is too hot for it.
Status VideoBokehNode::UpdateUltraWide(int64_t frame_number) {
  const bool wanted = !power_mode_.IsBypassed(ThrottleFeature::kVideoBokeh, frame_number);
  if (wanted == uw_active_) return OkStatus();
  LOG(INFO) << *this << " UW active: " << (wanted ? "true" : "false") << " frame_number: " << frame_number
            << " power mode: " << PowerModeToString(power_mode_.mode());
  uw_active_ = wanted;
  return VoteForUltraWide(wanted, frame_number);
}

Status VideoBokehNode::Blur(NodeRun& run) {
  const PowerMode power_mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  if (power_mode == PowerMode::kStandby || request == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const MulticamState state, GetMulticamState(*request->request_metadata()));
  if (state.current_camera_id != state.lead_camera_id) return OkStatus();
  if (ultrawide_) RETURN_IF_ERROR(UpdateUltraWide(run.frame_number()));

  const std::shared_ptr<Image> image = GetOf<Image>(kLeader, multicam_yuv_image_, run);
  if (image == nullptr) return OkStatus();
  if (spec_.is_bypassed || controllers_.bokeh->IsInputYuvPassThroughEnabled()) {
    run.Send(yuv_image_, image);
    return OkStatus();
  }

  BokehContextInput input = {.frame_number = static_cast<uint32_t>(run.frame_number()),
                             .main = MakeView(run, kLeader, DescribeThisCamera(), *image),
                             .phase_detection = run.Get(pd_raw_buf_)};
  if (spec_.has_dual_pd_input && input.phase_detection == nullptr) return OkStatus();
  // The second picture only helps.
  const auto second = ultrawide_ && uw_active_ ? GetOf<Image>(kFollower, multicam_yuv_image_, run) : nullptr;
  const auto second_camera = GetOf<RoutedCamera>(kFollower, multicam_data_input_, run);
  if (second != nullptr && second_camera != nullptr) {
    input.second = MakeView(run, kFollower, *second_camera, *second);
  }
  AddExposure(run, input);
  const std::shared_ptr<rezaz_api::FaceDetectData> faces = run.GetShared(face_detection_);
  if (faces != nullptr) input.faces = faces->face_data();
  if (const OisSamplePacket* const samples = run.Get(ois_sample_packet_)) input.ois_samples = &samples->samples();
  input.is_recording = request->requested_output_streams().contains(spec_.video_stream_id);

  ASSIGN_OR_RETURN(std::shared_ptr<Image> blurred, BlurBackground(*context_, input, *GetAllocator()));
  run.Send(yuv_image_, std::move(blurred));
  return OkStatus();
}

// A camera with a fixed lens has no samples of it.
BokehView VideoBokehNode::MakeView(const NodeRun& run, MulticamRole role, const RoutedCamera& camera,
                                   const Image& image) {
  CameraCrops& crops =
      crops_.try_emplace(NumberOf(camera.camera_id), camera.active_array_size, camera.sensor_mode_crop).first->second;
  crops.UpdateImage(&image);
  BokehView view = {.camera_number = NumberOf(camera.camera_id), .image = &image, .sensor_crop = crops.image()};
  if (const auto focus = GetOf<AfFrameData>(role, multicam_af_data_, run)) view.focus = ReadBokehFocus(*focus);
  const auto packet = GetOf<ActuatorReadoutPacket>(role, multicam_actuator_readout_packet_, run);
  if (camera.actuator == nullptr || packet == nullptr || packet->readout_samples.empty()) return view;
  std::optional<LensReadout> readout;
  const Status status = FillLensReadout(camera.actuator.get(), packet.get(), NumberOf(camera.camera_id), readout);
  if (status.ok()) {
    view.lens_positions = std::move(readout->positions);
  } else {
    LOG_EVERY_N_SEC(WARNING, 5) << *this << ": failed to query VCM data, status: " << status;
  }
  return view;
}

void VideoBokehNode::AddExposure(const NodeRun& run, BokehContextInput& input) const {
  if (const SensorProperties* const sensor = run.Get(sensor_properties_)) {
    input.noise_profile = sensor->noise_profile;
    input.exposure_time = sensor->exposure_time;
    input.rolling_shutter_skew = sensor->rolling_shutter_skew;
  }
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_)) {
    if (const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp(); start.ok()) {
      input.start_of_exposure = *start;
    }
  }
}

}  // namespace rezaz
