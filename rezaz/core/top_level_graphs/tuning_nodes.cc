// The nodes that say with which tuning each frame is processed.
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/core/davad/davad_node.h"
#include "rezaz/core/node_utils/snapshot_nodes.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/core/tuning/tuning_node.h"

namespace rezaz {
namespace {

// What all tuning nodes of the camera have in common.
TuningNodeSpec MakeTuningSpec(const CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  return {
      .dezori_enabled = build.config.ltm_enabled,
      .is_camera_app_zir_or_face_auth =
          options.app_info == AppType::kFirstPartyCamera || options.app_info == AppType::kFirstPartyFaceAuth,
      .vuzivaz64_enabled = build.streams.yuv.vuzivaz64_video_stream_output_spec.has_value(),
      .devoza_enabled = build.streams.yuv.devoza_video_stream_output_spec.has_value(),
      .video_bokeh_enabled = options.video_bokeh_mode,
      .face_auth_session_type = FaceAuthSessionType{options.face_auth_mode},
      .amberlyn_value = options.aperture_value,
      .realtime_scheduling = build.scheduling_flags.require_critical_nodes_realtime_priority,
      .window_skip = build.batch_size,
      .dump_flags = build.config.cam_data_dump,
  };
}

StatusOr<TuningNode*> AddTuningNode(CameraBuild& build, std::string_view suffix, const TuningNodeSpec& spec) {
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(TuningNode::Make(build.Name(suffix), build.device_context, build.graph_configuration, spec,
                                              build.camera_id, build.streams.blob.jpeg.jpeg_stream_id)));
  const rezaz_api::SensorModeInfo& mode = build.sensor_mode();
  node->sensor_mode_info().Set({.output_image_size = build.binned_sensor_size(),
                                .frame_rate_range = mode.frame_rate_range,
                                .requested_fps_range = mode.requested_fps_range,
                                .binning_factor = mode.binning_factor,
                                .sensor_crop = build.sensor->sensor_crop,
                                .post_process = mode.post_process});
  CameraSignals& s = build.signals;
  Consume({
      {node->dpm_mode(), s.dpm_mode},
      {node->ae_frame_data(), s.ae_data},
      {node->awb_frame_data(), s.awb_data},
      {node->exposure_configs(), s.exposure_config},
      {node->sensor_per_frame_property(), s.sensor_properties},
  });
  return node;
}

RegionOfInterest GetPixelArrayRoi(const rezaz_api::SensorModeInfo& mode) {
  const Size size = mode.post_process == rezaz_api::kPostProcessQuadBayer
                        ? mode.max_resolution_active_array_size.value_or(mode.active_array_size)
                        : mode.active_array_size;
  return {size, Rect(0, 0, size.width, size.height)};
}

}  // namespace

Status AddTuning(CameraBuild& build) {
  if (!build.config.tuning_enabled) return OkStatus();
  TuningNodeSpec spec = MakeTuningSpec(build);
  spec.has_preview_scaler_request = build.isp->GetProperties().has_preview_scaler;
  spec.has_video_scaler_request = build.stages.bifurcate_streams;
  spec.has_pre_scaler_request = build.stages.raw_to_yuv_scaler;
  spec.has_actuator_position = build.features.lens_af_capable;
  ASSIGN_OR_RETURN(TuningNode* const node, AddTuningNode(build, "tuning", spec));
  node->SetPreScalerCropCalculator(build.isp->GetCropCalculator());
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->preview_scaler_request(), s.preview_scaler_request},
      {node->video_scaler_request(), s.video_scaler_request},
      {node->pre_scaler_request(), s.back_end_scaler_request},
      {node->actuator_position(), s.actuator_position},
  });
  s.tuning_point_set.SetOutput(node->tuning_point_set());
  build.metadata.AddFinal(node->response_metadata());
  build.dumps.Add(DumpInput::kTuning, node->cam_data_dump());
  return OkStatus();
}

Status AddSnapshotTuning(CameraBuild& build) {
  if (!build.config.tuning_enabled || !build.stages.snapshot_exceeding_video) return OkStatus();
  TuningNodeSpec spec = MakeTuningSpec(build);
  spec.has_preview_scaler_request = true;
  ASSIGN_OR_RETURN(TuningNode* const node, AddTuningNode(build, StrCat(kSnapshotExceedingVideo, "tuning"), spec));
  CameraSignals& s = build.signals;
  Consume({{node->request(), s.snapshot_request}, {node->preview_scaler_request(), s.snapshot_scaler_request}});
  s.snapshot_tuning_point_set.SetOutput(node->tuning_point_set());
  return OkStatus();
}

Status AddRawishTuning(CameraBuild& build) {
  CameraSignals& s = build.signals;
  if (!build.config.tuning_enabled || !build.options.separate_back_end_path) {
    s.rawish_tuning_point_set.Connect(s.tuning_point_set);
    return OkStatus();
  }
  TuningNodeSpec spec = MakeTuningSpec(build);
  spec.is_for_rawish_pipeline = true;
  ASSIGN_OR_RETURN(TuningNode* const node, AddTuningNode(build, "rawish_tuning", spec));
  s.rawish_request.AddInput(node->request());
  s.rawish_tuning_point_set.SetOutput(node->tuning_point_set());
  return OkStatus();
}

StatusOr<RegionOfInterest> GetSensorRoi(const CameraBuild& build) {
  const rezaz_api::SensorModeInfo& mode = build.sensor_mode();
  const auto [bin_x, bin_y] = mode.binning_factor;
  const Size image = {mode.active_array_size.width / bin_x, mode.active_array_size.height / bin_y};
  const Point start = {mode.crop_offset.x / bin_x, mode.crop_offset.y / bin_y};
  const Size size = build.binned_sensor_size();
  const Rect crop(start.x, start.y, start.x + size.width, start.y + size.height);
  if (start.x < 0 || start.y < 0 || crop.right() > image.width || crop.bottom() > image.height) {
    return InvalidArgumentErrorBuilder() << "The sensor's crop " << crop << " leaves its image " << image;
  }
  if (crop.left() != image.width - crop.right() || crop.top() != image.height - crop.bottom()) {
    LOG(INFO) << "Sensor crop is not aligned to the image center.";
  }
  return RegionOfInterest(image, crop);
}

Status AddDavad(CameraBuild& build) {
  if (!build.features.dynamic_lsc) return OkStatus();
  const DavadNode::Spec spec = {
      .use_tuning_point_set = build.config.tuning_enabled,
      .window_size = build.batch_size,
      .enable_dump = build.config.cam_data_dump.any() || build.config.reprocessing_cam_data_dump.proto,
      .realtime_priority = build.scheduling_flags.require_critical_nodes_realtime_priority,
  };
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(DavadNode::Make(build.Name("davad"), build.device_context, spec, build.camera_id)));
  ASSIGN_OR_RETURN(const RegionOfInterest sensor_roi, GetSensorRoi(build));
  node->sensor_roi().Set(sensor_roi);
  if (kChipRevision >= ChipRevision{11}) node->set_pixel_array_roi(GetPixelArrayRoi(build.sensor_mode()));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->power_mode(), s.dpm_mode},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->lsc_stats(), s.lsc_stats},
  });
  Produce({
      {s.lsc_tuning, node->lsc_tuning()},
      {s.factored_lsc_tuning, node->factored_lsc_tuning()},
      {s.factored_lsc_residual, node->factored_lsc_residual()},
  });
  build.dumps.Add(DumpInput::kDavad, node->davad_node_dump_data());
  return OkStatus();
}

}  // namespace rezaz
