#include "rezaz/core/bench/reprocessing_subgraph.h"

#include "rezaz/controllers/device_context.h"
#include "rezaz/core/bench/raw_correction_node.h"
#include "rezaz/core/subgraphs/ruz/post_processing_stage.h"
#include "rezaz/core/subgraphs/ruz/scaler_request_stage.h"

namespace rezaz::bench {
namespace {

constexpr int32_t kImagesPerNode = 4;  // photos do not come back at a video's rate

// The links between the blocks belong to the pictures that stream.
IspPlan WithoutLinks(IspPlan plan) {
  for (IspLink* const link : {&plan.itp_to_gdc, &plan.itp_to_scaler, &plan.gdc_to_scaler}) {
    link->compression = BufferCompression::kNone;
  }
  plan.preview_gdc_to_scaler_sync = false;
  return plan;
}

Status AddRawCorrection(SubgraphBuildContext& context) {
  ASSIGN_OR_RETURN(auto tuning, context.device_context.GetController<TuningController>());
  ASSIGN_OR_RETURN(auto allocator, context.MakeRecycler("raw_correction", kImagesPerNode));
  const bool has_lsc_tuning = context.config.tuning_node_enabled;
  const auto node =
      std::make_shared<RawCorrectionNode>(context.Name("raw_correction"), std::move(tuning), std::move(allocator),
                                          context.sensor_mode().output.image.size, has_lsc_tuning);
  context.graph.AddNode(node);
  CameraSignals& s = context.signals;
  Consume({
      {node->raw_image(), s.raw_bayer_dma},
      {node->metadata(), s.final_metadata},
      {node->white_balance_config(), s.white_balance_config},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->lsc_tuning(), s.factored_lsc_tuning},
  });
  Produce({{s.processed_image_set, node->corrected_image_set()}, {s.applied_gain_set, node->applied_gain_set()}});
  return OkStatus();
}

}  // namespace

Status AddReprocessingStages(const IspSubgraphArgs& args, Deferrable<NormalizedCrop>& post_warp_crop) {
  SubgraphBuildContext& context = args.context;
  RETURN_IF_ERROR(AddRawCorrection(context));
  ASSIGN_OR_RETURN(IspPlan plan, MakeIspPlan(args));
  plan = WithoutLinks(std::move(plan));
  ASSIGN_OR_RETURN(const auto allocator, context.MakeRecycler("raw_to_yuv", kImagesPerNode));
  ASSIGN_OR_RETURN(const BackEndImage image, AddSeparateImagePipe(context, plan, allocator,
                                                                  {.suffix = "raw_to_yuv",
                                                                   .use_case = PipelineUseCase::kSnapshot,
                                                                   .request = context.signals.request,
                                                                   .tuning = context.signals.tuning_point_set}));
  BackEndStage back_end;
  back_end.intermediate.emplace(image);
  back_end.final.emplace(image);
  ASSIGN_OR_RETURN(const PostProcessingStage post_processing,
                   AddPostProcessingStage(args, plan, back_end, post_warp_crop));
  return AddScalerRequestStage(args, plan, back_end, post_processing.result_crop);
}

}  // namespace rezaz::bench
