#include "rezaz/core/raw_preprocessor/raw_preprocessor_node.h"

#include <algorithm>
#include <utility>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/raw_preprocessor/raw_request_settings.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;
constexpr int kBypassesBeforeAllocatorFlush = 3;
constexpr Duration kSlowAllocation = Milliseconds(30);

MetadataAccessList GetRequestTags() {
  return MetadataAccessList({rezaz_vendor_tags::kAdaptiveStreamRequest, rezaz_vendor_tags::kMulticamState,
                             ANDROID_CONTROL_MODE, ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST,
                             ANDROID_SHADING_MODE, ANDROID_HOT_PIXEL_MODE, ANDROID_TONEMAP_MODE,
                             ANDROID_BLACK_LEVEL_LOCK, ANDROID_STATISTICS_LENS_SHADING_MAP_MODE});
}

BufferCompression GetCompression(const std::vector<IpConnection>& links) {
  return links.empty() ? BufferCompression::kNone : links[0].compression;
}

HalPixelFormat GetProcessedFormat(BufferCompression compression) {
  return compression == BufferCompression::kNone ? HalPixelFormat::RAW16
                                                 : ToCompressedFormat(HalPixelFormat::RAW16, compression);
}

rezaz_api::Range<float> ToGainRange(rezaz_api::Range<int32_t> boost) {
  return {static_cast<float>(std::min(boost.min, boost.max)) / 100,
          static_cast<float>(std::max(boost.min, boost.max)) / 100};
}

// Of all exposures, what the switches ask for.
std::shared_ptr<CamDataDump> MergeDumpRecords(const DumpOptions& options,
                                              std::span<const RawPreprocessorOutputs> outputs) {
  auto merged = std::make_shared<CamDataDump>();
  for (const RawPreprocessorOutputs& output : outputs) {
    const auto append = [&](bool wanted, auto list) {
      if (wanted) absl::c_copy(output.dump.*list, std::back_inserter((*merged).*list));
    };
    append(options.crc, &CamDataDump::string_dumps);
    append(options.buffer, &CamDataDump::buffer_dumps);
    append(options.buffer, &CamDataDump::buffer_holder_dumps);
    append(options.buffer, &CamDataDump::pyramid_dumps);
    append(options.proto, &CamDataDump::tuning_records);
    append(options.proto, &CamDataDump::metadata);
    append(options.register_dump, &CamDataDump::register_dumps);
  }
  return merged;
}

}  // namespace

StatusOr<std::shared_ptr<RawPreprocessorNode>> RawPreprocessorNode::Make(std::string_view name,
                                                                         const DeviceContext& device_context,
                                                                         std::shared_ptr<Allocator> allocator,
                                                                         const CameraId& camera, const Config& config,
                                                                         std::vector<IpConnection> input_connections,
                                                                         std::vector<IpConnection> output_connections) {
  const PerfTrace trace(0, "RawPreprocessorNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<RawPreprocessorController>(),
                   "RawPreprocessorController not found in device context");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller");
  return std::make_shared<RawPreprocessorNode>(name, std::move(controller), std::move(throttle), std::move(allocator),
                                               camera, config, std::move(input_connections),
                                               std::move(output_connections));
}

RawPreprocessorNode::RawPreprocessorNode(std::string_view name, std::shared_ptr<RawPreprocessorController> controller,
                                         std::shared_ptr<PowerThrottleController> throttle,
                                         std::shared_ptr<Allocator> allocator, const CameraId& camera,
                                         const Config& config, std::vector<IpConnection> input_connections,
                                         std::vector<IpConnection> output_connections)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      config_(config),
      raw_preprocessor_controller_(std::move(controller)),
      camera_(camera),
      input_connections_(std::move(input_connections)),
      output_connections_(std::move(output_connections)),
      processed_format_(GetProcessedFormat(GetCompression(output_connections_))),
      boost_gain_range_(ToGainRange(config.post_raw_sensitivity_boost_range)),
      raw_otf_image_set_("raw_otf_image_set",
                         MakeRawImageSetPattern(BufferTransport::kOnTheFly, config.exposure_mode)
                             .AddHalImageFormat(HalPixelFormat::RAW10)
                             .AddHalImageFormat(HalPixelFormat::RAW16),
                         WholeBatch(config.batch_size, /*asynchronous=*/true)),
      request_("request", GetRequestTags(), window_),
      role_("rawpp", camera, std::move(throttle)) {
  AddInputGroup(
      EnabledInputs({{&raw_otf_image_set_},
                     {&sensor_properties_},
                     {&white_balance_config_},
                     {&tuning_point_set_, config.tuning_point_set_enabled},
                     {&lsc_tuning_, config.lsc_tuning_enabled},
                     {&factored_lsc_tuning_, config.lsc_tuning_enabled},
                     {&dpm_mode_},
                     {&request_}}),
      EnabledOutputs(
          {{&processed_image_set_}, {&applied_gain_set_}, {&dump_data_, config.dump_options.any()}, {&metadata_}}));
}

