#include "rezaz/core/subgraphs/ruz/post_processing_stage.h"

#include <string>
#include <vector>

#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/scaler/scaler_node.h"

namespace rezaz {
namespace {

constexpr int32_t kPostItscImages = 10;
constexpr uint32_t kStabilizedCropHint = 2;

// The way from one picture of the back end to some streams.
struct Chain {
  std::string name;  // before those of its nodes
  PipelineUseCase use_case;
  std::vector<ScalerOutputSpec> outputs;
  const BackEndImage& source;
  DeferredPort& scaler_request;
  int32_t batch_size;
  uint32_t index = 0;         // tells its links from those of the other chains
  bool synchronised = false;  // its scaler reads while the warp writes
  const char* scaler_error = "";
};

std::vector<Chain> GetChains(SubgraphBuildContext& context, const IspPlan& plan, const BackEndStage& back_end) {
  CameraSignals& s = context.signals;
  std::vector<Chain> chains;
  if (plan.has_preview_scaler) {
    chains.push_back({.name = "preview_",
                      .use_case = PipelineUseCase::kRealtime,
                      .outputs = plan.realtime_scaler_specs,
                      .source = *back_end.final,
                      .scaler_request = s.preview_scaler_request,
                      .batch_size = context.batch_size,
                      .synchronised = plan.preview_gdc_to_scaler_sync,
                      .scaler_error = "Error making preview_scaler_node."});
  }
  if (context.stages.bifurcate_streams) {
    chains.push_back({.name = "video_",
                      .use_case = PipelineUseCase::kVideo,
                      .outputs = {*context.streams.yuv.video_stream_output_spec},
                      .source = *back_end.final,
                      .scaler_request = s.video_scaler_request,
                      .batch_size = context.batch_size,
                      .index = plan.realtime_scaler_specs.empty() ? 0u : 1u,
                      .synchronised = plan.video_gdc_to_scaler_sync,
                      .scaler_error = "Error making video_scaler_node."});
  }
  if (context.stages.snapshot_exceeding_video) {
    chains.push_back({.name = "snapshot_exceeding_video_",
                      .use_case = PipelineUseCase::kSnapshot,
                      .outputs = context.streams.blob.jpeg.jpeg_input_specs,
                      .source = *back_end.snapshot,
                      .scaler_request = s.snapshot_scaler_request,
                      .batch_size = 1,
                      .index = kSnapshotChainIndex,
                      .scaler_error = "Error making scaler_node_for_snapshot_exceeding_video."});
  }
  return chains;
}

void PublishScalerOutputs(SubgraphBuildContext& context, const Chain& chain, ScalerNode& node) {
  for (size_t i = 0; i < chain.outputs.size(); ++i) {
    const ScalerOutputSpec& output = chain.outputs[i];
    if (output.jpeg_input) {
      context.signals.jpeg_image.SetOutput(node.image(i));
    } else if (output.jpeg_thumbnail) {
      context.signals.jpeg_thumbnail.SetOutput(node.image(i));
    } else if (output.stream_id != ScalerOutputSpec::kInternalStreamId) {
      context.stream_outputs.insert_or_assign(output.stream_id, node.image(i));
    }
  }
}

struct ScalerSetting {
  OutputProxy input;
  std::vector<IpConnection> input_links = {};
  std::shared_ptr<Allocator> allocator;
  ResultCropMode result_crop_mode = ResultCropMode::kAsRequested;
};

StatusOr<ScalerNode*> AddScaler(SubgraphBuildContext& context, const Chain& chain, const ScalerSetting& setting) {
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
      .rotate_and_crop_use_scaler_crop = true,
      .exposure_config_enabled = true,
  };
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(ScalerNode::Make(context.Name(chain.name + "scaler"), context.device_context,
                                                setting.allocator, config)),
                   chain.scaler_error);
  node->max_frame_rate().Set(static_cast<int32_t>(context.fps_range.max));
  node->input_size().Follow(chain.source.size);
  CameraSignals& s = context.signals;
  Connect(node->input_image(), setting.input);
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->exposure_config(), s.exposure_config},
      {node->scaler_request(), chain.scaler_request},
      {node->scaler_crop_input(), s.scaler_crop},
  });
  PublishScalerOutputs(context, chain, *node);
  return node;
}

StatusOr<ScalerNode*> AddChain(SubgraphBuildContext& context, const IspPlan& plan, const Chain& chain,
                               ResultCropMode result_crop_mode) {
  const bool denoised = context.stages.tnr && chain.index != kSnapshotChainIndex;
  const IspLink& link = denoised ? plan.ztnr_to_scaler : plan.itp_to_scaler;
  return AddScaler(context, chain,
                   {.input = chain.source.output,
                    .input_links = MakeLinkRecords(context, link, LinkRole::kConsumer, chain.synchronised, chain.index),
                    .allocator = context.graph_allocator,
                    .result_crop_mode = result_crop_mode});
}

Status AddPostItscScaler(SubgraphBuildContext& context, const IspPlan& plan, const BackEndImage& source) {
  const Chain chain = {.name = "post_itsc_",
                       .use_case = PipelineUseCase::kPostItsc,
                       .outputs = plan.post_itsc_scaler_specs,
                       .source = source,
                       .scaler_request = context.signals.post_itsc_scaler_request,
                       .batch_size = context.batch_size,
                       .scaler_error = "Error making post_itsc_scaler_node."};
  ASSIGN_OR_RETURN(const auto allocator, context.MakeRecycler("post_itsc_scaler", kPostItscImages),
                   "Failed to make RecyclingAllocator for post itsc scaler");
  return AddScaler(context, chain, {.input = source.output, .allocator = allocator}).status();
}

}  // namespace

StatusOr<PostProcessingStage> AddPostProcessingStage(const IspSubgraphArgs& args, const IspPlan& plan,
                                                     const BackEndStage& back_end,
                                                     Deferrable<NormalizedCrop>& post_warp_crop) {
  SubgraphBuildContext& context = args.context;
  PostProcessingStage stage;
  if (!back_end.final) return stage;
  ASSIGN_OR_RETURN(const auto throttle, context.device_context.GetController<PowerThrottleController>());
  const ResultCropMode result_crop_mode =
      throttle->GetExternalAppHints(context.camera_id).use_case_hint == kStabilizedCropHint
          ? ResultCropMode::kAsProcessedWhenStabilized
          : ResultCropMode::kAsRequested;
  for (const Chain& chain : GetChains(context, plan, back_end)) {
    ASSIGN_OR_RETURN(ScalerNode* const scaler, AddChain(context, plan, chain, result_crop_mode));
    scaler->post_warp_crop().Follow(post_warp_crop);
    if (chain.use_case == PipelineUseCase::kRealtime) stage.result_crop = scaler->scaler_crop();
  }
  if (plan.has_post_itsc_scaler) RETURN_IF_ERROR(AddPostItscScaler(context, plan, *back_end.intermediate));
  return stage;
}

}  // namespace rezaz
