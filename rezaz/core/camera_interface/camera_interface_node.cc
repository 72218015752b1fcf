/*
 * Feeds windows of one or more sensor frames to the camera interface context and passes the
 * resulting images on. Start turns the configuration into requirements and acquires the context
 * with them. ProcessInput has the front-end role run Capture, which sizes the output lists, fills
 * them frame by frame, sends the on-the-fly images, gives the window to the context and sends the
 * DMA images last. The shared Window records whether the context took it, which decides who ends
 * the leftover images. Flush can come in between: it leaves a frame mark that Capture checks
 * twice, and a mutex guards the context pointer against start and stop.
 */
#include "rezaz/core/camera_interface/camera_interface_node.h"

#include <utility>

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/memory/request_stream_allocation.h"

namespace rezaz {
namespace {

// The constructor reads this once into a const member, so a change reaches only nodes that are
// built afterwards.
constexpr Property<bool> kAllowCsisRdmaInjection{
    "vendor.camera.debug.allow_csis_rdma_injection", false,
    "no effect on this chip: the sensor always runs beside injected images, which keep its time"};

// Compared with a strict greater-than in Capture: a frame of exactly 200 ms is not long, one of
// 201 ms is.
constexpr Duration kLongFrame = Milliseconds(200);
// Fills the request ID of specs that GetAllocationSpecs makes, where there is no request to take
// one from.
constexpr uint32_t kNoRequest = UINT32_MAX;

// Up to this chip one write DMA stores Bayer and phase-detection images, in one format.
bool SharesDmaFormat() { return kChipRevision <= ChipRevision::kRuzProA0; }

// A contradiction here ends the process instead of returning a status. What depends on the sensor
// mode is left to CheckSensorMode, which reports an error at start.
void CheckConfig(const CameraInterfaceConfig& config) {
  CHECK(config.enable_raw_otf_output || config.enable_raw_bayer_dma_output || config.enable_raw_dual_pd_dma_output ||
        config.enable_raw_vertical_pd_dma_output || config.enable_raw_sparse_pd_dma_output)
      << "CameraInterfaceNode constructed with no outputs enabled";
  // With the cropped write DMA, both the stream ID and the format may be missing. Without it each
  // is required, so a stream ID alone still fails on the second check.
  if (config.enable_raw_bayer_dma_output) {
    CHECK(config.dma_bayer_stream_id != FrameworkStreamId{-1} || config.bayer_wdma_crop_enabled)
        << "DMA output requested without stream ID or cropped bayer WDMA";
    CHECK(config.raw_bayer_dma_output_format.has_value() || config.bayer_wdma_crop_enabled)
        << "DMA output requested without output format or cropped bayer WDMA";
  }
  if (config.enable_raw_vertical_pd_dma_output) {
    CHECK(config.enable_raw_dual_pd_dma_output)
        << "Raw dual PD DMA output must be enabled if Raw vertical PD DMA output is enabled";
  }
  // Images that go through one DMA cannot differ in format. The check is skipped on later chips,
  // and also when no Bayer format is given, since there is nothing to compare then.
  if (config.raw_bayer_dma_output_format.has_value() && SharesDmaFormat() &&
      (config.enable_raw_dual_pd_dma_output || config.enable_raw_sparse_pd_dma_output)) {
    CHECK(config.raw_bayer_dma_output_format.value() == config.pd_dma_output_format)
        << "Raw Bayer DMA output format and PD DMA output format should be the same.";
  }
}

// Goes one way only: each requested phase-detection output needs its image in the sensor mode,
// while an image that the mode offers and nobody requested is no error.
Status CheckSensorMode(const CameraInterfaceConfig& config) {
  const rezaz_api::SensorOutput& output = config.sensor_mode.output;
  if (config.enable_raw_dual_pd_dma_output && !output.pd.has_value()) {
    return FailedPreconditionError(
        "Sensor mode does not provide PD information, but the interface node is expected to produce PD raw.");
  }
  if (config.enable_raw_vertical_pd_dma_output && !output.vertical_pd.has_value()) {
    return FailedPreconditionError(
        "Sensor mode does not provide vertical PD information, but the interface node is expected to produce vertical "
        "PD raw.");
  }
  if (config.enable_raw_sparse_pd_dma_output && !output.sparse_pd.has_value()) {
    return FailedPreconditionError(
        "Sensor mode does not provide Sparse PD information, but the interface node is expected to produce Sparse PD "
        "raw.");
  }
  return OkStatus();
}

// Dual wins when both kinds are enabled, so a node has at most one of the two. Vertical images are
// handled apart from this choice, as they come in addition to dual ones.
std::optional<PdType> ChoosePdType(const CameraInterfaceConfig& config) {
  if (config.enable_raw_dual_pd_dma_output) return PdType::kDual;
  return config.enable_raw_sparse_pd_dma_output ? std::optional(PdType::kSparse) : std::nullopt;
}

// The size comes from the sensor mode, the pixel format mostly from the configuration. StartImpl
// has CheckSensorMode run before this, but GetAllocationSpecs calls it without that check, so a
// missing image must be an error here and not a crash.
StatusOr<ImageFormat> MakePdFormat(const CameraInterfaceConfig& config, PdType type) {
  const rezaz_api::SensorOutput& output = config.sensor_mode.output;
  const auto& image = type == PdType::kDual     ? output.pd
                      : type == PdType::kSparse ? output.sparse_pd
                                                : output.vertical_pd;
  if (!image.has_value()) return FailedPreconditionError("The sensor mode has no such phase-detection image");
  // Only vertical images on chips with separate formats follow the sensor's own data type. Dual
  // and sparse images use the configured format on every chip, and so do vertical ones where the
  // DMA is shared.
  const bool own_format = type == PdType::kVertical && !SharesDmaFormat();
  ASSIGN_OR_RETURN(
      ImageFormat format,
      ImageFormat::Make(image->size, own_format ? GetRawPixelFormat(image->data_type) : config.pd_dma_output_format),
      "Can't make pd image format");
  return format;
}

void LogOutputFormats(const CameraInterfaceConfig& config) {
  const uint32_t camera = config.camera.GetVorivuCameraHalIdDeprecated();
  if (config.enable_raw_bayer_dma_output && config.raw_bayer_dma_output_format.has_value()) {
    LOG(INFO) << "RAW Bayer DMA output enabled. format:" << FormatToString(*config.raw_bayer_dma_output_format)
              << " camera:" << camera;
  } else {
    LOG(INFO) << "RAW Bayer DMA output disabled. camera:" << camera;
  }
  if (config.dma_pd_stream_id != -1) {
    LOG(INFO) << "PD DMA output enabled. format:" << FormatToString(config.pd_dma_output_format)
              << " camera:" << camera;
  } else {
    LOG(INFO) << "PD DMA output disabled. camera:" << camera;
  }
}

// Accepts on-the-fly image sets of this exposure mode in one of three raw formats. The output port
// uses the same kind of pattern without naming formats.
FrameTypePattern MakeRawOtfInputPattern(rezaz_api::ExposureMode mode) {
  return MakeRawImageSetPattern(BufferTransport::kOnTheFly, mode)
      .AddHalImageFormat(HalPixelFormat::RAW10)
      .AddHalImageFormat(HalPixelFormat::RAW12)
      .AddHalImageFormat(HalPixelFormat::RAW16);
}

FrameTypePattern MakeDmaImagePattern() {
  return FrameTypePattern::ForAnyImage().AddTransport(BufferTransport::kDmaBuf);
}

// Makes an image with a virtual buffer, since its pixels never go through memory. Format and
// sideband are those of the sensor image, so later nodes see the same timing data. The fence
// factory decides whether the consumer has one stage or two to wait for.
StatusOr<std::shared_ptr<Image>> MakeOnTheFlyImage(const Image& sensor_image, bool two_stage_fence) {
  const auto buffer =
      std::make_shared<VirtualBuffer>(two_stage_fence ? GetTwoStageFenceFactory() : GetDoneFenceFactory());
  if (two_stage_fence) {
    // A flush on the way to the consumer ends only the later stage, and the earlier one is waited for.
    RETURN_IF_ERROR(buffer->AddListener([weak = std::weak_ptr(buffer)](const Status& status) {
      // The listener belongs to the buffer, so a shared pointer in it would keep the buffer alive
      // through itself. With the weak one, a buffer that is already gone needs no signal. Success
      // is not passed on, because the earlier stage is signalled separately.
      if (const auto held = weak.lock(); held != nullptr && !status.ok()) held->GetReadyToStartFence()->Signal(status);
    }));
  }
  return Image::Make(sensor_image.format(), sensor_image.GetSideband(), {buffer});
}

// For a window that is lost after the sensor has taken its request. The shutter and the other roles wait for that
// frame's start, which only a link that has been programmed reports.
void CountFrameOnly(CameraInterfaceContext& context, int64_t frame_number, const SensorProperties& properties) {
  const CameraInterfaceOutput nothing;
  // The output has no lists, so nothing is written for this frame. The result is ignored because
  // the window is lost already and its status has been settled by Capture.
  context.Process({&frame_number, 1}, {.target = GetSensorTarget(properties)}, {&nothing, 1}).IgnoreError();
}

}  // namespace

// Somebody waits for each image of a window, so each must be ended. Who does that:
//
//   context       the DMA images of a window that it has taken, also when it is flushed; FlushUnlessSensorStarts has it
//                 do that when no frame will come
//   Capture       the on-the-fly images of such a window, at once; and all images of one that the context has refused
//   ProcessInput  what the context never got: the phase-detection images and Bayer buffers of a window that was given
//                 up before, since an input was dropped or a flush came, and Bayer buffers that no output uses
struct CameraInterfaceNode::Window {
  // Null for a list that is not in use.
  std::shared_ptr<Image> GetPdImage(PdType type, int32_t index) const {
    // Phase-detection lists exist only in the first exposure, whatever the exposure mode. The
    // caller must have sized the outputs and must keep the index below the batch size.
    const auto images = outputs[0].pd.find(type);
    return images != outputs[0].pd.end() ? images->second[index] : nullptr;
  }

