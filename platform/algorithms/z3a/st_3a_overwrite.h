// The camera that 3A would rather have than the one that the zoom ratio chooses.
#pragma once

#include <cstdint>

namespace rezaz {

enum class St3aOverwrite : uint32_t {
  kNone = 0,
  kWide = 1,  // not the tele, unless the zoom is so long that nothing else will do
  kTele = 2,
  kUltraWide = 3,
  kWideVirtual = 4,
  kFrontWide = 5,
  kFrontVirtual = 6,
  kWideWithFollower = 7,
  kUltrawideWithFollower = 8,
  kWideVirtualWithFollower = 9,
  kTeleVirtual = 10,
  kBlockTele = 11,
  kBlockVirtual = 12,
  kUltraWideMacro = 13,
};

}  // namespace rezaz
