#include "rezaz/core/subgraphs/ruz/back_end_stage.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/scaler/scaler_controller.h"
#include "rezaz/core/bokeh/bokeh_frame.h"
#include "rezaz/core/node_utils/snapshot_nodes.h"
#include "rezaz/core/raw_to_yuv/raw_to_yuv_node.h"
#include "rezaz/core/statistics/statistics_node.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/reprocessed_still.h"
#include "rezaz/core/subgraphs/ruz/temporal_denoise_stage.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/scaler/crop_calculator.h"
#include "rezaz/utils/scaler/scaler_utils.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;

constexpr Property<bool> kBinnedAspectRatio{"vendor.camera.allow_sensor_binning_aspect_ratio_to_override_itp_output",
                                            true, "the image pipe keeps the shape of a binned sensor image"};
constexpr Property<bool> kDigitalZoom{"vendor.camera.debug.raw_to_yuv_digital_zoom", true,
                                      "the image pipe crops for the zoom"};

constexpr int32_t kImagesPerNode = 10;
constexpr int32_t kRememberedCrops = 10;

StatusOr<HalImageFormat> SelectRawToYuvOutputFormat(const DeviceContext& device, YuvConsumer consumer,
                                                    bool video_bokeh) {
  const auto if_supported = [&](HalPixelFormat format) {
    return RawToYuvNode::IsOutputFormatSupported(device, format) ? format : YCBCR_422_I;
  };
  if (consumer == YuvConsumer::kVideoBokeh) return kBokehImageFormat;
  if (consumer == YuvConsumer::kTemporalDenoise && !video_bokeh) return GetTemporalDenoiseInputFormat(device);
  if (consumer != YuvConsumer::kScaler) return HalImageFormat(if_supported(YCBCR_420_888));
  ASSIGN_OR_RETURN(const auto scalers, device.GetController<ScalerController>(),
                   "Unable to get ScalerController from device context");
  return scalers->GetRequiredInputFormat(if_supported(IsPro(kChipRevision) ? YCBCR_10_PACKED : YCBCR_420_888));
}

YuvConsumer GetMainConsumer(const IspSubgraphArgs& args, const IspPlan& plan) {
  const SubgraphBuildContext& context = args.context;
  if (args.video_bokeh && !context.stages.tnr) return YuvConsumer::kVideoBokeh;
  if (plan.raw_to_yuv_stream_id) return YuvConsumer::kFramework;
  const bool high_rate = context.config.simplified_graph && context.fps_range.max >= 240;
  return context.stages.tnr && !high_rate ? YuvConsumer::kTemporalDenoise : YuvConsumer::kScaler;
}

// What both image pipes have in common.
StatusOr<RawToYuvNodeConfig> MakeRawToYuvConfig(const SubgraphBuildContext& context, const IspPlan& plan,
                                                std::string_view suffix, PipelineUseCase use_case, YuvConsumer consumer,
                                                bool video_bokeh = false) {
  RawToYuvNodeConfig config = {
      .name = context.Name(suffix),
      .camera = context.camera_id,
      .tuning_point_set_enabled = context.config.tuning_enabled,
      .tone_mapping_enabled = context.config.ltm_enabled,
      .dump_options = context.config.cam_data_dump,
      .batch_size = context.batch_size,
      .high_schedule_priority = context.low_rate(),
      .security = context.security(),
      .dma_sync_two_stage_fence_enabled = plan.two_stage_fences,
      .pipeline_info = MakePipelineInfo(PipelineInfo::IpType::kRawToYuv, use_case),
      .zsl_stream_ids = context.streams.full_size_stream_ids,
  };
  ASSIGN_OR_RETURN(config.output_format, SelectRawToYuvOutputFormat(context.device_context, consumer, video_bokeh));
  LOG(INFO) << (use_case == PipelineUseCase::kSnapshot ? "RawToYuvNode for snapshot exceeding video" : "RawToYuvNode")
            << " is configured to output consumer type " << static_cast<int32_t>(consumer)
            << " fmt: " << config.output_format.ToString() << " for " << CameraIdToString(context.camera_id);
  return config;
}