  // Consecutive, beginning with the first frame of the window: a batch of four that starts at 40
  // gives 40, 41, 42, 43.
  std::vector<int64_t> frame_numbers;
  CameraInterfaceInput input;
  std::vector<CameraInterfaceOutput> outputs;  // by exposure; the lists in use have all their entries from the start
  // Tells a stream's images apart from Bayer images that are written just for a dump or for the
  // cropped DMA; only the former are sent to the Bayer output.
  bool bayer_stream_requested = false;
  // Becomes true only after the context has accepted the window. From then on the DMA images in it
  // must not be ended by this node.
  bool programmed = false;

  // These three durations serve only the statistics that are logged for a late configuration.
  Duration update_power_mode_duration;
  Duration pd_allocation_duration;
  Duration controller_duration;
};

// CheckConfig runs here and not in the constructor, so a node that is built directly skips it. A
// missing controller is returned as a status, unlike a contradictory configuration.
StatusOr<std::shared_ptr<CameraInterfaceNode>> CameraInterfaceNode::Make(std::string_view name,
                                                                         const DeviceContext& device_context,
                                                                         std::shared_ptr<Allocator> allocator,
                                                                         const Config& config) {
  const PerfTrace trace(0, "CameraInterfaceNode::Make");
  CheckConfig(config);
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<CameraInterfaceController>(config.camera),
                   "No camera interface controller in DeviceContext.");
  return std::make_shared<CameraInterfaceNode>(name, std::move(controller), std::move(allocator), config);
}

