// Every data tag of the capture-pipeline library, with the type and number of its values. Readers use
// mur_metadata_info.h.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/algorithms/murlane/murlane.h"

namespace rezaz {

struct MurMetadataInfo {
  std::string_view name;
  MetadataType type;
  uint32_t max_count;  // of values in one item
};

namespace mur_tags {

using enum MetadataType;

// Indexed by tag. Some names occur twice.
inline constexpr MurMetadataInfo kTable[] = {
    {"sof_timestamp", Int64, 1},                                     // 0
    {"sensor_crop_info", Int32, 4},                                  // 1
    {"ipe_residual_crop_info", Int32, 4},                            // 2
    {"sensor_fd_buffer_crop_info", Int32, 4},                        // 3
    {"exposure_time", Uint32, 1},                                    // 4
    {"rolling_shutter_skew", Int64, 1},                              // 5
    {"noise_profile", Double, 8},                                    // 6
    {"video_stabilization_mode", Uint32, 1},                         // 7
    {"lens_distortion_coefficients", Float, 12},                     // 8
    {"lens_distortion_optical_center", Float, 2},                    // 9
    {"lens_distortion_normalization", Float, 2},                     // 10
    {"lens_distortion_active_rectangle", Uint32, 4},                 // 11
    {"lens_distortion_valid_rectangle", Uint32, 4},                  // 12
    {"camera_id", Uint32, 1},                                        // 13
    {"realtime_grid_transform", Float, 8450},                        // 14
    {"video_grid_transform", Float, 8450},                           // 15
    {"lens_vcm_raw", Int32, 20},                                     // 16
    {"lens_vcm_position", Int32, 20},                                // 17
    {"color_correction_matrix", Float, 9},                           // 18
    {"white_balance_gains", Float, 3},                               // 19
    {"lux_index", Float, 1},                                         // 20
    {"focal_length_mm", Float, 1},                                   // 21
    {"focus_distance_diopter", Float, 1},                            // 22
    {"sensor_width_mm", Float, 1},                                   // 23
    {"active_sensor_array_size", Int32, 2},                          // 24
    {"time_budget_in_ms", Int64, 1},                                 // 25
    {"distortion_correction_mode", Uint32, 1},                       // 26
    {"lens_shading_map", Float, 884},                                // 27
    {"gamma_lut_845", Int32, 256},                                   // 28
    {"digital_gain", Float, 1},                                      // 29
    {"sensor_analog_gain", Float, 1},                                // 30
    {"gyro_azimuth", Float, 20},                                     // 31
    {"gyro_pitch", Float, 20},                                       // 32
    {"gyro_roll", Float, 20},                                        // 33
    {"gyro_timestamp", Int64, 20},                                   // 34
    {"gyro_arrival_timestamp", Int64, 20},                           // 35
    {"eis_crop_margin", Float, 1},                                   // 36
    {"ois_x_readout", Float, 20},                                    // 37
    {"ois_y_readout", Float, 20},                                    // 38
    {"ois_timestamp", Int64, 20},                                    // 39
    {"ois_x_dac_readout", Int32, 20},                                // 40
    {"ois_y_dac_readout", Int32, 20},                                // 41
    {"ois_hal_timestamp", Int64, 20},                                // 42
    {"noise_param", Double, 4},                                      // 43
    {"ltm_curve_lut_845", Uint32, 64},                               // 44
    {"ltm_scale_lut_845", Uint32, 64},                               // 45
    {"video_resolution", Uint32, 2},                                 // 46
    {"preview_resolution", Uint32, 2},                               // 47
    {"snapshot_resolution", Uint32, 2},                              // 48
    {"gtm_lut_845", Uint64, 64},                                     // 49
    {"sensor_sensitivity", Int32, 1},                                // 50
    {"sof_hal_timestamp", Int64, 1},                                 // 51
    {"sof_aligned_timestamp", Int64, 1},                             // 52
    {"soe_hal_timestamp", Int64, 1},                                 // 53
    {"soe_aligned_timestamp", Int64, 1},                             // 54
    {"sensor_timestamp", Int64, 1},                                  // 55
    {"noise_reduction_mode", Uint32, 1},                             // 56
    {"sensor_frame_duration", Int64, 1},                             // 57
    {"video_stream_on", Byte, 1},                                    // 58
    {"eis_compensation_transform", Float, 9},                        // 59
    {"total_gain", Float, 1},                                        // 60
    {"scaler_crop_region", Int32, 4},                                // 61
    {"scaler_crop_region_source", Int32, 4},                         // 62
    {"scaler_crop_region_warped", Int32, 4},                         // 63
    {"sensor_timestamp_offset", Int64, 1},                           // 64
    {"sensor_binning_factor", Uint32, 2},                            // 65
    {"face_rects", Float, 40},                                       // 66
    {"face_ids", Int32, 10},                                         // 67
    {"face_landmarks_xy", Float, 120},                               // 68
    {"face_landmarks_z", Float, 60},                                 // 69
    {"face_num_landmarks", Int32, 10},                               // 70
    {"face_3d_pose", Float, 30},                                     // 71
    {"thermal_info", Float, 3},                                      // 72
    {"device_orientation", Int32, 1},                                // 73
    {"number of frame delay", Uint32, 1},                            // 74
    {"lens_facing", Int32, 1},                                       // 75
    {"codec type", Int32, 1},                                        // 76
    {"codec profile", Int32, 1},                                     // 77
    {"codec level", Int32, 1},                                       // 78
    {"ecoservice timestamp", Int64, 1},                              // 79
    {"ecoservice frame sequence no", Int32, 1},                      // 80
    {"encode video width", Int32, 1},                                // 81
    {"encode video height", Int32, 1},                               // 82
    {"encode video frame rate", Float, 1},                           // 83
    {"encode keyframe interval", Int32, 1},                          // 84
    {"encode target bit-rate", Int32, 1},                            // 85
    {"encode average qp", Float, 1},                                 // 86
    {"encode keyframe type", Byte, 1},                               // 87
    {"encode frame size", Int32, 1},                                 // 88
    {"ife_gamma_lut_845", Uint32, 65},                               // 89
    {"dezori enabled", Int32, 1},                                    // 90
    {"zova ae final short tet", Float, 1},                           // 91
    {"zova ae final long tet", Float, 1},                            // 92
    {"zova ae viewfinder short tet", Float, 1},                      // 93
    {"zova ae viewfinder long tet", Float, 1},                       // 94
    {"live hdr manual short tet", Float, 1},                         // 95
    {"live hdr manual long tet", Float, 1},                          // 96
    {"mesh warp mode", Uint32, 1},                                   // 97
    {"mesh warp is identity transform", Bool, 1},                    // 98
    {"camera_id_follower", Uint32, 1},                               // 99
    {"lens_vcm_raw_follower", Int32, 20},                            // 100
    {"focus_distance_diopter_follower", Float, 1},                   // 101
    {"ois_x_dac_readout_follower", Int32, 20},                       // 102
    {"ois_y_dac_readout_follower", Int32, 20},                       // 103
    {"ois_timestamp_follower", Int64, 20},                           // 104
    {"ois_x_pixel_follower", Float, 20},                             // 105
    {"ois_y_pixel_follower", Float, 20},                             // 106
    {"ois_timestamp_pixel_follower", Int64, 20},                     // 107
    {"zova ae safe underexposure", Float, 1},                        // 108
    {"additional framework buffers", Uint32, 1},                     // 109
    {"stabilization mode", Uint32, 1},                               // 110
    {"stabilization tracked point", Float, 2},                       // 111
    {"tone map mode", Uint32, 1},                                    // 112
    {"Use EIS mesh for digital zoom", Int32, 1},                     // 113
    {"End of all input metadata", Bool, 1},                          // 114
    {"control_capture_intent", Int32, 1},                            // 115
    {"dezori_guide_curve", Float, 128},                              // 116
    {"dezori_affine_grid", Uint16, 3072},                            // 117
    {"dezori_filter_strength_grid", Float, 1},                       // 118
    {"dezori_filter_strength_short_tet", Float, 1},                  // 119
    {"dezori_filter_strength_long_tet", Float, 1},                   // 120
    {"elp_knot_count", Int32, 1},                                    // 121
    {"elp_knot_lines", Int32, 6},                                    // 122
    {"elp_knot_positions", Float, 6},                                // 123
    {"display_port_sensor_crop_info", Int32, 4},                     // 124
    {"Input frame size", Uint32, 2},                                 // 125
    {"dezori_delta_y_enable", Bool, 1},                              // 126
    {"dezori_delta_y_input_use_gamma", Bool, 1},                     // 127
    {"dezori_delta_y_lut_size", Int32, 1},                           // 128
    {"dezori_delta_y_lut", Float, 4913},                             // 129
    {"deblur_kernel", Float, 2},                                     // 130
    {"motion_blur_kernel", Float, 2},                                // 131
    {"face_deblur_turnon_aux", Byte, 1},                             // 132
    {"face_deblur_upload_primary_aux", Byte, 1},                     // 133
    {"ztnr_motion_vector_pointer", Uint64, 1},                       // 134
    {"ztnr_motion_vector_size", Uint32, 3},                          // 135
    {"alsc_guide_curve", Float, 128},                                // 136
    {"alsc_affine_grid", Uint16, 3072},                              // 137
    {"alsc_luma_shading_gain_pointer", Uint64, 1},                   // 138
    {"alsc_luma_shading_stats_size", Uint32, 1},                     // 139
    {"alsc_luma_shading_stats_pointer", Uint64, 1},                  // 140
    {"alsc_luma_shading_stats_size", Uint32, 1},                     // 141
    {"alsc_reserved_1", Float, 1},                                   // 142
    {"realtime_grid_transform", Float, 8450},                        // 143
    {"exposure_time_follower", Uint32, 1},                           // 144
    {"sensor_analog_gain_follower", Float, 1},                       // 145
    {"digital_gain_follower", Float, 1},                             // 146
    {"dezori PB enabled", Int32, 1},                                 // 147
    {"final portrait tet", Float, 1},                                // 148
    {"ideal portrait tet", Float, 1},                                // 149
    {"live hdr manual portrait tet", Float, 1},                      // 150
    {"dezori_filter_strength_portrait_tet", Float, 1},               // 151
    {"fd_normalized_buffer_crop_info", Float, 4},                    // 152
    {"isp_gain", Float, 1},                                          // 153
    {"isp_gain_follower", Float, 1},                                 // 154
    {"control_af_type", Uint32, 1},                                  // 155
    {"control_af_state", Uint32, 1},                                 // 156
    {"control_af_regions", Uint32, 5},                               // 157
    {"face_deblur_triggered", Uint32, 1},                            // 158
    {"control_af_type", Uint32, 1},                                  // 159
    {"control_af_state", Uint32, 1},                                 // 160
    {"control_af_regions", Uint32, 5},                               // 161
    {"face_deblur_alwyas_on", Uint32, 1},                            // 162
    {"ztnr_motion_vector_domain_resolution", Uint32, 2},             // 163
    {"ztnr_matching_error_pointer", Uint64, 1},                      // 164
    {"motion_deblur_enabled", Bool, 1},                              // 165
    {"fov_mapping_factor_x", Float, 1},                              // 166
    {"fov_mapping_factor_y", Float, 1},                              // 167
    {"fov_mapping_factor_x_follower", Float, 1},                     // 168
    {"fov_mapping_factor_y_follower", Float, 1},                     // 169
    {"cam_motion_status", Float, 5},                                 // 170
    {"is_portrati_mode", Bool, 1},                                   // 171
    {"is_remosaicked", Bool, 1},                                     // 172
    {"af_roi", Int32, 4},                                            // 173
    {"saliency_roi_raw", Int32, 5},                                  // 174
    {"saliency_roi_filtered", Int32, 5},                             // 175
    {"control_af_mode", Uint32, 1},                                  // 176
    {"control_af_mode_secondary", Uint32, 1},                        // 177
    {"control_af_trigger", Uint32, 1},                               // 178
    {"control_af_trigger_secondary", Uint32, 1},                     // 179
    {"lens_state", Uint32, 1},                                       // 180
    {"lens_state_secondary", Uint32, 1},                             // 181
    {"focal_length_mm_secondary", Float, 1},                         // 182
    {"sensor_color_filter_arrangement", Uint32, 1},                  // 183
    {"sensor_width_mm_secondary", Float, 1},                         // 184
    {"lens_facing_secondary", Int32, 1},                             // 185
    {"stabilization tracked roi size", Int32, 2},                    // 186
    {"stabilization tracked point confidence", Int32, 1},            // 187
    {"sensor_crop_info_secondary", Int32, 4},                        // 188
    {"scaler_crop_region_secondary", Int32, 4},                      // 189
    {"active_sensor_array_size_secondary", Int32, 2},                // 190
    {"lens_vcm_timestamp", Uint64, 20},                              // 191
    {"lens_vcm_timestamp_follower", Uint64, 20},                     // 192
    {"stabilization center of crop window", Float, 2},               // 193
    {"lens_distortion_coefficients_secondary", Float, 12},           // 194
    {"lens_distortion_optical_center_secondary", Float, 2},          // 195
    {"lens_distortion_normalization_secondary", Float, 2},           // 196
    {"lens_distortion_active_rectangle_secondary", Uint32, 4},       // 197
    {"lens_distortion_valid_rectangle_secondary", Uint32, 4},        // 198
    {"sensor_crop_for_warping", Int32, 4},                           // 199
    {"face_deblur_af_depth", Int32, 1},                              // 200
    {"target_focus_distance", Float, 1},                             // 201
    {"target_focus_confidence", Float, 1},                           // 202
    {"target_focus_type", Byte, 1},                                  // 203
    {"face_deblur_nbv", Float, 1},                                   // 204
    {"gyro_axis_to_cam", Int32, 3},                                  // 205
    {"gyro_sign_to_cam", Int32, 3},                                  // 206
    {"target_focus_type", Byte, 12},                                 // 207
    {"sensor_fd_buffer_crop_info_secondary", Int32, 4},              // 208
    {"extra_ois_dac", Int32, 2},                                     // 209
    {"accel_x", Float, 20},                                          // 210
    {"accel_y", Float, 20},                                          // 211
    {"accel_z", Float, 20},                                          // 212
    {"accel_timestamp", Int64, 20},                                  // 213
    {"accel_arrival_timestamp", Int64, 20},                          // 214
    {"tracker_input_roi_coords", Int32, 4},                          // 215
    {"ois unit", Uint32, 1},                                         // 216
    {"hal tracker state", Uint32, 1},                                // 217
    {"product_id", Uint32, 1},                                       // 218
    {"dezori_affine_grid_shape", Int32, 4},                          // 219
    {"view_finder_offset_shift", Float, 2},                          // 220
    {"soe_aligned_timestamp_le", Int64, 1},                          // 221
    {"soe_hal_timestamp_le", Int64, 1},                              // 222
    {"exposure_time_le", Uint32, 1},                                 // 223
    {"merging_weight_pointer", Uint64, 1},                           // 224
    {"merging_weight_map_size", Uint32, 3},                          // 225
    {"aizoom_status", Bool, 1},                                      // 226
    {"video_bokeh_request_blur_level", Float, 1},                    // 227
    {"ois_unit_follower", Uint32, 1},                                // 228
    {"fluxscope_blending_metadata", Byte, 4096},                     // 229
    {"fluxscope_blending_metadata_size", Uint32, 1},                 // 230
    {"buffer_to_hal", Byte, 256},                                    // 231
    {"buffer_to_hal_valid_size", Uint32, 1},                         // 232
    {"fluxscope_dual_frame_stats_frame_id", Int32, 1},               // 233
    {"fluxscope_dual_frame_stats_src_focus_distance", Double, 1},    // 234
    {"fluxscope_dual_frame_stats_src_intrinsics", Double, 4},        // 235
    {"fluxscope_dual_frame_stats_tar_intrinsics", Double, 4},        // 236
    {"fluxscope_dual_frame_stats_feature_matches", Double, 270},     // 237
    {"fluxscope_dual_frame_stats_matched_features_size", Int32, 1},  // 238
    {"realtime_grid_transform_follower", Float, 8450},               // 239
    {"request_warp_follower_camera", Bool, 1},                       // 240
    {"fluxscope_dual_frame_stats_is_valid", Bool, 1},                // 241
    {"face_deblur_lowlight_lux_threshold", Byte, 1},                 // 242
    {"face_deblur_min_exposure_time_us", Uint32, 1},                 // 243
    {"pd_hardware_data_shape", Float, 9},                            // 244
    {"pd_hardware_data_vector", Float, 4608},                        // 245
    {"is_remosaicked_follower", Bool, 1},                            // 246
    {"view_finder_touch_point", Float, 2},                           // 247
    {"zir_mode", Uint32, 1},                                         // 248
    {"sensor_binning_factor_secondary", Uint32, 2},                  // 249
    {"lens_vcm_sensitivity", Float, 1},                              // 250
    {"lens_vcm_sensitivity_secondary", Float, 1},                    // 251
    {"lens_vcm_infinity_raw_dac", Int32, 1},                         // 252
    {"lens_vcm_infinity_raw_dac_secondary", Int32, 1},               // 253
    {"lens_vcm_macro_raw_dac", Int32, 1},                            // 254
    {"lens_vcm_macro_raw_dac_secondary", Int32, 1},                  // 255
    {"fluxscope_toggle_enable", Bool, 1},                            // 256
    {"fluxscope_toggle_target_zoom_ratio", Float, 1},                // 257
    {"face_depth", Float, 10},                                       // 258
    {"face_depth_confidence", Float, 10},                            // 259
    {"face_deblur_needed", Bool, 1},                                 // 260
    {"af_foreground_diopter", Float, 1},                             // 261
    {"af_background_diopter", Float, 1},                             // 262
    {"fluxscope_af_diopter_range", Float, 9},                        // 263
    {"fluxscope_tof_distance_range", Float, 9},                      // 264
    {"is_frame_dropped", Bool, 1},                                   // 265
    {"face_deblur_id", Int32, 10},                                   // 266
    {"face_deblur_number", Uint32, 1},                               // 267
    {"fluxscope_nextframe_camera_switch", Bool, 1},                  // 268
    {"aizoom_saliency_min_zoom_ratio", Float, 1},                    // 269
    {"aizoom_saliency_inference_frequency", Float, 1},               // 270
    {"video_format", Uint32, 1},                                     // 271
    {"midtone_gain", Float, 1},                                      // 272
    {"fluxscope_homography", Float, 9},                              // 273
    {"bokeh_data_focus_rect", Float, 4},                             // 274
    {"bokeh_data_focus_diopter", Float, 1},                          // 275
    {"bokeh_data_min_depth_diopter", Float, 1},                      // 276
    {"bokeh_data_max_depth_diopter", Float, 1},                      // 277
    {"fluxscope_fov_backwards_scaling_clamp_low", Float, 1},         // 278
    {"ois_is_fast_centering_mode", Bool, 1},                         // 279
    {"is_preview_frozen", Bool, 1},                                  // 280
    {"fluxscope_homography_sensor_crop", Float, 9},                  // 281
    {"is_sharp_frame", Bool, 1},                                     // 282
    {"fluxscope_transition_control", Uint32, 1},                     // 283
    {"actual_user_zoom_ratio", Float, 1},                            // 284
    {"dezori_contrast", Float, 1},                                   // 285
    {"dezori_portrait_contrast", Float, 1},                          // 286
    {"blur_refine_status", Uint32, 1},                               // 287
    {"realtime_alignment_grid", Float, 18432},                       // 288
    {"aizoom_lock_mode", Uint32, 1},                                 // 289
    {"tele_optical_zoom_ratio", Float, 1},                           // 290
    {"fluxscope_dual_frame_stats_status_code", Int32, 1},            // 291
    {"trigger_deblur_frame", Bool, 1},                               // 292
    {"frame_nbv", Float, 1},                                         // 293
    {"frame_short_tet", Float, 1},                                   // 294
    {"frame_long_tet", Float, 1},                                    // 295
    {"rendering_engine_blur_radii", Float, 256},                     // 296
    {"rendering_engine_blur_alphas", Float, 768},                    // 297
    {"rendering_engine_sharp_alpha", Float, 256},                    // 298
    {"rendering_engine_noise_strength_gain", Float, 1},              // 299
    {"rendering_engine_luma_scaling_lut", Float, 129},               // 300
    {"rendering_engine_noise_band_weights", Float, 2},               // 301
    {"rendering_engine_hash_seeds_x", Int32, 3},                     // 302
    {"rendering_engine_hash_seeds_y", Int32, 3},                     // 303
    {"rendering_engine_permutation_a1", Int32, 3},                   // 304
    {"rendering_engine_permutation_a2", Int32, 3},                   // 305
    {"face_tilt_angle", Float, 10},                                  // 306
    {"face_pan_angle", Float, 10},                                   // 307
    {"skin_tone_type", Float, 10},                                   // 308
    {"estimated_object_distance_diopter", Float, 1},                 // 309
    {"control_zoom_ratio", Float, 1},                                // 310
    {"portrait_preview_request_blur_level", Float, 1},               // 311
    {"stray_light_subtraction_strengths", Float, 3},                 // 312
    {"highlight_scale", Float, 1},                                   // 313
    {"invoke_blending_process", Bool, 1},                            // 314
    {"rgb_input_crop_info", Float, 4},                               // 315
};

}  // namespace mur_tags

}  // namespace rezaz
