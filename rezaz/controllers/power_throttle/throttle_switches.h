// Which of a throttle controller's rules are in force. Each has a debug property that overrides the device's choice.
#pragma once

#include <cstdint>

namespace rezaz {

struct ThrottleSwitches {
  ThrottleSwitches WithPropertyOverrides() const;

  // When the device is warm.
  bool global_frame_rate = true;
  bool three_a = true;
  bool face_detection = true;
  bool local_tone_mapping = false;
  bool tnr = true;
  bool segmentation = true;
  bool davad = true;
  bool adaptive_stream = true;
  bool low_frame_rate = false;  // those rules also hold in slow sessions

  // For the wide camera while it only helps to sharpen moving faces.
  bool ae_awb_stats_motion_deblur = true;
  bool face_detection_motion_deblur = true;
  bool local_tone_mapping_motion_deblur = true;
  bool davad_motion_deblur = true;
  bool front_end_power_save_mode = true;

  // For the tele camera while it follows.
  bool davad_fusion_follower = true;
  float davad_fusion_follower_fps = 1;
  bool ae_stats_fusion_follower = true;
  bool awb_stats_fusion_follower = true;

  bool global_frame_rate_fusion_zoom = true;
  bool global_frame_rate_video_bokeh = false;
  bool slc_usage = false;

  // Below these gains temporal denoising is not worth its power.
  int32_t gain_tnr_photo_threshold = 0;
  int32_t gain_tnr_video_threshold = 0;
};

}  // namespace rezaz
