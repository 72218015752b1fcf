/*
 * Warps one picture per frame on one or more controller contexts that write to the same output
 * image. Starting needs the frame rate and input size and creates the contexts; each frame then
 * settles the power mode, checks that there is work, plans the crop, prepares the mesh, allocates
 * the output and runs the contexts. The output is sent before they run, so a failure up to that
 * point is a returned status and a later one travels through the image's fences. Flushing marks
 * the contexts, and the next frame clears the mark.
 */
#include "rezaz/core/mesh_warp/mesh_warp_node.h"

#include <algorithm>
#include <utility>

#include "absl/algorithm/container.h"
#include "platform/algorithms/mesh_adapter/mesh_adapter.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/core/node_utils/snapshot_nodes.h"
#include "rezaz/core/post_processing/pipeline_checks.h"
#include "rezaz/core/post_processing/port_connection_info.h"
#include "rezaz/memory/request_stream_allocation.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/warp_mesh/roi_coord_conversion.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

// The three switches are read once, in the constructor, so a changed property reaches nodes made
// afterwards and not a running one.
constexpr Property<bool> kExecuteRotateAndCrop{"vendor.camera.debug.execute_rotate_and_crop", true,
                                               "false: the warp does not turn the picture"};
constexpr Property<bool> kRotateWithSourceMesh{"vendor.camera.debug.rotate_and_crop_use_orig_mesh", true,
                                               "false: a turned picture loses the correction of its mesh"};
constexpr Property<bool> kMirrorInHardware{"vendor.camera.debug.mirror_stream.hw_acceleration_enabled", true,
                                           "mirroring is left to the warp engine; false: the mesh mirrors"};

constexpr int kAllocationTraceLevel = 5;
constexpr PipelineInfo::IpType kOwnBlock = PipelineInfo::IpType::kMeshWarp;

// Ends the process instead of returning a status: a use case outside this list is a mistake in how
// the graph was put together, not a condition of a frame.
void CheckUseCase(PipelineUseCase use_case) {
  using enum PipelineUseCase;
  constexpr PipelineUseCase kServed[] = {kRealtime,     kVideo,           kSnapshot,     kRealtimeForDsnr,
                                         kVideoForDsnr, kSnapshotForDsnr, kVideoMlDeblur};
  CHECK(absl::c_linear_search(kServed, use_case))
      << "Invalid pipeline use case for meshwarp, use_case=" << EnumToValue(use_case);
}

// Outputs that are not wanted keep an empty place in the list, so its size would count too many:
// {a, none, b} gives 2.
int64_t CountActiveOutputs(const ScalerRequest& request) {
  return std::ranges::count_if(request.requested_outputs, [](const auto& output) { return output.has_value(); });
}

}  // namespace

StatusOr<std::shared_ptr<MeshWarpNode>> MeshWarpNode::Make(std::string_view name, const DeviceContext& device_context,
                                                           std::shared_ptr<Allocator> allocator,
                                                           const MeshWarpNodeSpec& spec) {
  const PerfTrace trace(0, "MeshWarpNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<MeshWarpController>(),
                   "MeshWarpNode failed to get controller");
  for (const PipelineInfo& pipeline : spec.pipeline_infos) CheckUseCase(pipeline.pipeline_use_case);
  return std::make_shared<MeshWarpNode>(name, std::move(controller), std::move(allocator), spec);
}

// The name matters beyond logs: it decides whether this is a snapshot warp, which asks the
// controller for snapshot mode, logs each success and keeps quiet about missing inputs. Frames of
// one instance must not run side by side, because the power mode and mirror type are carried from
// frame to frame without a lock.
MeshWarpNode::MeshWarpNode(std::string_view name, std::shared_ptr<MeshWarpController> controller,
                           std::shared_ptr<Allocator> allocator, const MeshWarpNodeSpec& spec)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      spec_(spec),
      controller_(std::move(controller)),
      is_snapshot_warp_(ServesSnapshotsOnly(name)),
      execute_rotate_and_crop_(kExecuteRotateAndCrop.Get()),
      rotate_with_source_mesh_(kRotateWithSourceMesh.Get()),
      mirror_hw_acceleration_(kMirrorInHardware.Get()),
      request_("request",
               MetadataAccessList({ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, rezaz_vendor_tags::kMirrorType})) {
  // Optional ports join the group under the same conditions that the frame code tests: the dump
  // exists if any dump option is set, and the region ports go with result_roi_enabled. A change to
  // one side has to be made on the other as well.
  AddInputGroup(EnabledInputs({{&request_},
                               {&image_input_},
                               {&warp_mesh_},
                               {&scaler_request_},
                               {&dpm_mode_},
                               {&global_motion_vector_, spec.global_motion_vector_enabled},
                               {&result_roi_input_, spec.result_roi_enabled}}),
                EnabledOutputs({{&image_},
                                {&dump_data_, spec.dump_options.any()},
                                {&result_roi_output_, spec.result_roi_enabled},
                                {&second_stage_crop_output_, spec.result_roi_enabled}}),
                {.thread_config = {.priority = spec.realtime_priority ? Priority::kRealtime : Priority::kNormal,
                                   .process_group = ProcessGroup::kCameraServicePower},
                 .push_mode = PushToQueueMode::kWakeThread});
}

