#include "rezaz/core/raw_to_yuv/raw_to_yuv_node.h"

#include <utility>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/node_utils/noise_reduction.h"
#include "rezaz/core/node_utils/snapshot_nodes.h"
#include "rezaz/core/raw_to_yuv/raw_to_yuv_metadata.h"
#include "rezaz/memory/request_stream_allocation.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/scaler/scaler_utils.h"

namespace rezaz {
namespace {

constexpr HalPixelFormat kRawInputFormats[] = {HalPixelFormat::RAW10, HalPixelFormat::RAW16,
                                               HalPixelFormat::RAW16_HBWC};
constexpr int kDmaSyncStrideAlignment = 64;

FrameTypePattern MakeInputPattern(rezaz_api::ExposureMode mode) {
  FrameTypePattern pattern = MakeRawImageSetPattern(BufferTransport::kDmaBuf, mode);
  for (const HalPixelFormat format : kRawInputFormats) pattern.AddHalImageFormat(format);
  return pattern;
}

// Also gives the links their sizes.
Status ValidateIpConnections(RawToYuvRequirements& requirements) {
  const auto set_size = [](IpConnection& link, Size size, std::string_view what) -> Status {
    if (size.width <= 0 || size.height <= 0) return InvalidArgumentErrorBuilder() << "non-positive " << what << " size";
    link.stream_size = size;
    return OkStatus();
  };
  for (IpConnection& link : requirements.input_connections) {
    if (link.key.connected_ip_pair.consumer != IspBlock::kItp) {
      return InvalidArgumentErrorBuilder() << "wrong consumer in input IpConnection: " << link;
    }
    RETURN_IF_ERROR(set_size(link, requirements.input_size, "bayer input"));
  }
  for (IpConnection& link : requirements.output_connections) {
    const ConnectedIpPair& pair = link.key.connected_ip_pair;
    if (pair.producer != IspBlock::kItp)
      return InvalidArgumentErrorBuilder() << "wrong producer in output IpConnection: " << link;
    if (pair.data_type == LinkDataType::kMain) {
      RETURN_IF_ERROR(set_size(link, requirements.output_size, "output"));
    } else if (pair.data_type == LinkDataType::kHighFrequency) {
      RETURN_IF_ERROR(set_size(link, requirements.high_frequency_output_size, "high-frequency output"));
    }
  }
  return OkStatus();
}

// A consumer that reads while the image is written takes only two layouts.
StatusOr<ImageFormat> MakeYuvFormat(Size size, HalImageFormat format, bool dma_sync, BufferCompression compression) {
  if (const int bits = BitsPerPixel(format.GetHalPixelFormat()); dma_sync && (bits == 8 || bits == 10)) {
    format = HalImageFormat(bits == 8 ? HalPixelFormat::YCBCR_420_888 : HalPixelFormat::YCBCR_10_PACKED,
                            kDmaSyncStrideAlignment);
  }
  if (compression != BufferCompression::kNone && format.GetHalPixelFormat() != HalPixelFormat::UNSPECIFIED) {
    format = ToCompressedFormat(format, compression);
  }
  if (IsHbwcBufferCompression(compression))
    return ImageFormat::Make(size, format, ImageFormat::InterleavedChromaOrder::kCbCr);
  return ImageFormat::Make(size, format);
}

void SetCrop(const std::shared_ptr<Image>& image, const NormalizedCrop& crop) {
  if (image == nullptr) return;
  Image::Sideband sideband = image->GetSideband();
  sideband.crop_region = crop;
  image->SetSideband(std::move(sideband));
}

}  // namespace

// Every list that is in use has an entry for each frame; that of a dropped frame is null.
struct RawToYuvNode::Batch {
  void SignalOutputs(const Status& status) const {
    SignalImages(output.yuv_images, status);
    SignalImages(output.high_frequency_images, status);
    SignalImages(output.merge_images, status);
    for (const ImageSet& images : output.rgbp_images) SignalImages({&images.GetPrimaryExposure(), 1}, status);
  }

