// Finds out from pairs of pictures how two cameras stand to each other. The calibration and the context are bytes that
// only the library reads; here they are text that says what it was given. One instance serves one call at a time.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace rezaz {

struct CameraCapture {
  const uint8_t* image_data = nullptr;  // luma, without gaps between the rows
  uint32_t width = 0, height = 0, num_bytes = 0;
  float crop_min_x = 0, crop_min_y = 0, crop_width = 1, crop_height = 1;  // of the active array
  int32_t ois_timestamp = 0;  // the low half of a time in ns, as the library has it
  int32_t ois_x = 0, ois_y = 0;
  double focus_distance = 0;
  std::vector<double> object_distance_range, tof_target_distance;
  // One value for each zone: the distance, how sure the sensor is of it, and the signal's share of all light.
  std::vector<double> multizone_tof_distance, multizone_tof_af_confidence, multizone_tof_st_confidence;
  uint32_t vcm = 0;  // where the lens's coil was sent
  bool has_vcm = false;
  uint32_t camera_id = 0;
  int32_t sensor_temperature = 0;
};

struct AutocalOutput {
  std::vector<std::string> calibrations;  // the last one counts
  double mean_reprojection_error = 0;
  int32_t feature_matches_count = 0;
  double calibration_confidence = 0;
  std::string context;
  std::string debug_info;
};

inline constexpr uint32_t kAutocalInterface = 1;

// Goes on from the context of an earlier instance; an empty one begins anew. Null for another interface.
void* AutocalInitialize(uint32_t interface, const std::string& revision, const std::string& context);
int32_t AutocalProcess(void* handle, const std::vector<CameraCapture>& captures, AutocalOutput* output);  // 0: done
void AutocalDestroy(void* handle);

}  // namespace rezaz