void WireRawToYuv(SubgraphBuildContext& context, RawToYuvNode& node, DeferredPort& request, DeferredPort& tuning) {
  const rezaz_api::SensorModeInfo& mode = context.sensor_mode();
  node.max_frame_rate().Set(context.fps_range.max);
  node.input_image_size().Set(mode.output.image.size);
  node.active_array_size().Set(mode.active_array_size);
  node.sensor_crop_offset().Set(mode.crop_offset);
  CameraSignals& s = context.signals;
  Consume({
      {node.request(), request},
      {node.tuning_point_set(), tuning},
      {node.dpm_mode(), s.conditional_dpm_mode},
      {node.raw_image_set(), s.processed_image_set},
      {node.post_sensor_gain_set(), s.applied_gain_set},
      {node.drc_stats_set(), s.drc_stats_set},
      {node.white_balance_config(), s.white_balance_config},
      {node.awb_data(), s.awb_data},
      {node.exposure_config(), s.exposure_config},
      {node.ae_data(), s.ae_data},
      {node.tone_mapping(), s.picture_ltm_data},
      {node.scaler_request(), s.back_end_scaler_request},
  });
}

struct OutputSizeRule {
  Size Choose(Size input_size) const {
    const bool any_aspect = requested_aspect.width == 0;  // reprocessing fills all streams
    Size output_size = Select(input_size, keep_input_aspect || any_aspect ? input_size : requested_aspect);
    if (!CanBeAnalysed(input_size, output_size)) output_size = Select(input_size, input_size);
    LOG(INFO) << "RawToYuvNode(" << CameraIdToString(camera) << ") output size: " << output_size;
    return output_size;
  }

  Size Select(Size input_size, Size aspect) const {
    Size target =
        requested_size.area() == 0 ? input_size : ExpandToAspectRatio(requested_size, {aspect.width, aspect.height});
    if (rotate_and_crop) {
      LOG(INFO) << "Rotate&Crop enabled from framework - forcing RawToYuv output be the same as its input.";
      target = input_size;
    }
    const StatusOr<Size> output_size_or = SelectScalerOutputSize(Span<const Size>(&input_size, 1), target, scaler_spec);
    CHECK_EQ(output_size_or.status(), OkStatus());
    return *output_size_or;
  }

  // The statistics engine makes its small pictures of the same part of the input, after halving it at least, and cannot
  // enlarge.
  bool CanBeAnalysed(Size input_size, Size output_size) const {
    if (binned_statistics == nullptr) return true;
    const Size analysed = binned_statistics->GetScalerOutputSize(output_size, YuvOutputUse::kFaceDetection);
    const SizeF part = FitToAspectRatio({float(input_size.width), float(input_size.height)}, output_size);
    return part.width >= 2 * analysed.width && part.height >= 2 * analysed.height;
  }

  CameraId camera;
  ScalerSpec scaler_spec;
  Size requested_size;
  Size requested_aspect;
  bool keep_input_aspect;
  bool rotate_and_crop;
  const StatisticsNode* binned_statistics;  // null: the sensor's image is not binned, and large enough
};

void AssignOutputSize(const IspSubgraphArgs& args, const ScalerSpec& scaler_spec, const StatisticsNode& statistics,
                      RawToYuvNode& node) {
  const SubgraphBuildContext& context = args.context;
  if (!context.stages.raw_to_yuv_scaler) return node.output_image_size().Follow(node.input_image_size());
  const bool is_binned = context.sensor_mode().binning_factor != rezaz_api::BinningFactor();
  const Size input = node.input_image_size().Get();
  // Of a wide sensor image only a 4:3 part may be wanted, but not for the wide ones of the streams.
  const bool loses_width =
      !IsAbout4By3(input) && IsAbout4By3(args.requested_aspect) &&
      std::ranges::any_of(context.graph_configuration.streams(), [](const auto& entry) {
        return !IsRawFormat(entry.second.format) && !IsAbout4By3(Size(entry.second.width, entry.second.height));
      });
  const OutputSizeRule rule = {
      .camera = context.camera_id,
      .scaler_spec = scaler_spec,
      .requested_size = args.requested_output_size,
      .requested_aspect = args.requested_aspect,
      .keep_input_aspect =
          loses_width ||
          (is_binned && (kBinnedAspectRatio.Get() || std::abs(AspectRatioOf(args.requested_aspect) - 0.75f) < 0.1f)),
      .rotate_and_crop =
          IsRotateAndCropRequested(context.graph_configuration.GetSessionParams(context.camera_id), context.camera_id),
      .binned_statistics = is_binned ? &statistics : nullptr,
  };
  node.output_image_size().Set(rule.Choose(input));
}