  std::vector<int64_t> frame_numbers;  // -1: dropped
  RawToYuvControllerInput input;
  RawToYuvControllerOutput output;
  std::optional<Rect> reported_crop;
};

bool RawToYuvNode::IsOutputFormatSupported(const DeviceContext& device_context, HalPixelFormat format) {
  const auto controller = device_context.GetController<RawToYuvController>();
  return controller.ok() && (*controller)->IsOutputFormatSupported(format);
}

StatusOr<std::shared_ptr<RawToYuvNode>> RawToYuvNode::Make(const DeviceContext& device_context,
                                                           std::shared_ptr<Allocator> allocator, const Config& config) {
  const PerfTrace trace(0, "RawToYuvNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<RawToYuvController>(),
                   "RawToYuvNode failed to get RawToYuvController");
  const auto check_format = [&](const HalImageFormat& format) -> Status {
    if (controller->IsOutputFormatSupported(format)) return OkStatus();
    return FailedPreconditionErrorBuilder() << "RawToYuvNode does not support output format: " << format.ToString();
  };
  RETURN_IF_ERROR(check_format(config.output_format));
  if (config.high_frequency_output_enabled) RETURN_IF_ERROR(check_format(config.high_frequency_output_format));

  const PipelineInfo& pipeline_info = config.pipeline_info;
  if (config.output_otf_enabled && !absl::c_linear_search(pipeline_info.pipeline_ips, PipelineInfo::IpType::kScaler)) {
    return FailedPreconditionError(
        "RawToYuv OTF output path is enabled but the pipeline does not contain Scaler, please check pipeline "
        "configuration.");
  }
  CHECK(pipeline_info.pipeline_use_case == PipelineUseCase::kRealtime ||
        pipeline_info.pipeline_use_case == PipelineUseCase::kSnapshot ||
        pipeline_info.pipeline_use_case == PipelineUseCase::kSlowMo)
      << "Invalid pipeline use case for raw_to_yuv, use_case=" << EnumToValue(pipeline_info.pipeline_use_case);
  CHECK(!config.hdr_merge_enabled || config.exposure_mode == rezaz_api::ExposureMode::kDualExposure)
      << "incompatible exposure mode";
  CHECK(!config.rgbp_tapout_enabled || config.exposure_mode == rezaz_api::ExposureMode::kSingleExposure)
      << "current RGBP image tapout only support for single exposure";
  return std::make_shared<RawToYuvNode>(std::move(controller), std::move(allocator), config);
}

RawToYuvNode::RawToYuvNode(std::shared_ptr<RawToYuvController> controller, std::shared_ptr<Allocator> allocator,
                           const Config& config)
    : Node(config.name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      config_(config),
      raw_to_yuv_controller_(std::move(controller)),
      is_snapshot_pipe_(ServesSnapshotsOnly(config.name)),
      raw_image_set_("raw_image_set", MakeInputPattern(config.exposure_mode), all_frames_),
      request_("request",
               MetadataAccessList({ANDROID_EDGE_MODE, ANDROID_NOISE_REDUCTION_MODE, ANDROID_TONEMAP_MODE,
                                   ANDROID_TONEMAP_CURVE_RED, ANDROID_TONEMAP_CURVE_GREEN, ANDROID_TONEMAP_CURVE_BLUE,
                                   rezaz_vendor_tags::kMulticamState}),
               first_frame_) {
  AddInputGroup(EnabledInputs({{&raw_image_set_},
                               {&tone_mapping_, config.tone_mapping_enabled},
                               {&tuning_point_set_, config.tuning_point_set_enabled},
                               {&awb_data_},
                               {&white_balance_config_},
                               {&scaler_request_, config.scaler_request_enabled},
                               {&dpm_mode_},
                               {&request_},
                               {&post_sensor_gain_set_},
                               {&exposure_config_},
                               {&motion_stats_, config.hdr_merge_enabled},
                               {&drc_stats_set_, config.hdr_merge_enabled},
                               {&sensor_properties_, config.hdr_merge_enabled},
                               {&ae_data_}}),
                EnabledOutputs({{&yuv_image_},
                                {&rgbp_image_tapout_, config.rgbp_tapout_enabled},
                                {&high_frequency_image_, config.high_frequency_output_enabled},
                                {&crop_},
                                {&dump_data_, config.dump_options.any()},
                                {&metadata_},
                                {&hdr_weight_map_, config.hdr_merge_enabled}}),
                {.thread_config = {.priority = config.high_schedule_priority ? Priority::kRealtime : Priority::kHigh,
                                   .process_group = ProcessGroup::kCameraServicePower}});
}

FrameTypePattern RawToYuvNode::MakeImagePattern(const HalImageFormat& format, size_t link) const {
  FrameTypePattern pattern = FrameTypePattern::ForImage(FrameTypePattern::Formats{format});
  pattern.AddTransport(BufferTransport::kDmaBuf);
  for (const BufferAccess access : config_.output_accesses) pattern.AddAccess(access);
  if (link < config_.output_connections.size()) pattern.AddCompression(config_.output_connections[link].compression);
  if (config_.security == BufferSecurity::kSecure) pattern.AddSecurity(BufferSecurity::kSecure);
  return pattern;
}

Status RawToYuvNode::OnGraphFinalize() {
  const OutputPort* const producer = raw_image_set_.GetProducer();
  if (producer == nullptr) return FailedPreconditionErrorBuilder() << raw_image_set_ << " is not connected";
  ASSIGN_OR_RETURN(input_format_, producer->frame_type_pattern().GetRequestedHalImageFormat());
  if (input_image_size_.IsAssigned()) return OkStatus();
  ASSIGN_OR_RETURN(const Size size, producer->frame_type_pattern().GetRequestedImageSize());
  input_image_size_.Set(size);
  return OkStatus();
}

Status RawToYuvNode::CheckDeferredValues() const {
  if (!max_frame_rate_.HasValue()) return FailedPreconditionError("max_frame_rate is unset");
  if (!input_image_size_.HasValue())
    return FailedPreconditionError("input_image_size is unset: " + input_image_size_.ToString());
  if (!output_image_size_.HasValue())
    return FailedPreconditionError("output_image_size is unset: " + output_image_size_.ToString());
  if (!input_format_.has_value()) return FailedPreconditionError("input_format is unset");
  if (!active_array_size_.HasValue()) return FailedPreconditionError("active_array_size_ is unset");
  if (!sensor_crop_offset_.HasValue()) return FailedPreconditionError("sensor_crop_offset_ is unset");
  return OkStatus();
}

Status RawToYuvNode::StartImpl() {
  RETURN_IF_ERROR(CheckDeferredValues());
  if (GetAllocator() == nullptr) return FailedPreconditionError("Allocator not available in RawToYuvNode");
  RawToYuvRequirements requirements{.camera_id = config_.camera,
                                    .pipeline_info = config_.pipeline_info,
                                    .input_size = input_image_size_.Get(),
                                    .input_pixel_format = input_format_->GetHalPixelFormat(),
                                    .output_size = output_image_size_.Get(),
                                    .output_format = config_.output_format,
                                    .max_frame_rate = max_frame_rate_.Get(),
                                    .active_array_size = active_array_size_.Get(),
                                    .sensor_crop_offset = sensor_crop_offset_.Get(),
                                    .security = config_.security,
                                    .input_connections = config_.input_connections,
                                    .output_connections = config_.output_connections,
                                    .hdr_merge_enabled = config_.hdr_merge_enabled,
                                    .output_otf_enabled = config_.output_otf_enabled,
                                    .snapshot_enabled = config_.snapshot_enabled || is_snapshot_pipe_};
  if (config_.high_frequency_output_enabled) {
    requirements.high_frequency_output_enabled = true;
    requirements.high_frequency_output_size = input_image_size_.Get();
    requirements.high_frequency_output_format = config_.high_frequency_output_format;
  }
  RETURN_IF_ERROR(ValidateIpConnections(requirements));
  ASSIGN_OR_RETURN(auto context, raw_to_yuv_controller_->CreateContext(requirements),
                   "RawToYuvNode failed to acquire context");
  LOG(INFO) << "Starting node " << GetInstanceName() << " with " << config_.pipeline_info << " on camera "
            << config_.camera.GetVorivuCameraHalIdDeprecated();
  MutexLock lock(context_mutex_);
  context_.swap(context);
  return OkStatus();
}

Status RawToYuvNode::StopImpl() {
  if (crop_calculator_ != nullptr) crop_calculator_->Reset();
  power_mode_ = PowerMode::kUndefined;
  power_mode_pending_ = false;
  dma_sync_enabled_ = false;
  std::shared_ptr<RawToYuvContext> context;  // released after the mutex
  MutexLock lock(context_mutex_);
  context_.swap(context);
  return OkStatus();
}

void RawToYuvNode::Flush(const FlushMarks&) {
  MutexLock lock(context_mutex_);
  if (context_ == nullptr) return;
  const PerfTrace trace(0, [&] { return GetInstanceName() + "::Flush normal context"; });
  if (const Status status = context_->Flush(); !status.ok()) {
    LOG(ERROR) << *this << ": error during Flush normal context: " << status;
  }
}

Status RawToYuvNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, raw_image_set_);
  UseMulticamStateOfRequest(run, request_);
  if (const PowerMode announced = GetPowerModeFromFrame(*run.GetFrame(dpm_mode_)); announced != PowerMode::kUndefined) {
    power_mode_ = announced;
    power_mode_pending_ = true;
  }
  const bool standby = power_mode_ == PowerMode::kStandby;
  if (standby) RETURN_IF_ERROR(run.Finish());  // the update waits for the batches in work
  if (power_mode_pending_) {
    if (const Status status = context_->UpdatePowerMode(power_mode_, run.frame_number()); !status.ok())
      return run.Finish(status);
    power_mode_pending_ = false;
  }
  if (standby || !HasRequiredInputs(run)) return run.Finish();

