/*
 * Adds temporal denoising behind the image pipe: statistics give alignment data, an aligner turns
 * them into an align map, and the merge node combines the picture with its own earlier output. The
 * plan picks who makes the map, and the nodes find it through one shared signal, so the merge need
 * not know its origin. The align node is added in each case, as the merge takes its noise map from
 * there. The stage reads the back end's intermediate picture, which must be present, and leaves
 * the merged one as its final picture.
 */
#include "rezaz/core/subgraphs/ruz/temporal_denoise_stage.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/scaler/scaler_controller.h"
#include "rezaz/controllers/ztnr_merge/ztnr_merge_controller.h"
#include "rezaz/core/aligner/ilk/ilk_node.h"
#include "rezaz/core/aligner/ml_aligner/ml_aligner_node.h"
#include "rezaz/core/bokeh/bokeh_frame.h"
#include "rezaz/core/raw_to_yuv/raw_to_yuv_node.h"
#include "rezaz/core/refine_gmv/refine_gmv_node.h"
#include "rezaz/core/statistics/statistics_node.h"
#include "rezaz/core/tnr/tnr_align_node.h"
#include "rezaz/core/tnr/tnr_merge_node.h"

namespace rezaz {
namespace {

// The recyclers are sized in multiples of this, by the number of outputs that draw on them.
constexpr int32_t kItemsPerOutput = 10;

// Of the noise map, which needs the shading of each frame.
bool UsesTuning(const IspSubgraphArgs& args) { return args.context.config.tuning_enabled && args.dynamic_lsc; }

StatusOr<HalImageFormat> SelectOutputFormat(const IspSubgraphArgs& args, const HalImageFormat& input) {
  // The bokeh node reads the merged picture first, so its format goes before what the scaler would
  // ask for.
  if (args.video_bokeh) return kBokehImageFormat;
  ASSIGN_OR_RETURN(const auto scalers, args.context.device_context.GetController<ScalerController>(),
                   "Unable to get ScalerController from device context");
  return scalers->GetRequiredInputFormat(input);
}

StatusOr<TnrAlignNode*> AddAlign(const IspSubgraphArgs& args, const IspPlan& plan, const BackEndImage& source) {
  SubgraphBuildContext& context = args.context;
  const SubgraphConfig& config = context.config;
  // With another aligner this node still runs for its noise map but skips the alignment. Its
  // allocator then holds 1 * 10 items, and 2 * 10 when it makes align maps as well.
  const bool makes_align_maps = plan.aligner == AlignerKind::kHwTnrAlign;
  ASSIGN_OR_RETURN(const auto allocator,
                   context.MakeRecycler("tnr_align", (makes_align_maps ? 2 : 1) * kItemsPerOutput),
                   "Failed to make tnr align allocator for TNR subgraph");
  // Pushing by the wake thread needs the scheduling flag and an app that is not first party;
  // either condition alone leaves it off.
  const TnrAlignNodeSettings settings = {
      .bypass_msa = !makes_align_maps,
      .use_tuning = UsesTuning(args),
      .tone_mapping_available = config.tuning_enabled && config.ltm_enabled,
      .fps = static_cast<int32_t>(context.fps_range.max),
      .color_filter_arrangement = context.sensor->color_filter_arrangement,
      .dump_options = config.cam_data_dump,
      .batch_size = context.batch_size,
      .realtime_priority = context.low_rate(),
      .wake_thread_push_mode =
          context.scheduling_flags.require_push_to_queue_mode_wake_thread_tnr_align_node && !args.first_party_app,
  };
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(TnrAlignNode::Make(context.Name("tnr_align"), settings, context.device_context,
                                                  allocator, context.camera_id)));
  node->tnr_input_image_size().Follow(source.size);
  CameraSignals& s = context.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->alias_map(), s.alias_map},
      {node->gaussian_pyramid_set(), s.gaussian_pyramid_set},
      {node->stats(), s.align_stats},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->lsc_tuning(), s.lsc_tuning},
      {node->tone_mapping(), s.ltm_data},
      {node->white_balance_config(), s.white_balance_config},
      {node->awb_data(), s.awb_data},
      {node->ae_data(), s.ae_data},
      {node->sensor_properties(), s.sensor_properties},
  });
  // The node reads back its own maps, which makes these two connections loops in the graph.
  Connect(node->align_map_loopback(), node->align_map());
  Connect(node->noise_map_loopback(), node->noise_map());
  // The signal takes its map from one aligner only. When the alignment is bypassed it is left free
  // for the ILK or ML node to set.
  if (!settings.bypass_msa) s.align_map.SetOutput(node->align_map());
  context.dumps.Add(DumpInput::kTnrAlign, node->dump_data());
  return node;
}

