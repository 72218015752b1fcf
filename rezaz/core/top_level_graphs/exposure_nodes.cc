// The nodes around the exposure loop: the flash, flicker detection and the back end's part of exposure.
#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/core/backend_ae/backend_auto_exposure_node.h"
#include "rezaz/core/flash/flash_node.h"
#include "rezaz/core/flicker_processing/flicker_processing_node.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {
namespace {

// Adds the flash, flicker detection and the back end's exposure node, which meet the rest of the
// graph through build.signals. The flash reads either exposure configurations or AE data, as the
// exposure controller decides. The back end's node does two jobs, tone adjustment and learned
// exposure, and is made if either is wanted; it supplies the tone mapping signals only for the
// first. AdjustsTone is the one test for that job, so the making of the node and its outputs
// cannot disagree.
constexpr Property<bool> kFlickerFrameInputs{"vendor.camera.debug.enable_unused_flicker_node_inputs", false,
                                             "flicker detection also gets pictures and exposures"};
constexpr Property<int32_t> kDetectionToMlAeSlack{
    "vendor.camera.debug.aligned_detection_and_segmentation_to_mlae_slack_offset", 1,
    "batches by which faces and masks may lag for the learned exposure"};

// Any kind of dump counts here, not just one of tone adjustment. With tone mapping or its
// post-processing on and some dump chosen, revision 10 gives true and revision 9 false.
bool DumpsToneAdjustment(const CameraBuild& build) {
  const SubgraphConfig& config = build.config;
  return (config.ltm_enabled || config.ltm_post_processing_enabled) && config.cam_data_dump.any() &&
         GetFeatureRevision(build.device_context) >= 10;
}

BackendAutoExposureNodeOptions MakeBackendOptions(const CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  // Rear wide portrait mode does without the learned exposure's shutter notification, and without
  // faces and masks even where segmentation is connected.
  const bool full = !options.rear_wide_portrait_mode;
  return {
      .decimation = build.batch_size,
      .tone_adjustment_mode = options.tone_adjustment_mode,
      .f_number = options.aperture_value,
      .min_iso = build.characteristics().sensor.info.sensitivity_range.min,
      .enable_tone_adjustment_dump = DumpsToneAdjustment(build),
      .enable_ml_ae = options.large_ml_ae_model,
      .enable_ml_shutter_notification = full,
      .enable_didoroviz_result = GivesDidorovizToExposure(build),
      .enable_aligned_detection_and_segmentation = options.segmentation_consumer_connection && full,
      .aligned_detection_and_segmentation_slack = kDetectionToMlAeSlack.Get(),
      .stats_delay = build.sensor->pipeline_delay,
      .stats_image_size = build.binned_sensor_size(),
      .is_multicam = options.session_camera_ids.size() > 1,
  };
}

}  // namespace

Status AddFlash(CameraBuild& build) {
  if (!build.features.flash) return OkStatus();
  ASSIGN_OR_RETURN(const auto exposure, build.device_context.GetController<AutoExposureController>());
  // Exactly one of the two exposure inputs is enabled, by this answer and its opposite. The list
  // of signals below names both in either case, so the spec alone makes the choice.
  const bool exposure_knows_flash = exposure->AeCapabilityQuery1();
  const FlashNodeSpec spec = {.camera_id = build.camera_id,
                              .enable_exposure_config_input = !exposure_knows_flash,
                              .enable_ae_frame_data_input = exposure_knows_flash,
                              .batch_size = build.batch_size,
                              .strobe_controlled_flash_enabled = build.config.strobe_controlled_flash_enabled};
  ASSIGN_OR_RETURN(auto* const node, build.Add(FlashNode::Make(build.Name("flash"), build.device_context, spec)));
  // The sensor mode is set once, while building; it is not a signal that changes with the frames.
  node->sensor_mode().Set(build.sensor_mode());
  CameraSignals& s = build.signals;
  Consume({
      {node->flash_state_query_request_input(), s.request},
      {node->flash_control_request_input(), s.request},
      {node->exposure_config(), s.exposure_config},
      {node->ae_frame_data(), s.ae_data},
      {node->shutter_notification(), s.shutter_notification},
      {node->sensor_properties(), s.sensor_properties},
      {node->torch_query_shutter_notification(), s.shutter_notification},
      {node->torch_query_exposure_stats(), s.exposure_stats},
  });
  Produce({
      {s.flash_device_state, node->real_time_flash_device_state()},
      {s.synced_flash_state, node->synced_flash_state()},
      {s.torch_applied_result, node->torch_applied_result()},
  });
  // The flash's answer becomes part of the final results, not of the early ones.
  build.metadata.AddFinal(node->response_metadata());
  return OkStatus();
}