// The ports are sized by frames_per_request, so that one run covers a whole window, while the
// power mode is taken from its first frame alone. Instances must not run in parallel, because
// ProcessInput updates timing and continuity members that carry over from one window to the next
// without a lock.
CameraInterfaceNode::CameraInterfaceNode(std::string_view name, std::shared_ptr<CameraInterfaceController> controller,
                                         std::shared_ptr<Allocator> allocator, const Config& config)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      config_(config),
      pd_type_(ChoosePdType(config)),
      camera_interface_controller_(std::move(controller)),
      allow_csis_rdma_injection_(kAllowCsisRdmaInjection.Get()),
      request_("request", MetadataAccessList(absl::flat_hash_set<uint32_t>()), WholeBatch(config.frames_per_request)),
      dpm_mode_("dpm_mode", MakePowerModePattern(), FirstOfBatch(config.frames_per_request)),
      frontend_nodes_ready_to_process_("frontend_nodes_ready_to_process", WholeBatch(config.frames_per_request)),
      sensor_properties_("sensor_properties", WholeBatch(config.frames_per_request)),
      raw_otf_set_input_("raw_otf_set", MakeRawOtfInputPattern(config.exposure_mode),
                         WholeBatch(config.frames_per_request, /*asynchronous=*/true)),
      raw_bayer_dma_allocation_("raw_bayer_dma_allocation",
                                MakeRawImageSetPattern(BufferTransport::kDmaBuf, config.exposure_mode),
                                WholeBatch(config.frames_per_request, /*asynchronous=*/true),
                                /*mutable_payload_access=*/true),
      raw_bayer_dma_input_("raw_bayer_dma_input", WholeBatch(config.frames_per_request),
                           /*mutable_payload_access=*/true),
      raw_otf_set_output_("raw_otf_set", request_,
                          MakeRawImageSetPattern(BufferTransport::kOnTheFly, config.exposure_mode)),
      raw_bayer_dma_("raw_bayer_dma", request_, MakeDmaImagePattern()),
      raw_dual_pd_dma_("raw_dual_pd_dma", request_, MakeDmaImagePattern()),
      raw_vertical_pd_dma_("raw_vertical_pd_dma", request_, MakeDmaImagePattern()),
      raw_sparse_pd_dma_("raw_sparse_pd_dma", request_, MakeDmaImagePattern()),
      dump_data_("camera_interface_node_dump_data", request_),
      role_("camif", config.camera, /*throttle=*/nullptr) {
  if (IsFrontEndEventLogEnabled()) LogOutputFormats(config);
  // Optional ports join the group only when the configuration enables them. Otherwise the group
  // would include, for example, an injected Bayer image that nobody delivers.
  AddInputGroup(EnabledInputs({{&request_},
                               {&sensor_properties_},
                               {&raw_otf_set_input_},
                               {&dpm_mode_},
                               {&frontend_nodes_ready_to_process_},
                               {&raw_bayer_dma_allocation_},
                               {&raw_bayer_dma_input_, config.raw_bayer_dma_input_enabled}}),
                EnabledOutputs({{&raw_otf_set_output_, config.enable_raw_otf_output},
                                {&raw_bayer_dma_, config.enable_raw_bayer_dma_output},
                                {&raw_dual_pd_dma_, config.enable_raw_dual_pd_dma_output},
                                {&raw_vertical_pd_dma_, config.enable_raw_vertical_pd_dma_output},
                                {&raw_sparse_pd_dma_, config.enable_raw_sparse_pd_dma_output},
                                {&dump_data_, config.dump_options.any()}}),
                kFrontEndScheduling);
}

