/*
 * Builds the front of the image pipeline: the nodes that take frames from the sensor, measure them
 * and correct the raw images. Nodes are configured from the session's settings, added to the graph
 * and tied to the other stages through `context.signals`, the state that the functions here share.
 * Two links go directly from node to node instead, so the camera interface has to exist before the
 * raw preprocessor that reads its output. Streams that a node writes without a later scaler are
 * registered in `context.stream_outputs`. An error ends the stage at once, and nodes added before
 * it are not removed.
 */
#include "rezaz/core/subgraphs/ruz/front_end_stage.h"

#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/face_authentication/face_authentication_controller.h"
#include "rezaz/controllers/secure_operation/secure_operation_utils.h"
#include "rezaz/core/camera_interface/camera_interface_node.h"
#include "rezaz/core/frontend_request/frontend_request_node.h"
#include "rezaz/core/raw_preprocessor/raw_preprocessor_node.h"
#include "rezaz/core/statistics/statistics_node.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/memory/pool_allocator.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {
namespace {

// Switching this or the next one off removes the autofocus configuration input of the statistics
// node, but leaves `pdaf_enabled` as the lens has it.
constexpr Property<bool> kCdafLink{"vendor.camera.debug.force_cdaf_link_on", true, "contrast statistics for autofocus"};
constexpr Property<bool> kPdafLink{"vendor.camera.debug.force_pdaf_link_on", true, "phase statistics for autofocus"};
constexpr Property<bool> kScaledYuv{
    "vendor.camera.debug.enabled_fe_scaled_yuv", true,
    "the front end's small YUV pictures, in which faces, subjects and motion are found"};
// Necessary but not sufficient: video bokeh or blending rules the bypass out as well, whatever
// this says.
constexpr Property<bool> kAllowBypass{"vendor.camera.debug.allow_bypassing_rawpp", true,
                                      "a request for raw streams alone is not pre-processed"};
constexpr Property<bool> kPreallocateSecure{"vendor.camera.debug.preallocate_secure_buffers", true,
                                            "protected raw buffers are allocated before streaming"};
// Has an effect only in a secure session that preallocates, and only if the face authentication
// controller can be had. Otherwise a fixed pool serves instead.
constexpr Property<bool> kPreallocateOnSuspend{
    "vendor.camera.debug.preallocate_secure_buffers_on_suspend", true,
    "protected raw buffers are allocated anew whenever the display goes off"};

// Multiplied by the batch size, so a batch of 4 frames gets 40 buffers. The preallocated secure
// buffers are not counted by this.
constexpr int32_t kRawBuffersPerFrame = 10;

// Makes the node and sets what stays fixed for the session. Its links to the other nodes follow in
// WireStatistics.
StatusOr<StatisticsNode*> AddStatistics(const IspSubgraphArgs& args) {
  SubgraphBuildContext& context = args.context;
  const SubgraphConfig& config = context.config;
  const auto& framework_yuv = context.streams.yuv.fe_yuv_stream_output_spec;
  // The phase input needs a lens that can focus, the property, and, if the configuration has a PD
  // node, that this node really is part of the graph. With `pd_node_enabled` set and `pd_node`
  // unset the input is off, though `pdaf_enabled` may still be true. A stream id of -1 means that
  // the framework reads none of the small pictures; if it does read one, the autocalibration node
  // is ruled out.
  const StatisticsNodeConfig node_config = {
      .bypass_tnr_align_stats = !context.stages.tnr,
      .tuning_input_enabled = config.tuning_enabled,
      .tone_mapping_enabled = config.ltm_enabled,
      .ae_config_enabled = true,
      .awb_config_enabled = true,
      .awb_data_enabled = true,
      .white_balance_config_enabled = true,
      .sensor_properties_enabled = true,
      .cdaf_config_enabled = args.lens_af_capable && kCdafLink.Get(),
      .pdaf_config_enabled = args.lens_af_capable && kPdafLink.Get() && (!config.pd_node_enabled || args.pd_node),
      .lsc_tuning_enabled = args.dynamic_lsc,
      .gp_scaler_request_enabled = context.stages.raw_to_yuv_scaler,
      .dump_options = config.cam_data_dump,
      .batch_size = context.batch_size,
      .pdaf_enabled = args.lens_af_capable,
      .security = context.security(),
      .fe_scaled_yuv_enabled = kScaledYuv.Get(),
      .framework_yuv_output = framework_yuv ? framework_yuv->stream_id : -1,
      .autocal_node_enabled = config.autocal_node_enabled && !framework_yuv,
  };
  ASSIGN_OR_RETURN(
      auto* const node,
      context.Add(StatisticsNode::Make(context.Name("statistics"), context.device_context, context.statistics_allocator,
                                       context.binned_sensor_size(), context.camera_id, node_config)),
      "Error making statistics_node");
  // These inputs get a value instead of a link, because the sensor mode, the filter arrangement
  // and the raw stream ids do not change from frame to frame.
  node->sensor_mode().Set(context.sensor_mode());
  node->color_filter_arrangement().Set(context.sensor->color_filter_arrangement);
  // The raw preprocessor is given the same list, so both judge by the same ids whether a request
  // is for raw streams alone.
  node->bypass_stream_ids().Set(context.streams.GetRawStreamIds());
  context.metadata.AddFinal(node->exposure_stats());
  context.dumps.Add(DumpInput::kStatistics, node->dump_data());
  // The same condition that put the stream id into the node's configuration, so a stream is
  // registered exactly when the node was told to write it.
  if (framework_yuv)
    context.stream_outputs.emplace(framework_yuv->stream_id, node->scaled_yuv(YuvOutputUse::kFramework));
  return node;
}

// Ties the node to the shared signals. None of the other nodes of this stage exists yet; the
// signals stand between them, so producers and consumers can be added in any order.
void WireStatistics(StatisticsNode& node, CameraSignals& s) {
  // The pairs name the receiving side first: here the node's input, then the signal.
  Consume({
      {node.request(), s.request},
      {node.dpm_mode(), s.dpm_mode},
      {node.sensor_properties(), s.sensor_properties},
      {node.sensor_input_image_set(), s.raw_otf_set},
      {node.tuning_point_set(), s.tuning_point_set},
      {node.tone_mapping(), s.ltm_data},
      {node.lsc_tuning(), s.lsc_tuning},
      {node.ae_config(), s.ae_stats_config},
      {node.ae_data(), s.ae_data},
      {node.exposure_config(), s.exposure_config},
      {node.awb_config(), s.awb_stats_config},
      {node.awb_data(), s.awb_data},
      {node.white_balance_config(), s.white_balance_config},
      {node.cdaf_config(), s.cdaf_config},
      {node.pdaf_config(), s.pdaf_config},
      {node.gp_scaler_request(), s.back_end_scaler_request},
  });
  // Again the receiver comes first, which is now the signal. An output that is left out here
  // cannot be seen by the stages that work from the signals.
  Produce({
      {s.exposure_stats, node.exposure_stats()},
      {s.motion_metering_stats, node.motion_metering_stats()},
      {s.cdaf_roi, node.cdaf_roi()},
      {s.cdaf_window, node.cdaf_window()},
      {s.pdaf_full_frame, node.pdaf_full_frame()},
      {s.lsc_stats, node.lsc()},
      {s.drc_stats_set, node.drc_stats_set()},
      {s.scaled_rgb, node.scaled_rgb()},
      {s.alias_map, node.alias_map()},
      {s.gaussian_pyramid_set, node.gaussian_pyramid_set()},
  });
}

// Decides by which of two outputs a phase stream leaves. The configuration and the registration of
// the stream both ask this, and must agree, or the stream would hang on an output that was not
// enabled for it.
bool SendsSparsePd(const SubgraphBuildContext& context) { return context.sensor_mode().output.sparse_pd.has_value(); }

CameraInterfaceConfig MakeCameraInterfaceConfig(const IspSubgraphArgs& args) {
  const SubgraphBuildContext& context = args.context;
  const auto& raw = context.streams.raw;
  const bool has_pd_stream = raw.pd_raw_stream_id.has_value();
  // A phase output is switched on either by the arguments, for a consumer within the graph, or by
  // a phase stream of the session. With such a stream, a sparse sensor mode and no flag in the
  // arguments, the sparse output is on and the dual one off. The vertical output depends on the
  // arguments alone, since no stream is served from it.
  CameraInterfaceConfig config = {
      .enable_raw_otf_output = true,
      .enable_raw_bayer_dma_output = !raw.raw_streams.empty(),
      .enable_raw_dual_pd_dma_output = args.dual_pd_dma || (has_pd_stream && !SendsSparsePd(context)),
      .enable_raw_vertical_pd_dma_output = args.vertical_pd_dma,
      .enable_raw_sparse_pd_dma_output = args.sparse_pd_dma || (has_pd_stream && SendsSparsePd(context)),
      .dump_options = context.config.cam_data_dump,
      .high_speed_mode = context.config.simplified_graph,
      .dma_pd_stream_id = raw.pd_raw_stream_id.value_or(-1),
      .pd_dma_output_format = args.pd_output_format.value_or(HalPixelFormat::RAW10),
      .camera = context.camera_id,
      .frames_per_request = context.batch_size,
      .secure_operation_mode = context.security(),
      .max_fps = static_cast<uint32_t>(context.fps_range.max),
      .frame_rate = static_cast<int32_t>(context.fps_range.min),
      .raw_bayer_dma_input_enabled = args.raw_injection,
      .sensor_mode = context.sensor_mode(),
  };
  // `front()` needs a stream to be there. The id and the format come from the first one, which is
  // also the one that AddCameraInterface registers.
  if (!raw.raw_streams.empty()) {
    config.dma_bayer_stream_id = raw.raw_streams.front().stream_id;
    config.raw_bayer_dma_output_format = raw.raw_streams.front().format;
  }
  // The stream's own format replaces the one set above from the arguments or the RAW10 default,
  // because the application reads these buffers. The id has to belong to a configured stream, as
  // the result is dereferenced at once.
  if (has_pd_stream)
    config.pd_dma_output_format = context.graph_configuration.FindStream(*raw.pd_raw_stream_id)->format;
  return config;
}

// A long dump holds its raw images back.
StatusOr<std::shared_ptr<Allocator>> MakeCameraInterfaceAllocator(const SubgraphBuildContext& context) {
  // Chips after the first revision may have 100 buffers in flight, the first one 25.
  int32_t buffers = kChipRevision > ChipRevision::kRuzProA0 ? 100 : 25;
  // A shorter dump keeps the number above: 99 images change nothing, while 100 raise the limit to
  // 134, leaving about a third for the running pipeline.
  if (const int32_t dumped = kForceCamDataDumpStatic.Get(); dumped >= 100) {
    // Computed in floating point and capped before the conversion, since a large property value
    // times 1.34 would not fit into 32 bits.
    buffers = std::min<double>(dumped * 1.34, std::numeric_limits<int32_t>::max());
  }
  ASSIGN_OR_RETURN(
      const auto quota,
      QuotaAllocator::Create(context.Name("camera_interface_quota"), context.graph_allocator, ItemQuota{buffers}),
      "Failed to create QuotaAllocator for CameraInterfaceNode");
  // The recycler takes its buffers from the quota, and the quota from the graph's allocator. So
  // the quota has to be made first, and it bounds the buffers even where the recycler would ask
  // for more.
  RecyclerOptions options = context.GetRecyclerOptions(ControllerId::kCameraInterface);
  options.parent = quota;
  ASSIGN_OR_RETURN(auto recycler, context.MakeRecycler("camera_interface_recycling", buffers, options),
                   "Failed to create RecyclingAllocator for CameraInterfaceNode");
  return recycler;
}

// With the node that runs a step ahead of it.
StatusOr<CameraInterfaceNode*> AddCameraInterface(const IspSubgraphArgs& args) {
  SubgraphBuildContext& context = args.context;
  const auto& raw = context.streams.raw;
  // One allocator serves both nodes made here, so their buffers count against a single quota.
  ASSIGN_OR_RETURN(const auto allocator, MakeCameraInterfaceAllocator(context));
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(CameraInterfaceNode::Make(context.Name("camera_interface"), context.device_context,
                                                         allocator, MakeCameraInterfaceConfig(args))),
                   "Error making camera_interface_node.");
  // Copied into the input at build time from the sensor's static properties; it comes from no
  // other node.
  node->deferred_camera_config().Set(*context.sensor->static_properties);
  node->color_filter_arrangement().Set(context.sensor->color_filter_arrangement);
  // Takes the configuration as the camera interface node holds it, so that node has to be made
  // first. Both then agree on the outputs for which buffers are needed.
  const auto request_node = std::make_shared<FrontendRequestNode>(
      context.Name("frontend_request"), context.sensor->color_filter_arrangement, context.sensor->sensor_crop,
      node->config(), /*secondary_stream_id=*/-1, allocator);
  context.graph.AddNode(request_node);

