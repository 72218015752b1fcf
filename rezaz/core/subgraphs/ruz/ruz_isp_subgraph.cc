/*
 * Builds one camera's graph stage by stage and afterwards answers other builders' questions about
 * its images and sizes. Make runs the stages in the order in which they need each other's nodes,
 * and the object it returns keeps the statistics node and a copy of the back end's results. Sizes
 * are handed on as values that follow one another, so they may be settled after the nodes are
 * wired.
 */
#include "rezaz/core/subgraphs/ruz/ruz_isp_subgraph.h"

#include "rezaz/core/statistics/statistics_node.h"
#include "rezaz/core/subgraphs/ruz/front_end_stage.h"
#include "rezaz/core/subgraphs/ruz/post_processing_stage.h"
#include "rezaz/core/subgraphs/ruz/scaler_request_stage.h"

namespace rezaz {

StatusOr<std::shared_ptr<IspSubgraph>> RuzIspSubgraph::Make(const IspSubgraphArgs& args) {
  ASSIGN_OR_RETURN(const IspPlan plan, MakeIspPlan(args));
  ASSIGN_OR_RETURN(StatisticsNode* const statistics, AddFrontEndStage(args, plan));
  ASSIGN_OR_RETURN(const BackEndStage back_end, AddBackEndStage(args, plan, *statistics));
  // The object has to exist before post processing, because the scalers follow the crop it holds.
  auto subgraph = std::make_shared<RuzIspSubgraph>(args, plan, *statistics, back_end);
  ASSIGN_OR_RETURN(const PostProcessingStage post_processing,
                   AddPostProcessingStage(args, plan, back_end, subgraph->scaler_crop()));
  RETURN_IF_ERROR(AddScalerRequestStage(args, plan, back_end, post_processing.result_crop));
  return subgraph;
}

RuzIspSubgraph::RuzIspSubgraph(const IspSubgraphArgs& args, const IspPlan& plan, StatisticsNode& statistics,
                               BackEndStage back_end)
    : properties_{.lacks_hw_dma_sync = plan.lacks_hw_dma_sync,
                  .has_preview_scaler = plan.has_preview_scaler,
                  .has_preview_mesh_warp = plan.has_preview_mesh_warp,
                  .has_post_itsc_scaler = plan.has_post_itsc_scaler,
                  .has_ilk_aligner = plan.aligner == AlignerKind::kIlk},
      statistics_(statistics),
      back_end_(std::move(back_end)) {
  // With no final picture, the binned sensor size stands in, so that whoever follows this size
  // still gets a value.
  if (back_end_.final) {
    final_image_size_.Follow(back_end_.final->size);
  } else {
    final_image_size_.Set(args.context.binned_sensor_size());
  }
  // The front end's small pictures show what the back end's do.
  if (const auto& stream = args.context.streams.yuv.fe_yuv_stream_output_spec) {
    statistics_.target_yuv_output_size().Set(stream->size);
  } else {
    statistics_.target_yuv_output_size().Follow(final_image_size_);
  }
}

OutputProxy RuzIspSubgraph::GetAnalysisImage(YuvOutputUse use) { return statistics_.scaled_yuv(use); }

void RuzIspSubgraph::AssignAnalysisImageSize(YuvOutputUse use, Deferrable<Size>& size) {
  // The lambda captures the statistics node and not this object, so the computation does not
  // depend on how long the subgraph lives.
  size.Compute([&statistics = statistics_, use](Size image) { return statistics.GetScalerOutputSize(image, use); },
               statistics_.target_yuv_output_size());
}

Deferrable<Size>& RuzIspSubgraph::scaled_rgb_size() { return statistics_.scaled_rgb_size(); }

}  // namespace rezaz
