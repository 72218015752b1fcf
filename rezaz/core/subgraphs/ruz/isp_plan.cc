/*
 * Works out which scaler serves which stream, and how the links between the hardware blocks are
 * compressed and synchronised. The steps build on each other: the aligner may add a scaler output,
 * the routes tell which warps and scalers there are, and these limit what can be synchronised.
 * Compression starts from the chip's default or a forced value, and is then taken off where
 * software reads the picture or the graph is simplified. The builders of the nodes turn the
 * finished links into connection records with the helpers at the end.
 */
#include "rezaz/core/subgraphs/ruz/isp_plan.h"

#include <algorithm>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/ml_aligner/ml_aligner_controller.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"

namespace rezaz {
namespace {

using enum IspBlock;

// One link of the plan, named by a pointer to member, so that a single loop can fill them all.
struct LinkRow {
  IspLink IspPlan::* link;
  ConnectedIpPair blocks;
  Property<int32_t> forced;
};
// Each link of the plan needs a row: without one it would keep its default blocks and no
// compression. The 0 is not used as a fallback, because DecideCompression asks whether the
// property is set.
constexpr LinkRow kLinks[] = {
    {&IspPlan::csi_to_itp,
     {kCsi, kItp},
     {"vendor.camera.debug.force_compression_on_csi_to_itp", 0, "compression of that link; unset: the chip's"}},
    {&IspPlan::itp_to_ztnr,
     {kItp, kZtnrMerge},
     {"vendor.camera.debug.force_compression_on_itp_to_ztnr", 0, "compression of that link; unset: the chip's"}},
    {&IspPlan::ztnr_feedback,
     {kZtnrMerge, kZtnrMerge},
     {"vendor.camera.debug.force_compression_on_ztnr_feedback_to_previous", 0,
      "compression of that link; unset: the chip's"}},
    {&IspPlan::itp_to_gdc,
     {kItp, kGdc},
     {"vendor.camera.debug.force_compression_on_itp_to_gdc", 0, "compression of that link; unset: the chip's"}},
    {&IspPlan::ztnr_to_gdc,
     {kZtnrMerge, kGdc},
     {"vendor.camera.debug.forcecompression_on_ztnr_to_gdc", 0, "compression of that link; unset: the chip's"}},
    {&IspPlan::itp_to_scaler,
     {kItp, kScaler},
     {"vendor.camera.debug.force_compression_on_itp_to_scaler", 0, "compression of that link; unset: the chip's"}},
    {&IspPlan::ztnr_to_scaler,
     {kZtnrMerge, kScaler},
     {"vendor.camera.debug.force_compression_on_ztnr_to_scaler", 0, "compression of that link; unset: the chip's"}},
    {&IspPlan::gdc_to_scaler,
     {kGdc, kScaler},
     {"vendor.camera.debug.force_compression_on_gdc_to_scaler", 0, "compression of that link; unset: the chip's"}},
};

// Inclusive: a maximum of exactly 240 counts as the highest speed.
constexpr float kHighestSpeedFps = 240;
constexpr int32_t kIlkStrideAlignment = 64;

// Gathers what DecideAligner needs from the session, the chip and the controllers, and logs the
// choice.
AlignerKind ChooseAligner(const IspSubgraphArgs& args) {
  const SubgraphBuildContext& context = args.context;
  // May fail, which only means that the learned aligner is not supported. `ok()` is therefore
  // tested before the controller is used.
  const auto learned = context.device_context.GetController<MlAlignerController>();
  const bool is_camera_app =
      GetAppInfo(context.graph_configuration.GetSessionParams(context.camera_id)) == AppType::kFirstPartyCamera;
  const AlignerKind kind =
      DecideAligner({.tnr_enabled = context.stages.tnr,
                     .ilk_available = context.config.ilk_available,
                     .ml_aligner_supported = context.config.ml_aligner_available && learned.ok() &&
                                             (*learned)->SupportsCamera(context.camera_id),
                     .video_bokeh_session = is_camera_app && context.config.video_bokeh_node_enabled,
                     .first_party_app = is_camera_app,
                     .max_resolution_photo_use_case = context.config.max_resolution_photo_use_case,
                     .video_call_power_saving = args.video_call_power_saving,
                     .camera = context.camera_id,
                     .max_fps = context.fps_range.max,
                     .chip_revision = GetFeatureRevision(context.device_context)},
                    context.streams);
  LOG(INFO) << "The aligner on camera " << CameraIdToString(context.camera_id) << " is " << AlignerKindToString(kind);
  return kind;
}

// Sorts the streams into the scalers' lists. The order of the steps matters, since the later ones
// look at how many streams the earlier ones have collected.
void RouteStreams(const SubgraphBuildContext& context, bool is_blurred, IspPlan& plan) {
  const auto& yuv = context.streams.yuv;
  const IspStages& stages = context.stages;
  std::vector<ScalerOutputSpec>& realtime = plan.realtime_scaler_specs;
  const auto append = [&](const std::vector<ScalerOutputSpec>& specs) {
    realtime.insert(realtime.end(), specs.begin(), specs.end());
  };
  append(yuv.preview_stream_output_specs);
  if (yuv.video_call_stream_output_spec) realtime.push_back(*yuv.video_call_stream_output_spec);
  append(yuv.other_stream_output_specs);
  append(yuv.reprocessing_stream_output_specs);
  // A bifurcated video has a scaler of its own, as does a JPEG that exceeds the video; adding them
  // here would write them twice.
  if (yuv.video_stream_output_spec && !stages.bifurcate_streams) realtime.push_back(*yuv.video_stream_output_spec);
  if (!stages.snapshot_exceeding_video) append(context.streams.blob.jpeg.jpeg_input_specs);
  // The inset must not be warped with the rest. With the Rectiface stage it is scaled straight
  // from the image pipe; without that stage it can go with the realtime streams.
  if (const auto& inset = yuv.aizoom_pip_stream_output_spec) {
    (stages.rectiface ? plan.post_itsc_scaler_specs : realtime).push_back(*inset);
    LOG(INFO) << "AiZoomPiP: Stream id " << inset->stream_id
              << (stages.rectiface ? " will bypass mesh warp and cropping post-ITSC."
                                   : " appended to the realtime_scaler_specs. Rectiface node is disabled.");
  }
  // A single realtime stream that needs no warp, denoising or blur can be written by the image
  // pipe itself. If its id is 3, `raw_to_yuv_stream_id` becomes 3 and the list is emptied, so no
  // preview scaler is planned below. This has to follow all the additions to the list.
  if (context.config.raw_to_yuv_output_enabled && stages.raw_to_yuv_scaler && !stages.mesh_warp && !stages.tnr &&
      !is_blurred && realtime.size() == 1) {
    plan.raw_to_yuv_stream_id = realtime.front().stream_id;
    realtime.clear();
  }
  plan.has_preview_scaler = !realtime.empty() && (stages.back_end || context.config.z3a_network_scaler_output);
  plan.has_preview_mesh_warp = plan.has_preview_scaler && stages.mesh_warp;
  if (plan.aligner == AlignerKind::kIlk) {
    // The index is taken before the output is added: 0 if the list is empty, 1 if the inset is
    // already in it.
    plan.ilk_output = plan.post_itsc_scaler_specs.size();
    plan.post_itsc_scaler_specs.push_back({.format = HalImageFormat(HalPixelFormat::YCBCR_420_888, kIlkStrideAlignment),
                                           .allocation_flags = kAllocGpuAccess});  // the size follows later
  }
  // Comes last because the ILK output alone is enough to need this scaler.
  plan.has_post_itsc_scaler = !plan.post_itsc_scaler_specs.empty();
}

// The realtime streams have the first claim on a synchronised link to a scaler.
void DecideSynchronisation(const SubgraphBuildContext& context, const StreamInterfaceController& links, IspPlan& plan) {
  // Reads the lists and flags that RouteStreams has set, so it has to run after it.
  const IspStages& stages = context.stages;
  if (context.config.dma_hw_sync_enabled) {
    // Not synchronised if a scaler reads the image pipe's output as well, even if the hardware has
    // a consumer free.
    plan.itp_to_ztnr_sync = stages.tnr && !plan.has_post_itsc_scaler &&
                            links.GetNumAvailableHwDmaSyncConsumers({kItp, kZtnrMerge}, std::nullopt) > 0;
    // Asked with the number of realtime outputs, while the video below asks for one output, so the
    // two answers can differ.
    const uint32_t for_preview =
        links.GetNumAvailableHwDmaSyncConsumers({kGdc, kScaler}, plan.realtime_scaler_specs.size());
    plan.preview_gdc_to_scaler_sync = plan.has_preview_mesh_warp && for_preview > 0;
    if (stages.bifurcate_streams) {
      const uint32_t for_video = links.GetNumAvailableHwDmaSyncConsumers({kGdc, kScaler}, 1);
      // If the preview takes one consumer, the video needs another. Preview 1 and video 1 give
      // false, as the preview has the only one; 2 and 1 give true. With 0 and 1 the preview cannot
      // use it, so the video may. Without a preview warp, one consumer is enough.
      plan.video_gdc_to_scaler_sync =
          plan.has_preview_mesh_warp ? std::max(for_preview, for_video) > 1 || for_video > for_preview : for_video > 0;
    }
  }
  // Set if denoising runs without its synchronised link, or if there is a warp and neither of its
  // links is synchronised; one of the two suffices. With `dma_hw_sync_enabled` off, either stage
  // alone sets it.
  plan.lacks_hw_dma_sync = (stages.tnr && !plan.itp_to_ztnr_sync) ||
                           (stages.mesh_warp && !plan.preview_gdc_to_scaler_sync && !plan.video_gdc_to_scaler_sync);
  plan.two_stage_fences = links.UsesTwoStageFences();
}

// Raw images lose nothing.
bool CanCompress(const ConnectedIpPair& blocks, BufferCompression compression) {
  using enum BufferCompression;
  // These two keep the pixels as they are, so they suit any link. A lossy kind is refused where
  // the CSI block is the producer, and a number that is no known kind is refused everywhere.
  if (compression == kNone || compression == kHbwcLossless) return true;
  return blocks.producer != kCsi && (compression == kHbwcLossy64 || compression == kHbwcLossy128);
}

// The later steps override the earlier ones, so even a forced compression is dropped where
// software reads the picture.
Status DecideCompression(const IspSubgraphArgs& args, const StreamInterfaceController& links, IspPlan& plan) {
  const auto [min_fps, max_fps] = args.context.fps_range;
  for (const LinkRow& row : kLinks) {
    const std::optional<int32_t> forced = row.forced.Find();
    // A forced value that the link cannot have fails the whole plan, and with it the building of
    // the graph, instead of being ignored.
    if (forced && !CanCompress(row.blocks, BufferCompression(*forced))) {
      return InvalidArgumentErrorBuilder() << row.forced.name << ": that link has no compression " << *forced;
    }
    // Writes the blocks along with the compression, as MakeLinkRecords takes its key from them.
    plan.*row.link = {
        row.blocks, forced ? BufferCompression(*forced)
                           : links.GetDefaultHwDmaSyncCompression(row.blocks, args.first_party_app, min_fps, max_fps)};
  }
  const SubgraphConfig& config = args.context.config;
  const bool is_shown = config.z3a_network_enabled && config.z3a_network_backend_core_output;
  if (args.video_bokeh || is_shown) {
    // Software blurs the picture, or the debug GUI shows it: usually the merge block's, but the image pipe's while
    // denoising is throttled. What follows from a blur, beside these links without compression:
    //  - The image pipe writes no stream by itself, and does not crop for the zoom.
    //  - It and the merge block write for the graphics processor, too, and the last of the two in `kBokehImageFormat`.
    //  - The warps and scalers of the realtime streams and the video read `blurred_yuv_image`, over no link between
    //    blocks. A snapshot that exceeds the video, and what is scaled straight from the image pipe, stay sharp.
    for (IspLink* const link : {&plan.itp_to_ztnr, &plan.ztnr_feedback, &plan.ztnr_to_gdc, &plan.ztnr_to_scaler})
      link->compression = BufferCompression::kNone;
  }
  if (is_shown) {  // always the image pipe's in a session that does not denoise
    for (IspLink* const link : {&plan.itp_to_gdc, &plan.itp_to_scaler}) link->compression = BufferCompression::kNone;
  }
  // Takes the compression off one link, chosen by speed: at a maximum of 240 the one from the
  // image pipe to the scaler, at 120 the one from the merge block.
  if (args.context.config.simplified_graph) {
    (max_fps >= kHighestSpeedFps ? plan.itp_to_scaler : plan.ztnr_to_scaler).compression = BufferCompression::kNone;
  }
  return OkStatus();
}

}  // namespace

// The aligner comes before the routes, which add its output, and the routes before the
// synchronisation, which counts them. Compression depends on the arguments and the chip, not on
// those results.
StatusOr<IspPlan> MakeIspPlan(const IspSubgraphArgs& args) {
  ASSIGN_OR_RETURN(const auto links, args.context.device_context.GetController<StreamInterfaceController>());
  IspPlan plan;
  plan.aligner = ChooseAligner(args);
  RouteStreams(args.context, args.video_bokeh, plan);
  DecideSynchronisation(args.context, *links, plan);
  RETURN_IF_ERROR(DecideCompression(args, *links, plan));
  return plan;
}

// Producer and consumer each call this for their own role. They must pass the same link,
// synchronisation and chain index, or their records will not describe the same connection.
std::vector<IpConnection> MakeLinkRecords(const SubgraphBuildContext& context, const IspLink& link, LinkRole role,
                                          bool synchronised, uint32_t chain_index) {
  if (link.compression == BufferCompression::kNone && !synchronised) return {};
  // The chain index keeps apart links that join the same two blocks on the same camera, such as
  // those of a large JPEG, which use `kSnapshotChainIndex`.
  return {{.key = {context.camera_id, context.logical_camera_id, link.blocks, chain_index},
           .role = role,
           .hw_dma_sync_enabled = synchronised,
           .compression = link.compression}};
}

PipelineInfo MakePipelineInfo(PipelineInfo::IpType block, PipelineUseCase use_case, size_t max_outputs) {
  return {.pipeline_ips = {block}, .pipeline_use_case = use_case, .max_outputs = static_cast<int32_t>(max_outputs)};
}

}  // namespace rezaz
