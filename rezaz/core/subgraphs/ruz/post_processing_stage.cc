/*
 * Turns the back end's pictures into those the streams and the JPEG take, by planning a list of
 * chains and then building for each a scaler with, where mesh warping is on, a warp in front of
 * it. A chain's plan fixes its source, outputs and request port, so one set of functions serves
 * every use case. Nodes meet through the shared signals of the build context, some of which get
 * their producer only later, so the back end must exist before this stage and the scaler requests
 * are added after it. A further scaler without a warp reads the intermediate picture and can feed
 * the aligner.
 */
#include "rezaz/core/subgraphs/ruz/post_processing_stage.h"

#include <string>
#include <vector>

#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/aligner/ilk/ilk_node.h"
#include "rezaz/core/mesh_warp/generate_test_mesh_node.h"
#include "rezaz/core/mesh_warp/mesh_warp_node.h"
#include "rezaz/core/node_utils/snapshot_nodes.h"
#include "rezaz/core/scaler/scaler_node.h"

namespace rezaz {
namespace {

// PrepareMeshWarps multiplies this by the number of chains: three chains give 10 * 3 = 30 images.
constexpr int32_t kImagesPerWarp = 10;
// Counted per output of the scaler, so two outputs give 10 * 2 = 20 images.
constexpr int32_t kPostItscImages = 10;
// The app's `use_case_hint` that makes the scalers of the chains use kAsProcessedWhenStabilized;
// with another value they stay at kAsRequested.
constexpr uint32_t kStabilizedCropHint = 2;

// The way from one picture of the back end to some streams.
struct Chain {
  std::string name;  // before those of its nodes
  PipelineUseCase use_case;
  std::vector<ScalerOutputSpec> outputs;
  // Refers into the back end's stage, as the next field does into the context's signals, so a
  // chain must not outlive either of them.
  const BackEndImage& source;
  DeferredPort& scaler_request;
  int32_t batch_size;
  uint32_t index = 0;         // tells its links from those of the other chains
  // Has to reach both ends of the link from warp to scaler with the same value, and also picks the
  // scaler's input medium.
  bool synchronised = false;  // its scaler reads while the warp writes
  // A dump left empty is skipped, as for the warp of the snapshot chain and for the post_itsc
  // scaler.
  std::optional<DumpInput> scaler_dump = {};
  std::optional<DumpInput> warp_dump = {};
  const char* scaler_error = "";
  const char* warp_error = "";
};

std::vector<Chain> GetChains(SubgraphBuildContext& context, const IspPlan& plan, const BackEndStage& back_end) {
  CameraSignals& s = context.signals;
  std::vector<Chain> chains;
  // This chain keeps the default index 0.
  if (plan.has_preview_scaler) {
    chains.push_back({.name = "preview_",
                      .use_case = PipelineUseCase::kRealtime,
                      .outputs = plan.realtime_scaler_specs,
                      .source = *back_end.final,
                      .scaler_request = s.preview_scaler_request,
                      .batch_size = context.batch_size,
                      .synchronised = plan.preview_gdc_to_scaler_sync,
                      .scaler_dump = DumpInput::kPreviewScaler,
                      .warp_dump = DumpInput::kPreviewMeshWarp,
                      .scaler_error = "Error making preview_scaler_node.",
                      .warp_error = "Error making a preview_mesh_warp_node"});
  }
  // The video takes index 1 when there are realtime outputs and 0 when it has the links to itself.
  // Its output spec is dereferenced unchecked, so `bifurcate_streams` may be set only together
  // with a video stream.
  if (context.stages.bifurcate_streams) {
    chains.push_back({.name = "video_",
                      .use_case = PipelineUseCase::kVideo,
                      .outputs = {*context.streams.yuv.video_stream_output_spec},
                      .source = *back_end.final,
                      .scaler_request = s.video_scaler_request,
                      .batch_size = context.batch_size,
                      .index = plan.realtime_scaler_specs.empty() ? 0u : 1u,
                      .synchronised = plan.video_gdc_to_scaler_sync,
                      .scaler_dump = DumpInput::kVideoScaler,
                      .warp_dump = DumpInput::kVideoMeshWarp,
                      .scaler_error = "Error making video_scaler_node.",
                      .warp_error = "Error making a vedio_mesh_warp_node"});
  }
  // The one chain that starts from the back end's snapshot picture, which must then be present. It
  // has a batch size of 1 whatever the context's is, and it is not synchronised. Its own index
  // lets AddChain tell it from the denoised chains.
  if (context.stages.snapshot_exceeding_video) {
    chains.push_back({.name = std::string(kSnapshotExceedingVideo),
                      .use_case = PipelineUseCase::kSnapshot,
                      .outputs = context.streams.blob.jpeg.jpeg_input_specs,
                      .source = *back_end.snapshot,
                      .scaler_request = s.snapshot_scaler_request,
                      .batch_size = 1,
                      .index = kSnapshotChainIndex,
                      .scaler_dump = DumpInput::kScalerForSnapshotExceedingVideo,
                      .scaler_error = "Error making scaler_node_for_snapshot_exceeding_video.",
                      .warp_error = "Error making a mesh_warp_node_for_snapshot_exceeding_video"});
  }
  return chains;
}

void PublishScalerOutputs(SubgraphBuildContext& context, const Chain& chain, ScalerNode& node) {
  // Image i of the node belongs to spec i, so the order of the specs must stay the one the scaler
  // was configured with.
  for (size_t i = 0; i < chain.outputs.size(); ++i) {
    const ScalerOutputSpec& output = chain.outputs[i];
    // The JPEG flags are asked first: an output that carries one goes to the JPEG's signal and is
    // not entered as a stream, whatever its stream id.
    if (output.jpeg_input) {
      context.signals.jpeg_image.SetOutput(node.image(i));
    } else if (output.jpeg_thumbnail) {
      context.signals.jpeg_thumbnail.SetOutput(node.image(i));
    } else if (output.stream_id != ScalerOutputSpec::kInternalStreamId) {
      // A later output for the same stream replaces the earlier one. Internal outputs match no
      // branch and stay unpublished.
      context.stream_outputs.insert_or_assign(output.stream_id, node.image(i));
    }
  }
}

// A blurred picture comes from a node in between, and so over no link between blocks.
bool IsBlurred(const IspSubgraphArgs& args, const Chain& chain) {
  // The snapshot and post_itsc chains are never blurred, so with bokeh on they still read the back
  // end's picture directly.
  return args.video_bokeh &&
         (chain.use_case == PipelineUseCase::kRealtime || chain.use_case == PipelineUseCase::kVideo);
}

void ConnectSource(const IspSubgraphArgs& args, const Chain& chain, const InputProxy& input) {
  // In the blurred case the input is only entered at the signal, whose producer is not made here;
  // otherwise it is tied to the source at once.
  IsBlurred(args, chain) ? args.context.signals.blurred_yuv_image.AddInput(input) : Connect(input, chain.source.output);
}

struct ScalerSetting {
  std::optional<OutputProxy> warped_image = {};  // none: it reads the chain's source
  // Left empty when the input comes over no link between blocks, as with a blurred source or for
  // the post_itsc scaler.
  std::vector<IpConnection> input_links = {};
  // The chains pass the allocator of the whole graph, the post_itsc scaler one of its own.
  std::shared_ptr<Allocator> allocator;
  ResultCropMode result_crop_mode = ResultCropMode::kAsRequested;
};

StatusOr<ScalerNode*> AddScaler(const IspSubgraphArgs& args, const Chain& chain, const ScalerSetting& setting) {
  SubgraphBuildContext& context = args.context;
  // The number of outputs appears in the pipeline info as well as in `num_outputs`; both come from
  // the chain's specs and must agree. A synchronised chain reads over kDmaVotf, since the warp is
  // still writing the picture then.
  const ScalerNodeConfig config = {
      .camera = context.camera_id,
      .num_outputs = static_cast<int32_t>(chain.outputs.size()),
      .batch_size = chain.batch_size,
      .pipeline_infos = {MakePipelineInfo(PipelineInfo::IpType::kScaler, chain.use_case, chain.outputs.size())},
      .input_medium = chain.synchronised ? InputMedium::kDmaVotf : InputMedium::kDma,
      .input_connections = setting.input_links,
      .security = context.security(),
      .realtime_priority = context.low_rate(),
      .dump_options = context.config.cam_data_dump,
      .scaler_crop_enabled = true,
      .result_crop_mode = setting.result_crop_mode,
      .crop_space_size = context.sensor_mode().active_array_size,
      .rotate_and_crop_use_scaler_crop = setting.warped_image.has_value(),  // only a warp turns the picture
      .exposure_config_enabled = true,
  };
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(ScalerNode::Make(context.Name(chain.name + "scaler"), context.device_context,
                                                setting.allocator, config)),
                   chain.scaler_error);
  node->max_frame_rate().Set(static_cast<int32_t>(context.fps_range.max));
  // The source's size is used even behind a warp, so the warp is taken to keep the size of its
  // picture. It is followed and not copied, as it may be settled later.
  node->input_size().Follow(chain.source.size);
  CameraSignals& s = context.signals;
  // A warped picture wins over the chain's source; the blur, if there is one, was then already
  // applied in front of the warp.
  if (setting.warped_image) {
    Connect(node->input_image(), *setting.warped_image);
  } else {
    ConnectSource(args, chain, node->input_image());
  }
  // The scaler requests and the crop have no producer yet when the chains are built;
  // AddScalerRequestStage sets it afterwards, and the signals join both sides.
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->exposure_config(), s.exposure_config},
      {node->scaler_request(), chain.scaler_request},
      {node->scaler_crop_input(), s.scaler_crop},
  });
  PublishScalerOutputs(context, chain, *node);
  if (chain.scaler_dump) context.dumps.Add(*chain.scaler_dump, node->dump_data());
  return node;
}

