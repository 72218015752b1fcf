#include "host/test_support/random_day.h"

#include <gtest/gtest.h>

namespace host {
namespace {

TEST(RandomDayTest, AtRestTheTabletShowsNoTraceOfWhatCameBefore) { ExpectNoTraceOfRandomDays({.seed = 121}); }

}  // namespace
}  // namespace host