// Both deferrable values are read here, so they must have been assigned. The format fields are
// filled only for the images that are in use.
StatusOr<CameraInterfaceRequirements> CameraInterfaceNode::MakeRequirements() const {
  CameraInterfaceRequirements requirements;
  requirements.camera_id = config_.camera;
  requirements.sensor_mode = config_.sensor_mode;
  requirements.security = config_.secure_operation_mode;
  requirements.max_fps = config_.max_fps;
  requirements.batch_size = config_.frames_per_request;
  requirements.sensor = deferred_camera_config_.Get();
  requirements.color_filter_arrangement = color_filter_arrangement_.Get();
  requirements.frame_rate = static_cast<float>(config_.frame_rate);
  requirements.high_speed_mode = config_.high_speed_mode;

  // Without injected images the sensor link is always requested. With them it is requested only if
  // the debug property was set: input enabled and property false gives false.
  requirements.use_sensor_link = !config_.raw_bayer_dma_input_enabled || allow_csis_rdma_injection_;
  requirements.alternate_link_mode = config_.alternate_link_mode;
  requirements.read_dma_input = config_.raw_bayer_dma_input_enabled;
  requirements.on_the_fly_output = config_.enable_raw_otf_output;
  // A dump of the sensor raw needs the Bayer DMA even if no Bayer output is enabled, and the next
  // line then requests write access as well.
  requirements.raw_dma_enabled = config_.enable_raw_bayer_dma_output || config_.dump_options.sensor_raw;
  requirements.write_dma_output = requirements.raw_dma_enabled || pd_type_.has_value() || config_.dump_options.pd_raw;

  // Reading injected images needs the Bayer format just as writing does, so either use is enough.
  if (requirements.raw_dma_enabled || requirements.read_dma_input) {
    ASSIGN_OR_RETURN(requirements.bayer_format, MakeFullBayerFormat(config_));
  }
  if (pd_type_.has_value()) {
    ASSIGN_OR_RETURN(requirements.pd_format, MakePdFormat(config_, *pd_type_));
    requirements.pd_types.push_back(*pd_type_);
  }
  // Comes after the dual or sparse type, so dual with vertical gives the list dual, vertical. Its
  // format is kept apart because it can differ from the other one.
  if (config_.enable_raw_vertical_pd_dma_output) {
    ASSIGN_OR_RETURN(requirements.vertical_pd_format, MakePdFormat(config_, PdType::kVertical));
    requirements.pd_types.push_back(PdType::kVertical);
  }
  return requirements;
}

// Everything that can fail on the configuration is checked before the context is acquired. On any
// error the member stays null, and Flush then has nothing to do.
Status CameraInterfaceNode::StartImpl() {
  // An unset color filter arrangement is a mistake in building the graph and ends the process; the
  // other failures are returned to the caller.
  CHECK(color_filter_arrangement_.HasValue()) << "Color filter arrangement deferrable unset";
  if (GetAllocator() == nullptr) return FailedPreconditionError("Allocator unset");
  RETURN_IF_ERROR(CheckSensorMode(config_));
  ASSIGN_OR_RETURN(const CameraInterfaceRequirements requirements, MakeRequirements());
  ASSIGN_OR_RETURN(auto context, camera_interface_controller_->AcquireCameraInterfaceContext(requirements));
  // The role gets raw pointers, so context and allocator must outlive its use of them. StopImpl
  // therefore stops the role before it gives up the context.
  role_.Start(context.get(), GetAllocator().get());
  MutexLock lock(context_mutex_);
  camera_interface_context_.swap(context);
  return OkStatus();
}

