#include "rezaz/core/top_level_graphs/proxy/proxy_subgraph.h"

#include <algorithm>
#include <string>
#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/face_detection/face_detection_node.h"
#include "rezaz/core/jpeg_compressor/jpeg_compressor_node.h"
#include "rezaz/core/mesh_warp/generate_test_mesh_node.h"
#include "rezaz/core/mesh_warp/mesh_warp_node.h"
#include "rezaz/core/proxy_camera/frame_drop_node.h"
#include "rezaz/core/proxy_camera/proxy_camera_node.h"
#include "rezaz/core/proxy_camera/sdr_to_hlg_node.h"
#include "rezaz/core/scaler/scaler_node.h"
#include "rezaz/core/scaler_request/scaler_request_node.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/top_level_graphs/proxy/remapped_build.h"
#include "rezaz/memory/pool_allocator.h"
#include "rezaz/memory/recycling_allocator.h"
#include "rezaz/sw_nodes/geometry/mirror_node.h"
#include "rezaz/sw_nodes/geometry/rotate_node.h"

namespace rezaz {
namespace {

constexpr Property<bool> kHardwareRotation{"vendor.camera.debug.glimwick_hw_rotation", false,
                                           "a warp engine turns the pictures of a remote camera"};

constexpr uint32_t kInflightRequests = 5;
constexpr int32_t kRemoteImages = 7;
constexpr int32_t kOutputsPerContext = 5;

struct ProxyBuild : RemappedBuild {
  const ProxySubgraphOptions& options;
  ProxyCameraNode* camera = nullptr;

  StatusOr<std::shared_ptr<Allocator>> MakeRecycler(std::string_view name, int32_t items) const {
    ASSIGN_OR_RETURN(std::shared_ptr<Allocator> recycler, RecyclingAllocator::Create(name, allocator, ItemQuota{items}),
                     "Failed to make RecyclingAllocator for " << name);
    return recycler;
  }
  int32_t max_fps() const { return options.remote_stream.target_fps_range.max; }
  Size image_size() const { return options.remote_stream.image_format.GetSize(); }
  // So that the pictures are those that the session's camera would give.
  bool mirrors() const {
    return options.mirror_mode ==
           (IsFront(camera_id) ? ProxyCameraMirrorMode::kNone : ProxyCameraMirrorMode::kHorizontal);
  }
};

std::vector<PipelineInfo> MakeScalerContextSpecs(size_t num_outputs) {
  std::vector<PipelineInfo> contexts((num_outputs + kOutputsPerContext - 1) / kOutputsPerContext);
  for (PipelineInfo& context : contexts) {
    context = {.pipeline_ips = {PipelineInfo::IpType::kScaler},
               .pipeline_use_case = PipelineUseCase::kRealtime,
               .max_outputs = kOutputsPerContext};
  }
  return contexts;
}

void LimitInflightRequests(ProxyBuild& build) {
  absl::flat_hash_map<int32_t, uint32_t> requests;
  absl::flat_hash_map<int32_t, int32_t> buffers;
  for (const auto& [id, stream] : build.graph_configuration.streams()) {
    requests[id] = kInflightRequests;
    buffers[id] = kInflightRequests;
  }
  build.session.LimitStreamInflightRequests(requests);
  build.session.UpdateHalMaxBuffers(build.camera_id, buffers);  // so that the framework does not run into the limit
}

// The remote camera, and what tells it which outputs a request wants.
Status AddCamera(ProxyBuild& build) {
  const ProxySubgraphOptions& options = build.options;
  ScalerRequestNode::Config plans = {.active_array_size = options.session_active_array_size};
  if (!options.sdr_outputs.empty()) plans.construction_specs.push_back({options.sdr_outputs, "sdr_scaler_request"});
  if (!options.hdr_outputs.empty()) plans.construction_specs.push_back({options.hdr_outputs, "hdr_scaler_request"});

  const CameraCharacteristics& session_camera = *build.camera_id.GetCameraCharacteristics();
  const ProxyCameraNodeConfig config = {
      .camera = options.remote_camera,
      .stream = options.remote_stream,
      .active_array_size = options.active_array_size,
      .session_active_array_size = options.session_active_array_size,
      .session_sensor_orientation = session_camera.sensor.orientation,
      .is_mirrored = build.mirrors(),
      .num_scaler_requests = static_cast<int32_t>(plans.construction_specs.size()),
  };
  ASSIGN_OR_RETURN(
      std::shared_ptr<Allocator> images,
      PoolAllocator::Create("proxy_camera", build.allocator,
                            {.count = kRemoteImages,
                             .allocation_spec = AllocationSpec(options.remote_stream.image_format, kAllocIpcSharable),
                             .clear_proxy_option = true},
                            {"proxy_camera"}),
      "Failed to make PoolAllocator for ProxyCameraNode");
  ASSIGN_OR_RETURN(build.camera,
                   build.Add(ProxyCameraNode::Make("proxy_camera", std::move(images), build.device_context, config)));
  ASSIGN_OR_RETURN(auto* const planner, build.Add(ScalerRequestNode::Make("scaler_request", plans)));
  Connect(planner->request(), build.retiming->request());
  Connect(build.camera->request(), build.retiming->request());
  Connect(build.camera->dpm_mode(), build.retiming->dpm_mode());
  for (int32_t i = 0; i < config.num_scaler_requests; ++i) {
    Connect(build.camera->scaler_request_input(i), planner->scaler_request(i));
  }
  build.metadata.AddEarly(build.camera->metadata());
  build.metadata.AddFinal(build.camera->geometry());
  return OkStatus();
}

StatusOr<OutputProxy> AddMirror(ProxyBuild& build) {
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("mirror_node", 5));
  ASSIGN_OR_RETURN(auto* const node, build.Add(MirrorNode::Make("mirror_node", std::move(allocator), build.mirrors())));
  Connect(node->input(), build.camera->image());
  return node->output();
}

StatusOr<OutputProxy> AddWarp(ProxyBuild& build, const OutputProxy& image) {
  ASSIGN_OR_RETURN(auto* const mesh, build.Add(GenerateTestMeshNode::Make(build.device_context, "test_mesh")));
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("mesh_warp", 10));
  ASSIGN_OR_RETURN(auto* const warp, build.Add(MeshWarpNode::Make("mesh_warp", build.device_context,
                                                                  std::move(allocator), {.camera = build.camera_id})));
  warp->max_fps().Set(build.max_fps());
  warp->input_size().Set(build.image_size());
  Connect(mesh->trigger_input(), build.retiming->request());
  Connect(warp->request(), build.retiming->request());
  Connect(warp->dpm_mode(), build.retiming->dpm_mode());
  Connect(warp->image_input(), image);
  Connect(warp->warp_mesh(), mesh->test_mesh());
  Connect(warp->scaler_request(), build.camera->scaler_request(0));
  return warp->image();
}

