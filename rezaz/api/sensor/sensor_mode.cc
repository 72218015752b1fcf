#include "rezaz/api/sensor/sensor_mode.h"

namespace rezaz_api {

std::ostream& operator<<(std::ostream& os, const BinningFactor& factor) {
  return os << "{x: " << factor.x << ", y: " << factor.y << "}";
}

}  // namespace rezaz_api
