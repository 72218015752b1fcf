#include "rezaz/core/bench/bench_subgraph_controller.h"

#include "rezaz/api/properties/property.h"
#include "rezaz/core/bench/deep_yuv_node.h"
#include "rezaz/core/bench/reprocessing_subgraph.h"
#include "rezaz/core/subgraphs/ruz/back_end_stage.h"

namespace rezaz::bench {
namespace {

constexpr Property<int32_t> kFeatureRevision{"vendor.camera.bench.feature_revision", 4,
                                             "the chip's revision, as features see it"};

constexpr int32_t kImagesPerNode = 10;

Status AddDeepYuv(const IspSubgraphArgs& args) {
  SubgraphBuildContext& context = args.context;
  CameraSignals& s = context.signals;
  ASSIGN_OR_RETURN(const IspPlan plan, MakeIspPlan(args));
  ASSIGN_OR_RETURN(const auto raw_to_yuv_allocator, context.MakeRecycler("rawish_raw_to_yuv", kImagesPerNode));
  ASSIGN_OR_RETURN(const BackEndImage image,
                   AddSeparateImagePipe(context, plan, raw_to_yuv_allocator,
                                        {.suffix = "rawish_raw_to_yuv",
                                         .use_case = PipelineUseCase::kRealtime,
                                         .request = s.rawish_request,
                                         .tuning = s.rawish_tuning_point_set,
                                         .format = HalImageFormat(HalPixelFormat::YCBCR_P010)}));
  ASSIGN_OR_RETURN(const auto allocator, context.MakeRecycler("deep_yuv", kImagesPerNode));
  const Size size = context.streams.yuv.vuzivaz64_video_stream_output_spec->size;
  const auto node =
      std::make_shared<DeepYuvNode>(context.Name("deep_yuv"), context.sensor_mode().active_array_size, size, allocator);
  context.graph.AddNode(node);
  s.rawish_request.AddInput(node->request());
  Connect(node->yuv_image(), image.output);
  s.vuzivaz64_yuv.SetOutput(node->deep_yuv_image());
  return OkStatus();
}

}  // namespace

BenchSubgraphController::BenchSubgraphController() : feature_revision_(kFeatureRevision.Get()) {}

StatusOr<std::shared_ptr<IspSubgraph>> BenchSubgraphController::MakeIspSubgraph(const IspSubgraphArgs& args) {
  ASSIGN_OR_RETURN(auto subgraph, RuzSubgraphController::MakeIspSubgraph(args));
  if (args.context.streams.yuv.vuzivaz64_video_stream_output_spec) RETURN_IF_ERROR(AddDeepYuv(args));
  return subgraph;
}

Status BenchSubgraphController::MakeReprocessingSubgraph(const IspSubgraphArgs& args,
                                                         Deferrable<NormalizedCrop>& post_warp_crop) {
  return AddReprocessingStages(args, post_warp_crop);
}

}  // namespace rezaz::bench
