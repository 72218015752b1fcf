#include "rezaz/core/segmentation/multi_class_segmentation_node.h"

#include <algorithm>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/segmentation_mask.h"
#include "rezaz/core/segmentation/saliency_utils.h"
#include "rezaz/core/segmentation/segmentation_metadata.h"
#include "rezaz/qmis/qmis_fence.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kInstancePostProcessing{"vendor.camera.debug.mlb_instance_post_process_type", 1,
                                                    "0: the mask of instances stays empty"};
constexpr Property<int32_t> kPipelineType{"vendor.camera.debug.mlb_pipeline_type", 2,
                                          "other than 2: the algorithm also keeps its inner maps"};

constexpr char kSegmentGroup[] = "mc_segmentation_group";
constexpr char kOffloadGroup[] = "mc_segmentation_async_offload_group";
constexpr char kResultGroup[] = "mc_segmentation_handle_offload_result_group";
constexpr char kAssociationGroup[] = "association_group";

constexpr float kAssociationRate = 30;
constexpr float kWide = 16.0f / 9;
constexpr float kNarrow = 4.0f / 3;
constexpr Size kSaliencySize = {256, 256};
constexpr int32_t kReducedPipeline = 2;
constexpr int32_t kNotMade = -1;

enum class Needs { kNothing, kMultiClass, kMultiClassMaps, kInstances, kInstanceMaps };

bool IsMade(Needs needs, const MultiClassSegmentationNodeOptions& options, bool reduced_map_set) {
  switch (needs) {
    case Needs::kNothing: return true;
    case Needs::kMultiClass: return options.multi_class_outputs;
    case Needs::kMultiClassMaps: return options.multi_class_outputs && !reduced_map_set;
    case Needs::kInstances: return options.instance_outputs;
    case Needs::kInstanceMaps: return options.instance_outputs && !reduced_map_set;
  }
  return false;
}

Status Clear(const Image& mask) {
  Buffer& buffer = *mask.buffers().front();
  ASSIGN_OR_RETURN(const auto pixels, buffer.Map(0, mask.GetSizeInBytes(), BufferAccessMode::kWrite),
                   "The mask of instances cannot be cleared");
  std::fill_n(pixels->GetData(), mask.GetSizeInBytes(), 0);
  return OkStatus();
}

bool WantsPortraitMask(const RequestPayload& request) {
  const CameraMetadata* const settings = request.request_metadata().get();
  return settings != nullptr && settings->GetFirst<uint8_t>(rezaz_vendor_tags::kPortraitMaskRequest).value_or(0) != 0;
}

}  // namespace

struct MultiClassSegmentationNode::ImageOutput {
  SegmentationImage image;
  int32_t kind;             // by which the algorithm allocates it
  int32_t kind_of_classes;  // without `multi_class_outputs`
  Needs needs;
  MaskPort MultiClassSegmentationNode::* port;  // null: the node sends it otherwise, or not at all
};

constexpr MultiClassSegmentationNode::ImageOutput MultiClassSegmentationNode::kImageOutputs[] = {
    {SegmentationImage::kClassMask, 5, 0, Needs::kNothing, &MultiClassSegmentationNode::class_mask_},
    {SegmentationImage::kClassProbabilityMask, 6, 1, Needs::kNothing,
     &MultiClassSegmentationNode::class_probability_mask_},
    {SegmentationImage::kPersonProbabilityMask, 7, 2, Needs::kNothing,
     &MultiClassSegmentationNode::person_probability_mask_},
    {SegmentationImage::kSegmentationMask, 8, 3, Needs::kNothing, nullptr},
    {SegmentationImage::kSkinProbabilityMask, 9, kNotMade, Needs::kMultiClass,
     &MultiClassSegmentationNode::skin_probability_mask_},
    {SegmentationImage::kFilteredPersonProbabilityMask, 10, kNotMade, Needs::kMultiClass,
     &MultiClassSegmentationNode::filtered_person_probability_mask_},
    {SegmentationImage::kClassMap1, 14, kNotMade, Needs::kMultiClassMaps, nullptr},
    {SegmentationImage::kClassMap2, 15, kNotMade, Needs::kMultiClassMaps, nullptr},
    {SegmentationImage::kClassMap3, 16, kNotMade, Needs::kMultiClassMaps, nullptr},
    {SegmentationImage::kClassMap4, 17, kNotMade, Needs::kMultiClassMaps, nullptr},
    {SegmentationImage::kStageDetectionMask, 13, kNotMade, Needs::kMultiClass, nullptr},
    {SegmentationImage::kInstanceIdMask, 11, 11, Needs::kInstances, &MultiClassSegmentationNode::instance_id_mask_},
    {SegmentationImage::kInstanceMap1, 18, 18, Needs::kInstanceMaps, nullptr},
    {SegmentationImage::kInstanceMap2, 19, 19, Needs::kInstanceMaps, nullptr},
    {SegmentationImage::kFaceCategoryMap, 12, 12, Needs::kInstances, &MultiClassSegmentationNode::face_catmap_},
};

