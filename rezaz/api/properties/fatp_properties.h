// What the camera publishes for factory tests, as the properties "vendor.camera.fatp.<number>".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "rezaz/api/status/status.h"

namespace rezaz {

// The calibration layouts carry further numbers.
enum class FatpTag : int32_t {
  kSensorProbeStatus = 1,
  kRearSerialNumber = 7,
  kRearInfinityDac = 19,
  kRearMacroDac = 20,
  kRearMipiRate = 22,
  kRearTeleSerialNumber = 70,
  kRearTeleInfinityDac = 82,
  kRearTeleMacroDac = 83,
  kRearTeleMipiRate = 85,
  kRearWideSerialNumber = 90,
  kRearWideInfinityDac = 101,
  kRearWideMacroDac = 102,
  kRearWideMipiRate = 104,
  kFrontSerialNumber = 107,
  kFrontMipiRate = 110,
  kDbrRate = 111,
  kFrontInfinityDac = 121,
  kFrontMacroDac = 122,
  kFrontInnerSerialNumber = 124,
  kFrontInnerMipiRate = 127,
  kFrontOuterSerialNumber = 128,
  kFrontOuterMipiRate = 131,
  kModuleType = 134,
  kModuleRevision = 135,
};

// NotFound for numbers below 1.
StatusOr<std::string> GetFatpSystemPropertyKey(FatpTag tag);
Status SetFatpSystemProperty(FatpTag tag, std::string_view value);

}  // namespace rezaz
