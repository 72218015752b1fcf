/*
 * Feeds the autofocus and eco contexts with what is known about a frame, and passes the frame's
 * image on. ProcessInput wraps the inputs in a NodeRun, Process decides whether there is something
 * to do, and Filter gathers crops, statistics, focus data and orientation into one
 * EafContextInput. The eco context runs first because its result is part of that input. StartImpl
 * creates the contexts and clears the counters; StopImpl releases the contexts and logs the
 * counters, which tell how often an input was missing.
 */
#include "rezaz/core/eaf/eaf_node.h"

#include <algorithm>
#include <utility>

#include "fmt/format.h"
#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/motion_inputs/af_fields.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {

StatusOr<std::shared_ptr<EafNode>> EafNode::Make(std::string_view name, const EafNodeSpec& spec,
                                                 const DeviceContext& device_context,
                                                 std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "EafNode::Make");
  Controllers controllers;
  // All three controllers must exist, even though StartImpl later gets by without an eco or an
  // orientation context.
  ASSIGN_OR_RETURN(controllers.eaf, device_context.GetController<EafController>(),
                   "EafNode failed to get EafController");
  ASSIGN_OR_RETURN(controllers.eco, device_context.GetController<EcoController>(),
                   "EafNode failed to get EcoController");
  ASSIGN_OR_RETURN(controllers.motion_sensor, device_context.GetController<MotionSensorController>(),
                   "EafNode failed to get MotionSensorController");
  return std::make_shared<EafNode>(name, spec, std::move(controllers), std::move(allocator));
}

EafNode::EafNode(std::string_view name, const EafNodeSpec& spec, Controllers controllers,
                 std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      spec_(spec),
      controllers_(std::move(controllers)),
      is_bypassed_(NodeBypassSettings::FromProperties().bypass_eaf_algo),
      crops_(MakeCrops()),
      request_("request", MetadataAccessList({ANDROID_SENSOR_FRAME_DURATION, ANDROID_SCALER_CROP_REGION,
                                              rezaz_vendor_tags::kMulticamState})),
      segmentation_mask_("segmentation_mask", FrameTypePattern::ForAnyImage().AddHalImageFormat(HalPixelFormat::Y8)) {
  // Optional ports join the group only if the spec asks for them, and the two focus ports share
  // one flag. For a port left out, run.Get gives null, which the code below treats like a missing
  // frame.
  AddInputGroup(EnabledInputs({{&request_},
                               {&shutter_notification_},
                               {&yuv_image_},
                               {&raw_to_yuv_crop_},
                               {&warp_mesh_, spec.has_warp_mesh_input},
                               {&face_detection_, spec.has_face_detection_input},
                               {&segmentation_mask_, spec.has_segmentation_input},
                               {&align_map_, spec.has_align_map_input},
                               {&focus_type_, spec.has_af_input},
                               {&af_data_, spec.has_af_input},
                               {&image_input_}}),
                {&image_output_});
  LOG(INFO) << fmt::format("{}: stream_id {}, res {}x{}, is_video_stream {}", name, spec.stream_id,
                           spec.stream_size.width, spec.stream_size.height, spec.is_video_stream);
}

Status EafNode::StartImpl() {
  // When bypassed, both contexts stay null, and Process then just forwards the images.
  if (!is_bypassed_) {
    EafRequirements requirements = {.camera = spec_.camera_id, .input_size = spec_.stream_size};
    if (align_map_image_size_.HasValue()) requirements.ztnr_domain_resolution = align_map_image_size_.Get();
    if (const auto& crop = spec_.output_crop) {
      requirements.post_warp_crop_info = {crop->x(), crop->y(), crop->width(), crop->height()};
    }
    // This failure stops the start, whereas a failed eco context is only logged. Process looks at
    // eco_context_ alone, so without it the autofocus context is not run either.
    ASSIGN_OR_RETURN(eaf_context_, controllers_.eaf->CreateContext(requirements));
    auto eco = controllers_.eco->CreateContext({.camera = spec_.camera_id, .input_size = spec_.stream_size});
    if (!eco.ok()) LOG(INFO) << *this << " failed to acquire eco context: " << eco.status();
    // The status has to be logged before this move; an error turns into a null pointer.
    eco_context_ = std::move(eco).value_or(nullptr);
  }
  auto orientation = controllers_.motion_sensor->GetDeviceOrientationContext();
  if (!orientation.ok()) LOG(INFO) << *this << ": Failed to get device orientation context: " << orientation.status();
  orientation_ = std::move(orientation).value_or(nullptr);
  // The counters cover one start to the next, so the totals logged at the stop belong to that run
  // alone.
  statistics_ = {};
  return OkStatus();
}

Status EafNode::StopImpl() {
  eaf_context_.reset();
  eco_context_.reset();
  orientation_.reset();
  // A restart must not begin with the crops of the last image before the stop.
  crops_ = MakeCrops();
  const Statistics& s = statistics_;
  // The image drops are worked out from the rest: 100 frames with 97 images sent give 3, whether
  // the request, the image or the filter was at fault.
  LOG(INFO) << fmt::format(
      "{}: Total {}, Drop counts: Image {}, Request {}, Alignmap {}, Warp_mesh {}, Scaled_yuv {}, segmentation {}, Eco "
      "active counts {}",
      GetInstanceName(), s.total, s.total - s.images_sent, s.request_drops, s.align_map_drops, s.warp_mesh_drops,
      s.scaled_yuv_drops, s.segmentation_drops, s.eco_active);
  return OkStatus();
}

Status EafNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Process(run));
}

