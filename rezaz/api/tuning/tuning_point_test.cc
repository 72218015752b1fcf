#include "rezaz/api/tuning/tuning_point.h"

#include <cmath>

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(TuningCoordinatesTest, OnlyInvisibleStepsAreWithinTheThreshold) {
  const struct {
    TuningCoordinates a;
    TuningCoordinates b;
    bool within;
  } kCases[] = {
      {{.cct = 5000}, {.cct = 5040}, true},
      {{.cct = 5000}, {.cct = 5060}, false},
      {{.bv = -0.02F}, {.bv = 0.02F}, true},
      {{.bv = 10}, {.bv = 10.06F}, false},
      {{.snapshot_stage = 1}, {.snapshot_stage = 1.001F}, false},
      {{.frame_count = 30}, {.frame_count = 900}, true},
      {{.frame_count = 29}, {.frame_count = 30}, false},
      {{.real_gain = NAN}, {.real_gain = NAN}, false},
      {{.real_gain = 1}, {.real_gain = INFINITY}, false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(c.a.IsWithinIqThreshold(c.b), c.within) << "case " << &c - kCases;
    EXPECT_EQ(c.b.IsWithinIqThresholdWithLog(c.a), c.within) << "case " << &c - kCases;
  }
}

}  // namespace
}  // namespace rezaz