// The first output connection speaks for all of them: the compression of any further one is not
// looked at.
FrameTypePattern MeshWarpNode::MakeOutputPattern() const {
  FrameTypePattern pattern = FrameTypePattern::ForAnyImage();
  if (!spec_.output_connections.empty()) pattern.AddCompression(spec_.output_connections.front().compression);
  if (spec_.output_security == BufferSecurity::kSecure) pattern.AddSecurity(BufferSecurity::kSecure);
  return pattern;
}

// Frame rate and input size have to be set before the start, as the contexts are created from
// them; a missing one ends the process.
Status MeshWarpNode::StartImpl() {
  const PerfTrace trace(0, [&] { return GetInstanceName() + "::Start"; });
  CHECK(max_fps_.HasValue());
  CHECK(input_size_.HasValue());
  return Annotate(AcquireContexts(), "Failed to acquire processing context");
}

// Creates one context per pipeline from a common requirement in which just the pipeline changes.
// The links on both sides are sized before the first context is created, because the controller
// receives them as part of that requirement.
Status MeshWarpNode::AcquireContexts() {
  GdcRequirement requirement = {.camera_id = spec_.camera,
                                .fps = max_fps_.Get(),
                                .input_size = input_size_.Get(),
                                .security = spec_.output_security,
                                .input_connections = spec_.input_connections,
                                .output_connections = spec_.output_connections,
                                .snapshot_mode = spec_.snapshot_mode || is_snapshot_warp_};
  RETURN_IF_ERROR(SetStreamSizes(requirement.input_connections, IspBlock::kGdc, LinkRole::kConsumer,
                                 requirement.input_size, "input size for MeshWarpNode", GetClassName()));
  RETURN_IF_ERROR(SetStreamSizes(requirement.output_connections, IspBlock::kGdc, LinkRole::kProducer,
                                 requirement.input_size, "output size for MeshWarpNode", GetClassName()));
  const std::vector<PipelineInfo> pipelines = ResolvePipelines(spec_.pipeline_infos, kOwnBlock);
  // On the fly, each context can feed a limited number of consumers, and the first pipeline's
  // limit is applied to all contexts. The other modes set no limit here.
  if (spec_.output_mode == MeshWarpOutputMode::kOnTheFly) {
    max_consumer_streams_per_context_ = pipelines.front().max_outputs;
    CHECK_GE(max_consumer_streams_per_context_, 1) << "meshWarp pipeline max_outputs must be positive";
  }
  // Several contexts need a limit, since RunContexts subtracts it after each run to decide whether
  // another one is needed. With a limit of 0 every context would run for every frame; a single
  // context needs none.
  CHECK(pipelines.size() == 1 || max_consumer_streams_per_context_ >= 1);

  // Collected locally and handed over when all have been created, so a failure halfway leaves
  // contexts_ untouched and releases those already made.
  std::vector<std::shared_ptr<MeshWarpContext>> contexts;
  for (const PipelineInfo& pipeline : pipelines) {
    // The warp must be the first block of its pipeline and occur once: a warp followed by another
    // block passes, the reverse order fails here, and a second warp later in the list fails the
    // next check.
    CHECK(!pipeline.pipeline_ips.empty() && pipeline.pipeline_ips.front() == kOwnBlock)
        << GetInstanceName() << " is not the producer of the Pipeline";
    CHECK_EQ(absl::c_count(pipeline.pipeline_ips, kOwnBlock), 1)
        << GetInstanceName() << " cannot be a consumer for the Pipeline";
    requirement.pipeline_info = pipeline;
    ASSIGN_OR_RETURN(contexts.emplace_back(), controller_->CreateContext(requirement));
    // A controller may report success and still hand out no context; later code dereferences the
    // contexts without a test.
    if (contexts.back() == nullptr) {
      return InternalError("Failed to acquire valid processing context from mesh warp controller");
    }
    LOG(INFO) << "Starting node " << GetInstanceName() << " with " << pipeline << " on camera "
              << spec_.camera.GetVorivuCameraHalIdDeprecated();
  }
  ASSIGN_OR_RETURN(mesh_warp_size_, controller_->GetMeshWarpSize(), DebugStr() << ": failed to get mesh warp size");
  contexts_.Set(std::move(contexts));
  return OkStatus();
}

