#include "rezaz/utils/profiling/telemetry_scene_mode.h"

#include <iterator>

#include "rezaz/api/log/log.h"

namespace rezaz {

uint32_t ToTelemetrySceneMode(uint32_t camera_mode) {
  static constexpr uint8_t kCodeByMode[] = {0, 8, 1, 2, 3, 4, 5, 15, 6, 7, 9, 10, 11, 12, 13, 14, 16, 17, 18};
  if (camera_mode < std::size(kCodeByMode)) return kCodeByMode[camera_mode];
  LOG(ERROR) << "Unexpected value for SceneMode: " << camera_mode;
  return 0;
}

}  // namespace rezaz