FrameTypePattern RawPreprocessorNode::MakeOutputPattern() const {
  const Size size = processed_image_size();
  FrameTypePattern pattern = FrameTypePattern::ForImageSet(
      config_.exposure_mode, FrameTypePattern::Formats{processed_format_}, size.width, size.height);
  pattern.AddTransport(BufferTransport::kOnTheFly).AddTransport(BufferTransport::kDmaBuf);
  if (!output_connections_.empty()) pattern.AddCompression(GetCompression(output_connections_));
  if (config_.security == BufferSecurity::kSecure) pattern.AddSecurity(BufferSecurity::kSecure);
  return pattern;
}

StatusOr<AllocationSpec> RawPreprocessorNode::MakeAllocationSpec(Size size, BufferCompression compression) const {
  ASSIGN_OR_RETURN(ImageFormat format, ImageFormat::Make(size, GetProcessedFormat(compression)));
  ASSIGN_OR_RETURN(const AllocationFlags flags, processed_image_set_.frame_type_pattern().CheckAllocationFlags());
  return AllocationSpec(std::move(format), flags, GetSoftwareFenceFactory());
}

std::vector<AllocationSpec> RawPreprocessorNode::GetAllocationSpecs(const Allocator* allocator) {
  if (allocator != GetAllocator().get()) {
    LOG(WARNING) << "GetAllocationSpecs called with unsupported allocator for RawPreprocessorNode";
    return {};
  }
  if (output_connections_.empty()) return {};
  const StatusOr<AllocationSpec> spec =
      MakeAllocationSpec(config_.preallocation_size, GetCompression(output_connections_));
  if (!spec.ok()) return {};
  return {*spec};
}

Status RawPreprocessorNode::StartImpl() {
  if (GetAllocator() == nullptr) return FailedPreconditionError("Allocator not available in RawPreprocessorNode");
  const std::optional<rezaz_api::SensorImage>& pd = config_.sensor_mode.output.pd;
  RawPreprocessorRequirements requirements;
  requirements.camera_id = camera_;
  requirements.sensor_mode = config_.sensor_mode;
  requirements.security = config_.security;
  requirements.max_fps = GetMaxFps(config_.sensor_mode);
  requirements.batch_size = config_.batch_size;
  requirements.image_size = processed_image_size();
  requirements.output_format = processed_format_;
  requirements.pd_enabled = config_.pd_output_requested && pd.has_value();
  if (requirements.pd_enabled) requirements.pd_size = pd->size;
  requirements.high_speed_mode = config_.high_speed_mode;
  requirements.input_connections = input_connections_;
  requirements.output_connections = output_connections_;
  if (IsFrontEndEventLogEnabled()) LOG(INFO) << "Enable pd output to lmp/z3aa = " << requirements.pd_enabled;
  ASSIGN_OR_RETURN(context_, raw_preprocessor_controller_->AcquireRawContext(requirements));
  role_.Start(context_.get(), GetAllocator().get());
  return OkStatus();
}

Status RawPreprocessorNode::StopImpl() {
  const Status status = role_.Stop();
  context_.reset();
  current_process_ = last_process_ = {};
  consecutive_bypass_count_ = 0;
  return status;
}

