// What the nodes of one camera tell one another, by name. The builder of a node feeds its outputs in and connects its
// inputs to what it needs, without knowing who is at the other end or which of the two is made first:
//
//   signals.ae_data.SetOutput(exposure->ae_data());
//   signals.ae_data.AddInput(tuning->ae_frame_data());
//
// Most builders do it in tables. To find out who feeds an input, look up its signal in the row of Consume() that begins
// with the input, and then the row of Produce() that begins with that signal: `{s.ae_data, node->ae_data()}`.
//
// An optional input is on exactly when its producer is in the graph. One that is off has a disabled proxy, which
// connects to nothing; one that is on without a producer makes the graph refuse to be finalised. Which producers there
// are is decided before any node is made. A consumer's builder reads that, and does not work it out again: from
// `IspStages` for the stages of the image processor, from `CameraFeatures` or a function beside the producer's builder
// for the others.
#pragma once

#include "rezaz/fabric/ports/deferred_port.h"

namespace rezaz {

struct CameraSignals {
  // The way in and out.
  DeferredPort request;
  DeferredPort dpm_mode;
  DeferredPort conditional_dpm_mode;  // standby for requests that need no processed picture
  DeferredPort snapshot_request;      // those that ask for a JPEG which has a path of its own
  DeferredPort rawish_request;        // those that ask for the video of `vuzivaz64_yuv`
  DeferredPort early_metadata;
  DeferredPort final_metadata;

  // The sensor.
  DeferredPort sensor_properties;
  DeferredPort shutter_notification;
  DeferredPort raw_otf_set;

  // The front end.
  DeferredPort frontend_nodes_ready_to_process;
  DeferredPort injected_raw;  // by the debug GUI, in place of the sensor's
  DeferredPort injected_pd_raw;
  DeferredPort raw_bayer_dma;
  DeferredPort raw_dual_pd_dma;
  DeferredPort raw_vertical_pd_dma;
  DeferredPort raw_sparse_pd_dma;
  DeferredPort processed_image_set;  // usually compressed: for the image processor alone
  DeferredPort applied_gain_set;
  DeferredPort exposure_stats;
  DeferredPort motion_metering_stats;
  DeferredPort cdaf_roi;
  DeferredPort cdaf_window;
  DeferredPort pdaf_full_frame;
  DeferredPort lsc_stats;
  DeferredPort drc_stats_set;
  DeferredPort scaled_rgb;
  DeferredPort alias_map;
  DeferredPort gaussian_pyramid_set;

  // The back end.
  DeferredPort raw_to_yuv_crop;
  DeferredPort final_yuv_image;    // before warp and scalers; usually compressed, too
  DeferredPort blurred_yuv_image;  // in portraits and video bokeh, what warp and scalers get instead
  DeferredPort align_map;
  DeferredPort align_stats;
  DeferredPort scaler_crop;
  DeferredPort back_end_scaler_request;
  DeferredPort preview_scaler_request;
  DeferredPort video_scaler_request;
  DeferredPort snapshot_scaler_request;
  DeferredPort post_itsc_scaler_request;
  DeferredPort vuzivaz64_yuv;  // of an image processor that has such an output
  DeferredPort jpeg_image;
  DeferredPort jpeg_thumbnail;

  // What each request wants of 3A.
  DeferredPort ae_request;
  DeferredPort af_request;
  DeferredPort awb_request;
  DeferredPort asd_request;
  DeferredPort flicker_processing_request;
  DeferredPort throttle_control;
  DeferredPort crop_roi;
  DeferredPort crop_roi_af;
  DeferredPort crop_roi_tracked;
  DeferredPort eis_crop_roi_with_margin;
  DeferredPort aligned_detection_and_segmentation;

  // Exposure.
  DeferredPort parsed_ae;
  DeferredPort parsed_ae_feedback;
  DeferredPort parsed_flicker;
  DeferredPort exposure_config;
  DeferredPort ae_stats_config;
  DeferredPort ae_data;
  DeferredPort ae_saliency_config;
  DeferredPort ae_roi_tracking_config;
  DeferredPort moon_detection_result;
  DeferredPort ois_angle_limit;
  DeferredPort ae_telemetry;
  DeferredPort flicker_detection;
  DeferredPort flash_device_state;
  DeferredPort synced_flash_state;
  DeferredPort torch_applied_result;
  DeferredPort ml_ae_result;

  // White balance.
  DeferredPort parsed_awb;
  DeferredPort awb_parsing_params;
  DeferredPort white_balance_config;
  DeferredPort remosaic_white_balance_config;
  DeferredPort awb_stats_config;
  DeferredPort awb_data;
  DeferredPort awb_telemetry;

  // Focus.
  DeferredPort cdaf_config;
  DeferredPort pdaf_config;
  DeferredPort sparse_pd_config;
  DeferredPort dodud_pd_config;
  DeferredPort vavuzad_pd_config;
  DeferredPort actuator_position;
  DeferredPort actuator_statistics;
  DeferredPort af_data;
  DeferredPort focus_type;
  DeferredPort aux_camera_signal;
  DeferredPort elp_summary;
  DeferredPort ois_samples;
  DeferredPort af_shared_info;
  DeferredPort af_roi_tracking_config;
  DeferredPort af_saliency_config;
  DeferredPort af_telemetry;
  DeferredPort swfv_config;
  DeferredPort swfv_data;
  DeferredPort actuator_target_position;
  DeferredPort aperture_settling_duration;

  // Tuning and tone.
  DeferredPort tuning_point_set;
  DeferredPort snapshot_tuning_point_set;
  DeferredPort rawish_tuning_point_set;
  DeferredPort lsc_tuning;
  DeferredPort factored_lsc_tuning;
  DeferredPort factored_lsc_residual;
  DeferredPort unadjusted_ltm_data;  // only where the back-end exposure makes `ltm_data` of it
  DeferredPort ltm_data;             // for the statistics and the temporal denoise
  DeferredPort picture_ltm_data;     // for the image pipe, with the remaining lens shading worked in
  DeferredPort sls_dehaze_results;
  DeferredPort residual_luma_shading;  // what the stabiliser leaves of the lens's falloff

  // What is in the scene.
  DeferredPort face_detect_data;
  DeferredPort segmentation_mask;
  DeferredPort scene_detect_data;
  DeferredPort stage_detection_result;
  DeferredPort didoroviz_result;
  DeferredPort saliency_data;
  DeferredPort aizoom_saliency_config;
  DeferredPort ae_roi_tracking_data;
  DeferredPort af_roi_tracking_data;
  DeferredPort zir_roi_tracking_data;
  DeferredPort aizoom_roi_tracking_data;
  DeferredPort aizoom_roi_tracking_config;

  // Stabilisation and warp.
  DeferredPort stabilisation_result;
  DeferredPort foreground_mask;  // of the people in a video, for blur refinement
  DeferredPort preview_warp_mesh;
  DeferredPort video_warp_mesh;
  DeferredPort blending_signal;
  DeferredPort blending_mask;
  DeferredPort video_gmv;  // the alignment statistics of the frames that stabilisation holds back
};

}  // namespace rezaz
