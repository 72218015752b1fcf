#include "rezaz/core/scaler/scaler_node.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <utility>

#include "absl/algorithm/container.h"
#include "absl/container/flat_hash_map.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/core/node_utils/noise_reduction.h"
#include "rezaz/core/node_utils/snapshot_nodes.h"
#include "rezaz/core/node_utils/tonemap_settings.h"
#include "rezaz/core/post_processing/pipeline_checks.h"
#include "rezaz/core/scaler/scaler_dump_records.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/scaler/scaler_utils.h"

namespace rezaz {
namespace {

constexpr Property<bool> kColorSpaceVerification{"vendor.camera.debug.enable_color_space_verification_property_key",
                                                 false, "the scaler nodes log that colours are being verified"};
constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_scaler_node_debug_logging", false,
                                       "the scaler nodes log every crop"};
constexpr Property<bool> kRotateAndCropByScaler{"vendor.camera.debug.rotate_and_crop_use_scaler_crop", false,
                                                "the scaler narrows its crop for a quarter turn; unset: the builder's"};

constexpr int kAllocationTraceLevel = 5;
constexpr int64_t kSlowAllocationMs = 40;  // for each output, as the next
constexpr int64_t kTracedAllocationMs = 400;
constexpr int32_t kDumpIdMask = 0xFFF;
constexpr Duration kScalingTimeout = Seconds(1);

void CheckPipeline(const PipelineInfo& pipeline, InputMedium medium) {
  const auto has = [&](PipelineInfo::IpType block) { return absl::c_linear_search(pipeline.pipeline_ips, block); };
  CHECK(medium != InputMedium::kOtfFromTnr || has(PipelineInfo::IpType::kTnrMerge))
      << "Scaler OTF input path is enabled and from TNR but the pipeline does not contain neither ZTNR Merge, please "
         "check pipeline configuration.";
  CHECK(medium != InputMedium::kOtfFromRawToYuv || has(PipelineInfo::IpType::kRawToYuv))
      << "Scaler OTF input path is enabled and from RawToYuv but the pipeline does not contain RawToYuv, please check "
         "pipeline configuration.";
  CHECK(pipeline.pipeline_use_case >= PipelineUseCase::kRealtime &&
        pipeline.pipeline_use_case <= PipelineUseCase::kBokehRendering)
      << "Invalid pipeline use case for scaler, use_case=" << EnumToValue(pipeline.pipeline_use_case);
}

bool IsPresent(const std::shared_ptr<Image>& image) { return image != nullptr; }

// Until the hardware no longer writes them, however it ended.
void WaitForImages(const ScalerBatchImages& batch) {
  for (const ScalerImages& frame : batch) {
    for (const std::shared_ptr<Image>& image : frame) {
      Fence::WaitWithTimeout(image.get(), Stretched(kScalingTimeout)).IgnoreError();  // null counts as done
    }
  }
}

}  // namespace

// The lists have an entry for each frame; that of a frame without work is null or empty.
struct ScalerNode::Batch {
  ScalerProcessRequest request;
  ScalerBatchImages images;  // without placeholders
  bool has_work = false;
  std::optional<Rect> applied_crop;
  TonemapCurveData applied_curve;
  std::shared_ptr<CamDataDump> dump;
  absl::flat_hash_map<const Image*, int32_t> dump_ids;
};

ScalerNode::Output::Output(size_t index, const WindowParams& window, InputPort& numbering)
    : allocated(StrCat("image_allocated_", index), window), port(StrCat("image_", index), numbering) {}

StatusOr<std::shared_ptr<ScalerNode>> ScalerNode::Make(std::string_view name, const DeviceContext& device_context,
                                                       std::shared_ptr<Allocator> allocator, const Config& config) {
  const PerfTrace trace(0, "ScalerNode::Make");
  if (config.num_outputs < 1) return InvalidArgumentError("ScalerNode must have at least one output");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<ScalerController>(),
                   "Unable to get ScalerController from device context");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller, unable to make ScalerNode");
  for (const PipelineInfo& pipeline : config.pipeline_infos) CheckPipeline(pipeline, config.input_medium);
  // Now, as the start comes after the streams have been accepted. Several contexts share the outputs out.
  const std::vector<ScalerSpec> scalers = controller->GetScalerSpecs();
  const auto largest = std::ranges::max_element(scalers, {}, &ScalerSpec::output_count);
  if (config.pipeline_infos.size() <= 1 && largest != scalers.end() &&
      std::cmp_greater(config.num_outputs, largest->output_count)) {
    return InvalidArgumentErrorBuilder() << name << " cannot scale to " << config.num_outputs
                                         << " outputs at once, only to " << largest->output_count;
  }
  return std::make_shared<ScalerNode>(name, std::move(controller), std::move(throttle), std::move(allocator), config);
}

