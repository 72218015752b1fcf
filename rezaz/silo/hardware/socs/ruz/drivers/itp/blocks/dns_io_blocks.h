// Where the raw images of a batch enter the image pipe, and how its front passes them on. Both are written for every
// frame, into the shadow bank, where they leave the builder's base offset.
#pragma once

#include <memory>
#include <span>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

// Enrols the images, of which there are 1 to 16. InvalidArgument unless they are raw images of one format that the chip
// can read.
Status ConfigureDnsReadDma(ChipRevision chip_revision, std::span<const std::shared_ptr<Image>> images,
                           QmisClient& client, IoEntryBuilder& io);

void ConfigureDnsOutputFifo(ChipRevision chip_revision, Size size, IoEntryBuilder& io);

}  // namespace rezaz