// Forgets what the start and the frames have set, so that a restarted node does not apply the last
// power mode or an old stream limit.
Status MeshWarpNode::StopImpl() {
  power_mode_ = PowerMode::kUndefined;
  max_consumer_streams_per_context_ = 0;
  mesh_warp_size_ = {};
  contexts_.Release();
  return OkStatus();
}

void MeshWarpNode::Flush(const FlushMarks&) {
  const PerfTrace trace(0, [&] { return GetInstanceName() + "::Flush"; });
  contexts_.VisitForFlush([this](MeshWarpContext& context) {
    // Marked before the flush, so that the context already knows of it while its work is being
    // cancelled. A failed flush is logged and the remaining contexts still get theirs.
    context.SetFlushing(true);
    if (const Status status = context.Flush(); !status.ok()) {
      LOG(ERROR) << GetInstanceName() << " flush failed: " << status;
    }
  });
}

// Applies the power mode first and looks for work afterwards, so a frame that lacks an input can
// still wake the contexts or send them to rest. Each path ends in Finish, which closes the frame
// whether or not anything was sent.
Status MeshWarpNode::ProcessInput(const InputFrameMap& inputs) {
  // A flush leaves its mark on the contexts, and nothing else in this node takes it off; it must
  // go before new work starts.
  for (const auto& context : contexts_.all()) context->SetFlushing(false);
  NodeRun run(*this, inputs, image_input_);
  const PerfTrace trace(0,
                        [&] { return StrCat(GetInstanceName(), "::ProcessInput (frame ", run.frame_number(), ")"); });
  // An undefined mode means no change: after a frame in standby, one without a mode still rests.
  if (const PowerMode mode = GetPowerModeFromFrame(*run.GetFrame(dpm_mode_)); mode != PowerMode::kUndefined) {
    power_mode_ = mode;
  }
  if (const Status status = contexts_.UpdatePowerMode(power_mode_); !status.ok()) return run.Finish(status);
  return run.Finish(power_mode_ != PowerMode::kStandby && HasWork(run) ? ProcessFrame(run) : OkStatus());
}

// Inputs are dropped by every flush, and whoever has lost one has said why.
bool MeshWarpNode::HasWork(const NodeRun& run) const {
  // Logs and returns false in one step, so that each check can return it directly. Messages are
  // limited to one in two seconds, as a long gap would otherwise fill the log at frame rate.
  const auto lacks = [&](std::string_view what) {
    if (!is_snapshot_warp_) {
      LOG_EVERY_N_SEC(INFO, 2) << GetInstanceName() << " " << what << " is drop, drop all output for frame "
                               << run.frame_number();
    }
    return false;
  };
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return lacks("Request frame");
  // A stream id of -1 turns this filter off. A request that does not ask for the stream is
  // ordinary, so it passes without a message.
  if (spec_.stream_id != -1 && !request->requested_output_streams().contains(spec_.stream_id)) return false;
  if (run.Get(image_input_) == nullptr || run.Get(warp_mesh_) == nullptr) return lacks("Input");
  if (run.Get(scaler_request_) == nullptr) return lacks("Scaler request input");
  if (spec_.result_roi_enabled && run.Get(result_roi_input_) == nullptr) return lacks("ResultRoi input frame");
  // A request can arrive complete and still want no output, in which case no image is allocated.
  return CountActiveOutputs(*run.Get(scaler_request_)) > 0;
}