ScalerNode::ScalerNode(std::string_view name, std::shared_ptr<ScalerController> controller,
                       std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator,
                       const Config& config)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      config_(config),
      scaler_controller_(std::move(controller)),
      is_snapshot_scaler_(ServesSnapshotsOnly(name)),
      enable_color_space_verification_(kColorSpaceVerification.Get()),
      debug_log_name_(kDebugLogging.Get() ? name : ""),
      rotate_and_crop_use_scaler_crop_(kRotateAndCropByScaler.Find().value_or(config.rotate_and_crop_use_scaler_crop)),
      request_("request",
               MetadataAccessList({ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, ANDROID_NOISE_REDUCTION_MODE,
                                   ANDROID_TONEMAP_CURVE_BLUE, ANDROID_TONEMAP_CURVE_GREEN, ANDROID_TONEMAP_CURVE_RED,
                                   ANDROID_TONEMAP_MODE, rezaz_vendor_tags::kMulticamState}),
               all_frames_),
      image_allocator_({.max_num_outputs = config.num_outputs, .use_placeholder_images = config.batch_size > 1}),
      power_mode_(config.camera, std::move(throttle)) {
  std::vector<InputPort*> inputs = EnabledInputs({{&input_image_},
                                                  {&high_frequency_input_image_, config.high_frequency_input_enabled},
                                                  {&scaler_request_},
                                                  {&dpm_mode_},
                                                  {&scaler_crop_input_, config.scaler_crop_enabled},
                                                  {&tuning_point_set_, config.tuning_point_set_enabled},
                                                  {&exposure_config_, config.exposure_config_enabled},
                                                  {&request_}});
  std::vector<OutputPort*> outputs = EnabledOutputs({{&scaler_crop_, config.scaler_crop_enabled},
                                                     {&second_stage_crop_output_, config.scaler_crop_enabled},
                                                     {&dump_data_, config.dump_options.any()},
                                                     {&metadata_, config.metadata_output_enabled}});
  for (int32_t index = 0; index < config.num_outputs; ++index) {
    Output& output = outputs_.emplace_back(index, all_frames_, scaler_request_);
    if (config.preallocated_outputs_enabled) inputs.push_back(&output.allocated);
    outputs.push_back(&output.port);
  }
  AddInputGroup(inputs, outputs,
                {.thread_config = {.priority = config.realtime_priority ? Priority::kRealtime : Priority::kNormal,
                                   .process_group = ProcessGroup::kCameraServicePower},
                 .push_mode = PushToQueueMode::kWakeThread});
}

// Unless it comes through memory alone, an image is taken while its producer still writes it.
WindowParams ScalerNode::ImageWindow(InputMedium medium) const {
  return {.size = config_.batch_size, .skip = config_.batch_size, .asynchronous = medium != InputMedium::kDma};
}

Status ScalerNode::CheckInputMedium(InputMedium medium) const {
  const auto refuse = [&](std::string_view why) {
    return FailedPreconditionError(StrCat(GetInstanceName(), ": ", why));
  };
  if (medium == InputMedium::kUnspecified) {
    return refuse("Input medium must be specified. Please check the DmaConnectionInfo in node's config parameter.");
  }
  for (const IpConnection& link : config_.input_connections) {
    if (link.key.connected_ip_pair != ConnectedIpPair{IspBlock::kItp, IspBlock::kScaler}) continue;
    if (medium == InputMedium::kOtfFromTnr || medium == InputMedium::kOtfFromRawToYuv) {
      return refuse(
          "Input medium is OTF, but DmaConnectionInfo that transmits low frequency data is provided. Please check the "
          "node's config parameter.");
    }
    if (medium == (link.hw_dma_sync_enabled ? InputMedium::kDma : InputMedium::kDmaVotf)) {
      return refuse(StrCat("Input medium is DMA, but one of the hw_dma_sync is ",
                           link.hw_dma_sync_enabled ? "true" : "false", ". Please check the node's config parameter."));
    }
  }
  return OkStatus();
}