StatusOr<OutputProxy> AddRotation(ProxyBuild& build, const OutputProxy& image) {
  if (!build.options.rotate || build.options.sdr_outputs.size() + build.options.hdr_outputs.size() == 0) return image;
  if (kHardwareRotation.Get()) return AddWarp(build, image);
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("rotate_node", 10));
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(RotateNode::Make("rotate", {.use_zoom_ratio = true}, std::move(allocator))));
  Connect(node->request(), build.retiming->request());
  Connect(node->image_input(), image);
  Connect(node->scaler_request(), build.camera->scaler_request(0));
  return node->image();
}

// `index` is that of the scaler's request. Connects all streams that the scaler fills.
StatusOr<ScalerNode*> AddScaler(ProxyBuild& build, std::string_view name, size_t index,
                                const std::vector<ScalerOutputSpec>& outputs, const OutputProxy& image) {
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(ScalerNode::Make(name, build.device_context, build.allocator,
                                              {.camera = build.camera_id,
                                               .num_outputs = static_cast<int32_t>(outputs.size()),
                                               .pipeline_infos = MakeScalerContextSpecs(outputs.size()),
                                               .scaler_crop_enabled = true,
                                               .crop_space_size = build.options.active_array_size,
                                               .crops_internal_outputs = true})));  // a face is looked for there
  node->max_frame_rate().Set(build.max_fps());
  node->input_size().Set(build.image_size());
  node->post_warp_crop().Set(NormalizedCrop());
  Connect(node->request(), build.retiming->request());
  Connect(node->input_image(), image);
  Connect(node->scaler_request(), build.camera->scaler_request(index));
  Connect(node->dpm_mode(), build.camera->dpm_mode_output());
  Connect(node->scaler_crop_input(), build.camera->scaler_crop());
  for (size_t i = 0; i < outputs.size(); ++i) {
    const ScalerOutputSpec& output = outputs[i];
    if (output.jpeg_input || output.jpeg_thumbnail || output.stream_id == ScalerOutputSpec::kInternalStreamId) continue;
    Connect(build.retiming->GetInputStreamIndex(output.stream_id), node->image(i));
  }
  return node;
}

