// The pre-processor's white-balance gains.
#pragma once

#include <cstdint>

#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

struct WhiteBalanceConfig;

// Both greens get the even one's gain. InvalidArgument for a gain that is not a number from 0 to 2047.5; nothing is
// written then.
Status ConfigureWbg(IoEntryBuilder& io, int32_t core, uint32_t pixel_order, const WhiteBalanceConfig& gains);

}  // namespace rezaz
