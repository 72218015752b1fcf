// How the camera sees: the model that belongs to each frame, and how the cameras of a logical camera stand to each
// other.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/core/autocal/autocal_node.h"
#include "rezaz/core/cpi/cpi_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {
namespace {

constexpr Duration kFollowerTimeout = Milliseconds(66);

void RouteAutocal(CameraBuild& build, AutocalNode& node, const OutputProxy& image) {
  constexpr auto kGroup = MulticamInputPortGroupId::kAutocal;
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  const CameraId& camera = build.camera_id;
  CameraSignals& s = build.signals;
  routing.SetFollowerTimeout(kGroup, kFollowerTimeout);
  routing.Route(kGroup, camera, node.sensor_properties(), s.sensor_properties);
  if (build.features.lens_af_capable) {
    routing.Route(kGroup, camera, node.af(), s.af_data);
    routing.Route(kGroup, camera, node.shutter_notification(), s.shutter_notification);
  } else {
    routing.MarkPortDisabled(kGroup, camera, node.af());
    routing.MarkPortDisabled(kGroup, camera, node.shutter_notification());
  }
  if (build.features.ois) {
    routing.Route(kGroup, camera, node.ois(), s.ois_samples);
  } else {
    routing.MarkPortDisabled(kGroup, camera, node.ois());
  }
  routing.Route(kGroup, camera, node.yuv_image(), image);
}

}  // namespace

Status AddCameraModel(CameraBuild& build) {
  if (!build.config.cpi_node_enabled || build.camera_id.GetModuleSpec().position != CameraPosition::kRear ||
      build.streams.yuv.vuzivaz64_video_stream_output_spec.has_value()) {
    return OkStatus();
  }
  const CpiNodeSpec spec = {.has_af_input = build.features.lens_af_capable,
                            .has_ois_input = build.features.ois,
                            .focal_length_mm = build.characteristics().lens_infos.front().focal_length,
                            .sensor_width_mm = build.sensor->static_properties->physical_size_mm[0],
                            .pixel_array_size = build.sensor_mode().active_array_size,
                            .max_resolution_photo = build.config.max_resolution_photo_use_case};
  const auto made = build.Add(CpiNode::Make(build.Name("cpi"), spec, build.device_context, build.camera_id));
  if (!made.ok()) {  // pictures do without
    if (made.status().code() == StatusCode::kUnavailable) {
      LOG(INFO) << "CpiNode is not supported: " << made.status();
    } else {
      LOG(ERROR) << "Error making CpiNode: " << made.status();
    }
    return OkStatus();
  }
  CpiNode* const node = *made;
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->actuator_position(), s.actuator_position},
      {node->ois(), s.ois_samples},
      {node->exposure_config(), s.exposure_config},
      {node->shutter_notification(), s.shutter_notification},
  });
  build.metadata.AddFinal(node->camera_model_data());
  build.metadata.AddFinal(node->high_freq_camera_model_data());
  return OkStatus();
}

Status AddAutocal(CameraBuild& build) {
  if (!build.options.autocal_enabled) return OkStatus();
  const AutocalNodeSpec spec = {.camera_id = build.camera_id,
                                .use_ois = build.features.ois,
                                .use_af = build.features.lens_af_capable,
                                .skew_band_numerator = build.binned_sensor_size().height,
                                .skew_band_denominator = build.sensor_mode().output.image.size.height,
                                .multicam = build.multicam_routing != nullptr};
  ASSIGN_OR_RETURN(build.autocal, build.Add(AutocalNode::Make(build.Name("autocal"), build.device_context, spec)),
                   "Error making AutocalNode");
  AutocalNode& node = *build.autocal;
  CameraSignals& s = build.signals;
  Consume({{node.request(), s.request}});
  const OutputProxy image =
      build.isp->GetAnalysisImage(build.config.has_tele_camera ? YuvOutputUse::kFaceDetection : YuvOutputUse::kAutocal);
  if (spec.multicam) {
    RouteAutocal(build, node, image);
    return OkStatus();
  }
  Connect(node.yuv_image(), image);
  Consume({{node.sensor_properties(), s.sensor_properties},
           {node.af(), s.af_data},
           {node.shutter_notification(), s.shutter_notification},
           {node.ois(), s.ois_samples}});
  return OkStatus();
}

}  // namespace rezaz