Status RawPreprocessorNode::ProcessInput(const InputFrameMap& inputs) {
  if (context_ == nullptr) return FailedPreconditionError("rawpp context is not acquired");
  NodeRun run(*this, inputs, raw_otf_image_set_);
  const uint32_t request_id = GetPowerModeUpdateInfo(*run.GetFrame(dpm_mode_)).framework_request_id;
  last_process_ = std::exchange(current_process_, current_process_.Next(request_id));

  const bool request_dropped = run.Get(request_) == nullptr;
  const bool image_dropped = run.Get(raw_otf_image_set_) == nullptr;
  const bool properties_dropped = run.Get(sensor_properties_) == nullptr;
  const bool incomplete = request_dropped || image_dropped || properties_dropped;
  if (incomplete && !role_.power_mode().IsStandby()) {
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName()
                             << " received incomplete request at frame number: " << run.frame_number()
                             << ", request dropped: " << request_dropped << ", raw_otf dropped: " << image_dropped
                             << ", sensor_properties dropped: " << properties_dropped;
  }
  bool released = false;
  const Status finished = role_.RunWindow(run, dpm_mode_, incomplete, [&]() -> Status {
    if (request_dropped || properties_dropped) return OkStatus();
    RETURN_IF_ERROR(ProcessWindow(run));
    released = true;
    return OkStatus();
  });
  if (!released)
    SignalReadyToStart(run, AbortedError("Image is aborted because the consumer node produced dropped frames"));
  return finished;
}

// OK: the camera interface has had its answer.
Status RawPreprocessorNode::ProcessWindow(NodeRun& run) {
  const RawImageSet* raw_images = nullptr;
  for (int32_t index = 0; index < run.batch_size() && raw_images == nullptr; ++index) {
    raw_images = run.Get(raw_otf_image_set_, index);
  }
  if (raw_images == nullptr) return OkStatus();
  const CameraMetadata* const settings = run.Get(request_)->request_metadata().get();
  if (settings == nullptr) return InvalidArgumentError("The request has no settings");
  ASSIGN_OR_RETURN(Inputs inputs, GetControllerInputsRaw(run, *raw_images));
  // A request for RAW alone does not depend on them, even if it must be processed for the sensor to start.
  const Status controls = ApplyRequestSettingsToInputs(*settings, boost_gain_range_, inputs);
  if (!controls.ok() && !AsksForRawAlone(*run.Get(request_))) return controls;

  if (ShouldBypass(run, inputs[0])) {
    Bypass(run, inputs[0]);
    return OkStatus();
  }
  consecutive_bypass_count_ = 0;
  return Preprocess(run, inputs);
}

auto RawPreprocessorNode::GetControllerInputsRaw(const NodeRun& run, const RawImageSet& raw_images) const
    -> StatusOr<Inputs> {
  const PerfTrace trace(kTraceLevel, "GetControllerInputsRaw");
  RawPreprocessorInputs common;
  const SensorProperties& properties = *run.Get(sensor_properties_);
  common.target = GetSensorTarget(properties);
  if (const WhiteBalanceConfig* gains = run.Get(white_balance_config_)) {
    common.white_balance_config = *gains;
  } else {  // usual before the first result, since the port does not wait
    LOG_EVERY_N_SEC(INFO, 1) << white_balance_config_.name() << " is dropped on frame: " << run.frame_number();
  }
  common.lsc_tuning = run.GetShared(lsc_tuning_);
  common.factored_lsc_tuning = run.GetShared(factored_lsc_tuning_);
  if (config_.lsc_tuning_enabled) {
    const int64_t whole = run.GetFrame(lsc_tuning_)->GetAbsoluteFrameNumber();
    const int64_t factored = run.GetFrame(factored_lsc_tuning_)->GetAbsoluteFrameNumber();
    if (whole != factored) {
      LOG(ERROR) << "Frame number mismatch. lsc_tuning frame=" << whole << " factored_lsc_tuning frame=" << factored;
    }
  }

  Inputs inputs(GetExposureCount(config_.exposure_mode), common);
  RETURN_IF_ERROR(AddTuningPoints(run.Get(tuning_point_set_), inputs));
  for (size_t exposure = 0; exposure < inputs.size(); ++exposure) {
    const SensorExposure sensor = GetSensorExposure(properties, config_.exposure_mode, exposure);
    RawPreprocessorInputs& input = inputs[exposure];
    input.raw_image = raw_images.set().begin()[exposure];
    input.isp_gain = static_cast<float>(sensor.isp_gain);
    input.sensor_analog_gain = sensor.analog_gain;
    input.sensor_digital_gain = sensor.digital_gain;
  }
  return inputs;
}