StatusOr<std::shared_ptr<MultiClassSegmentationNode>> MultiClassSegmentationNode::Make(
    std::string_view name, const DeviceContext& device_context, std::shared_ptr<Allocator> allocator,
    const MultiClassSegmentationNodeOptions& options, const CameraId& camera_id) {
  const PerfTrace trace(0, "MultiClassSegmentationNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.segmentation, device_context.GetController<MultiClassSegmentationController>(),
                   DescribeMissing("MultiClassSegmentationController", name, camera_id));
  ASSIGN_OR_RETURN(controllers.fd_event_relay, device_context.GetController<FdEventRelayController>(),
                   DescribeMissing("FdEventRelayController", name, camera_id));
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   DescribeMissing("PowerThrottleController", name, camera_id));
  return std::make_shared<MultiClassSegmentationNode>(name, std::move(controllers), std::move(allocator), options,
                                                      camera_id);
}

MultiClassSegmentationNode::MultiClassSegmentationNode(std::string_view name, Controllers controllers,
                                                       std::shared_ptr<Allocator> allocator,
                                                       const MultiClassSegmentationNodeOptions& options,
                                                       const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator), {.async_start = true}),
      options_(options),
      camera_id_(camera_id),
      controllers_(std::move(controllers)),
      instance_post_processing_(kInstancePostProcessing.Get() != 0),
      reduced_map_set_(kPipelineType.Get() == kReducedPipeline),
      power_mode_(camera_id, controllers_.power_throttle),
      request_("request",
               MetadataAccessList({rezaz_vendor_tags::kMulticamState, rezaz_vendor_tags::kPortraitMaskRequest}),
               {.skip = options.window_skip}),
      rgb_image_("rgb_image", {.size = options.rgb_two_frames ? 2 : 1,
                               .skip = options.window_skip,
                               .offset = options.rgb_two_frames ? -1 : 0}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()),
                {.skip = options.window_skip}),
      shutter_notification_("shutter_notification", {.skip = options.window_skip}),
      prev_segmentation_metadata_("prev_segmentation_metadata", {.skip = options.window_skip, .offset = -1}),
      per_frame_io_input_("per_frame_io", {.skip = options.window_skip}),
      association_io_input_("association_io", {.skip = options.window_skip}),
      face_detection_for_association_("face_detection_for_association", {.skip = options.window_skip}),
      segmentation_mask_("segmentation_mask", request_,
                         FrameTypePattern::ForAnyImage().AddHalImageFormat(HalPixelFormat::Y8)) {
  DeclareGroups();
  LOG(INFO) << name << ": CPU affinity setting: " << CpuAffinityToString(options_.thread_config.cpu_affinity);
}

MultiClassSegmentationNode::~MultiClassSegmentationNode() = default;

void MultiClassSegmentationNode::DeclareGroups() {
  const MultiClassSegmentationNodeOptions& o = options_;
  const bool offloads = o.async_offload && o.instance_outputs;
  const bool finds_salient_regions = o.instance_outputs && o.saliency_output;
  const SchedulingParams scheduling = {.thread_config = o.thread_config};
  AddNamedInputGroup(offloads ? kOffloadGroup : kSegmentGroup,
                     EnabledInputs({{&request_},
                                    {&rgb_image_},
                                    {&dpm_mode_},
                                    {&shutter_notification_, finds_salient_regions},
                                    {&prev_segmentation_metadata_, offloads}}),
                     EnabledOutputs({{&class_mask_},
                                     {&class_probability_mask_},
                                     {&person_probability_mask_},
                                     {&segmentation_mask_},
                                     {&segmentation_metadata_, !offloads},
                                     {&skin_probability_mask_, o.multi_class_outputs},
                                     {&filtered_person_probability_mask_, o.multi_class_outputs},
                                     {&mcssd_detection_result_, o.multi_class_outputs},
                                     {&stage_detection_probability_, o.multi_class_outputs && o.stage_detection_output},
                                     {&instance_id_mask_, o.instance_outputs},
                                     {&instance_id_probability_map_, o.instance_outputs},
                                     {&face_catmap_, o.instance_outputs},
                                     {&saliency_data_, finds_salient_regions},
                                     {&association_io_output_, o.reports_subjects()},
                                     {&per_frame_io_output_, offloads}}),
                     scheduling);
  if (offloads) AddNamedInputGroup(kResultGroup, {&per_frame_io_input_}, {&segmentation_metadata_}, scheduling);
  LOG(INFO) << GetInstanceName() << (offloads ? ": Async process enabled" : ": Async process disabled");
  if (!o.reports_subjects()) return;
  AddNamedInputGroup(kAssociationGroup, {&association_io_input_, &face_detection_for_association_},
                     EnabledOutputs({{&human_pet_face_body_id_maps_},
                                     {&face_instance_id_map_},
                                     {&subject_list_, o.subject_list_output},
                                     {&association_metadata_, o.association_metadata_output}}),
                     scheduling);
}