// Everything that can fail with a status comes before the first Send. After that the consumers
// hold the image, and RunContexts reports trouble through its fences, which is why the end returns
// ok regardless of the contexts.
Status MeshWarpNode::ProcessFrame(NodeRun& run) {
  const CameraMetadata* const settings = run.Get(request_)->request_metadata().get();
  if (settings == nullptr) return InvalidArgumentError("Request metadata is null");
  const Size size = run.Get(image_input_)->GetSize();
  const uint32_t rotation = execute_rotate_and_crop_ ? run.Get(scaler_request_)->rotation : 0;
  const MirrorType mirror = UpdateMirrorType(*settings);

  ASSIGN_OR_RETURN(WarpCrop crop, PlanCrop(run, *settings));
  // Motion is optional: without it the sideband keeps the value that came with the crop.
  if (const TnrAlignStats* const motion = run.Get(global_motion_vector_)) {
    crop.sideband.global_motion = motion->GetGlobalMotionVector();
  }
  Size output_size = {crop.rect.width(), crop.rect.height()};
  // A whole picture turned in the warp by a quarter swaps its sides: 1920x1080 at 90 or 270
  // degrees becomes 1080x1920, while 180 % 180 is 0 and keeps the size. With a region crop the
  // size of the crop is used as it is.
  if (!spec_.roi_crop_enabled && spec_.rotate_in_warp && rotation % 180 == 90) output_size = {size.height, size.width};

  // Mirroring is given to exactly one of two places: the hardware here or the mesh below, the
  // other being told kNoMirror. Asking both would mirror twice and cancel out.
  GdcProcessInput input = {.images = {run.GetShared(image_input_)},
                           .warp_mesh = nullptr,
                           .input_crop = {0, 0, size.width, size.height},
                           .output_crop = crop.rect,
                           .minimum_clock = spec_.minimum_clock,
                           .mirror = mirror_hw_acceleration_ ? mirror : MirrorType::kNoMirror};
  ASSIGN_OR_RETURN(input.warp_mesh,
                   PrepareMesh(run, rotation, mirror_hw_acceleration_ ? MirrorType::kNoMirror : mirror));
  ASSIGN_OR_RETURN(const std::shared_ptr<Image> output, AllocateOutput(run, output_size, crop.sideband));
  if (!std::exchange(format_logged_, true)) {
    LOG(INFO) << "HalPixelFormat for " << GetClassName() << " " << FormatToString(output->GetHalPixelFormat());
  }

  // Sent before the contexts run so that consumers can line up behind the image's fences. The
  // region outputs follow if the plan holds a result region, which it does not without a region
  // crop.
  run.Send(image_, output);
  if (crop.result_roi) {
    run.Send(result_roi_output_, ScalerCrop(*crop.result_roi));
    run.Send(second_stage_crop_output_, ToFractions(crop.rect, size));
  }
  RunContexts(run, input, output);
  return OkStatus();
}

// Without a region crop the whole input is kept, together with its sideband, and the result region
// stays empty. Otherwise the crop must allow for the rotation exactly when the warp does not
// perform it, hence the negated flag.
StatusOr<WarpCrop> MeshWarpNode::PlanCrop(const NodeRun& run, const CameraMetadata& settings) const {
  const Image& image = *run.Get(image_input_);
  if (!spec_.roi_crop_enabled) return WarpCrop{{0, 0, image.GetWidth(), image.GetHeight()}, image.GetSideband()};
  StageRoiOptions options = {.result_crop_mode = spec_.result_crop_mode,
                             .crop_space_size = spec_.crop_space_size,
                             .crop_for_rotation = !spec_.rotate_in_warp};
  if (post_warp_crop_.HasValue()) options.post_warp_crop = post_warp_crop_.Get();
  return CalculateWarpCrop(image, *run.Get(scaler_request_), settings, run.Get(result_roi_input_), options);
}

// A missing tag reads as 0. The last type is kept so that a change is logged once and not with
// every frame; with mirroring disabled it is left alone.
MirrorType MeshWarpNode::UpdateMirrorType(const CameraMetadata& settings) {
  if (!spec_.mirror_enabled) return MirrorType::kNoMirror;
  const auto type = static_cast<MirrorType>(settings.GetFirst<uint8_t>(rezaz_vendor_tags::kMirrorType).value_or(0));
  if (type != mirror_type_) {
    LOG(INFO) << "Mirroring updating from " << mirror_type_ << " to " << type
              << (mirror_hw_acceleration_ ? " with hardware acceleration" : " without hardware acceleration");
  }
  return mirror_type_ = type;
}

