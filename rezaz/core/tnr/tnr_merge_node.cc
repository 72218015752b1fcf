#include "rezaz/core/tnr/tnr_merge_node.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/core/node_utils/noise_reduction.h"
#include "rezaz/core/post_processing/pipeline_checks.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;

constexpr int kStrideAlignment = 64;
constexpr Duration kImageTimeout = Milliseconds(300);

const HalImageFormat kSupportedFormats[] = {
    YCBCR_420_888,   {YCBCR_420_888, kStrideAlignment},   {YCBCR_420_888, kStrideAlignment, 1},
    YCBCR_10_PACKED, {YCBCR_10_PACKED, kStrideAlignment},
};

FrameTypePattern MakeImagePattern() {
  return FrameTypePattern::ForImage(
      FrameTypePattern::Formats(std::begin(kSupportedFormats), std::end(kSupportedFormats)));
}

// An image that the merge block reads while the image pipe writes it.
bool IsLinked(const Image& image) {
  return absl::c_any_of(image.buffers(), [](const auto& buffer) { return buffer->GetReadyToStartFence() != nullptr; });
}

// Whether alignment can find one picture in the other: both have the same scale, and the crop has not jumped.
bool HaveSameView(const TnrAlignStats& a, const TnrAlignStats& b) {
  const Rect &from = a.pre_scaler_crop, &to = b.pre_scaler_crop;
  const int32_t reach = to.width() / 64;
  return from.width() == to.width() && from.height() == to.height() &&
         a.pre_scaler_output_size == b.pre_scaler_output_size && std::abs(to.left() - from.left()) <= reach &&
         std::abs(to.top() - from.top()) <= reach;
}

}  // namespace

StatusOr<std::shared_ptr<TnrMergeNode>> TnrMergeNode::Make(std::string_view name, const Settings& settings,
                                                           const DeviceContext& device_context,
                                                           std::shared_ptr<Allocator> allocator,
                                                           const CameraId& camera) {
  const PerfTrace trace(0, "TnrMergeNode::Make");
  if (settings.bypass_luma_denoise && settings.bypass_chroma_denoise && settings.bypass_sharpen)
    return FailedPreconditionError("bypassing both denoise AND sharpen is not supported");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<ZtnrMergeController>(),
                   "Failed to get controller, unable to make TnrMergeNode");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller, unable to make TnrMergeNode");
  return std::make_shared<TnrMergeNode>(name, settings, std::move(controller), std::move(throttle),
                                        std::move(allocator), camera);
}

TnrMergeNode::TnrMergeNode(std::string_view name, const Settings& settings,
                           std::shared_ptr<ZtnrMergeController> controller,
                           std::shared_ptr<PowerThrottleController> power_throttle_controller,
                           std::shared_ptr<Allocator> allocator, const CameraId& camera)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      settings_(settings),
      controller_(std::move(controller)),
      camera_id_(camera),
      initial_image_("initial_image", MakeImagePattern(),
                     bypass_all_denoise_ ? WholeBatch(settings.batch_size, /*asynchronous=*/true)
                                         : WindowParams{.size = 2 * settings.batch_size,
                                                        .skip = settings.batch_size,
                                                        .offset = -settings.batch_size,
                                                        .asynchronous = true}),
      merge_feedback_input_("merge_feedback_image", MakeImagePattern(),
                            {.size = settings.batch_size, .skip = settings.batch_size, .offset = -settings.batch_size}),
      merge_feedback_output_("merge_feedback_image", initial_image_, MakeImagePattern()),
      power_mode_(camera, std::move(power_throttle_controller)),
      brightness_(ae_data_, std::string(name)) {
  using enum PipelineUseCase;
  const PipelineInfo& pipeline = settings.pipeline_info;
  CHECK(GetAllocator() != nullptr);
  CHECK(!settings.enable_scaler_otf || absl::c_linear_search(pipeline.pipeline_ips, PipelineInfo::IpType::kScaler))
      << "TNR to Scaler OTF path is enabled but the pipeline does not contain Scaler, please check pipeline "
         "configuration.";
  CHECK(pipeline.pipeline_use_case == kRealtime || pipeline.pipeline_use_case == kSlowMo ||
        pipeline.pipeline_use_case == kRecomposition)
      << "Invalid pipeline use case for tnr_merge, use_case=" << EnumToValue(pipeline.pipeline_use_case);
  CHECK(!bypass_all_denoise_ || !settings.bypass_sharpen) << "bypassing both denoise and sharpen is not supported";
  CHECK(absl::c_linear_search(kSupportedFormats, settings.output_format)) << settings.output_format.ToString();

  const bool denoises = !bypass_all_denoise_;
  AddInputGroup(EnabledInputs({{&initial_image_},
                               {&merge_feedback_input_, denoises},
                               {&align_map_, denoises},
                               {&noise_map_, denoises && !settings.bypass_noise_map},
                               {&stats_, denoises},
                               {&tuning_point_set_, settings.use_tuning},
                               {&tone_mapping_,
                                settings.use_tuning && settings.tone_mapping_available && !settings.bypass_sharpen},
                               {&request_, denoises},
                               {&white_balance_config_, denoises},
                               {&awb_data_, denoises},
                               {&ae_data_, denoises},
                               {&dpm_mode_},
                               {&exposure_config_}}),
                EnabledOutputs(
                    {{&final_image_}, {&merge_feedback_output_, denoises}, {&dump_data_, settings.dump_options.any()}}),
                {.thread_config = {.priority = settings.realtime_priority ? Priority::kRealtime : Priority::kNormal}});
}