  CameraSignals& s = context.signals;
  // Both nodes follow the same requests. The camera interface also waits for
  // `frontend_nodes_ready_to_process`, which the request node produces below; linking the consumer
  // first does no harm.
  Consume({
      {request_node->request(), s.request},
      {request_node->dpm_mode(), s.dpm_mode},
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->frontend_nodes_ready_to_process(), s.frontend_nodes_ready_to_process},
      {node->sensor_properties(), s.sensor_properties},
      {node->raw_otf_set_input(), s.raw_otf_set},
      {node->raw_bayer_dma_input(), s.injected_raw},
  });
  // The buffer that the request node gets ahead of time is the one the camera interface writes the
  // raw image to. The link is direct, as no other stage has a use for it.
  Connect(node->raw_bayer_dma_allocation(), request_node->raw_bayer_dma_allocation());
  Produce({
      {s.frontend_nodes_ready_to_process, request_node->frontend_nodes_ready_to_process()},
      {s.raw_bayer_dma, node->raw_bayer_dma()},
      {s.raw_dual_pd_dma, node->raw_dual_pd_dma()},
      {s.raw_vertical_pd_dma, node->raw_vertical_pd_dma()},
      {s.raw_sparse_pd_dma, node->raw_sparse_pd_dma()},
  });
  context.dumps.Add(DumpInput::kCameraInterface, node->dump_data());
  // The same output goes to the application and, through the signal above, to the nodes that want
  // the raw image.
  if (!raw.raw_streams.empty())
    context.stream_outputs.emplace(raw.raw_streams.front().stream_id, node->raw_bayer_dma());
  if (raw.pd_raw_stream_id) {
    // Has to choose as MakeCameraInterfaceConfig did: the sparse output for a sparse sensor mode,
    // the dual one otherwise.
    context.stream_outputs.emplace(*raw.pd_raw_stream_id,
                                   SendsSparsePd(context) ? node->raw_sparse_pd_dma() : node->raw_dual_pd_dma());
  }
  return node;
}