StatusOr<ScalerSpec> GetCommonScalerSpec(const SubgraphBuildContext& context, const RawToYuvNode& node,
                                         const StatisticsNode& statistics) {
  if (!context.stages.raw_to_yuv_scaler) return ScalerSpec();
  std::vector<ScalerSpec> specs = node.GetScalerSpecs();
  if (context.stages.tnr) std::ranges::copy(statistics.GetScalerSpecs(), std::back_inserter(specs));
  return MergeScalerSpecs(specs);
}

// Of the streams that the scalers cut from the image pipe's pictures; none: these are the stream's.
std::vector<Size> GetSizesToCut(const IspSubgraphArgs& args, const IspPlan& plan) {
  const SubgraphBuildContext& context = args.context;
  std::vector<Size> sizes;
  for (const ScalerOutputSpec& spec : plan.realtime_scaler_specs) {
    if (spec.size.area() == 0) continue;
    if (!IsReprocessedStill(context.graph_configuration, spec.stream_id, args.first_party_app)) {
      sizes.push_back(spec.size);
    }
  }
  if (context.stages.bifurcate_streams) sizes.push_back(context.streams.yuv.video_stream_output_spec->size);
  return sizes;
}

// The share of the sensor's image that the image pipe may crop to; none: any.
std::optional<rezaz_api::Range<float>> GetCropRatioLimit(const IspSubgraphArgs& args) {
  if (!args.context.stages.raw_to_yuv_scaler || !kDigitalZoom.Get() || args.video_bokeh) {
    return rezaz_api::Range<float>{1, std::numeric_limits<float>::infinity()};
  }
  return args.crop_ratio_limit;
}

Status AddMainImagePipe(const IspSubgraphArgs& args, const IspPlan& plan, const std::shared_ptr<Allocator>& allocator,
                        StatisticsNode& statistics, BackEndStage& stage) {
  SubgraphBuildContext& context = args.context;
  const IspStages& stages = context.stages;
  ASSIGN_OR_RETURN(RawToYuvNodeConfig config,
                   MakeRawToYuvConfig(context, plan, "raw_to_yuv", PipelineUseCase::kRealtime,
                                      GetMainConsumer(args, plan), args.video_bokeh));
  config.scaler_request_enabled = stages.raw_to_yuv_scaler;
  if (args.video_bokeh) config.output_accesses = {BufferAccess::kGpu};
  config.input_connections = MakeLinkRecords(context, plan.csi_to_itp, LinkRole::kConsumer);
  if (stages.tnr) {
    config.output_connections = MakeLinkRecords(context, plan.itp_to_ztnr, LinkRole::kProducer, plan.itp_to_ztnr_sync);
  } else if (!args.video_bokeh && !plan.raw_to_yuv_stream_id) {
    config.output_connections =
        MakeLinkRecords(context, stages.mesh_warp ? plan.itp_to_gdc : plan.itp_to_scaler, LinkRole::kProducer);
  }
  ASSIGN_OR_RETURN(auto* const node, context.Add(RawToYuvNode::Make(context.device_context, allocator, config)),
                   "Failed to create RawToYuvNode");
  CameraSignals& s = context.signals;
  WireRawToYuv(context, *node, s.request, s.tuning_point_set);
  s.raw_to_yuv_crop.SetOutput(node->crop());
  context.metadata.AddFinal(node->metadata());
  context.dumps.Add(DumpInput::kRawToYuv, node->dump_data());
  if (plan.raw_to_yuv_stream_id) {
    node->yuv_image().port()->SetFrameworkStreamId(*plan.raw_to_yuv_stream_id);
    context.stream_outputs.emplace(*plan.raw_to_yuv_stream_id, node->yuv_image());
  }

  ASSIGN_OR_RETURN(const ScalerSpec scaler_spec, GetCommonScalerSpec(context, *node, statistics));
  AssignOutputSize(args, scaler_spec, statistics, *node);
  stage.crop_calculator =
      std::make_shared<CropCalculator>(context.camera_id, scaler_spec, statistics.CreateCropCoordinator(),
                                       HasLens(context.camera_id, LensType::kTele) ? 0 : args.mesh_margin,
                                       GetCropRatioLimit(args), kRememberedCrops, GetSizesToCut(args, plan));
  node->SetCropCalculator(stage.crop_calculator);
  statistics.SetCropCalculator(stage.crop_calculator);
  stage.intermediate.emplace(BackEndImage{node->yuv_image(), config.output_format, node->output_image_size()});
  return OkStatus();
}

}  // namespace

