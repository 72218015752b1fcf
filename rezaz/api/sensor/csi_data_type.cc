#include "rezaz/api/sensor/csi_data_type.h"

namespace rezaz_api {

int CsiDataTypeToBitDepth(CsiDataType type) {
  switch (type) {
    case CsiDataType::kEmbedded8:
    case CsiDataType::kRaw8: return 8;
    case CsiDataType::kRaw10:
    case CsiDataType::kUserDefined7: return 10;
    case CsiDataType::kRaw12: return 12;
    case CsiDataType::kRaw14: return 14;
    case CsiDataType::kRaw16: return 16;
    case CsiDataType::kRgb888: return 24;
    case CsiDataType::kNone: break;
  }
  return 0;
}

std::ostream& operator<<(std::ostream& os, CsiDataType type) { return os << static_cast<int>(type); }

}  // namespace rezaz_api