StatusOr<ScalerRequirement> ScalerNode::MakeRequirement() const {
  const bool high_frequency = config_.high_frequency_input_enabled;
  if (!max_frame_rate_.HasValue()) return FailedPreconditionError("max_frame_rate is unset");
  if (!input_size_.HasValue()) return FailedPreconditionError("input_size is unset");
  if (high_frequency && !high_frequency_input_size_.HasValue()) {
    return FailedPreconditionError("high_frequency_input_size is unset");
  }
  RETURN_IF_ERROR(CheckInputMedium(config_.input_medium));
  RETURN_IF_ERROR(CheckInputMedium(config_.high_frequency_input_medium));

  ScalerRequirement requirement = {.camera_id = config_.camera,
                                   .num_outputs = config_.num_outputs,
                                   .input_size = input_size_.Get(),
                                   .input_medium = config_.input_medium,
                                   .max_frame_rate = max_frame_rate_.Get(),
                                   .batch_size = config_.batch_size,
                                   .security = config_.security,
                                   .input_connections = config_.input_connections,
                                   .output_connections = config_.output_connections,
                                   .high_frequency_input_medium = config_.high_frequency_input_medium,
                                   .snapshot_mode = config_.snapshot_mode || is_snapshot_scaler_};
  if (high_frequency) requirement.high_frequency_input_size = high_frequency_input_size_.Get();
  const Size size = requirement.high_frequency_input_size.value_or(requirement.input_size);
  const char* const what = high_frequency ? "high frequency input size for Scaler node" : "input size for Scaler node";
  RETURN_IF_ERROR(SetStreamSizes(requirement.input_connections, IspBlock::kScaler, LinkRole::kConsumer, size, what,
                                 GetClassName()));
  RETURN_IF_ERROR(SetStreamSizes(requirement.output_connections, IspBlock::kScaler, LinkRole::kProducer, size, what,
                                 GetClassName()));
  return requirement;
}

Status ScalerNode::StartImpl() {
  const PerfTrace trace(0, [&] { return GetInstanceName() + "::Start"; });
  ASSIGN_OR_RETURN(ScalerRequirement requirement, MakeRequirement());
  const std::vector<PipelineInfo> pipelines = ResolvePipelines(config_.pipeline_infos, PipelineInfo::IpType::kScaler);
  if (pipelines.size() > 1) requirement.num_outputs = pipelines.front().max_outputs;

  std::vector<std::shared_ptr<ScalerContext>> contexts;
  for (const PipelineInfo& pipeline : pipelines) {
    requirement.pipeline_info = pipeline;
    ASSIGN_OR_RETURN(contexts.emplace_back(), scaler_controller_->AcquireContext(requirement));
    if (contexts.back() == nullptr) {
      return InternalError("Failed to acquire valid processing context from scaler controller");
    }
    LOG(INFO) << "Starting node " << GetInstanceName() << " with " << pipeline << " on camera "
              << config_.camera.GetVorivuCameraHalIdDeprecated();
  }
  max_outputs_per_context_ =
      pipelines.size() > 1 ? requirement.num_outputs : contexts.front()->GetMaxOutputsForScalerContext();
  if (max_outputs_per_context_ * std::ssize(contexts) < config_.num_outputs) {
    return OutOfRangeErrorBuilder() << GetInstanceName() << " can not process " << config_.num_outputs
                                    << " outputs (max_outputs_per_context = " << max_outputs_per_context_ << ")";
  }
  contexts_.Set(std::move(contexts));
  return OkStatus();
}

Status ScalerNode::StopImpl() {
  power_mode_.Reset();
  contexts_.Release();
  return OkStatus();
}

void ScalerNode::Flush(const FlushMarks&) {
  const PerfTrace trace(0, [&] { return GetInstanceName() + "::Flush"; });
  contexts_.VisitForFlush([this](ScalerContext& context) {
    if (const Status status = context.Flush(); !status.ok()) {
      LOG(ERROR) << GetInstanceName() << ": error during Flush normal context: " << status;
    }
  });
}

