#include "rezaz/drivers/sensors/sensor_mode_requirement.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& os, const SensorModeRequirement& r) {
  const std::ios::fmtflags flags = os.setf(std::ios::boolalpha);
  os << "{size = " << r.size << ", frame_rate_range = " << r.frame_rate_range
     << ", request_binning_mode = " << r.request_binning_mode << ", request_pd_stream = " << r.request_pd_stream
     << ", only_config_logical_cam_stream = " << r.only_config_logical_cam_stream
     << ", camera_id = " << (r.camera_id ? "[<recursive>]" : "nullopt") << ", require_full_fov = " << r.require_full_fov
     << ", is_high_frame_rate = " << r.is_high_frame_rate << ", crop_margin = " << r.crop_margin
     << ", is_sibling_camera_participating = " << r.is_sibling_camera_participating
     << ", sub_image_count = " << r.sub_image_count << ", is_face_auth = " << r.is_face_auth
     << ", is_video_mode = " << r.is_video_mode << ", is_high_resolution_mode = " << r.is_high_resolution_mode
     << ", is_vavuzad_enabled = " << r.is_vavuzad_enabled << ", is_dodud_enabled = " << r.is_dodud_enabled
     << ", is_specific_aspect_ratio_video = " << r.is_specific_aspect_ratio_video
     << ", require_exact_size = " << r.require_exact_size << ", force_sensor_mode_index = " << r.force_sensor_mode_index
     << ", is_multi_cam_usecase = " << r.is_multi_cam_usecase << ", raw_stream_usecase = " << r.raw_stream_usecase
     << ", is_high_resolution_standalone_mode = " << r.is_high_resolution_standalone_mode << "}";
  os.flags(flags);
  return os;
}

}  // namespace rezaz