Status MultiClassSegmentationNode::StartImpl() {
  const PerfTrace trace(0, "Acquire MultiClassSegmentationContext");
  CHECK_NE(GetAllocator(), nullptr) << "Segmentation node allocator unset";
  CHECK(active_array_size_.HasValue()) << "Segmentation node active array size unset.";
  ASSIGN_OR_RETURN(context_,
                   controllers_.segmentation->CreateContext({active_array_size_.Get(), options_.saliency_output,
                                                             options_.rgb_two_frames, options_.subject_list_output}));
  return OkStatus();
}

Status MultiClassSegmentationNode::StopImpl() {
  {
    MutexLock lock(state_mutex_);
    segmentation_throttler_.reset();
    association_throttler_.reset();
    cached_outputs_.reset();
    cached_association_.reset();
  }
  MutexLock lock(flush_mutex_);
  context_.reset();
  flush_mark_ = -1;
  power_mode_.Reset();
  return OkStatus();
}

void MultiClassSegmentationNode::Flush(const FlushMarks& marks) {
  const auto mark = marks.find(request_.GetTimeDomain());
  const int64_t frame_number = mark != marks.end() ? mark->second.frame_number : 0;
  LOG(INFO) << GetInstanceName() << " flush called at flush_mark_frame_number: " << frame_number;
  MutexLock lock(flush_mutex_);
  flush_mark_ = frame_number;
  if (context_ != nullptr) context_->Flush();
}

Status MultiClassSegmentationNode::ProcessInput(const InputFrameMap& inputs) {
  const auto run_step = [&](const InputPort& numbering, const char* step,
                            Status (MultiClassSegmentationNode::*process)(NodeRun&)) {
    NodeRun run(*this, inputs, numbering);
    const PerfTrace trace(
        0, [&] { return fmt::format("{}::ProcessInput{} (frame {})", GetInstanceName(), step, run.frame_number()); });
    return run.Finish((this->*process)(run));
  };
  const std::string_view group = inputs.input_group_name;
  if (group == kAssociationGroup) {
    return run_step(association_io_input_, "SubjectAssociation", &MultiClassSegmentationNode::Associate);
  }
  if (group == kResultGroup) {
    return run_step(per_frame_io_input_, "HandleOffloadResult", &MultiClassSegmentationNode::FinishOffload);
  }
  return group == kOffloadGroup ? run_step(request_, "AsyncOffload", &MultiClassSegmentationNode::Offload)
                                : run_step(request_, "MultiClassSegmentor", &MultiClassSegmentationNode::Segment);
}

std::optional<MultiClassSegmentationNode::Pictures> MultiClassSegmentationNode::ChoosePictures(const NodeRun& run) {
  power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr || IsLeftOut(*request, camera_id_, options_.limits)) return std::nullopt;

  const ThrottleDecision decision = power_mode_.Ask(ThrottleFeature::kMulticlassSegmentation, run.frame_number());
  if (decision.IsBypass()) {
    LOG_EVERY_N_SEC(INFO, 2) << "Bypassing processing due to power throttle";
    return std::nullopt;
  }
  if (const std::optional<float> fps = decision.frame_rate_limit()) LimitRate(*fps);

  Pictures pictures = {.current = run.GetShared(rgb_image_, options_.rgb_two_frames ? 1 : 0)};
  if (pictures.current == nullptr) return std::nullopt;
  if (options_.rgb_two_frames) pictures.previous = run.GetShared(rgb_image_, 0);
  return pictures;
}