Status ScalerNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, input_image_);
  const PerfTrace trace(0,
                        [&] { return StrCat(GetInstanceName(), "::ProcessInput (frame ", run.frame_number(), ")"); });
  const auto refuse_inputs = [&](const Status& reason) {
    for (int32_t index = 0; index < run.batch_size(); ++index) RefuseInput(run, index, reason);
  };
  if (power_mode_.Update(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby) {
    refuse_inputs(FailedPreconditionError(GetInstanceName() + " node_dpm_mode is in kStandby"));
    RETURN_IF_ERROR(run.Finish());  // the update waits for the batches in work
    return run.Finish(contexts_.UpdatePowerMode(power_mode_.mode()));
  }

  Batch batch;
  const Status status = ProcessBatch(run, batch);
  if (!status.ok()) {
    refuse_inputs(status);
    for (const ScalerImages& images : batch.images) SignalScalerImages(images, status);
  }
  return run.Finish(status);
}

// Without temporal denoising, a scaler that would only add the high frequencies back has nothing to do.
bool ScalerNode::IsThrottledIdentity(const NodeRun& run) const {
  const ScalerRequest* const plan = run.Get(scaler_request_);
  if (!config_.high_frequency_input_enabled || outputs_.size() != 1 || plan == nullptr) return false;
  const Size size = high_frequency_input_size_.Get();
  const auto& requested = plan->requested_outputs;
  return input_size_.Get() == size && requested.size() == 1 && requested[0] && requested[0]->size == size &&
         plan->crop == NormalizedCrop() && plan->rotation == 0 &&
         PassesDenoisingBy(power_mode_, run.frame_number(), run.Get(request_), run.Get(exposure_config_));
}

void ScalerNode::PassThrough(NodeRun& run) {
  const auto [width, height] = input_size_.Get();
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    run.Forward(outputs_.front().port, *run.GetFrame(input_image_, index), index);
    run.Send(scaler_crop_, ScalerCrop({0, 0, width, height}), index);
    run.Send(second_stage_crop_output_, NormalizedCrop(), index);
  }
}

// The producer on a synchronised link waits until the scaler is ready to start, and must hear that it will not be.
void ScalerNode::RefuseInput(const NodeRun& run, int32_t index, const Status& reason) const {
  if (config_.input_connections.empty() || !config_.input_connections.front().hw_dma_sync_enabled) return;
  const Image* const image = run.Get(input_image_, index);
  if (image == nullptr) return;
  for (const std::shared_ptr<Buffer>& buffer : image->buffers()) {
    if (Fence* const ready = buffer->GetReadyToStartFence()) ready->Signal(reason);
  }
}

Status ScalerNode::ProcessBatch(NodeRun& run, Batch& batch) {
  RETURN_IF_ERROR(contexts_.UpdatePowerMode(power_mode_.mode()));
  if (IsThrottledIdentity(run)) {
    PassThrough(run);
    return OkStatus();
  }
  batch.images.resize(run.batch_size());
  batch.request.input_images.resize(run.batch_size());
  if (config_.high_frequency_input_enabled) batch.request.high_frequency_images.resize(run.batch_size());
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    RETURN_IF_ERROR(AddFrame(run, index, batch));
    if (batch.images[index].empty()) {
      RefuseInput(run, index,
                  FailedPreconditionError(GetInstanceName() + " producing drops as input frames are dropped"));
    }
  }
  if (!batch.has_work) return OkStatus();
  if (enable_color_space_verification_) {
    LOG_EVERY_N_SEC(INFO, 5) << "Overwritting scaler input buffer to predefined pattern for verification.";
  }
  RETURN_IF_ERROR(RunContexts(run, batch));
  SendResults(run, batch);
  return OkStatus();
}

// Leaves out a frame that has lost an input, or asks nothing of this scaler.
Status ScalerNode::AddFrame(const NodeRun& run, int32_t index, Batch& batch) {
  const ScalerRequest* const plan = run.Get(scaler_request_, index);
  const std::shared_ptr<Image> image = run.GetShared(input_image_, index);
  const std::shared_ptr<Image> high_frequency = run.GetShared(high_frequency_input_image_, index);
  if (plan == nullptr || image == nullptr || run.Get(request_) == nullptr ||
      (config_.scaler_crop_enabled && run.Get(scaler_crop_input_) == nullptr) ||
      (config_.high_frequency_input_enabled && high_frequency == nullptr)) {
    return OkStatus();
  }
  if (plan->requested_outputs.size() != outputs_.size()) {
    return InvalidArgumentErrorBuilder() << "Number of outputs in scaler request did not match number of output ports: "
                                         << plan->requested_outputs.size() << " vs " << outputs_.size();
  }
  ScalerOutputAllocationParams params = {*plan, image->GetSideband()};
  params.sideband.color_filter_arrangement.reset();
  ASSIGN_OR_RETURN(ScalerImages images, ObtainImages(run, index, params),
                   "ScalerNode: " << GetInstanceName() << " producing drops due to allocation failure");
  if (absl::c_none_of(images, IsPresent)) return OkStatus();

  for (size_t i = 0; i < images.size(); ++i) {
    if (images[i] == nullptr || std::exchange(outputs_[i].format_logged, true)) continue;
    LOG(INFO) << "The " << i << "th output HalPixelFormat for " << GetInstanceName() << " "
              << FormatToString(images[i]->GetHalPixelFormat()) << " resolution: " << images[i]->GetWidth() << "x"
              << images[i]->GetHeight();
  }
  batch.images[index] = std::move(images);
  batch.request.input_images[index] = image;
  if (high_frequency != nullptr) batch.request.high_frequency_images[index] = high_frequency;
  const Image& source = high_frequency != nullptr ? *high_frequency : *image;
  if (!std::exchange(batch.has_work, true)) RETURN_IF_ERROR(ReadControls(run, source, *plan, batch));
  NarrowCrops(source, *plan, batch.request.requested_roi, batch.images[index]);
  return OkStatus();
}

