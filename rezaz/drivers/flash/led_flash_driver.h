// The driver of a flash of one LED, which all cameras of its side share.
#pragma once

#include <memory>

#include "rezaz/controllers/flash/flash_controller.h"

namespace rezaz {

class QmisClient;

struct FlashLed {
  rezaz_api::FlashDeviceSpec spec;
  float default_torch_current = 0;   // mA
  float default_strobe_current = 0;  // mA
};

// Thread-safe. A setting without currents gets the default; others are brought into the range of their mode.
StatusOr<std::unique_ptr<FlashDriver>> MakeLedFlashDriver(std::unique_ptr<QmisClient> client, const FlashLed& led);

}  // namespace rezaz
