// The nodes that keep a second camera streaming beside the lead.
#include "rezaz/core/top_level_graphs/adaptive_stream_nodes.h"

#include <utility>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/core/adaptive_stream/adaptive_stream_node.h"
#include "rezaz/core/adaptive_stream/always_on_streaming_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {
namespace {

// Read while the graph is being built and copied into the node's configuration, on both the merged
// and the single-camera path.
constexpr Property<bool> kAttachLogs{"vendor.camera.debug.enable_fusion_deblur_logs", true,
                                     "the adaptive stream's log goes into the results"};

// The item quota of the allocator, whether one camera has its own node or several share the merged
// one.
constexpr int32_t kMotionMaps = 10;
constexpr Duration kFollowerTimeout = Milliseconds(66);

// Only the wide camera's pictures are sharpened.
AdaptiveStreamSources GetSources(const CameraBuild& build) {
  // Being the wide camera is required for each source here, so other cameras get all of them
  // switched off. The remaining ones also need their producer: a wide camera without the tnr stage
  // still gives its image but no align map.
  const bool is_wide = build.camera_id.GetModuleSpec().lens_type == LensType::kNormal;
  return {.yuv_image = is_wide,
          .align_map = is_wide && build.stages.tnr,
          .face_detection = is_wide && build.features.face_detection_consumer_connection,
          .segmentation_mask = is_wide && build.options.segmentation_consumer_connection,
          .aux_camera_signal = is_wide && build.features.lens_af_capable};
}

// Signs this camera up for a node that does not exist yet. The member keeps the configuration that
// AddMergedAdaptiveStream later collects from the cameras, and the routes are recorded by port
// name until the merged node's inputs can be looked up. The retiming node must already be built,
// since its request port supplies the time domain.
void JoinMergedNode(CameraBuild& build) {
  const AdaptiveStreamSources sources = GetSources(build);
  build.adaptive_stream_member = std::make_shared<AdaptiveStreamMember>(
      MulticamAdaptiveStreamCameraConfig{.camera_id = build.camera_id,
                                         .image_size = build.sensor_mode().active_array_size,
                                         .sources = sources,
                                         .attach_fusion_deblur_logs = kAttachLogs.Get(),
                                         .output_time_domain = build.retiming->request().port()->GetTimeDomain()});
  // The result has no output at this point; AddMergedAdaptiveStream sets it once the merged node
  // is made. The list holds a plain pointer into the member, so the member has to live as long as
  // that pointer is used.
  build.metadata.deferred.push_back(&build.adaptive_stream_member->result);

  constexpr auto kGroup = MulticamInputPortGroupId::kAdaptiveStream;
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  routing.SetFollowerTimeout(kGroup, kFollowerTimeout);
  // A source that is off gets no route. The names are the ones passed to the merged node's
  // GetInput, so a port renamed there must be renamed here as well.
  const auto route = [&](const char* port, auto&& source, bool enabled = true) {
    if (enabled) routing.RouteToMergedNode(kGroup, build.camera_id, port, source);
  };
  CameraSignals& s = build.signals;
  route("request", s.request);
  route("dpm_mode", s.dpm_mode);
  route("ae_data", s.ae_data);
  route("sensor_properties", s.sensor_properties);
  route("align_map", s.align_map, sources.align_map);
  route("face_detection", s.face_detect_data, sources.face_detection);
  route("segmentation_mask", s.segmentation_mask, sources.segmentation_mask);
  route("aux_camera_signal", s.aux_camera_signal, sources.aux_camera_signal);
  // Tested outside the helper because arguments are evaluated before a call: passing the image
  // with a false flag would still ask the ISP for it, on cameras that have no use for it.
  if (sources.yuv_image) route("yuv_image", build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
}

}  // namespace

Status AddAdaptiveStream(CameraBuild& build) {
  if (!build.options.adaptive_stream_enabled) return OkStatus();
  // Sharing needs both the routing between cameras and a controller for the merged node. If either
  // is absent, the camera falls through to a node of its own, and a failed controller lookup is
  // not reported as an error.
  if (build.multicam_routing != nullptr &&
      build.device_context.GetController<MulticamAdaptiveStreamController>().ok()) {
    JoinMergedNode(build);
    return OkStatus();
  }
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("adaptive_stream", kMotionMaps),
                   "Failed to make RecyclingAllocator for AdaptiveStreamNode");
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(AdaptiveStreamNode::Make(build.Name("adaptive_stream"),
                                                      {.camera_id = build.camera_id,
                                                       .active_array_size = build.sensor_mode().active_array_size,
                                                       .sources = GetSources(build),
                                                       .attach_log = kAttachLogs.Get()},
                                                      build.device_context, std::move(allocator))),
                   "Error making AdaptiveStreamNode");
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->ae_data(), s.ae_data},
      {node->sensor_properties(), s.sensor_properties},
      {node->align_map(), s.align_map},
      {node->face_detection(), s.face_detect_data},
      {node->segmentation_mask(), s.segmentation_mask},
      {node->aux_camera_signal(), s.aux_camera_signal},
  });
  // The analysis image is requested from the ISP only when the port is enabled, unlike the signals
  // above, which are handed over regardless.
  if (node->yuv_image().enabled()) Connect(node->yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  // The node exists already, so its result can be added at once, with no deferred entry as on the
  // merged path.
  build.metadata.AddFinal(node->adaptive_stream_result());
  return OkStatus();
}

