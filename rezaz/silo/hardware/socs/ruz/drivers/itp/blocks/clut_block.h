// The image pipe's colour table. The hardware has a current table and four sets, and tells which version it runs on.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/status/status.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/itp_block_inputs.h"
#include "rezaz_iq/z3_shared/ruz/translators/clut_online_translator.h"

namespace rezaz {

enum class ClutSet : uint32_t { kA = 0, kB = 1, kC = 2, kD = 3 };

// Into a fresh record. The table is off under a request's own curve.
Status TranslateClutSettings(const ItpBlockInputs& frame, ClutRegisters& settings);

// Into the set, which the next frame then takes; without one, into the current table. `settings` is not copied: it must
// live until the entries are submitted for the last time.
void WriteClutSettings(const ClutRegisters& settings, uint8_t version, std::optional<ClutSet> set, IoEntryBuilder& io);

StatusOr<uint8_t> ReadClutSetVersion(QmisClient& client);

}  // namespace rezaz
