/*
 * Both tests read only the key's own fields. An unset field counts as zero or as the invalid
 * enumerator, so an empty key is of neither kind.
 */
#include "rezaz_iq/z3_shared/protos/tuning_usecase_kinds.h"

#include <algorithm>

namespace zeruzeve {

bool IsSensorOnlyUsecase(const TuningUsecase& usecase) {
  return usecase.camera_sensor() != 0 && usecase.sensor_mode() == INVALID_SENSOR_MODE &&
         usecase.camera_usecase() == INVALID_CAMERA_USECASE;
}

bool IsSensorBringupUsecase(const TuningUsecase& usecase) {
  static constexpr uint32_t kBringupSensors[] = {10, 14, 38, 70, 101, 142};
  return std::ranges::count(kBringupSensors, usecase.camera_sensor()) > 0;
}

}  // namespace zeruzeve
