// The nodes that brighten and darken parts of the picture.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/ltm/local_tone_mapping_node.h"
#include "rezaz/core/ltm/local_tone_mapping_post_processing_node.h"
#include "rezaz/core/ois_luma_shading/ois_luma_shading_node.h"
#include "rezaz/core/sls_dehaze/sls_dehaze_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/utils/node_bypass_settings.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

constexpr Property<bool> kPhotoPreview{"vendor.camera.debug.force_photo_preview_ltm", false,
                                       "local tone mapping treats videos like photos"};
constexpr Property<bool> kOisCompensation{"vendor.camera.debug.davad.enable_ois_compensation", true,
                                          "the lens's falloff is followed when the stabiliser moves it"};
constexpr Property<bool> kDehaze{"vendor.camera.debug.enable_slsdh", true, "haze is measured where tones go by it"};

constexpr int32_t kResults = 10;
constexpr int32_t kVideoAsPhotoRevision = 8;  // the first whose 10-bit videos are treated like photos

LocalToneMappingNodeConfig MakeConfig(const CameraBuild& build) {
  const CameraFeatures& features = build.features;
  const bool has_segmentation = build.options.segmentation_consumer_connection;
  const Size array = build.sensor_mode().active_array_size;
  return {
      .batch_size = build.batch_size,
      .camera = {.active_array_size = array,
                 .sensor_crop = NormalizedRect::ToPixelRect(build.sensor->sensor_crop, array),
                 .focal_length_mm = static_cast<float>(build.characteristics().lens_infos.front().focal_length),
                 .sensor_width_mm = build.sensor->static_properties->physical_size_mm[0]},
      .sensor_orientation = build.characteristics().sensor.orientation,
      .sensor_pipeline_delay = features.positive_offsets ? build.sensor->pipeline_delay : 0,
      .bypass_controller = GetNodeBypassSettings().bypass_ltm,
      .photo_preview_mode = (build.streams.yuv.vuzivaz64_video_stream_output_spec.has_value() &&
                             GetFeatureRevision(build.device_context) >= kVideoAsPhotoRevision) ||
                            kPhotoPreview.Get(),
      .realtime_priority = build.scheduling_flags.require_critical_nodes_realtime_priority,
      .enable_dump = build.config.cam_data_dump.any() || build.config.reprocessing_cam_data_dump.proto,
      .use_tuning_point_set = build.config.tuning_enabled,
      .use_flash_state = features.flash,
      .use_segmentation_mask = has_segmentation,
      .use_face_detection = has_segmentation && features.face_detection_consumer_connection,
      .use_ois_luma_shading = features.ois_luma_shading,
      .use_sls_dehaze = features.sls_dehaze,
      .use_ois = features.ois,
  };
}

StatusOr<OutputProxy> AddPostProcessing(CameraBuild& build, const OutputProxy& grid) {
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("post_ltm", kResults),
                   "Failed to make RecyclingAllocator for LocalToneMappingPostProcessingNode");
  ASSIGN_OR_RETURN(auto* const node, build.Add(LocalToneMappingPostProcessingNode::Make(
                                         build.Name("post_ltm"), build.device_context, std::move(allocator),
                                         {.batch_size = build.batch_size,
                                          .use_factored_lsc_residual = build.features.dynamic_lsc,
                                          .enable_dump = build.config.cam_data_dump.any()})));
  ASSIGN_OR_RETURN(const RegionOfInterest sensor_roi, GetSensorRoi(build));
  node->crop().Set(sensor_roi);
  Connect(node->grid_input(), grid);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->lsc_stats(), s.lsc_stats},
      {node->factored_lsc_residual(), s.factored_lsc_residual},
      {node->white_balance_config(), s.white_balance_config},
      {node->ae_data(), s.ae_data},
  });
  build.dumps.Add(DumpInput::kLocalToneMappingPostProcessing, node->dump_data());
  return node->grid_output();
}

}  // namespace

bool CorrectsOisLumaShading(const CameraBuild& build) {
  constexpr int32_t kLeastRevision = 11;
  const SubgraphConfig& config = build.config;
  const auto camera_has = [&](ControllerId id) { return build.device_context.GetController(id, build.camera_id).ok(); };
  return config.ois_node_enabled && camera_has(ControllerId::kOis) && config.tuning_enabled &&
         config.tuning_node_enabled && camera_has(ControllerId::kOisLumaShading) &&
         GetFeatureRevision(build.device_context) >= kLeastRevision && kOisCompensation.Get();
}

