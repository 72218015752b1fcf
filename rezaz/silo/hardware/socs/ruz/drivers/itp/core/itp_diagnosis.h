// What the image pipe can tell about a frame or a hang: the checksums of the stream behind each block, and the state of
// its FIFOs and DMAs. A register that cannot be read has the error in its place.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz {

void EnableCrc(ChipRevision chip_revision, IoEntryBuilder& io);  // before the frame; the base offset is 0 afterwards
std::string DumpCrc(ChipRevision chip_revision, QmisClient& client, int64_t frame_number);
std::string DumpHangRegisters(ChipRevision chip_revision, QmisClient& client, std::string_view title);

}  // namespace rezaz