MetadataAccessList TnrMergeNode::GetRequestTags() {
  MetadataAccessList list = LookTracker::GetTags();
  list.tags->insert(ANDROID_NOISE_REDUCTION_MODE);
  return list;
}

FrameTypePattern TnrMergeNode::MakeFinalPattern() const {
  FrameTypePattern pattern = MakeImagePattern();
  pattern.AddTransport(BufferTransport::kDmaBuf);
  for (const BufferAccess access : settings_.output_accesses) pattern.AddAccess(access);
  if (!settings_.output_connections.empty()) pattern.AddCompression(settings_.output_connections.front().compression);
  return pattern;
}

Status TnrMergeNode::StartImpl() {
  const PerfTrace trace(0, [&] { return GetInstanceName() + "::Start"; });
  if (!max_frame_rate_.HasValue()) return FailedPreconditionError("max_frame_rate is unset");
  if (!input_image_size_.HasValue()) return FailedPreconditionError("input_image_size is unset");
  if (!tnr_input_image_format_.HasValue()) return FailedPreconditionError("tnr_input_image_format is unset");
  const Size size = input_image_size_.Get();
  ZtnrMergeRequirement requirement{
      .camera_id = camera_id_,
      .pipeline_info = settings_.pipeline_info,
      .bypass_sharpener = settings_.bypass_sharpen,
      .bypass_luma_denoise = settings_.bypass_luma_denoise,
      .bypass_chroma_denoise = settings_.bypass_chroma_denoise,
      .async = settings_.async_process,
      .votf_enabled = !settings_.input_connections.empty() && settings_.input_connections.front().hw_dma_sync_enabled,
      .sharpened_output_otf = settings_.enable_scaler_otf,
      .input_size = size,
      .input_format = tnr_input_image_format_.Get(),
      .max_frame_rate = max_frame_rate_.Get(),
      .input_connections = settings_.input_connections,
      .output_connections = settings_.output_connections};
  RETURN_IF_ERROR(SetStreamSizes(requirement.input_connections, IspBlock::kZtnrMerge, LinkRole::kConsumer, size,
                                 "input size for TnrMerge node", GetClassName()));
  RETURN_IF_ERROR(SetStreamSizes(requirement.output_connections, IspBlock::kZtnrMerge, LinkRole::kProducer, size,
                                 "output size for TnrMerge node", GetClassName()));
  ASSIGN_OR_RETURN(auto context, controller_->CreateContext(requirement));
  const bool compresses = !settings_.output_connections.empty() &&
                          settings_.output_connections.front().compression != BufferCompression::kNone;
  if (!compresses && output_format_ == HalImageFormat(YCBCR_10_PACKED))
    output_format_ = HalImageFormat(YCBCR_10_PACKED, kStrideAlignment);
  LOG(INFO) << "Starting node " << GetInstanceName() << " with " << settings_.pipeline_info << " on camera "
            << camera_id_.GetVorivuCameraHalIdDeprecated();
  const MutexLock lock(context_mutex_);
  context_.swap(context);
  return OkStatus();
}

Status TnrMergeNode::StopImpl() {
  last_align_map_.Reset();
  last_noise_map_.Reset();
  last_reference_.Reset();
  last_stats_.Reset();
  initial_image_may_stand_in_ = false;
  brightness_.Reset();
  look_.Reset();
  power_mode_.Reset();
  context_power_mode_ = PowerMode::kUndefined;
  std::shared_ptr<ZtnrMergeContext> context;  // released after the mutex
  const MutexLock lock(context_mutex_);
  context_.swap(context);
  return OkStatus();
}