Status EafNode::Process(NodeRun& run) {
  ++statistics_.total;
  const RequestPayload* const request = run.Get(request_);
  const Image* const image = run.Get(image_input_);
  // A missing request is counted even when the image is missing too.
  statistics_.request_drops += request == nullptr;
  if (request == nullptr || image == nullptr) return OkStatus();
  if (eco_context_ != nullptr) {
    // An error returns before the forward below, so the frame is lost and images_sent stays behind
    // total.
    RETURN_IF_ERROR(Filter(run, *request, *image)) << "Producing frame drop due to Eaf controller error";
  }
  // The input frame itself goes on, with no new image allocated. It is there, since the image was
  // checked above.
  run.Forward(image_output_, *run.GetFrame(image_input_));
  ++statistics_.images_sent;
  return OkStatus();
}

Status EafNode::Filter(const NodeRun& run, const RequestPayload& request, const Image& image) {
  // 33,333,333 ns is one frame at 30 frames per second, used when the request names no duration.
  constexpr int64_t kUsualFrameDuration = 33'333'333;
  const CameraMetadata& settings = *request.request_metadata();
  // The crops have to be brought up to date before the input is filled in, because ClipToPicture
  // and both crop fields read them.
  crops_.UpdateImage(&image);
  crops_.UpdateRawToYuv(run.Get(raw_to_yuv_crop_));
  // The input holds plain pointers to the frames of this run, so it must not be kept beyond the
  // call.
  EafContextInput input = {
      .framework_request_id = request.request_id(),
      .frame_duration =
          Nanoseconds(settings.GetFirst<int64_t>(ANDROID_SENSOR_FRAME_DURATION).value_or(kUsualFrameDuration)),
      .metadata = &settings,
      .image = &image,
      .face_data = run.Get(face_detection_),
      .external_subject_mask = run.Get(segmentation_mask_),
      .analysis_image = run.Get(yuv_image_),
      .alignment_map = run.Get(align_map_),
      .warp_mesh = run.Get(warp_mesh_),
      .crop_region = crops_.ClipToPicture(GetRequestedCrop(settings).value_or(spec_.sensor_mode_crop)),
      .sensor_fd_buffer_crop = crops_.image(),
      .sensor_crop = crops_.raw_to_yuv(),
      .sensor_binning_factor = spec_.binning_factor,
      .device_orientation = GetDeviceOrientation(),
  };
  // These count a missing input only where the spec promised one; the scaled YUV port is always
  // there and needs no such test. The frame is processed all the same, with null in that place.
  statistics_.align_map_drops += spec_.has_align_map_input && input.alignment_map == nullptr;
  statistics_.warp_mesh_drops += spec_.has_warp_mesh_input && input.warp_mesh == nullptr;
  statistics_.scaled_yuv_drops += input.analysis_image == nullptr;
  statistics_.segmentation_drops += spec_.has_segmentation_input && input.external_subject_mask == nullptr;
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_)) {
    const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp();
    // Without a shutter notification, or with one that has no start of exposure, the timestamp
    // keeps its default.
    if (start.ok()) input.sof_timestamp = *start;
  }
  AddFocus(run, input);
  // A failure here costs only the session data; the autofocus context still runs. The flag is
  // counted before the result is moved away.
  if (auto encoder = eco_context_->Process(spec_.camera_id); encoder.ok()) {
    statistics_.eco_active += encoder->eco_active;
    input.eco_session_data = *std::move(encoder);
  }
  return eaf_context_->Process(*GetAllocator(), input);
}

// Adds the focus type and the focus data independently of each other, as either frame may be
// missing. Only the first metering region is used, and without one af_regions keeps its default.
void EafNode::AddFocus(const NodeRun& run, EafContextInput& input) const {
  if (const FocusType* const type = run.Get(focus_type_)) input.af_type = type->value;
  const AfFrameData* const focus = run.Get(af_data_);
  if (focus == nullptr) return;
  input.af_state = ReadAfFields(*focus).af_state.value_or(0);
  if (focus->metering_rois.empty()) return;
  const auto& [rect, weight] = focus->metering_rois.front();
  // Converting a negative or too large float to uint32_t is undefined, so the value is clamped
  // first: -3.5 becomes 0, and 12.9 is cut to 12.
  const auto whole = [](float value) { return static_cast<uint32_t>(std::clamp(value, 0.0f, 1e6f)); };
  input.af_regions = {whole(rect.left()), whole(rect.top()), whole(rect.width()), whole(rect.height()),
                      static_cast<uint32_t>(weight)};
}

// Asks for a single sample. No context, no answer and an empty answer all give nullopt, so the
// caller need not tell them apart.
std::optional<int32_t> EafNode::GetDeviceOrientation() const {
  const auto samples = orientation_ != nullptr ? orientation_->GetDeviceOrientations(1) : nullptr;
  return samples != nullptr && !samples->empty() ? std::optional(samples->back().orientation) : std::nullopt;
}

}  // namespace rezaz