// A picture shows the middle of the region, cut to its own shape.
void ScalerNode::NarrowCrops(const Image& source, const ScalerRequest& plan, const Rect& region,
                             const ScalerImages& images) const {
  const SizeF size(region.width(), region.height());
  const NormalizedCrop shown =
      CropAgain(source.GetSideband().crop_region.value_or(NormalizedCrop()), ToFractions(region, source.GetSize()));
  for (size_t i = 0; i < images.size(); ++i) {
    if (images[i] == nullptr) continue;
    const bool is_internal = plan.requested_outputs[i]->stream_id == ScalerOutputSpec::kInternalStreamId;
    if (is_internal && !config_.crops_internal_outputs) continue;
    const SizeF cut = FitToAspectRatio(size, images[i]->GetSize());
    const float width = cut.width / size.width, height = cut.height / size.height;
    Image::Sideband sideband = images[i]->GetSideband();
    sideband.crop_region = CropAgain(shown, {(1 - width) / 2, (1 - height) / 2, width, height});
    images[i]->SetSideband(std::move(sideband));
  }
}

// Those of the first frame with work hold for the batch.
Status ScalerNode::ReadControls(const NodeRun& run, const Image& image, const ScalerRequest& plan, Batch& batch) const {
  const CameraMetadata* const settings = run.Get(request_)->request_metadata().get();
  if (settings == nullptr) return InvalidArgumentError("Request metadata is null");
  StageRoiOptions options = {.result_crop_mode = config_.result_crop_mode,
                             .crop_space_size = config_.crop_space_size,
                             .crop_for_rotation = rotate_and_crop_use_scaler_crop_,
                             .log_name = debug_log_name_};
  if (post_warp_crop_.HasValue()) options.post_warp_crop = post_warp_crop_.Get();
  ASSIGN_OR_RETURN(const auto roi, CalculateStageRoi(image, plan, *settings, run.Get(scaler_crop_input_), options));
  batch.applied_crop = roi.result_roi;

  ScalerProcessRequest& request = batch.request;
  request.requested_roi = roi.requested_roi;
  request.max_roi = roi.max_roi;
  request.snapshot_mode = config_.snapshot_mode || is_snapshot_scaler_;
  if (const TuningPointSet* const tuning = run.Get(tuning_point_set_))
    request.tuning_point = tuning->GetPrimaryExposure();
  if (config_.metadata_output_enabled) {
    ASSIGN_OR_RETURN(request.tonemap, ReadTonemapSettings(*settings));
  }
  return OkStatus();
}

StatusOr<ScalerImages> ScalerNode::ObtainImages(const NodeRun& run, int32_t index,
                                                const ScalerOutputAllocationParams& params) {
  if (config_.preallocated_outputs_enabled) {
    ScalerImages images(outputs_.size());
    for (size_t i = 0; i < images.size(); ++i) {
      const std::optional<ScalerOutputSpec>& spec = params.scaler_request.requested_outputs[i];
      const Image* const given = run.Get(outputs_[i].allocated, index);
      if (!spec || given == nullptr) continue;
      images[i] = std::make_shared<Image>(*given);
      images[i]->SetSideband(params.sideband);
    }
    return images;
  }
  const PerfTrace trace(kAllocationTraceLevel, [&] { return GetInstanceName() + "::allocate-output-images"; });
  const auto timer =
      NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number(index))
          .StartScopedTimer("allocate-output-images", Stretched(Milliseconds(kSlowAllocationMs * config_.num_outputs)),
                            Milliseconds(kTracedAllocationMs * config_.num_outputs),
                            "android.hardware.camera.large-scaler-node-buffer-allocation");
  return image_allocator_.Allocate(*GetAllocator(), params, {"ScalerNode::ProcessInput"});
}