  Batch batch;
  const Status status = ProcessBatch(run, batch);
  if (!status.ok()) batch.SignalOutputs(status);
  return run.Finish(status);
}

// Whoever dropped one of them has said why.
bool RawToYuvNode::HasRequiredInputs(const NodeRun& run) const {
  const InputPort* const required[] = {
      &scaler_request_,       &tone_mapping_, &post_sensor_gain_set_, &request_,       &awb_data_,
      &white_balance_config_, &ae_data_,      &motion_stats_,         &drc_stats_set_, &sensor_properties_};
  for (const InputPort* port : required) {
    const Frame* const frame = run.GetFrame(*port);
    if (frame == nullptr || frame->IsUsable()) continue;
    if (port == &tone_mapping_ || (port == &request_ && !is_snapshot_pipe_)) {
      LOG_EVERY_N_SEC(INFO, 1) << "RawToYuvNode producing frame drop because " << port->name() << " frame is drop.";
    }
    return false;
  }
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    if (run.Get(raw_image_set_, index) != nullptr) return true;
  }
  LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << " producing drops as all raw_image inputs are drops";
  return false;
}

Status RawToYuvNode::ProcessBatch(NodeRun& run, Batch& batch) {
  RETURN_IF_ERROR(ReadControls(run, batch.input));
  batch.input.hw_dma_sync_enabled = DecideDmaSync(run);

  const int32_t count = run.batch_size();
  const bool rgbp_requested = config_.rgbp_tapout_stream_id.has_value() &&
                              run.Get(request_)->requested_output_streams().contains(*config_.rgbp_tapout_stream_id);
  batch.frame_numbers.assign(count, -1);
  batch.input.raw_images.assign(count, ImageSet(config_.exposure_mode));
  batch.output.yuv_images.resize(count);
  if (config_.high_frequency_output_enabled) batch.output.high_frequency_images.resize(count);
  if (config_.rgbp_tapout_enabled && (rgbp_requested || config_.rgbp_tapout_without_request)) {
    batch.output.rgbp_images.assign(count, ImageSet(config_.exposure_mode));
  }
  if (config_.dump_options.any()) batch.output.dump = std::make_shared<CamDataDump>();
  for (int32_t index = 0; index < count; ++index) RETURN_IF_ERROR(AllocateFrame(run, index, batch));
  RETURN_IF_ERROR(ChooseInputCrop(run, batch));

  for (int32_t index = 0; index < count; ++index) {
    if (const auto& image = batch.output.yuv_images[index]) {
      run.Send(crop_, image->GetSideband().crop_region.value_or(NormalizedCrop(0, 0, 1, 1)), index);
    }
  }
  if (config_.hdr_merge_enabled) SendWeightMap(run, batch);

  const NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  const Status status = context_->Process(/*async=*/true, batch.frame_numbers, batch.input, batch.output, &performance);
  if (status.ok()) SendResults(run, batch);
  if (config_.dump_options.any()) SendDumps(run, batch);
  if (status.ok() || status.code() == StatusCode::kAborted) return status;  // by a flush
  return InternalErrorBuilder() << "RawToYuvController returned: " << status;
}

