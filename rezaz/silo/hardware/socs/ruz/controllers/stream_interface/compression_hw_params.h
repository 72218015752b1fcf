// Which blocks of which chip write and read compressed images, and what a link uses when nobody chooses. An unknown
// chip is fatal.
#pragma once

#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/core/data_types/ip_connection.h"
#include "rezaz/silo/hardware/socs/common/drivers/votf_c2serv/votf_c2serv.h"

namespace rezaz {

// Whether that port of a block can be on that side of such a link with that compression.
bool SupportsCompression(ChipRevision chip, VotfIp port, LinkRole role, const ConnectedIpPair& pair,
                         BufferCompression compression);

// `small`: the stronger of the two lossy kinds.
BufferCompression GetHwDmaSyncDefaultCompression(ChipRevision chip, const ConnectedIpPair& pair, bool small);

}  // namespace rezaz
