#include "rezaz/api/sensor/sensor_properties.h"

namespace rezaz_api {

std::ostream& operator<<(std::ostream& os, const SensorSettingsRange& range) {
  os << "{analog_gain: " << range.analog_gain << ", digital_gain: " << range.digital_gain
     << ", exposure_linecount: " << range.exposure_linecount << ", exposure_time_ns: " << range.exposure_time_ns
     << ", max_frame_length_lines: " << range.max_frame_length_lines
     << ", max_linecount_normal: " << range.max_linecount_normal;
  if (range.vendor_tag_max_analog_gain) os << ", vendor_tag_max_analog_gain: " << *range.vendor_tag_max_analog_gain;
  return os << "}";
}

}  // namespace rezaz_api