void MultiClassSegmentationNode::LimitRate(float fps) {
  if (!(fps > 0 && fps < options_.nominal_rate)) return;
  MutexLock lock(state_mutex_);
  if (!segmentation_throttler_ || segmentation_throttler_->target_fps() != fps) segmentation_throttler_.emplace(fps);
  if (!association_throttler_) association_throttler_.emplace(kAssociationRate);
}

StatusOr<std::shared_ptr<PerFrameIo>> MultiClassSegmentationNode::MakeOutputs(const NodeRun& run, const Image& image) {
  auto io = PerFrameIo::Make();
  {
    MutexLock lock(state_mutex_);
    const bool throttled = segmentation_throttler_ && segmentation_throttler_->ShouldThrottle();
    if (throttled && options_.reuse_cached_outputs && cached_outputs_) {
      io->outputs = *cached_outputs_;
      io->reused = true;
      return io;
    }
  }
  RETURN_IF_ERROR(AllocateOutputs(run, image, io->outputs)) << "Failed to allocate segmentation mask!";
  return io;
}

Status MultiClassSegmentationNode::AllocateOutputs(const NodeRun& run, const Image& image,
                                                   SegmentationOutputs& outputs) {
  const AllocationLogMetadata requester = {"SegmentationNode::AllocatePerFrameIo", run.frame_number()};
  for (const ImageOutput& output : kImageOutputs) {
    if (!IsMade(output.needs, options_, reduced_map_set_)) continue;
    const int32_t kind = options_.multi_class_outputs ? output.kind : output.kind_of_classes;
    ASSIGN_OR_RETURN(outputs.image(output.image),
                     context_->AllocateOutput(*GetAllocator(), image.GetSideband(), kind, requester));
  }
  if (options_.multi_class_outputs) {
    outputs.detection_result = McssdDetectionResult::Make();
    outputs.stage_detection_probability = std::make_shared<StageDetectionProbability>();
  }
  if (!options_.instance_outputs) return OkStatus();
  outputs.instance_id_probability_map = std::make_shared<InstanceIdProbabilityMap>();
  if (options_.saliency_output) {
    ASSIGN_OR_RETURN(outputs.saliency_data,
                     SaliencyData::Make(*GetAllocator(), kSaliencySize, requester,
                                        /*fence_factory=*/{}, SaliencyDataSource::kSegmentation));
  }
  if (options_.reports_subjects()) {
    outputs.association_io = std::make_shared<AssociationIo>();
    outputs.association_io->detection_result = outputs.detection_result;
    outputs.association_io->instance_id_mask = outputs.image(SegmentationImage::kInstanceIdMask);
    outputs.association_io->face_category_map = outputs.image(SegmentationImage::kFaceCategoryMap);
    outputs.association_io->instance_probabilities = outputs.instance_id_probability_map;
  }
  return OkStatus();
}

StatusOr<std::shared_ptr<PerFrameIo>> MultiClassSegmentationNode::StartFrame(const NodeRun& run,
                                                                             const Pictures& pictures) {
  ASSIGN_OR_RETURN(const std::shared_ptr<PerFrameIo> io, MakeOutputs(run, *pictures.current));
  io->wants_portrait_mask = WantsPortraitMask(*run.Get(request_));
  return io;
}

Status MultiClassSegmentationNode::SendOutputs(NodeRun& run, const SegmentationOutputs& outputs) {
  // A model for 4:3 leaves the lower part of its masks empty.
  const NormalizedCrop valid_region(0, 0, 1, options_.wide_input && !options_.multi_class_outputs ? 0.75f : 1);
  for (const ImageOutput& output : kImageOutputs) {
    const std::shared_ptr<Image>& image = outputs.image(output.image);
    if (output.port == nullptr || image == nullptr) continue;
    ASSIGN_OR_RETURN(std::unique_ptr<SegmentationMaskView> view, SegmentationMask::Make(image, valid_region));
    run.Send(this->*output.port, std::shared_ptr<SegmentationMaskView>(std::move(view)));
  }
  run.Send(segmentation_mask_, outputs.image(SegmentationImage::kSegmentationMask));
  run.Send(mcssd_detection_result_, outputs.detection_result);
  run.Send(stage_detection_probability_, outputs.stage_detection_probability);
  run.Send(instance_id_probability_map_, outputs.instance_id_probability_map);
  run.Send(saliency_data_, outputs.saliency_data);
  run.Send(association_io_output_, outputs.association_io);
  return OkStatus();
}