void TnrMergeNode::Flush(const FlushMarks&) {
  const MutexLock lock(context_mutex_);
  if (context_ == nullptr) return;
  const PerfTrace trace(0, [&] { return GetInstanceName() + "::Flush"; });
  if (const Status status = context_->Flush(); !status.ok()) {
    LOG(ERROR) << GetInstanceName() << ": error during Flush: " << status << " in context " << context_.get();
  }
}

std::vector<AllocationSpec> TnrMergeNode::GetAllocationSpecs(const Allocator* allocator) {
  if (allocator != GetAllocator().get()) {
    LOG(WARNING) << "GetAllocationSpecs called with unsupported allocator for TnrMergeNode";
    return {};
  }
  const StatusOr<AllocationFlags> flags = final_image_.frame_type_pattern().CheckAllocationFlags();
  if (!flags.ok() || !input_image_size_.HasValue()) return {};
  const StatusOr<ImageFormat> format =
      ImageFormat::Make(input_image_size_.Get(), output_format_, ImageFormat::InterleavedChromaOrder::kCbCr);
  if (!format.ok()) return {};
  return {{*format, *flags}};
}

Status TnrMergeNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, dpm_mode_);
  PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const bool throttled = IsThrottled(run);
  if (throttled) {
    ForwardImages(run);
    if (!bypass_all_denoise_) FollowView(run);
    mode = PowerMode::kStandby;
  }
  if (mode == PowerMode::kStandby) RETURN_IF_ERROR(run.Finish());  // the update waits for the batches in work

  if (mode != context_power_mode_) LogPowerMode(run, mode);
  context_power_mode_ = mode;
  Status status = context_->UpdatePowerMode(mode, run.frame_number());
  if (mode == PowerMode::kStandby) {
    if (!throttled) {
      last_align_map_.Reset();
      last_noise_map_.Reset();
      last_reference_.Reset();
      last_stats_.Reset();
    }
    initial_image_may_stand_in_ = true;
    return run.Finish(status);
  }
  KeepDenoisedImage(run);
  if (status.ok() && !is_linked()) status = WaitForImages(run);
  if (status.ok()) status = MergeBatch(run);
  if (!status.ok()) {
    const std::string text =
        fmt::format("TnrMergeNode producing frame drops from context {} starting at frame number: {}",
                    fmt::ptr(context_.get()), run.frame_number());
    if (IsNoFault(status)) {
      LOG_EVERY_N_SEC(INFO, 1) << text << " due to error: " << status;
    } else {
      LOG_EVERY_N_SEC(WARNING, 1) << text << " due to error: " << status;
    }
    ReleaseProducer(run, status);
  }
  return run.Finish();
}

// Over a link the image pipe has asked the same question before. Its answer holds also where this node's would be
// another, since an image in memory cannot be read over the link, nor the other way round.
bool TnrMergeNode::IsThrottled(const NodeRun& run) const {
  if (power_mode_.IsStandby()) return false;
  for (int32_t index = 0; is_linked() && index < run.batch_size(); ++index) {
    if (const Image* const image = run.Get(initial_image_, first_own_image() + index)) return !IsLinked(*image);
  }
  return PassesDenoisingBy(power_mode_, run.frame_number(), bypass_all_denoise_ ? nullptr : run.Get(request_),
                           run.Get(exposure_config_));
}

void TnrMergeNode::LogPowerMode(const NodeRun& run, PowerMode mode) {
  const ExposureConfig* const exposure = run.Get(exposure_config_);
  const uint32_t camera = camera_id_.GetVorivuCameraHalIdDeprecated();
  if (exposure == nullptr) {
    LOG(INFO) << "exposure_config is null in TNR merge node on frame : " << run.frame_number()
              << " camera id = " << camera;
  }
  LOG(INFO) << "TNR merge decide to switch dpm_mode from " << EnumToValue(context_power_mode_) << " to "
            << EnumToValue(mode) << " on frame : " << run.frame_number()
            << " exposure frame num : " << run.GetFrame(exposure_config_)->GetAbsoluteFrameNumber()
            << " gain = " << (exposure != nullptr ? exposure->total_gain : -1) << " camera id : " << camera;
}

