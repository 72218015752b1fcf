// The register blocks behind the image pipe's device, and the sizes of raw images that it takes.
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

inline constexpr int32_t kItpBlock = 0;   // colour and tone
inline constexpr int32_t kDnsBlock = 1;   // the raw-domain front, and the conversion to YUV
inline constexpr int32_t kItscBlock = 2;  // the scaler
inline constexpr int32_t kDnsGlueBlock = 3;
inline constexpr int32_t kItpSsmtBlock = 4;

// Of the first two blocks: what is written there takes effect when the next frame starts, and stays for those after it.
inline constexpr int64_t kShadowBankOffset = 0x8000;

inline constexpr Size kItpMinInputSize{120, 32};
inline constexpr Size kItpMaxInputSize{5184, 3880};

}  // namespace rezaz