Status AddFaceDetection(ProxyBuild& build, ScalerNode& scaler) {
  const ProxySubgraphOptions& options = build.options;
  const CameraCharacteristics& camera = *build.camera_id.GetCameraCharacteristics();
  const double focal_length = camera.lens_infos.front().focal_length;
  const SizeF sensor_size = camera.sensor.info.physical_size;
  FaceDetectionNodeSpec spec = {.camera_id = build.camera_id,
                                // Nothing is known of the lens of a remote camera; most see about as wide as high.
                                .focal_length = focal_length > 0 ? focal_length : sensor_size.width,
                                .sensor_size = sensor_size,
                                .frame_rate = {static_cast<float>(options.remote_stream.target_fps_range.min),
                                               static_cast<float>(options.remote_stream.target_fps_range.max)}};
  for (const auto& [id, stream] : build.graph_configuration.streams()) spec.streams.push_back(stream);
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(FaceDetectionNode::Make("face_detection", build.device_context, std::move(spec))),
                   "Error making face_detection_node");
  node->output_size().Set((options.hdr_outputs.empty() ? options.sdr_outputs : options.hdr_outputs).front().size);
  node->active_array_size().Set(options.session_active_array_size);
  Connect(node->request(), build.retiming->request());
  Connect(node->dpm_mode(), build.retiming->dpm_mode());
  Connect(node->shutter(), build.shutter->shutter_notification());
  Connect(node->image(), scaler.image(*options.face_detection_output));
  build.metadata.AddFinal(node->face_detect_data());
  return OkStatus();
}

Status AddJpeg(ProxyBuild& build, ScalerNode& scaler, MetadataAggregatorNode& aggregator) {
  const int32_t stream_id = *build.options.jpeg_stream_id;
  const bool early = build.metadata.partial_results_enabled;
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(JpegCompressorNode::Make("jpeg_compressor_node", build.device_context, build.allocator,
                                                      stream_id, {.use_early_metadata = early})));
  Connect(node->request(), build.retiming->request());
  Connect(node->metadata(), aggregator.final_metadata());
  if (early) Connect(node->early_metadata(), aggregator.early_metadata());
  for (size_t i = 0; i < build.options.sdr_outputs.size(); ++i) {
    if (build.options.sdr_outputs[i].jpeg_input) Connect(node->image(), scaler.image(i));
    if (build.options.sdr_outputs[i].jpeg_thumbnail) Connect(node->thumbnail(), scaler.image(i));
  }
  Connect(build.retiming->GetInputStreamIndex(stream_id), node->jpeg());
  return OkStatus();
}

Status AddFrameDrops(ProxyBuild& build) {
  for (const int32_t stream_id : build.options.unserved_stream_ids) {
    ASSIGN_OR_RETURN(auto* const node, build.Add(FrameDropNode::Make(StrCat("frame_drop_node", stream_id))));
    Connect(node->request(), build.retiming->request());
    Connect(build.retiming->GetInputStreamIndex(stream_id), node->image());
  }
  return OkStatus();
}

}  // namespace

StatusOr<FrameworkEntryPoint*> AddProxySubgraph(const ProxySubgraphOptions& options, RemappingRequestProcessor& session,
                                                ProcessingGraph& graph) {
  ASSIGN_OR_RETURN(RemappedBuild begun, RemappedBuild::Begin(session, graph));
  ProxyBuild build = {std::move(begun), options};
  LimitInflightRequests(build);
  RETURN_IF_ERROR(AddCamera(build));
  ASSIGN_OR_RETURN(const OutputProxy mirrored, AddMirror(build));
  ASSIGN_OR_RETURN(const OutputProxy image, AddRotation(build, mirrored));
  ScalerNode* sdr_scaler = nullptr;
  if (!options.sdr_outputs.empty()) {
    ASSIGN_OR_RETURN(sdr_scaler, AddScaler(build, "sdr_scaler_node", 0, options.sdr_outputs, image));
  }
  if (!options.hdr_outputs.empty()) {
    ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("sdr_to_hlg", 5));
    ASSIGN_OR_RETURN(auto* const converter, build.Add(SdrToHlgNode::Make("sdr_to_hlg_node", std::move(allocator))));
    Connect(converter->sdr_input(), image);
    const size_t index = options.sdr_outputs.empty() ? 0 : 1;
    RETURN_IF_ERROR(AddScaler(build, "hdr_scaler_node", index, options.hdr_outputs, converter->hlg_output()).status());
  }
  if (options.face_detection_output) RETURN_IF_ERROR(AddFaceDetection(build, *sdr_scaler));
  ASSIGN_OR_RETURN(auto* const aggregator, build.AddAggregator());
  if (options.jpeg_stream_id) RETURN_IF_ERROR(AddJpeg(build, *sdr_scaler, *aggregator));
  RETURN_IF_ERROR(AddFrameDrops(build));
  return build.retiming;
}

}  // namespace rezaz