// Resizes, turns and mirrors in that order, as each step works on the mesh of the one before. The
// incoming mesh is shared and const, so a step replaces the pointer by a new mesh, and a frame
// that needs none of them passes the original on.
StatusOr<std::shared_ptr<const WarpMesh>> MeshWarpNode::PrepareMesh(const NodeRun& run, uint32_t rotation,
                                                                    MirrorType mirror) const {
  std::shared_ptr<const WarpMesh> mesh = run.GetShared(warp_mesh_);
  // Two sizes are accepted as they are. If the controller uses 64x48 and the spec expects 32x24, a
  // 32x24 mesh passes unchanged while a 16x12 one is resized to 64x48. The crop is carried over to
  // the new mesh.
  if (mesh->size() != mesh_warp_size_ && mesh->size() != spec_.expected_mesh_size) {
    std::vector<float> resized(WarpMesh::ExpectedMeshVectorSize(mesh_warp_size_));
    if (!ResizeMesh(mesh->mesh(), mesh->size(), mesh_warp_size_, &resized))
      return UnavailableError("ResizeMesh failed");
    mesh = std::make_shared<WarpMesh>(mesh_warp_size_, std::move(resized), mesh->crop());
  }
  // The mesh is turned in the coordinate space of the context, but the aspect ratio comes from the
  // picture. The cast has to precede the division: 1920 / 1080 would be 1 in integers instead of
  // about 1.78.
  const Size frame = contexts_.all().front()->GetMeshCoordinateSize();
  LOG(VERBOSE) << GetInstanceName() << ": rotation degrees: " << rotation;
  if (rotation != 0) {
    const Image& image = *run.Get(image_input_);
    ASSIGN_OR_RETURN(mesh,
                     RotateWarpMesh(*mesh, frame.width, frame.height, rotation, spec_.rotate_in_warp,
                                    rotate_with_source_mesh_, static_cast<float>(image.GetWidth()) / image.GetHeight()),
                     "MeshWarpNode failed to rotate");
  }
  if (mirror != MirrorType::kNoMirror) {
    ASSIGN_OR_RETURN(mesh, MirrorWarpMesh(*mesh, frame.width, frame.height, mirror, /*compose=*/true));
  }
  return mesh;
}

// The first context settles format, compression and fences for all, because they share the one
// image.
StatusOr<std::shared_ptr<Image>> MeshWarpNode::AllocateOutput(const NodeRun& run, Size size,
                                                              const Image::Sideband& sideband) {
  const MeshWarpContext& context = *contexts_.all().front();
  ASSIGN_OR_RETURN(const ImageFormat format, context.GetOutputImageFormat(*run.Get(image_input_), spec_.output_format,
                                                                          context.GetOutputCompression(), size));
  // Two-stage fences take precedence: with both possible, the image gets real memory from the
  // allocator and not a virtual buffer.
  const bool two_stage = context.IsHwDmaSyncEnabled() && spec_.enable_two_stage_fence_output;
  const bool on_the_fly = !two_stage && spec_.output_mode == MeshWarpOutputMode::kOnTheFly;
  const auto timer = NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number())
                         .StartScopedTimer("allocate-image");
  const PerfTrace trace(kAllocationTraceLevel, [&] {
    return StrCat(GetInstanceName(), "::allocate-output-image", two_stage ? "-votf" : on_the_fly ? "-otf" : "");
  });
  // The picture passes straight to its consumer, so a virtual buffer stands in for memory, and
  // neither the allocator nor the port's allocation flags are consulted.
  if (on_the_fly) {
    ASSIGN_OR_RETURN(auto image, Image::Make(format, sideband, {std::make_shared<VirtualBuffer>()}),
                     "MeshWarpNode failed to allocate virtual output image");
    return image;
  }
  ASSIGN_OR_RETURN(const AllocationFlags flags, image_.frame_type_pattern().CheckAllocationFlags());
  ASSIGN_OR_RETURN(
      auto image,
      AllocateImage(
          *GetAllocator(), two_stage ? GetTwoStageFenceFactory() : GetSoftwareFenceFactory(), sideband,
          AllocateForRequestStream(run.Get(request_)->request_id(), image_.GetFrameworkStreamId(), format, flags),
          {"MeshWarpNode::ProcessInput"}),
      "MeshWarpNode failed to allocate output image" << (two_stage ? " with two stage fence" : ""));
  return image;
}