void TnrMergeNode::ForwardImages(NodeRun& run) {
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    run.Forward(final_image_, *run.GetFrame(initial_image_, first_own_image() + index), index);
  }
}

// The next batch may be merged with a picture that was passed on, unless it looks different.
void TnrMergeNode::FollowView(const NodeRun& run) {
  look_.HasChanged(run);
  if (const std::shared_ptr<TnrAlignStats> stats = run.GetShared(stats_))
    last_stats_.Set(stats, run.frame_number(), stats->pre_scaler_output_size);
}

Status TnrMergeNode::WaitForImages(const NodeRun& run) const {
  std::vector<const FencedObject*> images;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    if (const Image* const image = run.Get(initial_image_, first_own_image() + index)) images.push_back(image);
  }
  return Annotate(Fence::WaitWithTimeout(images, Stretched(kImageTimeout)),
                  "Error waiting for current non-votf frames to be signaled");
}

// That of the batch before. If this batch is lost, the next one is merged with it.
void TnrMergeNode::KeepDenoisedImage(const NodeRun& run) {
  for (int32_t index = run.batch_size() - 1; index >= 0; --index) {
    const std::shared_ptr<Image> denoised = run.GetShared(merge_feedback_input_, index);
    if (denoised != nullptr) return last_reference_.Set(denoised, run.frame_number(), denoised->GetSize());
  }
}

Status TnrMergeNode::MergeBatch(NodeRun& run) {
  ZtnrMergeControllerInput input{.frame_number = run.frame_number()};
  for (int32_t index = 0; index < run.batch_size(); ++index)
    input.current_images.push_back(run.GetShared(initial_image_, first_own_image() + index));
  const auto first = absl::c_find_if(input.current_images, [](const auto& image) { return image != nullptr; });
  if (first == input.current_images.end()) return OkStatus();  // whoever dropped them has said why
  const Size size = (*first)->GetSize();
  for (const auto& image : input.current_images) CHECK(image == nullptr || image->GetSize() == size);

  RETURN_IF_ERROR(GetTuningInputs(run, input)) << "TNR merge failed to get tuning data";
  if (!bypass_all_denoise_) RETURN_IF_ERROR(GetDenoiseInputs(run, size, input));

  ZtnrMergeControllerOutput output;
  if (settings_.dump_options.any()) {
    output.dump_data = std::make_shared<CamDataDump>();
    AddInputsToDump(input, *output.dump_data);
  }
  NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  Images& sharpened = settings_.enable_scaler_otf ? output.sharpened_outputs_otf : output.sharpened_outputs_dma;
  Status status = PrepareSharpenOutputs(input.current_images, performance, sharpened);
  if (status.ok() && !input.feedback_images.empty())
    status = PrepareDenoiseOutputs(input.current_images, performance, output.denoised_outputs);
  if (status.ok()) {
    status = performance.TimeCall("tnr_merge-controller-process", run.frame_number(),
                                  [&] { return context_->Process(input, output, &performance); });
    if (!status.ok()) status = Status(status.code(), StrCat("Error calling process on controller: ", status.message()));
  }
  if (!status.ok()) {
    for (const Images* const images :
         {&output.sharpened_outputs_dma, &output.sharpened_outputs_otf, &output.denoised_outputs}) {
      SignalImages(*images, InternalError("TnrMerge frame canceled intentionally"));
    }
    return status;
  }
  initial_image_may_stand_in_ = output.sharpen_only_or_no_votf;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    run.Send(final_image_, sharpened[index], index);
    if (!output.denoised_outputs.empty()) run.Send(merge_feedback_output_, output.denoised_outputs[index], index);
    if (output.dump_data != nullptr && !output.dump_data->IsEmpty()) run.Send(dump_data_, output.dump_data, index);
  }
  return OkStatus();
}

Status TnrMergeNode::GetTuningInputs(const NodeRun& run, ZtnrMergeControllerInput& input) {
  if (!settings_.use_tuning) return OkStatus();
  const TuningPointSet* const tuning_points = run.Get(tuning_point_set_);
  if (tuning_points == nullptr) return AbortedError("TNR merge tuning frame is dropped.");
  input.tuning_point = tuning_points->GetPrimaryExposure();
  if (settings_.tone_mapping_available && !settings_.bypass_sharpen) {
    input.tone_mapping = run.Get(tone_mapping_);
    if (input.tone_mapping == nullptr) {
      return AbortedError(
          "Cannot correctly sharpen TNR image without GTM when tone mapping is supposed to be available.");
    }
  }
  if (bypass_all_denoise_) return OkStatus();
  if (!brightness_.UpdateBrightnessStatus(run)) {
    LOG_EVERY_N_SEC(INFO, 1) << "Failed to update brightness status, proceed with the previous data.";
  }
  input.brightness_converging_frame_count = brightness_.brightness_converging_frame_count();
  input.is_brightness_changing = brightness_.is_brightness_changing();
  return OkStatus();
}