MultiClassRunRequest MultiClassSegmentationNode::MakeRunRequest(const Pictures& pictures) const {
  const Image& image = *pictures.current;
  const float narrow =
      options_.multi_class_outputs ? kNarrow : static_cast<float>(image.GetWidth()) / image.GetHeight();
  return {pictures.current, pictures.previous, options_.wide_input ? kWide : narrow, reduced_map_set_};
}

Status MultiClassSegmentationNode::StampSaliency(const NodeRun& run, const Image& image,
                                                 const SegmentationOutputs& outputs) const {
  if (outputs.saliency_data == nullptr) return OkStatus();
  outputs.saliency_data->valid_region = image.GetSideband().crop_region.value_or(NormalizedCrop());
  return SetSaliencyTimestampFromShutter(run.GetFrame(shutter_notification_), *outputs.saliency_data);
}

// The frame's last step. An error has failed all outputs, and leaves out the metadata.
Status MultiClassSegmentationNode::Conclude(NodeRun& run, const PerFrameIo& io, const Status& outcome) {
  io.outputs.Signal(outcome);
  RETURN_IF_ERROR(outcome);
  {
    MutexLock lock(state_mutex_);
    if (segmentation_throttler_) cached_outputs_ = io.outputs;
  }
  run.Send(segmentation_metadata_,
           BuildSegmentationMetadata(
               {.write_portrait_mask = io.wants_portrait_mask,
                .write_detection_subjects = options_.association_metadata_output && !options_.subject_list_output,
                .mask = io.outputs.image(SegmentationImage::kSegmentationMask).get(),
                .detection_result = io.outputs.detection_result.get()},
               camera_id_));
  if (options_.print_masks) Print(io.outputs);
  return OkStatus();
}

Status MultiClassSegmentationNode::Segment(NodeRun& run) {
  const std::optional<Pictures> pictures = ChoosePictures(run);
  if (!pictures) return Drop();
  const StatusOr<std::shared_ptr<PerFrameIo>> started = StartFrame(run, *pictures);
  if (!started.ok()) return Drop(started.status());
  const PerFrameIo& io = **started;
  RETURN_IF_ERROR(SendOutputs(run, io.outputs));
  CountFrame(/*dropped=*/false);
  if (!io.reused) return Conclude(run, io, RunModel(run, *pictures, io.outputs));
  if (options_.print_masks) Print(io.outputs);
  return OkStatus();
}

Status MultiClassSegmentationNode::RunModel(const NodeRun& run, const Pictures& pictures,
                                            const SegmentationOutputs& outputs) {
  if (!options_.bypass_model) {
    RETURN_IF_ERROR(context_->Run(MakeRunRequest(pictures), outputs));
    if (options_.stage_detection_output) RETURN_IF_ERROR(outputs.ReadStageProbability());
  }
  if (options_.instance_outputs && !instance_post_processing_) {
    RETURN_IF_ERROR(Clear(*outputs.image(SegmentationImage::kInstanceIdMask)));
  }
  if (outputs.saliency_data == nullptr) return OkStatus();
  RETURN_IF_ERROR(StampSaliency(run, *pictures.current, outputs));
  return FillSimplifiedSaliencyMaps(*outputs.saliency_data);
}

Status MultiClassSegmentationNode::Offload(NodeRun& run) {
  const std::optional<Pictures> pictures = ChoosePictures(run);
  if (!pictures) return Drop();
  const StatusOr<std::shared_ptr<PerFrameIo>> started = StartOffload(run, *pictures);
  if (!started.ok()) return Drop(started.status());
  RETURN_IF_ERROR(SendOutputs(run, (*started)->outputs));
  run.Send(per_frame_io_output_, *started);
  return OkStatus();
}

StatusOr<std::shared_ptr<PerFrameIo>> MultiClassSegmentationNode::StartOffload(const NodeRun& run,
                                                                               const Pictures& pictures) {
  ASSIGN_OR_RETURN(const std::shared_ptr<PerFrameIo> io, StartFrame(run, pictures));
  if (!io->reused) RETURN_IF_ERROR(StampSaliency(run, *pictures.current, io->outputs));
  if (io->reused || options_.bypass_model) {
    io->Signal(OkStatus());
  } else {
    RETURN_IF_ERROR(SubmitToHardware(run, pictures, *io)) << "AsyncProcess failed/cancelled";
  }
  return io;
}