// The warps of all chains draw from one allocator, which this gives; and they get a mesh when no other node makes one.
StatusOr<std::shared_ptr<Allocator>> PrepareMeshWarps(SubgraphBuildContext& context, const BackEndImage& trigger,
                                                      int32_t num_warps) {
  LOG(INFO) << "Including MeshWarpNode";
  // The test mesh is made once per final picture, which triggers the node, and serves the preview
  // and the video signal alike. A snapshot's warp reads the preview signal and so gets it too.
  if (context.stages.standalone_mesh_warp) {
    ASSIGN_OR_RETURN(auto* const node,
                     context.Add(GenerateTestMeshNode::Make(context.device_context, context.Name("test_mesh_node"))),
                     "Error making a test mesh warp node");
    Connect(node->trigger_input(), trigger.output);
    Produce(
        {{context.signals.preview_warp_mesh, node->test_mesh()}, {context.signals.video_warp_mesh, node->test_mesh()}});
  }
  // One warp is built for each chain, so the count of chains passed in is also the number of warps
  // to make room for.
  ASSIGN_OR_RETURN(auto allocator,
                   context.MakeRecycler("mesh_warp", kImagesPerWarp * num_warps,
                                        context.GetRecyclerOptions(ControllerId::kMeshWarp)),
                   "Failed to make RecyclingAllocator for MeshWarpNode(s)");
  return allocator;
}