StatusOr<BackEndImage> AddSeparateImagePipe(SubgraphBuildContext& context, const IspPlan& plan,
                                            const std::shared_ptr<Allocator>& allocator,
                                            const SeparateImagePipe& pipe) {
  ASSIGN_OR_RETURN(RawToYuvNodeConfig config,
                   MakeRawToYuvConfig(context, plan, pipe.suffix, pipe.use_case, YuvConsumer::kScaler));
  if (pipe.format) config.output_format = *pipe.format;
  config.output_connections = pipe.output_connections;
  ASSIGN_OR_RETURN(auto* const node, context.Add(RawToYuvNode::Make(context.device_context, allocator, config)));
  WireRawToYuv(context, *node, pipe.request, pipe.tuning);
  node->output_image_size().Follow(node->input_image_size());
  return BackEndImage{node->yuv_image(), config.output_format, node->output_image_size()};
}

StatusOr<BackEndStage> AddBackEndStage(const IspSubgraphArgs& args, const IspPlan& plan, StatisticsNode& statistics) {
  SubgraphBuildContext& context = args.context;
  const IspStages& stages = context.stages;
  BackEndStage stage;
  if (!stages.back_end || !context.streams.HasYuvOrJpegOutput()) {
    LOG(INFO) << "ISPBE core subgraph disabled.";
    return stage;
  }
  if ((stages.tnr || stages.mesh_warp) &&
      !RawToYuvNode::IsOutputFormatSupported(context.device_context, YCBCR_420_888)) {
    return FailedPreconditionError("configuration requires YUV420 format but RawToYuvNode will not support it");
  }
  ASSIGN_OR_RETURN(const auto allocator,
                   context.MakeRecycler("raw_to_yuv", kImagesPerNode * (stages.snapshot_exceeding_video ? 2 : 1),
                                        context.GetRecyclerOptions(ControllerId::kRawToYuv)),
                   "Failed to create RecyclingAllocator for RawToYuvNode");
  RETURN_IF_ERROR(AddMainImagePipe(args, plan, allocator, statistics, stage));
  if (stages.tnr) {
    RETURN_IF_ERROR(AddTemporalDenoiseStage(args, plan, statistics, stage));
  } else {
    LOG(INFO) << "Align map output not enabled!";
    stage.final.emplace(*stage.intermediate);
  }
  context.signals.final_yuv_image.SetOutput(stage.final->output);
  if (stages.snapshot_exceeding_video) {
    SeparateImagePipe pipe = {.suffix = StrCat(kSnapshotExceedingVideo, "raw_to_yuv"),
                              .use_case = PipelineUseCase::kSnapshot,
                              .request = context.signals.snapshot_request,
                              .tuning = context.signals.snapshot_tuning_point_set};
    if (stages.mesh_warp) {
      pipe.output_connections =
          MakeLinkRecords(context, plan.itp_to_gdc, LinkRole::kProducer, false, kSnapshotChainIndex);
    }
    ASSIGN_OR_RETURN(const BackEndImage snapshot, AddSeparateImagePipe(context, plan, allocator, pipe),
                     "Failed to create RawToYuvNode for snapshot exceeding video");
    stage.snapshot.emplace(snapshot);
  }
  return stage;
}

}  // namespace rezaz