Status AddFlickerProcessing(CameraBuild& build) {
  if (!build.features.flicker_processing) return OkStatus();
  // The last field is false at feature revision 7 and true from 8 on.
  const FlickerProcessingNode::Spec spec = {.batch_size = build.batch_size,
                                            .pipeline_delay = build.sensor->pipeline_delay,
                                            .parsed_flicker_input_enabled = ParsesFlicker(build),
                                            .frame_inputs_enabled = kFlickerFrameInputs.Get(),
                                            .ldaf_controller_enabled = GetFeatureRevision(build.device_context) > 7};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(FlickerProcessingNode::Make(build.Name("flicker_processing"), build.device_context, spec,
                                                         build.camera_id)));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.flicker_processing_request},
      {node->shutter_notification(), s.shutter_notification},
      {node->parsed_flicker_input(), s.parsed_flicker},
      {node->ae_exposure_config(), s.exposure_config},
  });
  // The ISP is asked for an analysis image only with the property on, so an ordinary session
  // requests no picture for this node.
  if (spec.frame_inputs_enabled) Connect(node->yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kFaceDetection));
  s.flicker_detection.SetOutput(node->flicker_detection_result());
  return OkStatus();
}

// A dump can require the adjustment although the mode is kOff: with tone mapping enabled, a dump
// chosen and revision 10, this is true.
bool AdjustsTone(const CameraBuild& build) {
  return build.options.tone_adjustment_mode != ToneAdjustmentMode::kOff || DumpsToneAdjustment(build);
}

Status AddBackendAe(CameraBuild& build) {
  // The large exposure model alone is reason enough for the node, which then leaves the tone
  // mapping signals as they are.
  if (!AdjustsTone(build) && !build.options.large_ml_ae_model) return OkStatus();
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(BackendAutoExposureNode::Make(build.Name("backend_ae"), build.device_context,
                                                           build.options.session_allocator, build.camera_id,
                                                           build.graph_configuration, MakeBackendOptions(build))),
                   "Error making BackendAutoExposureNode");
  node->sensor_mode().Set(build.sensor_mode());
  node->sensor_properties().Set(*build.sensor->static_properties);
  CameraSignals& s = build.signals;
  // The tone mapping input is s.unadjusted_ltm_data because the node itself may produce
  // s.ltm_data; reading that one would make it wait for its own output. The ml_ inputs are listed
  // whether or not the model is enabled.
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->exposure_stats(), s.exposure_stats},
      {node->ae_data_input(), s.ae_data},
      {node->tuning_point_set(), s.tuning_point_set},
      {node->ltm_data_input(), s.unadjusted_ltm_data},
      {node->ml_request(), s.ae_request},
      {node->ml_dpm_mode(), s.dpm_mode},
      {node->ml_parsed_ae(), s.parsed_ae},
      {node->ml_sensor_properties(), s.sensor_properties},
      {node->ml_shutter_notification(), s.shutter_notification},
      {node->ml_aligned_detection_and_segmentation(), s.aligned_detection_and_segmentation},
      {node->awb_data_for_last_frame(), s.awb_data},
      {node->white_balance_config_for_last_frame(), s.white_balance_config},
      {node->didoroviz_result(), s.didoroviz_result},
  });
  // One output serves both signals, so the adjusted data reach the picture path too. If the node
  // exists only for learned exposure, both signals are left to another producer.
  if (AdjustsTone(build))
    Produce({{s.ltm_data, node->ltm_data_output()}, {s.picture_ltm_data, node->ltm_data_output()}});
  // Set even if tone adjustment alone called for the node; enable_ml_ae in the options tells it
  // whether the model runs.
  s.ml_ae_result.SetOutput(node->ml_ae_result_output());
  // AddDataDump takes its inputs from the registered dumps, so this must happen before it runs.
  build.dumps.Add(DumpInput::kBackendAe, node->ltm_tone_adjustment_dump_data());
  return OkStatus();
}

}  // namespace rezaz
