// The blocks of the image pipe that work on detail: they denoise, demosaic, sharpen, and add noise back. Each function
// writes its block into the shadow bank and leaves the builder's base offset there. After an error nothing of the block
// is written.
#pragma once

#include "rezaz/api/status/status.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/itp_block_inputs.h"

namespace rezaz {

// These follow the request's noise-reduction mode.
Status ConfigureHqdns(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureStk(const ItpBlockInputs& frame, IoEntryBuilder& io);

// These follow its edge mode.
Status ConfigureNsmix(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureSnadd(const ItpBlockInputs& frame, IoEntryBuilder& io);

Status ConfigureDmsc(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureEdgedet(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureNfltr(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureSharp(const ItpBlockInputs& frame, IoEntryBuilder& io);
Status ConfigureSkind(const ItpBlockInputs& frame, IoEntryBuilder& io);

}  // namespace rezaz
