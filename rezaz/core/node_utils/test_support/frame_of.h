// Frames for tests that call a node themselves, such as with those of two cameras on one port.
#pragma once

#include <memory>
#include <utility>

#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/frame/payload_frame.h"

namespace rezaz {

template <typename T>
RelFrame FrameOf(std::shared_ptr<T> payload) {
  return {0, std::make_shared<SharedPayloadFrame<T>>(std::make_shared<CameraTimeDomain>(0), false, 0, 0,
                                                     std::move(payload))};
}
inline RelFrame FrameOf(PowerMode mode) {
  return {0, std::make_shared<DpmFrame>(std::make_shared<CameraTimeDomain>(0), 0, mode, PowerModeUpdateInfo())};
}

}  // namespace rezaz