// The role stops first, while its context still exists. The rest is cleaned up even when that
// fails, and the role's status is returned at the end.
Status CameraInterfaceNode::StopImpl() {
  const Status status = role_.Stop();
  // A later start must not inherit this state: an old flush mark could drop new frames with low
  // numbers, and an old interval would distort the statistics.
  current_process_ = last_process_ = {};
  continuity_reference_frame_.reset();
  frame_continuity_ = false;
  flush_mark_frame_number_ = -1;
  // Declared before the lock, so it is destroyed after the lock is released. The context's
  // destructor then cannot hold up a Flush that wants the mutex.
  std::shared_ptr<CameraInterfaceContext> context;  // released after the mutex
  MutexLock lock(context_mutex_);
  camera_interface_context_.swap(context);
  return status;
}

void CameraInterfaceNode::Flush(const FlushMarks& marks) {
  if (const auto mark = marks.find(request_.GetTimeDomain()); mark != marks.end()) {
    // Set before the context is flushed and even when there is none, so a Capture that is still
    // preparing its window finds the mark at its second check.
    flush_mark_frame_number_ = mark->second.frame_number;
  }
  // Held during the whole call, so that StopImpl cannot take the context away while it is being
  // flushed.
  MutexLock lock(context_mutex_);
  if (camera_interface_context_ == nullptr) return;
  if (const Status status = camera_interface_context_->Flush(frame_continuity_); !status.ok()) {
    LOG(ERROR) << *this << ": error during Flush: " << status;
  }
}

// Serves both the early specs and the allocation for a frame, which keeps the two in agreement on
// format, flags and fences. Vertical images never belong to a framework stream and therefore
// always get -1.
StatusOr<AllocationSpec> CameraInterfaceNode::MakePdAllocationSpec(uint32_t request_id, PdType type) const {
  ASSIGN_OR_RETURN(const ImageFormat format, MakePdFormat(config_, type));
  const AllocationFlags flags = config_.secure_operation_mode == BufferSecurity::kSecure ? kAllocSecure : kAllocDefault;
  return AllocateForRequestStream(request_id, type == PdType::kVertical ? -1 : config_.dma_pd_stream_id, format, flags,
                                  GetSoftwareFenceFactory());
}

// Lists only the phase-detection buffers that no framework stream provides. With a stream ID other
// than -1, the dual or sparse image is left out, while an enabled vertical one is listed
// regardless.
std::vector<AllocationSpec> CameraInterfaceNode::GetAllocationSpecs(const Allocator* allocator) {
  std::vector<AllocationSpec> specs;
  if (allocator != GetAllocator().get()) {
    LOG(WARNING) << "GetAllocationSpecs called with unsupported allocator for CameraInterfaceNode";
    return specs;
  }
  const auto add = [&](PdType type) {
    // A spec that cannot be made is left out without a message; the same format error comes back
    // from MakeRequirements when the node starts.
    if (StatusOr<AllocationSpec> spec = MakePdAllocationSpec(kNoRequest, type); spec.ok())
      specs.push_back(*std::move(spec));
  };
  if (pd_type_.has_value() && config_.dma_pd_stream_id == -1) add(*pd_type_);
  if (config_.enable_raw_vertical_pd_dma_output) add(PdType::kVertical);
  return specs;
}

// The window lives outside the callback, so that the clean-up below can see how far Capture got,
// including after an early return or an error.
Status CameraInterfaceNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  const uint32_t request_id = GetPowerModeUpdateInfo(*run.GetFrame(dpm_mode_)).framework_request_id;
  // Next is evaluated on the old value before the exchange stores the new one, so last_process_
  // ends up with the previous run and current_process_ with this one.
  last_process_ = std::exchange(current_process_, current_process_.Next(request_id));

  Window window;
  const Status finished = role_.RunWindow(run, dpm_mode_, /*incomplete=*/run.Get(request_) == nullptr, [&] {
    const Status captured = Capture(run, window);
    // Needs the sensor properties for its target, so a window without them is not counted. It runs
    // after Capture, whose result is still what the callback returns.
    if (const SensorProperties* const properties = run.Get(sensor_properties_); properties && !window.programmed) {
      CountFrameOnly(*camera_interface_context_, run.frame_number(), *properties);
    }
    return captured;
  });

  // Nobody else ends the buffers of a frame that is not written; Window says who ends the others.
  const Status not_captured = AbortedError("The frame is not captured");
  // The outputs are empty if Capture gave up before sizing them, and then there are no
  // phase-detection images to end.
  if (!window.programmed && !window.outputs.empty()) {
    for (const auto& [type, images] : window.outputs[0].pd) SignalImages(images, not_captured);
  }
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const RawImageSet* const buffers = run.Get(raw_bayer_dma_allocation_, index);
    if (buffers == nullptr) continue;
    // The first exposure speaks for all of them, since PrepareFrame takes the buffers of a frame
    // for every exposure or for none. An entry that is set in a programmed window belongs to the
    // context; buffers that went unused, say because their stream was not requested, are ended
    // below.
    if (window.programmed && !window.outputs[0].bayer.empty() && window.outputs[0].bayer[index] != nullptr) continue;
    for (const auto& image : buffers->set()) image->SignalFences(not_captured);
  }
  return finished;
}

