// The bench's flash, which all rear cameras share.
#pragma once

#include <memory>

#include "rezaz/controllers/flash/flash_controller.h"

namespace rezaz {
class QmisClient;
}

namespace rezaz::bench {

inline constexpr char kFlashNode[] = "/dev/qmis-flash-bench-rear";
inline constexpr float kDefaultTorchCurrent = 100;  // mA, as the next
inline constexpr float kDefaultStrobeCurrent = 200;
inline constexpr rezaz_api::FlashDeviceSpec kFlashSpec = {.min_torch_current = 10,
                                                          .max_torch_current = 200,
                                                          .min_strobe_current = 100,
                                                          .max_strobe_current = 1000,
                                                          .torch_current_limit = 200,
                                                          .covered_lens_torch_current_limit = 50,
                                                          .max_flash_level = 20,
                                                          .max_vendor_level = 19};

// Thread-safe. A setting without currents gets the default; others are brought into the range of their mode.
StatusOr<std::unique_ptr<FlashDriver>> MakeFlashDriver(std::unique_ptr<QmisClient> client);

}  // namespace rezaz::bench
