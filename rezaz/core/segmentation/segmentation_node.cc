#include "rezaz/core/segmentation/segmentation_node.h"

#include <array>
#include <utility>

#include "fmt/format.h"
#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/core/segmentation/segmentation_metadata.h"

namespace rezaz {

StatusOr<std::shared_ptr<SegmentationNode>> SegmentationNode::Make(std::string_view name,
                                                                   const DeviceContext& device_context,
                                                                   std::shared_ptr<Allocator> allocator,
                                                                   const SegmentationNodeOptions& options,
                                                                   const CameraId& camera_id) {
  const PerfTrace trace(0, "SegmentationNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.segmentation, device_context.GetController<SegmentationController>(),
                   DescribeMissing("SegmentationController", name, camera_id));
  ASSIGN_OR_RETURN(controllers.motion_sensor, device_context.GetController<MotionSensorController>(),
                   DescribeMissing("MotionSensorController", name, camera_id));
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   DescribeMissing("PowerThrottleController", name, camera_id));
  return std::make_shared<SegmentationNode>(name, std::move(controllers), std::move(allocator), options, camera_id);
}

SegmentationNode::SegmentationNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
                                   const SegmentationNodeOptions& options, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator), {.async_start = true}),
      options_(options),
      camera_id_(camera_id),
      controllers_(std::move(controllers)),
      power_mode_(camera_id, controllers_.power_throttle),
      request_("request",
               MetadataAccessList({rezaz_vendor_tags::kMulticamState, rezaz_vendor_tags::kPortraitMaskRequest}),
               {.skip = options.window_skip}),
      face_detection_for_segmentation_("face_detection_for_segmentation",
                                       {.skip = options.window_skip, .offset = -options.window_skip}),
      yuv_image_("yuv_image", {.skip = options.window_skip}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()),
                {.skip = options.window_skip}),
      segmentation_mask_("segmentation_mask", request_,
                         FrameTypePattern::ForAnyImage().AddHalImageFormat(HalPixelFormat::Y8)) {
  std::vector<InputPort*> inputs = {&request_, &yuv_image_, &dpm_mode_};
  if (options_.use_face_detection) inputs.push_back(&face_detection_for_segmentation_);
  AddNamedInputGroup("segmentation_group", inputs, {&segmentation_mask_, &segmentation_metadata_},
                     {.thread_config = {Priority::kHigh, options_.cpu_affinity}});
  LOG(INFO) << name << ": CPU affinity setting: " << CpuAffinityToString(options_.cpu_affinity);
}

SegmentationNode::~SegmentationNode() = default;

Status SegmentationNode::StartImpl() {
  const PerfTrace trace(0, "SegmentationNode::Start");
  CHECK_NE(GetAllocator(), nullptr) << "Segmentation node allocator unset";
  CHECK(active_array_size_.HasValue()) << "Segmentation node active array size unset.";
  ASSIGN_OR_RETURN(context_, controllers_.segmentation->CreateContext(active_array_size_.Get()));
  StatusOr<std::shared_ptr<DeviceOrientationContext>> orientation =
      controllers_.motion_sensor->GetDeviceOrientationContext();
  if (!orientation.ok()) LOG(INFO) << "Failed to get device orientation context:" << orientation.status();
  orientation_ = std::move(orientation).value_or(nullptr);
  return OkStatus();
}

Status SegmentationNode::StopImpl() {
  orientation_.reset();
  context_.reset();
  power_mode_.Reset();
  return OkStatus();
}

Status SegmentationNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  const PerfTrace trace(0, [&] {
    return fmt::format("{}::ProcessInputUltraliteSegmentor (frame {})", GetInstanceName(), run.frame_number());
  });
  return run.Finish(Segment(run));
}

Status SegmentationNode::Segment(NodeRun& run) {
  power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  const Image* const image = run.Get(yuv_image_);
  if (request == nullptr || image == nullptr) return OkStatus();
  if (power_mode_.IsBypassed(ThrottleFeature::kSegmentation, run.frame_number())) return OkStatus();
  if (IsLeftOut(*request, camera_id_, options_.limits)) return OkStatus();

  OutputImages masks(*GetAllocator(), "SegmentationNode::AllocateSegmentationMask");
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(kMaskSize, HalPixelFormat::Y8));
  ASSIGN_OR_RETURN(const std::shared_ptr<Image> mask,
                   masks.Allocate({format, kAllocDefault}, {.crop_region = image->GetSideband().crop_region}),
                   "fail to allocate segmentation mask");
  run.Send(segmentation_mask_, mask);

  const std::shared_ptr<rezaz_api::FaceDetectData> faces = run.GetShared(face_detection_for_segmentation_);
  const SegmentationInput input = {.request_id = request->request_id(),
                                   .face_detect_data = faces.get(),
                                   .yuv_image = image,
                                   .device_orientation = GetDeviceOrientation()};
  RETURN_IF_ERROR(masks.Complete(context_->Process(std::array{input}, std::array{mask})));
  if (options_.print_masks) PrintMask(mask.get(), "UltraliteSegmentor");
  if (segmentation_metadata_.GetConsumerCount() > 0) {
    run.Send(segmentation_metadata_,
             BuildSegmentationMetadata({.write_portrait_mask = true, .mask = mask.get()}, camera_id_));
  }
  return OkStatus();
}

std::optional<int32_t> SegmentationNode::GetDeviceOrientation() const {
  if (orientation_ == nullptr) return std::nullopt;
  const PerfTrace trace(0, "SegmentationNodeGetDeviceOrientation");
  const auto samples = orientation_->GetDeviceOrientations(1);
  if (samples == nullptr || samples->empty()) return std::nullopt;
  return samples->back().orientation;
}

}  // namespace rezaz