// Protected memory is slow to get, so it is taken before the first frame.
StatusOr<std::shared_ptr<Allocator>> MakeSecureRawAllocator(const SubgraphBuildContext& context, const IspPlan& plan) {
  LOG(INFO) << "Setting up RawPreprocessorNode allocator for secure mode";
  // The same size goes into the node's configuration as `preallocation_size`. Change both
  // together, or the buffers made here will not fit the request.
  const Size size = context.binned_sensor_size();
  // Exactly what the node asks for, or none of them serves it.
  const HalPixelFormat format = plan.csi_to_itp.compression == BufferCompression::kNone
                                    ? HalPixelFormat::RAW16
                                    : ToCompressedFormat(HalPixelFormat::RAW16, plan.csi_to_itp.compression);
  ASSIGN_OR_RETURN(const ImageFormat image, ImageFormat::Make(size, format));
  const AllocationSpec spec(image, kAllocSecure);
  const Time start = Now();
  std::shared_ptr<Allocator> allocator;
  // Failing to get the controller is no error; it just selects the pool below.
  const auto face_authentication = context.device_context.GetController<FaceAuthenticationController>();
  if (face_authentication.ok() && kPreallocateOnSuspend.Get()) {
    // The controller learns the size and format first, and only then can it allocate. It keeps the
    // role of renewing the buffers, which the pool does not have.
    ASSIGN_OR_RETURN(allocator, (*face_authentication)->InitializePreAllocator(spec),
                     "Failed to initialize rawpp_allocator");
    RETURN_IF_ERROR((*face_authentication)->PreAllocateBuffers());
  } else {
    // The pool holds as many buffers as face authentication may have in flight, all of the one
    // specification.
    ASSIGN_OR_RETURN(allocator,
                     PoolAllocator::Create(context.Name("raw_preprocessor"), context.graph_allocator,
                                           {GetFaceAuthMaxInflightBuffers(), spec}, {"RuzIspFrontEndSubgraph::Make"}),
                     "Failed to create secure mode PoolAllocator for RawPreprocessorNode");
  }
  LOG(INFO) << "RawPreprocessorNode allocator took " << Now() - start << " to initialize";
  return allocator;
}