StatusOr<MeshWarpNode*> AddMeshWarp(const IspSubgraphArgs& args, const IspPlan& plan, const Chain& chain,
                                    const std::shared_ptr<Allocator>& allocator) {
  SubgraphBuildContext& context = args.context;
  const bool is_snapshot = chain.use_case == PipelineUseCase::kSnapshot;
  const bool is_video = chain.use_case == PipelineUseCase::kVideo;
  // Only the realtime and video chains see the denoised picture, so the snapshot's warp is linked
  // to the image pipe even when denoising is on.
  const IspLink& input_link = context.stages.tnr && !is_snapshot ? plan.ztnr_to_gdc : plan.itp_to_gdc;
  // The input link is recorded as not synchronised, while the output link takes the chain's flag.
  // AddChain records the consumer's end of that output link with the same flag and index, and a
  // change on one side needs the same on the other.
  MeshWarpNodeSpec spec = {
      .camera = context.camera_id,
      .input_connections = IsBlurred(args, chain)
                               ? std::vector<IpConnection>()
                               : MakeLinkRecords(context, input_link, LinkRole::kConsumer, false, chain.index),
      .output_connections =
          MakeLinkRecords(context, plan.gdc_to_scaler, LinkRole::kProducer, chain.synchronised, chain.index),
      .output_security = context.security(),
      .dump_options = context.config.cam_data_dump,
      .enable_two_stage_fence_output = plan.two_stage_fences,
      .pipeline_infos = {MakePipelineInfo(PipelineInfo::IpType::kMeshWarp, chain.use_case)},
      .realtime_priority = context.low_rate(),
      .global_motion_vector_enabled = is_video && context.stages.tnr && context.stages.eis,
  };
  ASSIGN_OR_RETURN(const auto scalers, context.device_context.GetController<ScalerController>(),
                   "Unable to get ScalerController from device context");
  // The scaler decides what the warp has to write. The question is put with the format that really
  // arrives: the blurred picture comes as YCBCR_420_888, not in the source's format. This must be
  // settled before the node is made, as the spec is handed over there.
  ASSIGN_OR_RETURN(spec.output_format,
                   scalers->GetRequiredInputFormat(args.video_bokeh && !is_snapshot ? HalPixelFormat::YCBCR_420_888
                                                                                    : chain.source.format));
  ASSIGN_OR_RETURN(
      auto* const node,
      context.Add(MeshWarpNode::Make(context.Name(chain.name + "mesh_warp"), context.device_context, allocator, spec)),
      chain.warp_error);
  LOG(INFO) << node->GetInstanceName() << " is configured to output " << spec.output_format.ToString();
  node->max_fps().Set(static_cast<int32_t>(context.fps_range.max));
  node->input_size().Follow(chain.source.size);
  CameraSignals& s = context.signals;
  ConnectSource(args, chain, node->image_input());
  // The snapshot's warp runs on requests of its own and shares the preview's mesh; only the video
  // has a separate mesh. Warp and scaler of a chain read the same scaler request, so they work
  // from the same values.
  Consume({
      {node->request(), is_snapshot ? s.snapshot_request : s.request},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->warp_mesh(), is_video ? s.video_warp_mesh : s.preview_warp_mesh},
      {node->global_motion_vector(), s.video_gmv},
      {node->scaler_request(), chain.scaler_request},
  });
  if (chain.warp_dump) context.dumps.Add(*chain.warp_dump, node->dump_data());
  return node;
}

