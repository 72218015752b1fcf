/*
 * Parses a property into the process-wide chip revision and turns revisions, named or not, into
 * text.
 */
#include "rezaz/api/util/chip_revision.h"

#include "platform/android/properties.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {

std::optional<ChipRevision> kChipRevision;

std::string ChipRevisionToString(ChipRevision revision) {
  switch (revision) {
    case ChipRevision::kRuzB0: return "RuzB0";
    case ChipRevision::kRuzB1: return "RuzB1";
    case ChipRevision::kRuzProA0: return "RuzProA0";
  }
  // Reached by the numbers without a name, since the switch has no default.
  return StrCat("revision ", revision);
}

std::ostream& operator<<(std::ostream& out, ChipRevision revision) { return out << ChipRevisionToString(revision); }

Status ReadChipRevisionFromHardware() {
  // The fallback is text too, "4", so an unset property passes through the same parsing.
  const std::string text = android::base::GetProperty("ro.boot.chip_revision", StrCat(ChipRevision::kRuzProA0));
  int32_t number = 0;
  // There is no upper bound: 7 is accepted, 1 is refused, and a refusal leaves kChipRevision as it
  // was.
  if (!SimpleAtoi(text, &number) || number < EnumToValue(ChipRevision::kRuzB0)) {
    return FailedPreconditionError("Unsupported chip revision: " + text);
  }
  kChipRevision = static_cast<ChipRevision>(number);
  return OkStatus();
}

}  // namespace rezaz
