#include "rezaz/api/sensor/exposure_mode.h"

#include "rezaz/api/log/log.h"

namespace rezaz_api {

std::string_view ToString(ExposureMode mode) {
  switch (mode) {
    case ExposureMode::kSingleExposure: return "Single Exposure Mode";
    case ExposureMode::kDualExposure: return "Dual Exposure Mode";
    case ExposureMode::kTripleExposure: return "Triple Exposure Mode";
  }
  constexpr std::string_view kUnknown = "Unknown Exposure Mode";
  LOG(ERROR) << kUnknown;
  return kUnknown;
}

std::ostream& operator<<(std::ostream& os, ExposureMode mode) { return os << ToString(mode); }

}  // namespace rezaz_api