// Without a `warp_allocator` the chain is its scaler alone.
StatusOr<ScalerNode*> AddChain(const IspSubgraphArgs& args, const IspPlan& plan, const Chain& chain,
                               const std::shared_ptr<Allocator>& warp_allocator, ResultCropMode result_crop_mode) {
  SubgraphBuildContext& context = args.context;
  MeshWarpNode* warp = nullptr;
  if (warp_allocator != nullptr) {
    ASSIGN_OR_RETURN(warp, AddMeshWarp(args, plan, chain, warp_allocator));
  }
  // The link must name the block that really writes the scaler's input. With denoising and no
  // warp, for example, the preview gets `ztnr_to_scaler` and the snapshot `itp_to_scaler`; with a
  // warp both get `gdc_to_scaler`.
  const bool denoised = context.stages.tnr && chain.index != kSnapshotChainIndex;
  const IspLink& link = warp != nullptr ? plan.gdc_to_scaler : denoised ? plan.ztnr_to_scaler : plan.itp_to_scaler;
  ScalerSetting setting = {.allocator = context.graph_allocator, .result_crop_mode = result_crop_mode};
  if (warp != nullptr) setting.warped_image = warp->image();
  // A warp always writes the scaler's input itself, blurred source or not, so the link holds.
  // Without one, a blurred picture comes from outside the linked blocks and the list stays empty.
  if (warp != nullptr || !IsBlurred(args, chain)) {
    setting.input_links = MakeLinkRecords(context, link, LinkRole::kConsumer, chain.synchronised, chain.index);
  }
  return AddScaler(args, chain, setting);
}

