// The nodes that find and follow the subjects of a picture: faces and tracked regions.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/core/face_detection/face_detection_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

constexpr Property<uint32_t> kEngineCacheSize{"vendor.camera.debug.face_detection_engine_cache_size", 0,
                                              "elements that the face detector caches"};

std::vector<StreamInfo> GetStreams(const CameraBuild& build) {
  std::vector<StreamInfo> streams;
  for (const auto& [id, stream] : build.graph_configuration.streams()) streams.push_back(stream);
  return streams;
}

}  // namespace

Status AddFaceDetection(CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  if (!options.face_detection_enabled) return OkStatus();
  const auto& previews = build.streams.yuv.preview_stream_output_specs;
  const auto& [sensor_width, sensor_height] = build.sensor->static_properties->physical_size_mm;
  FaceDetectionNodeSpec spec = {
      .camera_id = build.camera_id,
      .focal_length = build.characteristics().lens_infos.front().focal_length,
      .sensor_size = {sensor_width, sensor_height},
      .frame_rate = build.fps_range,
      .batch_size = build.batch_size,
      .aspect_ratio = previews.empty() ? std::nullopt : std::optional(previews.back().size),
      .streams = GetStreams(build),
      .engine_cache_size = kEngineCacheSize.Get(),
      .produce_fake_results = options.rear_wide_portrait_mode || GetNodeBypassSettings().bypass_face_ssd_processor,
      .enable_dump_output = build.config.cam_data_dump.any(),
      .use_ae_frame_data = true,
  };
  ASSIGN_OR_RETURN(
      auto* const node,
      build.Add(FaceDetectionNode::Make(build.Name("face_detection"), build.device_context, std::move(spec))),
      "Error making face_detection_node");
  node->output_size().Set(build.binned_sensor_size());
  node->active_array_size().Set(build.sensor_mode().active_array_size);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->shutter(), s.shutter_notification},
      {node->ae_frame_data(), s.ae_data},
      {node->dpm_mode(), s.dpm_mode},
  });
  Connect(node->image(), build.isp->GetAnalysisImage(YuvOutputUse::kFaceDetection));
  s.face_detect_data.SetOutput(node->face_detect_data());
  build.metadata.AddFinal(node->face_detect_data());
  build.dumps.Add(DumpInput::kFaceDetection, node->dump_data());
  return OkStatus();
}

}  // namespace rezaz