Status RawToYuvNode::ReadControls(const NodeRun& run, RawToYuvControllerInput& input) const {
  const RequestPayload& request = *run.Get(request_);
  if (request.request_metadata() == nullptr) return InvalidArgumentError("The request has no settings");
  ASSIGN_OR_RETURN(input.settings, ReadRawToYuvRequestSettings(*request.request_metadata()));
  const bool zsl_stream = absl::c_any_of(config_.zsl_stream_ids,
                                         [&](int32_t id) { return request.requested_output_streams().contains(id); });
  const ProcessingMode zsl_mode = zsl_stream ? ProcessingMode::kOff : ProcessingMode::kHighQuality;
  if (input.settings.edge_mode == ProcessingMode::kZeroShutterLag) input.edge_override = zsl_mode;
  if (input.settings.noise_reduction_mode == ProcessingMode::kZeroShutterLag) input.noise_reduction_override = zsl_mode;

  const size_t exposures = GetExposureCount(config_.exposure_mode);
  const AppliedGainSet& gains = *run.Get(post_sensor_gain_set_);
  const TuningPointSet* const tuning_points = run.Get(tuning_point_set_);
  if (gains.size() < exposures || (tuning_points != nullptr && tuning_points->size() < exposures)) {
    return InvalidArgumentErrorBuilder() << "Too few gains or tuning points for " << exposures << " exposures";
  }
  absl::InlinedVector<RawToYuvExposureControls, 2> controls;
  for (size_t exposure = 0; exposure < exposures; ++exposure) {
    controls.push_back({.tone_mapping = run.Get(tone_mapping_),
                        .awb_data = run.GetShared(awb_data_),
                        .white_balance_config = run.GetShared(white_balance_config_),
                        .post_sensor_gain = gains.set().begin()[exposure],
                        .tuning_point = tuning_points != nullptr ? tuning_points->set().begin()[exposure] : nullptr});
  }
  input.exposure_controls = ExposureSetBase(config_.exposure_mode, std::move(controls));
  input.exposure_config = run.GetShared(exposure_config_);
  input.snapshot_enabled = config_.snapshot_enabled || is_snapshot_pipe_;
  if (const auto& ae = run.Get(ae_data_)->zova; ae != nullptr && ae->viewfinder_short_tet > 0) {
    input.ae_ratio = ae->viewfinder_long_tet / ae->viewfinder_short_tet;
  }
  return OkStatus();
}

