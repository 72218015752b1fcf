#include "host/test_support/random_day.h"

#include <gtest/gtest.h>

namespace host {
namespace {

TEST(RandomDayTest, AtRestTheBenchShowsNoTraceOfWhatCameBefore) {
  ExpectNoTraceOfRandomDays(
      {.device = kBench, .can_focus = true, .has_flash = true, .widest_zoom = 0.5f, .longest_zoom = 10, .seed = 504});
}

}  // namespace
}  // namespace host