Status AddPostItscScaler(const IspSubgraphArgs& args, const IspPlan& plan, const BackEndImage& source,
                         IlkNode* aligner) {
  SubgraphBuildContext& context = args.context;
  // Index, synchronisation and dumps keep their defaults. The result crop mode does too, so the
  // app's hint has no effect on this scaler.
  const Chain chain = {.name = "post_itsc_",
                       .use_case = PipelineUseCase::kPostItsc,
                       .outputs = plan.post_itsc_scaler_specs,
                       .source = source,
                       .scaler_request = context.signals.post_itsc_scaler_request,
                       .batch_size = context.batch_size,
                       .scaler_error = "Error making post_itsc_scaler_node."};
  ASSIGN_OR_RETURN(const auto allocator,
                   context.MakeRecycler("post_itsc_scaler", kPostItscImages * std::ssize(chain.outputs)),
                   "Failed to make RecyclingAllocator for post itsc scaler");
  ASSIGN_OR_RETURN(ScalerNode* const scaler, AddScaler(args, chain, {.allocator = allocator}));
  // The aligner was made in the denoise stage without an image input; here it gets the output that
  // the plan set aside for it.
  if (aligner != nullptr) Connect(aligner->yuv_image(), scaler->image(plan.ilk_output));
  return OkStatus();
}

}  // namespace

StatusOr<PostProcessingStage> AddPostProcessingStage(const IspSubgraphArgs& args, const IspPlan& plan,
                                                     const BackEndStage& back_end,
                                                     Deferrable<NormalizedCrop>& post_warp_crop) {
  SubgraphBuildContext& context = args.context;
  PostProcessingStage stage;
  // Without a final picture there is nothing to scale: no node is added, not even the post_itsc
  // scaler, and the result crop stays empty.
  if (!back_end.final) return stage;
  ASSIGN_OR_RETURN(const auto throttle, context.device_context.GetController<PowerThrottleController>());
  const ResultCropMode result_crop_mode =
      throttle->GetExternalAppHints(context.camera_id).use_case_hint == kStabilizedCropHint
          ? ResultCropMode::kAsProcessedWhenStabilized
          : ResultCropMode::kAsRequested;
  const std::vector<Chain> chains = GetChains(context, plan, back_end);
  std::shared_ptr<Allocator> warp_allocator;
  // The allocator doubles as the switch: while it is null, AddChain builds no warps. With no
  // chains no allocator is made, so no empty one is asked for.
  if (context.stages.mesh_warp && !chains.empty()) {
    ASSIGN_OR_RETURN(warp_allocator, PrepareMeshWarps(context, *back_end.final, std::ssize(chains)));
  }
  for (const Chain& chain : chains) {
    ASSIGN_OR_RETURN(ScalerNode* const scaler, AddChain(args, plan, chain, warp_allocator, result_crop_mode));
    scaler->post_warp_crop().Follow(post_warp_crop);
    // At most one chain is of the realtime use case, so this is set once or not at all.
    if (chain.use_case == PipelineUseCase::kRealtime) stage.result_crop = scaler->scaler_crop();
  }
  // The intermediate picture must be present here. `ilk` may be null, and then the scaler merely
  // serves its own outputs.
  if (plan.has_post_itsc_scaler) {
    RETURN_IF_ERROR(AddPostItscScaler(args, plan, *back_end.intermediate, back_end.ilk));
  }
  return stage;
}

}  // namespace rezaz