// Refined by the gyroscope where that is wanted and the product can.
Status AddAlignStats(const IspSubgraphArgs& args, StatisticsNode& statistics) {
  SubgraphBuildContext& context = args.context;
  CameraSignals& s = context.signals;
  // A missing controller is no error: the unrefined statistics go to the signal, and the align and
  // merge nodes that read it notice no difference.
  if (!context.stages.refine_gmv || !context.device_context.GetController<GlobalMotionController>().ok()) {
    s.align_stats.SetOutput(statistics.align_stats());
    return OkStatus();
  }
  // The focal length is that of the first lens entry, so the camera must have at least one. The
  // sensor size is that of the current mode's output, not of the active array.
  const RefineGmvNodeConfig config = {
      .camera_id = context.camera_id,
      .batch_size = context.batch_size,
      .sensor_width_mm = context.sensor->static_properties->physical_size_mm[0],
      .focal_length_mm =
          static_cast<float>(context.camera_id.GetCameraCharacteristics()->lens_infos.front().focal_length),
      .normalized_sensor_crop = context.sensor->sensor_crop,
      .sensor_size = context.sensor_mode().output.image.size,
      .use_ois = args.ois,
      .realtime_priority = context.low_rate(),
  };
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(RefineGmvNode::Make(context.Name("refine_gmv"), context.device_context, config)));
  Connect(node->align_stats_input(), statistics.align_stats());
  Consume({
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->shutter_notification(), s.shutter_notification},
      {node->sensor_properties(), s.sensor_properties},
      {node->ois(), s.ois_samples},
  });
  // The signal is set on one path or the other, never on both, so it has a single producer.
  s.align_stats.SetOutput(node->align_stats_output());
  return OkStatus();
}

// Its images come from a scaler that is made later.
StatusOr<IlkNode*> AddIlk(SubgraphBuildContext& context, const BackEndImage& source) {
  // The node is returned because two later stages complete it: post processing connects its image,
  // and the scaler request stage follows the size it wants.
  ASSIGN_OR_RETURN(const auto allocator, context.MakeRecycler("ilk", kItemsPerOutput),
                   "Failed to make RecyclingAllocator for ilk node");
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(IlkNode::Make(context.Name("ilk"), context.device_context,
                                             {.use_tuning = context.config.tuning_enabled,
                                              .batch_size = context.batch_size,
                                              .dump_options = context.config.cam_data_dump},
                                             context.camera_id, allocator)),
                   "Error making IlkNode");
  // The two sizes come from different places: the source's may still change and is followed, while
  // that of the binned sensor is already known and is set.
  node->source_image_size().Follow(source.size);
  node->tnr_gp_input_size().Set(context.binned_sensor_size());
  CameraSignals& s = context.signals;
  Consume({{node->dpm_mode(), s.conditional_dpm_mode}, {node->tuning_point_set(), s.tuning_point_set}});
  s.align_map.SetOutput(node->align_map());
  context.dumps.Add(DumpInput::kIlk, node->dump_data());
  return node;
}

// Takes the gaussian pyramids from a signal, so unlike the ILK node it needs no scaler later, and
// no pointer to it has to be kept.
Status AddMlAligner(SubgraphBuildContext& context, const BackEndImage& source) {
  ASSIGN_OR_RETURN(const auto allocator, context.MakeRecycler("ml_aligner", kItemsPerOutput),
                   "Failed to make RecyclingAllocator for ML Aligner node");
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(MlAlignerNode::Make(
                       context.Name("ml_aligner"), context.device_context,
                       {.use_tuning = context.config.tuning_enabled, .dump_options = context.config.cam_data_dump},
                       context.camera_id, allocator)),
                   "Error making MlAlignerNode");
  node->tnr_input_image_size().Follow(source.size);
  node->gp_input_size().Set(context.binned_sensor_size());
  CameraSignals& s = context.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->gaussian_pyramid_set(), s.gaussian_pyramid_set},
      {node->tuning_point_set(), s.tuning_point_set},
  });
  s.align_map.SetOutput(node->align_map());
  context.dumps.Add(DumpInput::kMlAligner, node->dump_data());
  return OkStatus();
}