bool RawToYuvNode::DecideDmaSync(const NodeRun& run) {
  const ExposureConfig* const exposure = run.Get(exposure_config_);
  const bool dma_sync = !IsNoiseReductionOff(run.Get(request_)) &&
                        context_->IsHwDmaSyncEnabled(power_mode_, run.frame_number(), exposure);
  if (dma_sync == dma_sync_enabled_) return dma_sync;
  const uint32_t camera = config_.camera.GetVorivuCameraHalIdDeprecated();
  if (exposure == nullptr) {
    LOG(INFO) << "exposure_config is null in R2Y node on frame : " << run.frame_number() << " camera id = " << camera;
  }
  LOG(INFO) << "ITP decide to switch dma_sync from " << dma_sync_enabled_ << " to " << dma_sync
            << " on raw frame num : " << run.frame_number() << " exposure frame num "
            << run.GetFrame(exposure_config_)->GetAbsoluteFrameNumber()
            << " gain = " << (exposure != nullptr ? exposure->total_gain : -1)
            << " power mode = " << EnumToValue(power_mode_) << " camera id : " << camera;
  return dma_sync_enabled_ = dma_sync;
}

Status RawToYuvNode::AllocateFrame(const NodeRun& run, int32_t index, Batch& batch) {
  const RawImageSet* const raw_images = run.Get(raw_image_set_, index);
  if (raw_images == nullptr) return OkStatus();
  const Image& raw = *raw_images->GetPrimaryExposure();
  if (!absl::c_linear_search(kRawInputFormats, raw.GetHalPixelFormat()))
    return InvalidArgumentError("Input frame format is not supported");
  batch.frame_numbers[index] = run.frame_number(index);
  batch.input.raw_images[index] = *raw_images;

  Image::Sideband yuv_sideband = raw.GetSideband();
  if (const auto& tuning_point = batch.input.exposure_controls.GetFirstExposure().tuning_point) {
    yuv_sideband.data_space = tuning_point->GetColorSpace();
  }

  const bool log_formats = !std::exchange(formats_logged_, true);
  RawToYuvControllerOutput& output = batch.output;
  ASSIGN_OR_RETURN(output.yuv_images[index], AllocateYuvImage(run, yuv_sideband, batch.input.hw_dma_sync_enabled),
                   "RawToYuvNode: " << GetInstanceName() << " producing drops due to allocation failure");
  if (log_formats)
    LOG(INFO) << "HalImageFormat for YUV output: " << output.yuv_images[index]->GetHalImageFormat().ToString();

  if (!output.rgbp_images.empty()) {
    ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(output_image_size_.Get(), config_.rgbp_tapout_format));
    ASSIGN_OR_RETURN(
        output.rgbp_images[index].set().GetPrimaryExposure(),
        Allocate(run, "allocate-rgbp-image", raw.GetSideband(), {format, config_.rgbp_tapout_allocation_flags}),
        "RawToYuvNode failed to allocate RGBP image");
    if (log_formats)
      LOG(INFO) << "HalPixelFormat for RGBP image tapout: " << FormatToString(format.GetHalPixelFormat());
  }
  if (!output.high_frequency_images.empty()) {
    HalImageFormat hal_format = config_.high_frequency_output_format;
    if (const BufferCompression compression = context_->GetHighFrequencyOutputCompression();
        compression != BufferCompression::kNone) {
      hal_format = ToCompressedFormat(hal_format, compression);
    }
    ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(input_image_size_.Get(), hal_format));
    ASSIGN_OR_RETURN(const AllocationFlags flags, high_frequency_image_.frame_type_pattern().CheckAllocationFlags());
    ASSIGN_OR_RETURN(output.high_frequency_images[index],
                     Allocate(run, "allocate-high-frequency-image", raw.GetSideband(), {format, flags}),
                     "RawToYuvNode failed to allocate high-frequency output image");
    if (log_formats)
      LOG(INFO) << "HalPixelFormat for high-frequency output: " << FormatToString(format.GetHalPixelFormat());
  }
  return OkStatus();
}