// Returns OK for windows that are dropped on purpose, so that a missing input or a flush does not
// count as an error of the node. The programmed flag tells these from windows that were taken.
Status CameraInterfaceNode::Capture(NodeRun& run, Window& window) {
  window.update_power_mode_duration = Now() - current_process_.start_time;
  const RequestPayload* const request = run.Get(request_);
  const SensorProperties* const properties = run.Get(sensor_properties_);
  // Only the first frame number is compared with the flush mark. With a mark of 120, a batch of
  // 120 to 123 is dropped as a whole, and one that begins at 121 goes on.
  if (request == nullptr || properties == nullptr || run.Get(raw_otf_set_input_) == nullptr ||
      run.frame_number() <= flush_mark_frame_number_) {
    return OkStatus();
  }

  const int32_t count = run.batch_size();
  const absl::flat_hash_set<int32_t>& streams = request->requested_output_streams();
  window.frame_numbers.resize(count);
  absl::c_iota(window.frame_numbers, run.frame_number());
  window.input.target = GetSensorTarget(*properties);
  window.bayer_stream_requested = config_.enable_raw_bayer_dma_output && streams.contains(config_.dma_bayer_stream_id);
  window.outputs.resize(GetExposureCount(config_.exposure_mode));
  for (CameraInterfaceOutput& output : window.outputs) {
    // Without a consumer the list stays empty, PrepareFrame makes no images for it and
    // SendOnTheFlyImages drops the output.
    if (raw_otf_set_output_.GetConsumerCount() > 0) output.on_the_fly.resize(count);
    // Each of the three uses is enough to have Bayer images written. Sizing the list for a raw
    // dump is also what lets MakeDump index it without a check.
    if (window.bayer_stream_requested || config_.dump_options.sensor_raw || config_.bayer_wdma_crop_enabled) {
      output.bayer.resize(count);
    }
  }
  // With -1 the images are for internal use and are made for every window. Otherwise they are made
  // only if the request names the stream, so stream 5 gets none from a request for 2 and 3.
  if (pd_type_.has_value() && (config_.dma_pd_stream_id == -1 || streams.contains(config_.dma_pd_stream_id))) {
    window.outputs[0].pd[*pd_type_].resize(count);
  }
  if (config_.enable_raw_vertical_pd_dma_output) window.outputs[0].pd[PdType::kVertical].resize(count);
  for (int32_t index = 0; index < count; ++index) RETURN_IF_ERROR(PrepareFrame(run, index, window));
  if (config_.raw_bayer_dma_input_enabled) {
    for (int32_t index = 0; index < count; ++index)
      window.input.rdma_images.push_back(run.GetShared(raw_bayer_dma_input_, index));
  }
  // The on-the-fly images have not been sent yet, so no consumer is waiting for them; ProcessInput
  // ends the buffers.
  if (run.frame_number() <= flush_mark_frame_number_) return OkStatus();  // while it waited for buffers

  SendOnTheFlyImages(run, window);  // first: the context waits for their consumer
  const Time start = Now();
  const Status status = camera_interface_context_->Process(window.frame_numbers, window.input, window.outputs);
  window.controller_duration = Now() - start;
  // The on-the-fly images are with their consumer by now and need an error as much as the DMA
  // images do, or it would wait for a frame that never comes.
  if (!status.ok()) {
    const Status aborted = AbortedErrorBuilder() << "Aborted due to CamIF error: " << status.message();
    for (const CameraInterfaceOutput& output : window.outputs) {
      SignalImages(output.on_the_fly, aborted);
      SignalImages(output.bayer, aborted);
      for (const auto& [type, images] : output.pd) SignalImages(images, aborted);
    }
    return ReportRefusedWindow(window, status);
  }
  // Done for all exposures as soon as the window is accepted, as no memory write will complete
  // these images.
  for (const CameraInterfaceOutput& output : window.outputs) SignalImages(output.on_the_fly, OkStatus());
  window.programmed = true;
  if (role_.IsFirstWindow()) FlushUnlessSensorStarts(*run.Get(raw_otf_set_input_)->GetPrimaryExposure());
  role_.OnWindowProgrammed();

  // The longer of exposure time and frame duration counts, so a short exposure in a 250 ms frame
  // is still long. The last frame of the window becomes the reference.
  if (std::max(properties->exposure_time, properties->frame_duration) > kLongFrame)
    continuity_reference_frame_ = window.frame_numbers.back();
  // With single frames and a long frame 100, this is true for 100 and 101 (differences 0 and 1)
  // and false from 102 on. Flush hands the value to the context.
  frame_continuity_ =
      continuity_reference_frame_.has_value() && window.frame_numbers.back() - *continuity_reference_frame_ < 2;
  // Reached only by a window that the context has taken, so images that are sent here are ended by
  // the context.
  SendDmaImages(run, window);
  return OkStatus();
}

