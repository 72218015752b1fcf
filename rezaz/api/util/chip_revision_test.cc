/*
 * Runs property texts through the reader and compares the resulting name, or "refused" when the
 * reader returns an error.
 */
#include "rezaz/api/util/chip_revision.h"

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(ChipRevisionTest, IsTheSimulatedChipUnlessThePropertyNamesAnother) {
  const std::pair<const char*, std::string_view> kCases[] = {
      {"", "RuzProA0"}, {"2", "RuzB0"}, {"7", "revision 7"}, {"1", "refused"}, {"B0", "refused"}};
  for (const auto& [text, name] : kCases) {
    const platform::ScopedProperty property("ro.boot.chip_revision", text);
    // The condition is evaluated first, so kChipRevision is dereferenced after a successful read
    // has set it.
    EXPECT_EQ(ReadChipRevisionFromHardware().ok() ? ChipRevisionToString(*kChipRevision) : "refused", name);
  }
}

}  // namespace
}  // namespace rezaz