StatusOr<std::shared_ptr<Allocator>> MakeRawAllocator(const SubgraphBuildContext& context, const IspPlan& plan) {
  // A secure session with preallocation switched off goes on to the recycler, like any other
  // session.
  if (context.config.secure && kPreallocateSecure.Get()) return MakeSecureRawAllocator(context, plan);
  ASSIGN_OR_RETURN(auto recycler,
                   context.MakeRecycler("raw_preprocessor", kRawBuffersPerFrame * context.batch_size,
                                        context.GetRecyclerOptions(ControllerId::kRawPreprocessor)),
                   "Failed to create RecyclingAllocator for RawPreprocessorNode");
  return recycler;
}

// Needs the camera interface itself and not just the signals, because the raw images come from it
// over a direct link.
Status AddRawPreprocessor(const IspSubgraphArgs& args, const IspPlan& plan, CameraInterfaceNode& camera_interface) {
  SubgraphBuildContext& context = args.context;
  // The bypass is refused for video bokeh and blending even if a request names raw streams alone.
  // Phase data is asked for by the lens's ability to focus, independently of the debug properties
  // that cut the statistics node's inputs.
  const RawPreprocessorNodeConfig config = {
      .tuning_point_set_enabled = context.config.tuning_enabled,
      .dump_options = context.config.cam_data_dump,
      .lsc_tuning_enabled = args.dynamic_lsc,
      .bypass_allowed = kAllowBypass.Get() && !args.video_bokeh && !args.blending,
      .batch_size = context.batch_size,
      .pd_output_requested = args.lens_af_capable,
      .high_speed_mode = context.config.simplified_graph,
      .security = context.security(),
      .sensor_bit_depth = static_cast<uint32_t>(context.sensor_mode().bits_per_pixel),
      .post_raw_sensitivity_boost_range =
          context.camera_id.GetCameraCharacteristics()->control.post_raw_sensitivity_boost_range,
      .preallocation_size = context.binned_sensor_size(),
      .sensor_mode = context.sensor_mode(),
  };
  // Made before the node, which takes it at construction. The plan decides the compression of the
  // buffers here and of the link below, so the two cannot differ.
  ASSIGN_OR_RETURN(const auto allocator, MakeRawAllocator(context, plan));
  // The link record describes the producer's side of the link to the image pipe. It is an empty
  // list if that link is not compressed, as no synchronisation is asked for here.
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(RawPreprocessorNode::Make(
                       context.Name("raw_preprocessor"), context.device_context, allocator, context.camera_id, config,
                       {}, MakeLinkRecords(context, plan.csi_to_itp, LinkRole::kProducer))));
  node->bypass_stream_ids().Set(context.streams.GetRawStreamIds());
  CameraSignals& s = context.signals;
  // Reads the camera interface's output, not `raw_otf_set`, which is the signal that the camera
  // interface and the statistics node take as input.
  Connect(node->raw_otf_image_set(), camera_interface.raw_otf_set_output());
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->sensor_properties(), s.sensor_properties},
      {node->white_balance_config(), s.white_balance_config},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->lsc_tuning(), s.lsc_tuning},
      {node->factored_lsc_tuning(), s.factored_lsc_tuning},
  });
  // The corrected images and the gains applied to them are published together, so that a later
  // stage can account for the gain.
  Produce({{s.processed_image_set, node->processed_image_set()}, {s.applied_gain_set, node->applied_gain_set()}});
  context.metadata.AddFinal(node->metadata());
  context.dumps.Add(DumpInput::kRawPreprocessor, node->dump_data());
  return OkStatus();
}

}  // namespace

// The statistics node can come first because it meets the others through signals alone. The camera
// interface has to precede the raw preprocessor, which is handed a reference to it.
StatusOr<StatisticsNode*> AddFrontEndStage(const IspSubgraphArgs& args, const IspPlan& plan) {
  ASSIGN_OR_RETURN(StatisticsNode* const statistics, AddStatistics(args));
  WireStatistics(*statistics, args.context.signals);
  ASSIGN_OR_RETURN(CameraInterfaceNode* const camera_interface, AddCameraInterface(args));
  RETURN_IF_ERROR(AddRawPreprocessor(args, plan, *camera_interface));
  return statistics;
}

}  // namespace rezaz
