#include "rezaz/api/sensor/sensor_per_frame.h"

#include <string_view>

namespace rezaz_api {
namespace {

void PrintExposure(std::ostream& os, std::string_view prefix, const SensorGainRequest& gains, rezaz::Duration time) {
  os << ", " << prefix << "analog_gain: " << gains.analog << ", " << prefix << "digital_gain: " << gains.digital << ", "
     << prefix << "exposure_time: " << time;
}

}  // namespace

std::ostream& operator<<(std::ostream& os, PdafDodudType type) {
  switch (type) {
    case PdafDodudType::kLow: return os << "Low pdaf gain Dodud selection";
    case PdafDodudType::kHigh: return os << "High pdaf gain Dodud selection";
    case PdafDodudType::kInvalid: break;
  }
  return os << "Invalid pdaf gain Dodud selection";
}

std::ostream& operator<<(std::ostream& os, const SensorPerFrameSettings& settings) {
  os << "{frame_duration: " << settings.frame_duration;
  PrintExposure(os, "", settings.gains, settings.exposure_time);
  PrintExposure(os, "long_", settings.long_gains, settings.long_exposure_time);
  PrintExposure(os, "mid_", settings.mid_gains, settings.mid_exposure_time);
  return os << "}";
}

}  // namespace rezaz_api

namespace rezaz {

std::vector<uint8_t> SerializeActivatedSensorCapabilities(const rezaz_api::ActivatedSensorCapabilitiesBundle& bundle) {
  return {bundle.remosaic, bundle.dodud, bundle.vavuzad};
}

}  // namespace rezaz