// Without maps and a reference, or when that looks different on purpose, the batch is only sharpened.
Status TnrMergeNode::GetDenoiseInputs(const NodeRun& run, Size size, ZtnrMergeControllerInput& input) {
  std::vector<std::shared_ptr<AlignmentMap>> alignment_maps(run.batch_size());
  std::vector<std::shared_ptr<Buffer>> noise_maps(settings_.bypass_noise_map ? 0 : run.batch_size());
  const auto get = [&](const auto& port, auto& last, int32_t index, auto& map) -> Status {
    map = run.GetShared(port, index);
    if (map != nullptr) {
      last.Set(map, run.frame_number(index), size);
    } else {
      ASSIGN_OR_RETURN(map, last.StandIn(run.frame_number(index), size));
    }
    return OkStatus();
  };
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    RETURN_IF_ERROR(get(align_map_, last_align_map_, index, alignment_maps[index]));
    if (!settings_.bypass_noise_map) RETURN_IF_ERROR(get(noise_map_, last_noise_map_, index, noise_maps[index]));
  }
  StatusOr<std::shared_ptr<Image>> reference = FindReference(run, size);
  const bool has_motion = absl::c_any_of(alignment_maps, [](const auto& map) { return map != nullptr; });
  const bool has_other_look = look_.HasChanged(run);
  if (!ObtainStats(run, size, input) || !has_motion || has_other_look || run.frame_number() == 0) {
    input.stats = nullptr;
    return OkStatus();
  }
  RETURN_IF_ERROR(reference.status());
  input.feedback_images = {*std::move(reference)};
  input.alignment_maps = std::move(alignment_maps);
  input.noise_maps = std::move(noise_maps);
  return OkStatus();
}

// False when the picture shows another view than the reference.
bool TnrMergeNode::ObtainStats(const NodeRun& run, Size size, ZtnrMergeControllerInput& input) {
  if (std::shared_ptr<TnrAlignStats> stats = run.GetShared(stats_)) {
    const bool same_view = last_stats_.value() == nullptr || HaveSameView(*stats, *last_stats_.value());
    last_stats_.Set(stats, run.frame_number(), stats->pre_scaler_output_size);
    input.stats = std::move(stats);
    return same_view;
  }
  const StatusOr<std::shared_ptr<TnrAlignStats>> stand_in = last_stats_.StandIn(run.frame_number(), size);
  if (!stand_in.ok() || *stand_in == nullptr) {
    LOG_EVERY_N_SEC(INFO, 1) << "Does not have cached stats. Won't denoise the current frame " << run.frame_number()
                             << (stand_in.ok() ? "" : ": ") << (stand_in.ok() ? "" : stand_in.status().message());
    return false;
  }
  input.stats = *stand_in;
  return true;
}

// The denoised image of the batch before, or what comes nearest to it. May be null.
StatusOr<std::shared_ptr<Image>> TnrMergeNode::FindReference(const NodeRun& run, Size size) {
  if (last_reference_.IsOf(run.frame_number())) return last_reference_.value();
  for (int32_t index = run.batch_size() - 1; initial_image_may_stand_in_ && index >= 0; --index) {
    std::shared_ptr<Image> initial = run.GetShared(initial_image_, index);
    if (initial == nullptr) continue;
    if (!initial->IsDone()) break;
    LOG_EVERY_N_SEC(INFO, 1) << "TNR merge uses the previous initial image frame instead of merge feedback for denoise "
                                "for frame/batch: "
                             << run.frame_number();
    return initial;
  }
  return last_reference_.StandIn(run.frame_number(), size);
}