bool RawPreprocessorNode::AsksForRawAlone(const RequestPayload& request) const {
  return bypass_stream_ids_.HasValue() && AreAllRequestedStreamsIn(&request, bypass_stream_ids_.Get());
}

// The sensor does not start before the pre-processor is programmed.
bool RawPreprocessorNode::ShouldBypass(const NodeRun& run, const RawPreprocessorInputs& primary) const {
  if (!config_.bypass_allowed || role_.IsFirstWindow() || primary.target.frame_count == 1 ||
      context_->IsWaitingForWarmUp())
    return false;
  const RequestPayload* const request = run.Get(request_);
  return role_.IsPowerSaveThrottled(request, run.frame_number()) || AsksForRawAlone(*request);
}

void RawPreprocessorNode::Bypass(NodeRun& run, const RawPreprocessorInputs& primary) {
  SignalReadyToStart(run, OkStatus());
  SendMetadata(run, primary, /*applied=*/nullptr);
  if (++consecutive_bypass_count_ == kBypassesBeforeAllocatorFlush) GetAllocator()->Flush();
}

Status RawPreprocessorNode::Preprocess(NodeRun& run, const Inputs& inputs) {
  const Time allocation_start = Now();
  ASSIGN_OR_RETURN(Outputs outputs, GetImagesToProcess(run, inputs));
  if (absl::c_count(outputs[0].images, nullptr) == run.batch_size())
    return AbortedError("There is no image to write to");

  absl::InlinedVector<int64_t, 8> frame_numbers(run.batch_size());
  absl::c_iota(frame_numbers, run.frame_number());
  const Time controller_start = Now();
  const Status status = context_->Process(inputs, frame_numbers, outputs);
  if (!status.ok()) {
    for (const RawPreprocessorOutputs& output : outputs) SignalImages(output.images, status);
    if (status.code() != StatusCode::kNotFound && status.code() != StatusCode::kAborted) {
      return StatusBuilder(status) << "RawPreprocessorNode's controller encountered an error";
    }
    SignalReadyToStart(run, status);
    ReportRefusedWindow(run, status, controller_start - allocation_start, Now() - controller_start);
    SendMetadata(run, inputs[0], /*applied=*/nullptr);
    return OkStatus();
  }
  role_.OnWindowProgrammed();
  SendImagesAndGains(run, inputs, outputs);
  SendMetadata(run, inputs[0], &outputs[0]);
  return OkStatus();
}

auto RawPreprocessorNode::GetImagesToProcess(const NodeRun& run, const Inputs& inputs) -> StatusOr<Outputs> {
  ASSIGN_OR_RETURN(const AllocationSpec spec,
                   MakeAllocationSpec(inputs[0].raw_image->GetSize(), context_->GetOutputCompression()));
  if (!std::exchange(format_logged_, true)) {
    LOG(INFO) << "HalPixelFormat for " << GetClassName() << " "
              << FormatToString(spec.image_format()->GetHalPixelFormat());
  }
  Outputs outputs(inputs.size());
  for (size_t exposure = 0; exposure < outputs.size(); ++exposure) {
    outputs[exposure].dump_options = config_.dump_options;
    outputs[exposure].images.resize(run.batch_size());
    for (int32_t index = 0; index < run.batch_size(); ++index) {
      const RawImageSet* const raw_images = run.Get(raw_otf_image_set_, index);
      if (raw_images == nullptr) continue;
      const auto timer = NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number(index))
                             .StartScopedTimer("allocate-image", Stretched(kSlowAllocation));
      StatusOr<std::shared_ptr<Image>> image =
          AllocateImage(*GetAllocator(), raw_images->set().begin()[exposure]->GetSideband(), spec,
                        {"RawPreprocessorNode::GetImagesToProcess", run.frame_number(index)});
      if (image.ok()) {
        outputs[exposure].images[index] = *std::move(image);
      } else {
        LOG(INFO) << "RawPreprocessorNode producing frame drop due to allocation error: " << image.status()
                  << ", for frame# " << run.frame_number(index);
      }
    }
  }
  return outputs;
}

