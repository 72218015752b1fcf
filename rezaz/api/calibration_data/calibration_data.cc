/*
 * Prints calibration enumerations for logs and looks up phase-detection data by distance.
 */
#include "rezaz/api/calibration_data/calibration_data.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& os, PdafDccDistance distance) {
  switch (distance) {
    case PdafDccDistance::kNormal: return os << "Normal";
    case PdafDccDistance::kMacro: return os << "Macro";
    case PdafDccDistance::kInfinity: return os << "Infinity";
    case PdafDccDistance::kNormal40cm: return os << "Normal40cm";
  }
  // A number outside the named distances is printed as it is.
  return os << static_cast<uint32_t>(distance);
}

const PdafDccData& PdafCalibration::GetDcc(PdafDccDistance distance) const {
  const auto it = dcc.find(distance);
  // The message relies on the operator above to name the distance.
  CHECK(it != this->dcc.end()) << "PDAF DCC calibration data not found for type " << distance;
  // The reference points into the hash map, so adding or erasing entries can invalidate it; copy
  // the data if the map may change.
  return it->second;
}

std::ostream& operator<<(std::ostream& os, AmberlynDataSource source) {
  switch (source) {
    case AmberlynDataSource::kUnknown: return os << "unknown";
    case AmberlynDataSource::kFactory: return os << "factory";
    case AmberlynDataSource::kFixedConstant: return os << "fixed_constant";
  }
  return os << "UNKNOWN_CONSTANT " << static_cast<uint32_t>(source);
}

}  // namespace rezaz