Status TnrMergeNode::PrepareSharpenOutputs(const Images& sources, NodePerformanceAnalyzer& performance,
                                           Images& outputs) {
  const BufferCompression compression = context_->GetOutputCompression();
  const HalImageFormat hal_format = compression == BufferCompression::kNone || bypass_all_denoise_
                                        ? output_format_
                                        : ToCompressedFormat(output_format_, compression);
  for (const auto& source : sources) {
    std::shared_ptr<Image>& output = outputs.emplace_back();
    if (source == nullptr) continue;
    if (settings_.enable_scaler_otf) {
      ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(source->GetSize(), UNSPECIFIED));
      ASSIGN_OR_RETURN(output, Image::Make(format, source->GetSideband(), {std::make_shared<VirtualBuffer>()}));
      continue;
    }
    const auto chroma_order = IsHbwcBufferCompression(compression) ? ImageFormat::InterleavedChromaOrder::kCbCr
                                                                   : source->format().GetInterleavedChromaOrder();
    ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(source->GetSize(), hal_format, chroma_order));
    const auto timer = performance.StartScopedTimer("allocate-sharpened-image");
    ASSIGN_OR_RETURN(const AllocationFlags flags, final_image_.frame_type_pattern().CheckAllocationFlags());
    ASSIGN_OR_RETURN(output, AllocateImage(*GetAllocator(), GetSoftwareFenceFactory(), source->GetSideband(),
                                           {format, flags}, {"TnrMergeNode::PrepareSharpenOutputs"}));
    if (!std::exchange(logged_final_format_, true))
      LOG(INFO) << "HalPixelFormat for TnrMergeNode " << FormatToString(output->GetHalPixelFormat());
  }
  return OkStatus();
}

Status TnrMergeNode::PrepareDenoiseOutputs(const Images& sources, NodePerformanceAnalyzer& performance,
                                           Images& outputs) {
  for (const auto& source : sources) {
    std::shared_ptr<Image>& output = outputs.emplace_back();
    if (source == nullptr) continue;
    HalImageFormat hal_format = CompressedFormatToNonCompressedFormat(source->GetHalImageFormat());
    if (settings_.feedback_compression != BufferCompression::kNone)
      hal_format = ToCompressedFormat(hal_format, settings_.feedback_compression);
    ASSIGN_OR_RETURN(const ImageFormat format,
                     ImageFormat::Make(source->GetSize(), hal_format, source->format().GetInterleavedChromaOrder()));
    const auto timer = performance.StartScopedTimer("allocate-denoise-image");
    ASSIGN_OR_RETURN(output, AllocateImage(*GetAllocator(), GetSoftwareFenceFactory(), source->GetSideband(),
                                           {format, kAllocDefault}, {"TnrMergeNode::PrepareDenoiseOutputs"}));
    if (!std::exchange(logged_feedback_format_, true))
      LOG(INFO) << "HalImageFormat for TnrMergeNode feedback " << output->GetHalImageFormat().ToString();
  }
  return OkStatus();
}

void TnrMergeNode::AddInputsToDump(const ZtnrMergeControllerInput& input, CamDataDump& dump) const {
  const auto for_each = [&](const auto& list, std::string_view name, const char* ending, const auto& add) {
    for (size_t index = 0; index < list.size(); ++index) {
      if (list[index] != nullptr) add(StrCat(name, input.frame_number + index, ending), list[index]);
    }
  };
  const auto add_image = [&](std::string name, const std::shared_ptr<Image>& image) {
    dump.image_dumps.push_back({std::move(name), image, /*detailed_name=*/true});
  };
  if (settings_.dump_options.buffer) {
    for_each(input.alignment_maps, "TnrMergeAligmentMapInput_frame_", ".dat", [&](std::string name, const auto& map) {
      dump.buffer_holder_dumps.push_back({std::move(name), map->GetBuffer()});
    });
    for_each(input.noise_maps, "TnrMergeNoiseMapInput_frame_", ".dat",
             [&](std::string name, const auto& map) { dump.buffer_dumps.push_back({std::move(name), map}); });
  }
  if (settings_.dump_options.yuv) {
    for_each(input.feedback_images, "TnrMergePreviousImageInput_frame_", ".yuv", add_image);
    if (!is_linked()) for_each(input.current_images, "TnrMergeCurrentImageInput_", ".yuv", add_image);
  }
}

// It would wait for ever to be told that the merge block reads.
void TnrMergeNode::ReleaseProducer(const NodeRun& run, const Status& status) const {
  if (!is_linked()) return;
  for (int32_t index = 0; index < first_own_image() + run.batch_size(); ++index) {
    const Image* const image = run.Get(initial_image_, index);
    if (image == nullptr) continue;
    for (const auto& buffer : image->buffers()) {
      if (Fence* const ready = buffer->GetReadyToStartFence(); ready != nullptr && !ready->IsDone())
        ready->Signal(status);
    }
  }
}

}  // namespace rezaz