Status MultiClassSegmentationNode::SubmitToHardware(const NodeRun& run, const Pictures& pictures, PerFrameIo& io) {
  int fence_fd = -1;
  {
    MutexLock lock(flush_mutex_);
    if (run.frame_number() <= flush_mark_) return AbortedError("Frame flushed");
    ASSIGN_OR_RETURN(fence_fd, context_->RunOffloadStage(MakeRunRequest(pictures), io.outputs));
  }
  io.input_image = pictures.current;
  ASSIGN_OR_RETURN(std::shared_ptr<Fence> fence,
                   QmisFence::Create(fence_fd, controllers_.fd_event_relay->relay(), MakeSyscallInterface()));
  return io.FollowHardware(std::move(fence));
}

Status MultiClassSegmentationNode::FinishOffload(NodeRun& run) {
  const std::shared_ptr<PerFrameIo> io = run.GetShared(per_frame_io_input_);
  if (io == nullptr) return OkStatus();
  if (io->reused) {
    if (options_.print_masks) Print(io->outputs);
    return OkStatus();
  }
  CountFrame(/*dropped=*/false);
  Status outcome;
  if (!options_.bypass_model) {
    outcome = context_->RunResultStage(MakeRunRequest({.current = io->input_image}), io->outputs);
  }
  if (outcome.ok() && io->outputs.saliency_data != nullptr) {
    outcome = FillSimplifiedSaliencyMaps(*io->outputs.saliency_data);
  }
  return Conclude(run, *io, outcome);
}

Status MultiClassSegmentationNode::Associate(NodeRun& run) {
  const AssociationIo* const segmentation = run.Get(association_io_input_);
  const rezaz_api::FaceDetectData* const faces = run.Get(face_detection_for_association_);
  if (segmentation == nullptr || faces == nullptr || segmentation->detection_result == nullptr) return OkStatus();

  const std::shared_ptr<SubjectAssociation> association =
      GetAssociation(run, {run.frame_number(), *faces, *segmentation});
  run.Send(human_pet_face_body_id_maps_, association->bodies);
  run.Send(face_instance_id_map_, association->faces);
  run.Send(subject_list_, std::shared_ptr<SubjectList>(association, &association->subjects));
  if (!options_.association_metadata_output) return OkStatus();
  run.Send(association_metadata_, BuildSegmentationMetadata({.write_detection_instances = !options_.subject_list_output,
                                                             .write_instance_subjects = options_.subject_list_output,
                                                             .detection_result = segmentation->detection_result.get(),
                                                             .bodies = &association->bodies,
                                                             .subjects = &association->subjects,
                                                             .active_array_size = active_array_size_.Get()},
                                                            camera_id_));
  return OkStatus();
}

// Empty when it fails.
std::shared_ptr<SubjectAssociation> MultiClassSegmentationNode::GetAssociation(const NodeRun& run,
                                                                               const AssociationInput& input) {
  {
    MutexLock lock(state_mutex_);
    const bool throttled =
        options_.reuse_cached_outputs && association_throttler_ && association_throttler_->ShouldThrottle();
    if (throttled && cached_association_ != nullptr) return cached_association_;
  }
  auto association = std::make_shared<SubjectAssociation>();
  if (options_.bypass_model) return association;
  if (const Status status = context_->Associate(input, *association); !status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << GetInstanceName() << " associates nobody in frame " << run.frame_number() << ": "
                                << status;
    return std::make_shared<SubjectAssociation>();
  }
  MutexLock lock(state_mutex_);
  if (association_throttler_) cached_association_ = association;
  return association;
}

Status MultiClassSegmentationNode::Drop(const Status& reason) {
  CountFrame(/*dropped=*/true);
  return reason;
}

void MultiClassSegmentationNode::CountFrame(bool dropped) {
  performance_analyzer().RecordSegmentation(camera_id_.GetVorivuCameraHalIdDeprecated(), dropped);
}

void MultiClassSegmentationNode::Print(const SegmentationOutputs& outputs) const {
  if (options_.instance_outputs) PrintMask(outputs.image(SegmentationImage::kInstanceIdMask).get(), "Instance Id Mask");
  PrintMask(outputs.image(SegmentationImage::kClassMask).get(), "McSegmentor Class Mask");
  PrintMask(outputs.image(SegmentationImage::kSegmentationMask).get(), "McSegmentor Small Person Probability Mask");
  if (options_.multi_class_outputs && options_.stage_detection_output) {
    LOG_EVERY_N_SEC(INFO, 1) << "Stage detection probability: " << outputs.stage_detection_probability->probability;
  }
}

}  // namespace rezaz