bool MeasuresHaze(const CameraBuild& build) {
  return build.options.tone_adjustment_mode == ToneAdjustmentMode::kDehaze &&
         build.device_context.GetController(ControllerId::kSlsDehazeCoefficients, build.camera_id).ok() &&
         kDehaze.Get();
}

Status AddOisLumaShading(CameraBuild& build) {
  if (!build.features.ois_luma_shading) return OkStatus();
  const OisLumaShadingNodeSpec spec = {
      .camera_id = build.camera_id,
      .enable_cam_data_dump = build.config.cam_data_dump.any(),
      .batch_size = build.batch_size,
      .requirements = {.image_size = build.sensor_mode().active_array_size,
                       .focal_length_mm = build.characteristics().lens_infos.front().focal_length,
                       .sensor_width_mm = build.sensor->static_properties->physical_size_mm[0],
                       .rolling_shutter_skew = build.sensor_mode().rolling_shutter_skew}};
  ASSIGN_OR_RETURN(auto* const node, build.Add(OisLumaShadingNode::Make(spec, build.device_context)));
  CameraSignals& s = build.signals;
  Consume({
      {node->factored_lsc_residual(), s.factored_lsc_residual},
      {node->ois_sample_packet(), s.ois_samples},
      {node->scaled_rgb_image(), s.scaled_rgb},
      {node->dpm_mode(), s.dpm_mode},
  });
  s.residual_luma_shading.SetOutput(node->residual_luma_shading());
  build.dumps.Add(DumpInput::kOisLumaShading, node->cam_data_dump());
  return OkStatus();
}

Status AddSlsDehaze(CameraBuild& build) {
  if (!build.features.sls_dehaze) return OkStatus();
  const SlsDehazeNodeSpec spec = {.camera_id = build.camera_id,
                                  .batch_size = build.batch_size,
                                  .use_ois_luma_shading = build.features.ois_luma_shading};
  ASSIGN_OR_RETURN(auto* const node, build.Add(SlsDehazeNode::Make(spec, build.device_context)));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->scaled_rgb_image(), s.scaled_rgb},
      {node->ae_data(), s.ae_data},
      {node->sensor_properties(), s.sensor_properties},
      {node->post_sensor_gain_set(), s.applied_gain_set},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->ois_luma_shading(), s.residual_luma_shading},
  });
  s.sls_dehaze_results.SetOutput(node->sls_dehaze_results());
  return OkStatus();
}

Status AddLocalToneMapping(CameraBuild& build) {
  if (!build.config.ltm_enabled) return OkStatus();
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("ltm", kResults),
                   "Failed to make RecyclingAllocator for LocalToneMappingNode");
  ASSIGN_OR_RETURN(auto* const node, build.Add(LocalToneMappingNode::Make(build.Name("ltm"), build.device_context,
                                                                          build.camera_id, build.graph_configuration,
                                                                          std::move(allocator), MakeConfig(build))));
  build.isp->scaled_rgb_size().Set(node->GetScaledImageSize());
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->ae_data(), s.ae_data},
      {node->latest_ae_data(), s.ae_data},
      {node->scaled_image(), s.scaled_rgb},
      {node->sensor_properties(), s.sensor_properties},
      {node->post_sensor_gain_set(), s.applied_gain_set},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->flash_state(), s.synced_flash_state},
      {node->segmentation_mask(), s.segmentation_mask},
      {node->face_detection(), s.face_detect_data},
      {node->ois_luma_shading(), s.residual_luma_shading},
      {node->sls_dehaze(), s.sls_dehaze_results},
  });
  build.dumps.Add(DumpInput::kLocalToneMapping, node->dump_data());

  OutputProxy for_picture = node->local_tone_mapping();
  if (build.config.ltm_post_processing_enabled) {
    ASSIGN_OR_RETURN(for_picture, AddPostProcessing(build, node->local_tone_mapping()));
  }
  if (AdjustsTone(build)) {
    s.unadjusted_ltm_data.SetOutput(for_picture);
  } else {
    Produce({{s.ltm_data, node->local_tone_mapping()}, {s.picture_ltm_data, for_picture}});
  }
  return OkStatus();
}

}  // namespace rezaz
