// Frames that the application sends back to be developed: what the streaming graph saves of them, and the second graph
// of their camera, in which they are replayed.
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/subgraph/subgraph_controller.h"
#include "rezaz/core/reprocessing/reprocessing_data_node.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {
namespace {

// Both nodes must have the same. The statistics' inputs are not among them, as nothing measures a frame again.
ReprocessingDataNodeOptions GetDataOptions(const CameraBuild& streaming) {
  const IspStages& stages = streaming.stages;
  return {
      .enable_davad = streaming.features.dynamic_lsc,
      .enable_local_tone_mapping = streaming.config.ltm_enabled,
      .enable_warp_mesh = stages.stabilises(),
      .cam_data_dump_switches = streaming.config.reprocessing_cam_data_dump,
  };
}

// What the streaming graph told the dump of a frame, and the dump of the reprocessed one is told again.
struct DumpRow {
  DumpInput source;
  const char* saver_input;
  const char* fetcher_output;
};
constexpr DumpRow kDumps[] = {
    {DumpInput::kSensor, "cam_data_dump_sensor", "sensor_dump_data"},
    {DumpInput::kAwb, "cam_data_dump_awb", "awb_dump_data"},
    {DumpInput::kDavad, "cam_data_dump_davad", "davad_dump_data"},
    {DumpInput::kLocalToneMapping, "cam_data_dump_local_tone_mapping", "local_tone_mapping_dump_data"},
};

StatusOr<OutputProxy> GetRawOutput(const CameraBuild& build) {
  const std::vector<RawStreamInfo>& raw = build.streams.raw.raw_streams;
  if (raw.empty()) return InvalidArgumentError("missing raw stream output to connect to reprocessing saver node");
  return build.stream_outputs.at(raw.front().stream_id);
}

// Where each replayed payload goes.
void Replay(ReprocessingDataNode& node, CameraSignals& s) {
  Produce({
      {s.raw_bayer_dma, node.raw_bayer_dma()},
      {s.sensor_properties, node.output("sensor_properties")},
      {s.shutter_notification, node.output("shutter_notification")},
      {s.exposure_config, node.output("exposure_config")},
      {s.ae_data, node.output("ae_frame_data")},
      {s.awb_data, node.output("awb_frame_data")},
      {s.white_balance_config, node.output("white_balance_config")},
      {s.tuning_point_set, node.output("tuning_point")},
      {s.picture_ltm_data, node.output("tone_mapping")},
      {s.lsc_tuning, node.output("davad_lsc_tuning")},
      {s.factored_lsc_tuning, node.output("davad_factored_lsc_tuning")},
      {s.preview_warp_mesh, node.output("warp_mesh")},
      {s.early_metadata, node.output("early_metadata")},
      {s.final_metadata, node.output("metadata")},
  });
}

StatusOr<ReprocessingDataNode*> AddFetcher(CameraBuild& build, const ReprocessingDataNodeOptions& options) {
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(ReprocessingDataNode::Make(
                       build.Name("reprocessing_fetcher"), build.graph_allocator, build.device_context,
                       {ReprocessingDataNodeSpec::Direction::kFetcher}, options, build.camera_id)));
  build.signals.request.AddInput(node->request());
  Replay(*node, build.signals);
  for (const DumpRow& row : kDumps) build.dumps.Add(row.source, node->output(row.fetcher_output));
  build.dumps.Add(DumpInput::kTuning, node->tuning_point_data());
  return node;
}

}  // namespace

Status AddReprocessingSaver(CameraBuild& build) {
  if (!build.config.has_reprocessing_input) return OkStatus();
  ASSIGN_OR_RETURN(const OutputProxy raw_image, GetRawOutput(build));
  ASSIGN_OR_RETURN(auto* const node, build.Add(ReprocessingDataNode::Make(
                                         build.Name("reprocessing_saver"), /*allocator=*/nullptr, build.device_context,
                                         {.batch_size = build.batch_size}, GetDataOptions(build), build.camera_id)));
  node->reprocessing_crop().Set(build.output_crop);
  Connect(node->saver_framework_image(), raw_image);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->input("tuning_point"), s.tuning_point_set},
      {node->input("sensor_properties"), s.sensor_properties},
      {node->input("exposure_configs"), s.exposure_config},
      {node->input("ae_stats_config"), s.ae_stats_config},
      {node->input("ae_data"), s.ae_data},
      {node->input("awb_config"), s.awb_stats_config},
      {node->input("awb_frame_data"), s.awb_data},
      {node->input("white_balance_config"), s.white_balance_config},
      {node->input("local_tone_mapping"), s.picture_ltm_data},
      {node->input("shutter_notification"), s.shutter_notification},
      {node->input("metadata"), s.final_metadata},
      {node->input("early_metadata"), build.metadata.partial_results_enabled ? s.early_metadata : s.final_metadata},
      {node->input("warp_mesh"), s.preview_warp_mesh},
      {node->input("davad_lsc_tuning"), s.lsc_tuning},
      {node->input("davad_factored_lsc_tuning"), s.factored_lsc_tuning},
  });
  for (const DumpRow& row : kDumps) {
    for (const auto& [source, output] : build.dumps.outputs) {
      if (source == row.source) Connect(node->input(row.saver_input), output);
    }
  }
  return OkStatus();
}

StatusOr<RequestInjectionInterface*> AddReprocessingSubgraph(const CameraBuild& streaming) {
  GenericSubgraphOptions options = streaming.options;
  options.name += "reprocess_";
  options.subgraph_config = *options.reprocessing_config;
  ASSIGN_OR_RETURN(options.parsed_stream_info,
                   ParseStreamInfo(options.subgraph_config, options.graph_configuration, streaming.device_context));
  options.stages = DecideIspStages(options.subgraph_config, options.graph_configuration, options.parsed_stream_info,
                                   streaming.device_context);
  const ReprocessingDataNodeOptions data_options = GetDataOptions(streaming);
  options.stages.mesh_warp &= data_options.enable_warp_mesh;
  options.stages.raw_to_yuv_scaler = false;  // the whole frame is developed, and the scalers crop
  options.stages.snapshot_exceeding_video = false;

  CameraBuild build = {{.graph = streaming.graph,
                        .device_context = streaming.device_context,
                        .graph_configuration = options.graph_configuration,
                        .config = options.subgraph_config,
                        .streams = options.parsed_stream_info,
                        .stages = options.stages,
                        .name_prefix = options.name,
                        .camera_id = streaming.camera_id,
                        .fps_range = streaming.fps_range,
                        .logical_camera_id = streaming.logical_camera_id,
                        .scheduling_flags = streaming.scheduling_flags,
                        .graph_allocator = streaming.graph_allocator,
                        .sensor = streaming.sensor},
                       options};
  build.metadata.partial_results_enabled = streaming.metadata.partial_results_enabled;
  build.features.flash = streaming.features.flash;

  RETURN_IF_ERROR(AddRetiming(build));
  ASSIGN_OR_RETURN(ReprocessingDataNode* const fetcher, AddFetcher(build, data_options));
  fetcher->reprocessing_crop().Set(streaming.output_crop);
  ASSIGN_OR_RETURN(const auto controller, build.device_context.GetController<SubgraphController>());
  RETURN_IF_ERROR(controller->MakeReprocessingSubgraph({.context = build}, fetcher->reprocessing_crop()));
  RETURN_IF_ERROR(AddConditionals(build));
  RETURN_IF_ERROR(AddJpeg(build));
  RETURN_IF_ERROR(AddDataDump(build));
  RETURN_IF_ERROR(ConnectStreams(build));
  return build.retiming;
}

}  // namespace rezaz