StatusOr<std::shared_ptr<Image>> RawToYuvNode::AllocateYuvImage(const NodeRun& run, const Image::Sideband& sideband,
                                                                bool dma_sync) {
  ASSIGN_OR_RETURN(const ImageFormat format, MakeYuvFormat(output_image_size_.Get(), config_.output_format, dma_sync,
                                                           context_->GetOutputCompression()));
  const bool output_otf_enabled = context_->IsOutputOtfEnabled();
  const bool output_to_framework_buffer = yuv_image_.GetFrameworkStreamId() != -1;
  CHECK(!(output_otf_enabled && output_to_framework_buffer))
      << "RawToYuv node currently does not support output to both OTF and framework buffer at the same time";
  if (output_otf_enabled)
    return Image::Make(format, sideband, {std::make_shared<VirtualBuffer>(GetSoftwareFenceFactory())});

  ASSIGN_OR_RETURN(const AllocationFlags flags, yuv_image_.frame_type_pattern().CheckAllocationFlags());
  return Allocate(
      run, "allocate-image", sideband,
      AllocateForRequestStream(run.Get(request_)->request_id(), yuv_image_.GetFrameworkStreamId(), format, flags),
      dma_sync && config_.dma_sync_two_stage_fence_enabled);
}

StatusOr<std::shared_ptr<Image>> RawToYuvNode::Allocate(const NodeRun& run, const char* step,
                                                        const Image::Sideband& sideband, const AllocationSpec& spec,
                                                        bool two_stage_fence) {
  const auto timer =
      NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number()).StartScopedTimer(step);
  return AllocateImage(*GetAllocator(), two_stage_fence ? GetTwoStageFenceFactory() : GetSoftwareFenceFactory(),
                       sideband, spec, {"RawToYuvNode::ProcessInput", run.frame_number()});
}

