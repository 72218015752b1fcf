// The blocks of the image pipe that work on tone and colour. Each function writes its block into the shadow bank and
// leaves the builder's base offset changed. After an error nothing of the block is written.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/itp_block_inputs.h"

namespace rezaz {

// For every frame. The grid goes into one of two table sets, while the running frame reads the other.
Status ConfigureLtm(const ItpBlockInputs& frame, bool use_set_b, IoEntryBuilder& io);

Status ConfigureLtmGamma(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureCcm(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureGammaRgb(const ItpBlockInputs& frame, IoEntryBuilder& io, TonemapConfig& applied);
Status ConfigurePrc(const ItpBlockInputs& frame, IoEntryBuilder& io);  // off under a request's own curve
Status ConfigureRgbToYuv(const ItpBlockInputs& frame, IoEntryBuilder& io);

}  // namespace rezaz