void RawPreprocessorNode::ReportRefusedWindow(const NodeRun& run, const Status& status, Duration allocation_time,
                                              Duration controller_time) const {
  std::string frames = std::to_string(run.frame_number());
  if (run.batch_size() > 1) frames += fmt::format("-{}", run.frame_number(run.batch_size() - 1));
  const std::string drop = fmt::format("{} to drop frame {} framework request id {}", GetInstanceName(), frames,
                                       current_process_.framework_request_id);
  if (status.code() == StatusCode::kAborted) {  // also by a flush
    LOG(INFO) << drop << " due to front end still recovering: " << status;
  } else {
    LOG(WARNING) << drop << " due to late configuration. ProcessInput took " << Now() - current_process_.start_time
                 << "(buffer allocation: " << allocation_time << ", Controller::Process: " << controller_time << "). "
                 << current_process_.interval
                 << " between current and last process start times, last framework request id "
                 << last_process_.framework_request_id << " : " << status;
  }
  performance_analyzer().RecordLateConfiguration(camera_.GetVorivuCameraHalIdDeprecated(), run.frame_number(),
                                                 LateConfigurationStage::kRawPreprocessor, 0);
}

void RawPreprocessorNode::SendImagesAndGains(NodeRun& run, const Inputs& inputs, const Outputs& outputs) {
  const bool images_wanted = !config_.bypass_allowed || !run.Get(request_)->requested_output_streams().empty();
  absl::InlinedVector<float, 2> gains;
  for (const RawPreprocessorInputs& input : inputs) gains.push_back(input.isp_gain);
  const auto dump = config_.dump_options.any() ? MergeDumpRecords(config_.dump_options, outputs) : nullptr;

  for (int32_t index = 0; index < run.batch_size(); ++index) {
    absl::InlinedVector<std::shared_ptr<Image>, 2> images;
    for (const RawPreprocessorOutputs& output : outputs) images.push_back(output.images[index]);
    if (images_wanted && absl::c_count(images, nullptr) == 0) {
      run.Send(processed_image_set_, RawImageSet(ExposureSetBase(config_.exposure_mode, std::move(images))), index);
    }
    run.Send(applied_gain_set_, AppliedGainSet(ExposureSetBase(config_.exposure_mode, gains)), index);
    run.Send(dump_data_, dump, index);
  }
}

void RawPreprocessorNode::SendMetadata(NodeRun& run, const RawPreprocessorInputs& primary,
                                       const RawPreprocessorOutputs* applied) {
  const PerfTrace trace(kTraceLevel, "UpdateAndProduceMetadataOutput");
  FrontEndMetadataRecord record{.gain = primary.isp_gain,
                                .settings = applied != nullptr ? applied->applied_settings : primary.settings,
                                .dynamic_black_level = applied != nullptr ? applied->dynamic_black_level : std::nullopt,
                                .white_level = (1 << config_.sensor_bit_depth) - 1,
                                .lsc_tuning = primary.lsc_tuning.get()};
  if (applied == nullptr && primary.tuning_point != nullptr) {
    const std::optional<ColorFilterArrangement> arrangement = primary.raw_image->GetSideband().color_filter_arrangement;
    const StatusOr<BlackLevels> levels = arrangement.has_value()
                                             ? context_->GetDynamicBlackLevel(primary.tuning_point, *arrangement)
                                             : InvalidArgumentError("Raw image has no color filter arrangement.");
    if (levels.ok()) {
      record.dynamic_black_level = *levels;
    } else {
      LOG_EVERY_N_SEC(WARNING, 1) << "There was a failure retrieving dynamic black level. " << levels.status();
    }
  }
  const Metadata metadata(camera_, MakeFrontEndMetadata(*run.Get(request_)->request_metadata(), record));
  run.SendToBatch(metadata_, metadata);
}

// The first signal counts, so this may follow the context's.
void RawPreprocessorNode::SignalReadyToStart(const NodeRun& run, const Status& status) const {
  if (!config_.signal_raw_image_fences) return;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const RawImageSet* const raw_images = run.Get(raw_otf_image_set_, index);
    if (raw_images == nullptr) continue;
    for (const std::shared_ptr<Image>& image : raw_images->set()) {
      if (!TwoStageSoftwareFenceHelper::SignalReadyToStart(*image, status).ok()) {
        LOG_EVERY_N_SEC(WARNING, 1) << GetInstanceName() << ": Failed to signal ready-to-process fence";
      }
    }
  }
}

}  // namespace rezaz