Status RawToYuvNode::ChooseInputCrop(const NodeRun& run, Batch& batch) const {
  constexpr PixelAlignment kBayerTile{.crop_start = 2, .size = 2};
  const Size input_size = input_image_size_.Get();
  const auto first = absl::c_find_if(batch.output.yuv_images, [](const auto& image) { return image != nullptr; });
  if (first == batch.output.yuv_images.end()) return AbortedError("The raw images have failed");
  const NormalizedCrop reference = (*first)->GetSideband().crop_region.value_or(NormalizedCrop(0, 0, 1, 1));
  Rect& crop = batch.input.input_crop;
  const auto shown = [&] { return CropAgain(reference, ToFractions(crop, input_size)); };

  const ScalerRequest* const request = run.Get(scaler_request_);
  if (request != nullptr && crop_calculator_ != nullptr) {
    if (request->requested_outputs.size() != 1 || !request->requested_outputs[0].has_value()) {
      return InvalidArgumentError("RawToYuvNode only supports one valid output");
    }
    ASSIGN_OR_RETURN(
        crop,
        crop_calculator_->Calculate(run.frame_number(), input_size, reference, output_image_size_.Get(), request->crop),
        "RawToYuvNode failed to get per frame input roi");
    for (const ImageSet& images : batch.output.rgbp_images) SetCrop(images.GetPrimaryExposure(), shown());
  } else if (config_.aspect_ratio_input_crop_enabled) {
    ASSIGN_OR_RETURN(crop, CropToAspectRatio(input_size, output_image_size_.Get(), kBayerTile));
    if (config_.crop_region_metadata_enabled) batch.reported_crop = crop;
  } else {
    crop = Rect(0, 0, input_size.width, input_size.height);
    return OkStatus();
  }
  for (const auto& image : batch.output.yuv_images) SetCrop(image, shown());
  return OkStatus();
}

// One for the batch; its other frames get drops.
void RawToYuvNode::SendWeightMap(NodeRun& run, Batch& batch) {
  const Status status = context_->ComputeHdrWeightMap(batch.input, output_image_size_.Get(), batch.output);
  if (const auto& map = batch.output.hdr_weight_map; status.ok() && map.has_value()) {
    run.Send(hdr_weight_map_, std::make_shared<HdrWeightMap>(map->size, /*stride=*/map->size.width, map->buffer));
  }
}

void RawToYuvNode::SendResults(NodeRun& run, const Batch& batch) {
  constexpr size_t kResultEntries = 7;
  const RawToYuvControllerOutput& output = batch.output;
  const auto result = std::make_shared<CameraMetadataImplementation>(kResultEntries);
  WriteRawToYuvResultSettings(output.applied_settings, batch.reported_crop, *result);
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    run.Send(metadata_, Metadata(config_.camera, result), index);
    run.Send(yuv_image_, output.yuv_images[index], index);
    if (!output.rgbp_images.empty())
      run.Send(rgbp_image_tapout_, output.rgbp_images[index].GetPrimaryExposure(), index);
    if (!output.high_frequency_images.empty())
      run.Send(high_frequency_image_, output.high_frequency_images[index], index);
  }
  if (is_snapshot_pipe_) LOG(INFO) << GetInstanceName() << " successfully processed RawToYuvController";
}

// What the controller has added goes with the first frame.
void RawToYuvNode::SendDumps(NodeRun& run, const Batch& batch) {
  const DumpOptions& options = config_.dump_options;
  const RawToYuvControllerOutput& output = batch.output;
  const bool two_stage_fences = batch.input.hw_dma_sync_enabled && config_.dma_sync_two_stage_fence_enabled;
  if (!options.crc) output.dump->string_dumps.clear();  // the driver was asked for them before this session began
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const std::shared_ptr<CamDataDump> dump = index == 0 ? output.dump : std::make_shared<CamDataDump>();
    const auto name = [&](std::string_view stage) {
      return MakeDumpName(config_.camera, fmt::format("back_end_core_{}", stage), run.frame_number(index));
    };
    const auto add = [&](std::string_view stage, const char* ending, const auto& images, int32_t entry) {
      if (entry < std::ssize(images) && images[entry] != nullptr)
        dump->image_dumps.push_back({name(stage) + ending, images[entry], true});
    };
    if (options.raw16)
      AddExposureDumps(batch.input.raw_images[index].set(), name("input"), ".raw", config_.hdr_merge_enabled, *dump);
    if (options.yuv) {
      if (!two_stage_fences) add("output", ".yuv", output.yuv_images, index);
      if (!output.rgbp_images.empty())
        AddExposureDumps(output.rgbp_images[index].set(), name("rgbp_output"), ".yuv", false, *dump);
      add("hf_signal", ".y8", output.high_frequency_images, index);
      add("merged_yuv_output", ".yuv", output.merge_images, 0);
    }
    if (const auto& map = output.hdr_weight_map; options.buffer && map.has_value()) {
      dump->buffer_dumps.push_back(
          {fmt::format("{}_{}x{}.dat", name("hdr_weight_map"), map->size.width, map->size.height), map->buffer});
    }
    if (!dump->IsEmpty()) run.Send(dump_data_, dump, index);
  }
}

}  // namespace rezaz
