// Where the snapshot block, which knows a session only by the framework's interface, finds the power service's client.
// Each session that opens fills the slot, which is empty once that client is gone. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "rezaz/controllers/powerhal/camera_powerhal.h"

namespace rezaz {

inline constexpr std::string_view kShotBoost = "CAMERA_SHOT";
inline constexpr int32_t kShotBoostMs = 300;

// Does not keep the client alive.
void SetProcessPowerHal(std::weak_ptr<CameraPowerHal> power_hal);
// Null while the slot is empty.
std::shared_ptr<CameraPowerHal> GetProcessPowerHal();

}  // namespace rezaz
