// Which image processor this device has.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <string>

#include "rezaz/api/status/status.h"

namespace rezaz {

// Later chips have the numbers from 5 on, without names.
enum class ChipRevision : int32_t { kRuzB0 = 2, kRuzB1 = 3, kRuzProA0 = 4 };

// "RuzB0", "RuzB1", "RuzProA0", else "revision 7".
std::string ChipRevisionToString(ChipRevision revision);
std::ostream& operator<<(std::ostream& out, ChipRevision revision);

// Set by ReadChipRevisionFromHardware(), or by a test, before any thread starts. Not inline: the camera library
// exports nothing but its factories, so it would get a copy of its own.
extern std::optional<ChipRevision> kChipRevision;

// The second generation and whatever follows it; false for an unknown chip.
constexpr bool IsPro(std::optional<ChipRevision> revision) { return revision >= ChipRevision::kRuzProA0; }

// Reads the property "ro.boot.chip_revision"; unset means kRuzProA0. FailedPrecondition for a value that
// is no number or names an older chip than kRuzB0.
Status ReadChipRevisionFromHardware();

}  // namespace rezaz