// Only consumes signals: no output of the node is connected or added to the result metadata here.
Status AddAlwaysOnStreaming(CameraBuild& build) {
  if (!build.options.always_on_streaming_enabled) return OkStatus();
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(AlwaysOnStreamingNode::Make(build.Name("always_on_streaming"), build.camera_id,
                                                         AlwaysOnStreamingMode{build.config.multicam_controller_mode},
                                                         build.device_context)),
                   "Error making AlwaysOnStreamingNode");
  CameraSignals& s = build.signals;
  Consume(
      {{node->request(), s.request}, {node->sensor_properties(), s.sensor_properties}, {node->dpm_mode(), s.dpm_mode}});
  return OkStatus();
}

// Second half of the merged path, to be run after AddAdaptiveStream has handled the cameras,
// because it relies on the members created there. It gathers their configurations, builds one node
// for all of them, then connects inputs through the routing and results through the members.
Status AddMergedAdaptiveStream(const std::vector<GenericSubgraphInstance>& cameras, const DeviceContext& device_context,
                               const std::shared_ptr<Allocator>& graph_allocator, ProcessingGraph& graph,
                               MulticamSubgraphConnections& routing) {
  constexpr std::string_view kName = "multicam_adaptive_stream";
  std::vector<MulticamAdaptiveStreamCameraConfig> configs;
  for (const GenericSubgraphInstance& camera : cameras) {
    // Cameras without a member have the feature off or run their own node, and take no part.
    if (camera.adaptive_stream_member != nullptr) configs.push_back(camera.adaptive_stream_member->config);
  }
  // With no camera signed up, neither the allocator nor the node is created, and the routing is
  // left untouched.
  if (configs.empty()) return OkStatus();
  ASSIGN_OR_RETURN(std::shared_ptr<Allocator> allocator,
                   RecyclingAllocator::Create(std::string(kName), graph_allocator, ItemQuota{kMotionMaps},
                                              /*clear_proxy_option=*/false, /*preallocation_count=*/0,
                                              InfiniteDuration(), /*max_fps=*/1),
                   "Failed to make RecyclingAllocator for MulticamAdaptiveStreamNode");
  ASSIGN_OR_RETURN(const auto node,
                   MulticamAdaptiveStreamNode::Make(kName, configs, device_context, std::move(allocator)),
                   "Error making MulticamAdaptiveStreamNode");
  graph.AddNode(node);
  // The callback turns a recorded port name and a camera's role into an input of the node. It
  // captures the shared pointer by value, so the node stays alive for as long as the callback
  // does.
  routing.SetMergedNode(MulticamInputPortGroupId::kAdaptiveStream,
                        [node](const std::string& port, MulticamRole role) { return node->GetInput(port, role); });
  // A second pass is needed because the node could be made only after all configurations were
  // known. Each member gets the output that belongs to its own camera's number, which completes
  // the results deferred in JoinMergedNode.
  for (const GenericSubgraphInstance& camera : cameras) {
    if (AdaptiveStreamMember* const member = camera.adaptive_stream_member.get()) {
      member->result.SetOutput(node->adaptive_stream_result(NumberOf(member->config.camera_id)));
    }
  }
  return OkStatus();
}

}  // namespace rezaz