// As many as the request's outputs need. A failure reaches the consumers through the output's fences.
void MeshWarpNode::RunContexts(NodeRun& run, const GdcProcessInput& input, const std::shared_ptr<Image>& output) {
  // One dump is shared by all contexts of the frame; it stays null when no option asks for one,
  // and the contexts are handed that null.
  const MeshWarpProcessOutputs outputs = {{output},
                                          spec_.dump_options.any() ? std::make_shared<CamDataDump>() : nullptr};
  int64_t unserved = CountActiveOutputs(*run.Get(scaler_request_));
  // With 5 outputs and a limit of 2 the count goes 5, 3, 1, -1: three contexts run and a fourth
  // would stay idle. The count is signed, so falling below zero ends the loop.
  for (size_t i = 0; i < contexts_.all().size() && unserved > 0; ++i, unserved -= max_consumer_streams_per_context_) {
    const Status status = contexts_.all()[i]->Process(/*async=*/true, run.frame_number(), input, outputs);
    // Comes before the status is looked at, so a failed run leaves its dump as well.
    if (outputs.dump != nullptr) AddToDump(run, i, output, *outputs.dump);
    if (status.ok()) {
      if (is_snapshot_warp_) LOG(INFO) << GetInstanceName() << " successfully processed MeshWarpController";
      continue;
    }
    const Status failure = InternalErrorBuilder() << GetInstanceName() << ": MeshWarpController returned: " << status;
    const char* const link = contexts_.all()[i]->IsHwDmaSyncEnabled() ? "With hw_dma_sync: " : "";
    // A cancelled run is logged as information, not as an error; other failures are limited to one
    // message a second. In both cases the loop goes on to the next context.
    if (status.code() == StatusCode::kCancelled) {
      LOG(INFO) << link << failure;
    } else {
      LOG_EVERY_N_SEC(ERROR, 1) << link << failure;
    }
    // The image has already been sent, so its fences are the way left to tell the consumers, who
    // would otherwise wait for a picture that is not coming.
    output->SignalFences(failure);
  }
  if (outputs.dump != nullptr && !outputs.dump->IsEmpty()) run.Send(dump_data_, outputs.dump);
}

// The context's index is part of the file name, as several contexts dump the same frame:
// "_frame_12_ctx_0.yuv" and "_frame_12_ctx_1.yuv" stay apart.
void MeshWarpNode::AddToDump(const NodeRun& run, size_t context, const std::shared_ptr<Image>& output,
                             CamDataDump& dump) const {
  const auto add_image = [&](std::string_view side, std::shared_ptr<Image> image) {
    dump.image_dumps.push_back({StrCat("cam_", spec_.camera.GetVorivuCameraHalIdDeprecated(), "_mesh_warp_", side,
                                       "_frame_", run.frame_number(), "_ctx_", context, ".yuv"),
                                std::move(image), /*detailed_name=*/true});
  };
  if (spec_.dump_options.yuv) add_image("input", run.GetShared(image_input_));
  // The output is added in the dumped memory mode alone; on the fly there may be just a virtual
  // buffer behind it, with no pixels to write out.
  if (spec_.dump_options.yuv && spec_.output_mode == MeshWarpOutputMode::kDumpedMemory) add_image("output", output);
  if (!spec_.dump_options.proto) return;

  const auto stamp = [&](zeruzeve::ZweWarpSetting& setting) {
    FillPortConnectionInfo(*this, image_input_, *setting.mutable_port_connection_info());
  };
  // Called after each context on the shared dump, so records of earlier contexts are visited
  // again; they get the same port's information, which makes the repetition harmless. A record
  // holds either one warp setting or a list of them, and other kinds are passed over.
  for (const std::shared_ptr<CamDataDumpMetadata>& record : dump.metadata) {
    if (auto* const one = dynamic_cast<TuningMetadataHolder<zeruzeve::ZweWarpSetting>*>(record.get())) {
      stamp(one->payload);
    } else if (auto* const all = dynamic_cast<TuningMetadataHolder<zeruzeve::MeshWarpNodeMetadata>*>(record.get())) {
      for (auto& setting : *all->payload.mutable_common_zwe_settings()) stamp(setting);
    }
  }
}

}  // namespace rezaz
