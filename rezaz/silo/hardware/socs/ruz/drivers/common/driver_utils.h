// Small helpers that the block drivers share.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/status/status.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

// Size of a lossily compressed block in units of 32 bytes, as DMA registers want it.
StatusOr<uint32_t> GetHbwcLossyInfo(HalPixelFormat format);

// Reads a register block and appends it to `out` as text, or logs it.
void DumpRegisters(std::string_view name, QmisClient* client, int32_t block, uint32_t size, std::string* out = nullptr);

}  // namespace rezaz
