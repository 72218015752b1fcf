/*
 * Builds the time in the local zone, as the formatter does, so the expected text does not depend
 * on the machine's zone.
 */
#include "rezaz/utils/timestamp_string.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(TimestampStringTest, PadsEveryFieldSoThatNamesSortByTime) {
  const Time time = absl::FromCivil(absl::CivilSecond(2026, 12, 19, 9, 5, 7), absl::LocalTimeZone());
  // The 42,999 microseconds are cut to 42 ms, not rounded to 43.
  EXPECT_EQ(GetTimestampString(time + Microseconds(42'999)), "20261219_090507_042");
}

}  // namespace
}  // namespace rezaz