StatusOr<TnrMergeNode*> AddMerge(const IspSubgraphArgs& args, const IspPlan& plan, const BackEndImage& source) {
  SubgraphBuildContext& context = args.context;
  const SubgraphConfig& config = context.config;
  // Room for two outputs, 2 * 10 = 20 images, with the options that the merge controller's
  // recycler asks for.
  ASSIGN_OR_RETURN(
      const auto allocator,
      context.MakeRecycler("tnr_merge", 2 * kItemsPerOutput, context.GetRecyclerOptions(ControllerId::kZtnrMerge)),
      "Failed to make tnr merge allocator for TNR subgraph");
  // The output link names the next block: the warp if there is one, else the scaler. AddMeshWarp
  // and AddChain choose the consumer's end by the same condition, so the choices have to change
  // together.
  TnrMergeNodeSettings settings = {
      .use_tuning = UsesTuning(args),
      .tone_mapping_available = config.tuning_enabled && config.ltm_enabled,
      .realtime_priority = context.low_rate(),
      .dump_options = config.cam_data_dump,
      .batch_size = context.batch_size,
      .feedback_compression = plan.ztnr_feedback.compression,
      .pipeline_info = MakePipelineInfo(PipelineInfo::IpType::kTnrMerge, PipelineUseCase::kRealtime),
      .input_connections = MakeLinkRecords(context, plan.itp_to_ztnr, LinkRole::kConsumer, plan.itp_to_ztnr_sync),
      .output_connections = MakeLinkRecords(context, context.stages.mesh_warp ? plan.ztnr_to_gdc : plan.ztnr_to_scaler,
                                            LinkRole::kProducer),
  };
  // With bokeh the picture is read by the GPU, and the buffers must allow for that. The settings
  // are passed on when the node is made, so this and the output format have to be filled in
  // before.
  if (args.video_bokeh) settings.output_accesses = {BufferAccess::kGpu};
  // The output format is derived from the preferred input format of denoising, which the device's
  // controllers determine, and not from the source picture at hand.
  ASSIGN_OR_RETURN(settings.output_format,
                   SelectOutputFormat(args, GetTemporalDenoiseInputFormat(context.device_context)));
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(TnrMergeNode::Make(context.Name("tnr_merge"), settings, context.device_context,
                                                  allocator, context.camera_id)));
  const YuvConsumer consumer = args.video_bokeh ? YuvConsumer::kVideoBokeh : YuvConsumer::kScaler;
  LOG(INFO) << "TnrMergeNode is configured to output consumer type " << static_cast<int32_t>(consumer)
            << " fmt: " << settings.output_format.ToString() << " for " << CameraIdToString(context.camera_id);
  node->max_frame_rate().Set(context.fps_range.max);
  node->input_image_size().Follow(source.size);
  node->tnr_input_image_format().Set(source.format);
  CameraSignals& s = context.signals;
  Connect(node->initial_image(), source.output);
  // The merged result comes back as an input, which is how earlier frames enter the next merge.
  // The initial image is the new picture from the image pipe.
  Connect(node->merge_feedback_input(), node->merge_feedback_output());
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->exposure_config(), s.exposure_config},
      {node->white_balance_config(), s.white_balance_config},
      {node->awb_data(), s.awb_data},
      {node->ae_data(), s.ae_data},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->tone_mapping(), s.ltm_data},
      {node->align_map(), s.align_map},
      {node->stats(), s.align_stats},
  });
  context.dumps.Add(DumpInput::kTnrMerge, node->dump_data());
  return node;
}

}  // namespace

// Picks the best format that both the image pipe can write and the merge can read, so the back end
// and this stage can agree on it without exchanging nodes.
HalImageFormat GetTemporalDenoiseInputFormat(const DeviceContext& device_context) {
  const auto supports = [&](HalPixelFormat format) {
    return RawToYuvNode::IsOutputFormatSupported(device_context, format);
  };
  constexpr HalPixelFormat kDeep = HalPixelFormat::YCBCR_10_PACKED;
  const auto merger = device_context.GetController<ZtnrMergeController>();
  // The 10-bit format needs three things: a merge controller, its support for that format as input
  // and output, and an image pipe that can write it. The controller is tested first because it is
  // dereferenced right after. If one of them is missing, YCBCR_420_888 is tried, and YCBCR_422_I
  // is the last resort, returned without asking.
  if (merger.ok() && (*merger)->IsSupportedFormat(kDeep, kDeep) && supports(kDeep)) return kDeep;
  return supports(HalPixelFormat::YCBCR_420_888) ? HalPixelFormat::YCBCR_420_888 : HalPixelFormat::YCBCR_422_I;
}

Status AddTemporalDenoiseStage(const IspSubgraphArgs& args, const IspPlan& plan, StatisticsNode& statistics,
                               BackEndStage& stage) {
  // This refers to the intermediate picture inside `stage`, which therefore must not be replaced
  // while the nodes are being added.
  const BackEndImage& source = *stage.intermediate;
  LOG(INFO) << "Enable TNR nodes in graph";
  // The pyramids are made from statistics whose input size has to match the picture that is
  // denoised.
  statistics.gp_input_size().Follow(source.size);
  RETURN_IF_ERROR(AddAlignStats(args, statistics));
  ASSIGN_OR_RETURN(TnrAlignNode* const align, AddAlign(args, plan, source));
  // For the other aligners `stage.ilk` is not touched, and later stages take a null pointer there
  // as a sign that no scaler output has to feed it.
  if (plan.aligner == AlignerKind::kIlk) {
    ASSIGN_OR_RETURN(stage.ilk, AddIlk(args.context, source));
  } else if (plan.aligner == AlignerKind::kMlAligner) {
    RETURN_IF_ERROR(AddMlAligner(args.context, source));
  }
  ASSIGN_OR_RETURN(TnrMergeNode* const merge, AddMerge(args, plan, source));
  // Joined here because the align node exists before the merge does and this input goes over no
  // shared signal.
  Connect(merge->noise_map(), align->noise_map());
  // The merge changes the format but keeps the size, so the source's size is passed on and later
  // nodes follow the same value.
  stage.final.emplace(BackEndImage{merge->final_image(), merge->output_format(), source.size});
  return OkStatus();
}

}  // namespace rezaz
