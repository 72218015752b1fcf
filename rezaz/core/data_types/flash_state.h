#pragma once

#include <cstdint>

namespace rezaz {

// What the flash did for one frame.
struct FlashState {
  int32_t state = 0;  // an android.flash.state value
};

}  // namespace rezaz
