// What the statistics engine and its driver can take: of a camera's requirements, and of a frame's images in memory.
#pragma once

#include <cstdint>

#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_requirements.h"

namespace rezaz {

// The pixels of the shared line buffers that belong to a context, which is its widest input.
int32_t GetBayerLineBufferWidth(int context_index);
int32_t GetPdafLineBufferWidth();

// Of a context that is not only for the power.
Status CheckZ3aaRequirements(const Z3aaRequirements& requirements, bool input_dma_requested);
Status CheckZ3aaInputImages(const Z3aaFrame& frame, const Z3aaRequirements& requirements);

}  // namespace rezaz