Status ScalerNode::RunContexts(const NodeRun& run, Batch& batch) {
  ScalerBatchImages padded = batch.images;
  std::vector<bool> valid(outputs_.size());
  for (ScalerImages& images : padded) {
    for (size_t i = 0; i < images.size(); ++i) {
      if (images[i] != nullptr) valid[i] = true;
      if (images[i] == nullptr) images[i] = image_allocator_.GetPlaceholderImage(i);
    }
  }
  std::vector<ScalerBatchImages> shares =
      DistributeControllerOutputs(padded, valid, std::ssize(contexts_.all()), max_outputs_per_context_);
  if (config_.dump_options.any()) batch.dump = std::make_shared<CamDataDump>();

  for (size_t i = 0; i < shares.size() && !shares[i].empty(); ++i) {
    const size_t earlier_records = batch.dump != nullptr ? batch.dump->metadata.size() : 0;
    ScalerProcessOutputs outputs = {.images = std::move(shares[i]), .dump = batch.dump};
    const Status status = contexts_.all()[i]->Process(/*async=*/true, run.frame_number(), batch.request, outputs);
    shares[i] = std::move(outputs.images);
    if (!status.ok()) {
      std::for_each_n(shares.begin(), i, WaitForImages);  // they go back to their owners with the whole batch
      return status;
    }
    if (is_snapshot_scaler_) LOG(INFO) << GetInstanceName() << " successfully processed ScalerController";
    batch.applied_curve = std::move(outputs.applied_curve);
    if (!config_.dump_options.proto && !config_.dump_options.yuv) continue;

    const int32_t dump_id = std::rand() & kDumpIdMask;
    StampScalerDumpRecords(std::span(batch.dump->metadata).subspan(earlier_records), dump_id, *this, input_image_);
    for (const ScalerImages& images : shares[i]) {
      for (const std::shared_ptr<Image>& image : images) batch.dump_ids[image.get()] = dump_id;
    }
  }
  return OkStatus();
}

void ScalerNode::SendResults(NodeRun& run, const Batch& batch) {
  std::shared_ptr<CameraMetadata> tonemap;
  if (batch.request.tonemap) {
    tonemap = std::make_shared<CameraMetadataImplementation>();
    WriteTonemapSettings({batch.request.tonemap->mode, batch.applied_curve}, *tonemap);
  }
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const ScalerImages& images = batch.images[index];
    if (images.empty()) continue;
    for (size_t i = 0; i < images.size(); ++i) run.Send(outputs_[i].port, images[i], index);
    if (batch.applied_crop) {
      run.Send(scaler_crop_, ScalerCrop(*batch.applied_crop), index);
      run.Send(second_stage_crop_output_, ToFractions(*batch.applied_crop, input_size_.Get()), index);
    }
    if (batch.dump != nullptr) SendDump(run, index, batch);
    if (tonemap != nullptr) run.Send(metadata_, Metadata(config_.camera, tonemap), index);
  }
}

void ScalerNode::SendDump(NodeRun& run, int32_t index, const Batch& batch) {
  const auto dump = std::make_shared<CamDataDump>(*batch.dump);
  const PipelineUseCase use_case =
      config_.pipeline_infos.empty() ? PipelineUseCase::kUnspecified : config_.pipeline_infos.front().pipeline_use_case;
  for (size_t i = 0; i < outputs_.size() && config_.dump_options.yuv; ++i) {
    const std::shared_ptr<Image>& image = batch.images[index][i];
    if (image == nullptr) continue;
    std::ostringstream name;
    name << "cam_" << config_.camera.GetVorivuCameraHalIdDeprecated() << "_scaler_output_" << i << "_" << use_case
         << "_frame_" << run.frame_number(index) << "_" << batch.dump_ids.at(image.get()) << ".yuv";
    dump->image_dumps.push_back({name.str(), image, /*detailed_name=*/true});
  }
  if (!dump->IsEmpty()) run.Send(dump_data_, dump, index);
}

}  // namespace rezaz