// The sensor starts after all roles have their first window. When it refuses, no frame ends what they have promised.
void CameraInterfaceNode::FlushUnlessSensorStarts(const Image& sensor_image) const {
  // Without this event in the sideband there is nothing to listen to, and the window is left as it
  // is.
  const auto start = sensor_image.GetSideband().start_of_exposure;
  if (start == nullptr) return;
  // The weak pointer keeps the listener from holding the context after StopImpl has released it. A
  // successful start needs no action.
  const Status listening =
      start->GetFence()->AddListener([weak = std::weak_ptr(camera_interface_context_)](const Status& status) {
        const auto context = status.ok() ? nullptr : weak.lock();
        if (context == nullptr) return;
        LOG(INFO) << "The sensor has not started, so its first frame is flushed: " << status;
        if (const Status flushed = context->Flush(/*long_exposure=*/false); !flushed.ok()) LOG(ERROR) << flushed;
      });
  if (!listening.ok()) LOG(ERROR) << *this << ": " << listening;
}

// Fills the entries of one frame in lists that Capture has sized. A frame of a batch that lacks
// its sensor images or its request keeps null entries, and the others are still prepared.
Status CameraInterfaceNode::PrepareFrame(const NodeRun& run, int32_t index, Window& window) {
  const RawImageSet* const sensor_images = run.Get(raw_otf_set_input_, index);
  if (sensor_images == nullptr || run.Get(request_, index) == nullptr) return OkStatus();

  const Time start = Now();
  for (auto& [type, images] : window.outputs[0].pd) {
    // An allocation failure arrives as null and leaves the frame without this image; only a spec
    // that cannot be made ends the whole window.
    ASSIGN_OR_RETURN(images[index], AllocatePdImage(run, index, type));
  }
  window.pd_allocation_duration = Now() - start;

  const RawImageSet* const buffers = run.Get(raw_bayer_dma_allocation_, index);
  for (size_t exposure = 0; exposure < window.outputs.size(); ++exposure) {
    CameraInterfaceOutput& output = window.outputs[exposure];
    // Relies on the buffer set having an image for each exposure; its port pattern is built from
    // the same exposure mode that sizes the outputs.
    if (!output.bayer.empty() && buffers != nullptr) output.bayer[index] = buffers->set().begin()[exposure];
    if (output.on_the_fly.empty()) continue;
    // Every exposure gets an image of its own, with its own buffer and fences, though all copy the
    // format and sideband of the primary exposure.
    ASSIGN_OR_RETURN(output.on_the_fly[index],
                     MakeOnTheFlyImage(*sensor_images->GetPrimaryExposure(), config_.use_two_stage_fences));
  }
  return OkStatus();
}

// Null when there is no buffer.
StatusOr<std::shared_ptr<Image>> CameraInterfaceNode::AllocatePdImage(const NodeRun& run, int32_t index, PdType type) {
  // The request is dereferenced without a check because PrepareFrame has returned already for a
  // frame that has none.
  ASSIGN_OR_RETURN(const AllocationSpec spec, MakePdAllocationSpec(run.Get(request_, index)->request_id(), type));
  const bool vertical = type == PdType::kVertical;
  const auto timer = NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number(index))
                         .StartScopedTimer(vertical ? "allocate-dma-vertical-pd-image" : "allocate-dma-pd-image");
  // A failure costs this image and not the window, so the error is logged here and not returned.
  StatusOr<std::shared_ptr<Image>> image =
      AllocateImage(*GetAllocator(), {}, spec, {"CameraInterfaceNode::ProcessInput", run.frame_number(index)});
  if (image.ok()) return image;
  LOG(WARNING) << (vertical ? "Failed to allocate vertical PD DMA buffers: " : "Failed to allocate PD DMA buffers: ")
               << spec << ", producing frame drop, error: " << image.status();
  return nullptr;
}

void CameraInterfaceNode::SendOnTheFlyImages(NodeRun& run, const Window& window) {
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    // Checking the first exposure is enough, since PrepareFrame fills all exposures of a frame or
    // leaves all null. An explicit drop tells the consumer that this frame will not come.
    if (window.outputs[0].on_the_fly.empty() || window.outputs[0].on_the_fly[index] == nullptr) {
      run.Drop(raw_otf_set_output_, index);
      continue;
    }
    absl::InlinedVector<std::shared_ptr<Image>, 2> images;
    for (const CameraInterfaceOutput& output : window.outputs) images.push_back(output.on_the_fly[index]);
    run.Send(raw_otf_set_output_, RawImageSet(ExposureSetBase(config_.exposure_mode, std::move(images))), index);
  }
}

