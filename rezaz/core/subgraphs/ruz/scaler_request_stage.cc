/*
 * Collects the scalers that the plan calls for into one request node and joins its outputs to the
 * signals those scalers already listen to. The node's specs and the list of signals are filled
 * side by side, so a position in one is the position in the other. The stage comes last, as it
 * needs the result crop of the preview scaler and the nodes of the back end.
 */
#include "rezaz/core/subgraphs/ruz/scaler_request_stage.h"

#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/core/aligner/ilk/ilk_node.h"
#include "rezaz/core/scaler_request/scaler_request_node.h"

namespace rezaz {
namespace {

// Unwanted groups are built too and skipped afterwards, so a spec must be constructible without
// its stream.
struct ScalerGroup {
  bool wanted;
  ScalerRequestNode::ConstructionSpec spec;
  DeferredPort& signal;
};

// Blending looks at its stream's picture in every frame.
std::vector<ScalerOutputSpec> GetPreviewOutputs(const IspSubgraphArgs& args, const IspPlan& plan) {
  std::vector<ScalerOutputSpec> outputs = plan.realtime_scaler_specs;
  const auto& blended = args.context.streams.feature.blending_stream_spec;
  for (ScalerOutputSpec& output : outputs) {
    // Only the blended stream's output is changed; the plan's own specs stay as they are, since
    // this works on a copy.
    if (!blended || blended->stream_id != output.stream_id) continue;
    output.allocate_internal_buffer = args.blending;
    LOG(INFO) << "stream=" << output.stream_id << " allocate_internal_buffer=" << args.blending;
  }
  return outputs;
}

// That of the image pipe comes first, that of `post_itsc_scaler_specs` last.
std::vector<ScalerGroup> GetScalerGroups(const IspSubgraphArgs& args, const IspPlan& plan) {
  const IspStages& stages = args.context.stages;
  const ParsedStreamInfo& streams = args.context.streams;
  CameraSignals& s = args.context.signals;
  const bool zoom = kRawToYuvPostScalerDigitalZoom.Get();
  const ScalerOutputSpec image_pipe_output = {.format = HalPixelFormat::YCBCR_420_888};
  // An empty spec stands in when there is no video, because the list below is made in any case.
  const ScalerOutputSpec video = streams.yuv.video_stream_output_spec.value_or(ScalerOutputSpec());
  return {
      {stages.raw_to_yuv_scaler,
       {{image_pipe_output}, "back_end_core_scaler_request", zoom},
       s.back_end_scaler_request},
      {!plan.realtime_scaler_specs.empty(),
       {GetPreviewOutputs(args, plan), "scaler_request_preview", zoom},
       s.preview_scaler_request},
      {stages.bifurcate_streams, {{video}, "scaler_request_video", zoom}, s.video_scaler_request},
      {stages.snapshot_exceeding_video,
       {streams.blob.jpeg.jpeg_input_specs, "scaler_request_for_snapshot_exceeding_video", /*apply_zoom=*/true},
       s.snapshot_scaler_request},
      {plan.has_post_itsc_scaler,
       {plan.post_itsc_scaler_specs, "post_itsc_scaler_request", /*apply_zoom=*/false},
       s.post_itsc_scaler_request},
  };
}

}  // namespace

Status AddScalerRequestStage(const IspSubgraphArgs& args, const IspPlan& plan, const BackEndStage& back_end,
                             const std::optional<OutputProxy>& result_crop) {
  SubgraphBuildContext& context = args.context;
  if (!context.stages.scaler_requests) return OkStatus();
  const rezaz_api::SensorModeInfo& mode = context.sensor_mode();
  // Regions for the maximum resolution need a result crop to convert, so without a realtime scaler
  // the option stays off.
  ScalerRequestNode::Config config = {
      .handle_maximum_resolution = context.config.maximum_resolution_based_regions && result_crop.has_value(),
      .use_processing_signal = context.graph.request_override_tracker() != nullptr,
      .active_array_size = mode.active_array_size,
      .active_array_size_maximum_resolution = mode.max_resolution_active_array_size,
      .maximum_resolution_pixel_ratio = mode.post_process,
      .batch_size = context.batch_size,
  };
  std::vector<DeferredPort*> signals;
  for (const ScalerGroup& group : GetScalerGroups(args, plan)) {
    if (!group.wanted) continue;
    config.construction_specs.push_back(group.spec);
    // The address is that of the port in the context's signals, so it stays valid after the
    // temporary groups are gone.
    signals.push_back(&group.signal);
  }
  ASSIGN_OR_RETURN(auto* const node, context.Add(ScalerRequestNode::Make(context.Name("scaler_request"), config)));
  // The image pipe's group is first when present, hence 0, and has one output.
  if (context.stages.raw_to_yuv_scaler) node->output_size(0, 0).Follow(back_end.intermediate->size);
  // The aligner's picture comes from the post_itsc group, which must be wanted then. It is last:
  // with the image pipe and the preview before it, the index is 3 - 1 = 2.
  if (back_end.ilk != nullptr) {
    node->output_size(signals.size() - 1, plan.ilk_output).Follow(back_end.ilk->input_image_size());
  }

  CameraSignals& s = context.signals;
  Consume({{node->request(), s.request}, {node->processing_signal_input(), s.sensor_properties}});
  s.scaler_crop.SetOutput(node->scaler_crop());
  for (size_t i = 0; i < signals.size(); ++i) signals[i]->SetOutput(node->scaler_request(i));
  // The metadata gets the node's converted crop only with maximum resolution handling; otherwise
  // the scaler's crop goes out unchanged.
  if (result_crop) {
    Connect(node->scaler_result_crop(), *result_crop);
    context.metadata.AddFinal(config.handle_maximum_resolution ? node->fwk_scaler_result_crop() : *result_crop);
  }
  return OkStatus();
}

}  // namespace rezaz