// Phase-detection types that are not in use yield null from GetPdImage, so these calls need no
// conditions. Bayer does need one: its list may be empty, or filled only for a dump or the crop.
void CameraInterfaceNode::SendDmaImages(NodeRun& run, const Window& window) {
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    // Only the first exposure goes to this output; the others can be seen in the raw dump.
    if (window.bayer_stream_requested) run.Send(raw_bayer_dma_, window.outputs[0].bayer[index], index);
    run.Send(raw_dual_pd_dma_, window.GetPdImage(PdType::kDual, index), index);
    run.Send(raw_sparse_pd_dma_, window.GetPdImage(PdType::kSparse, index), index);
    run.Send(raw_vertical_pd_dma_, window.GetPdImage(PdType::kVertical, index), index);
    if (config_.dump_options.any()) run.Send(dump_data_, MakeDump(window, index), index);
  }
}

// Null when there is nothing to dump.
std::shared_ptr<CamDataDump> CameraInterfaceNode::MakeDump(const Window& window, int32_t index) const {
  auto dump = std::make_shared<CamDataDump>();
  const int64_t frame_number = window.frame_numbers[index];
  if (config_.dump_options.sensor_raw) {
    absl::InlinedVector<std::shared_ptr<Image>, 2> images;
    for (const CameraInterfaceOutput& output : window.outputs) images.push_back(output.bayer[index]);
    AddExposureDumps(ExposureSetBase(config_.exposure_mode, std::move(images)),
                     MakeDumpName(config_.camera, "sensor_raw_output", frame_number), ".raw",
                     config_.name_dumps_by_exposure, *dump);
  }
  if (config_.dump_options.pd_raw && pd_type_.has_value()) {
    // Covers the dual or sparse image only. An image that could not be allocated is null and is
    // skipped.
    if (auto image = window.GetPdImage(*pd_type_, index)) {
      dump->image_dumps.push_back(
          {MakeDumpName(config_.camera, "sensor_raw_pd", frame_number) + ".raw", std::move(image), true});
    }
  }
  return dump->IsEmpty() ? nullptr : dump;
}

// OK for what a running front end may answer.
Status CameraInterfaceNode::ReportRefusedWindow(const Window& window, const Status& status) const {
  // Logs a line for each frame but records the late configuration once, under the first frame of
  // the window. The number list is never empty here, as Capture fills it before the context is
  // called.
  const auto drop = [&](std::string_view reason) {
    for (const int64_t frame_number : window.frame_numbers) {
      const std::string text = fmt::format("{} to drop frame {} framework request id {}{}", GetInstanceName(),
                                           frame_number, current_process_.framework_request_id, reason);
      // An abort is expected during a flush or a recovery, so it is logged at a lower level than
      // the other reasons.
      if (status.code() == StatusCode::kAborted) {  // also by a flush
        LOG(INFO) << text << status;
      } else {
        LOG(WARNING) << text << status;
      }
    }
    performance_analyzer().RecordLateConfiguration(config_.camera.GetVorivuCameraHalIdDeprecated(),
                                                   window.frame_numbers[0], LateConfigurationStage::kCameraInterface,
                                                   0);
    return OkStatus();
  };
  switch (status.code()) {
    case StatusCode::kAborted: return drop(" due to front end abort processing or still recovering: ");
    case StatusCode::kDeadlineExceeded: return drop(" as ready-to-process fence was timeout: ");
    // Logs timing before the drop, to show where the time went. The average covers the last two
    // intervals: 33 ms and 35 ms give 34 ms.
    case StatusCode::kNotFound:
      LOG(WARNING) << "CAMIF ProcessInput stats:: incoming framework request id: "
                   << current_process_.framework_request_id
                   << ", duration between two process: " << current_process_.interval
                   << ", average duration between two process: "
                   << (current_process_.interval + last_process_.interval) / 2
                   << ", current - process start time: " << Now() - current_process_.start_time
                   << ", raw_pd_buffer_allocate_duration: " << window.pd_allocation_duration
                   << ", front_end_controller_process_duration: " << window.controller_duration
                   << ", update_power_mode_duration: " << window.update_power_mode_duration;
      return drop(" due to late configuration: ");
    // Any other code is a real failure and is passed up through Capture, unlike the three above,
    // which end as OK.
    default: return StatusBuilder(status) << "Error calling Process on camif_controller in " << GetInstanceName();
  }
}

}  // namespace rezaz
