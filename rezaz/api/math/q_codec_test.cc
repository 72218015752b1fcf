#include "rezaz/api/math/q_codec.h"

#include <gtest/gtest.h>

#include <cmath>

namespace rezaz {
namespace {

TEST(QCodecTest, RoundsHalvesAwayFromZeroAndSaturates) {
  const QCodec codec(2, 2);
  const std::pair<double, int64_t> kCases[] = {{1.25, 5}, {0.125, 1}, {-0.125, -1},   {0.12, 0},
                                               {3.9, 15}, {-4, -15},  {INFINITY, 15}, {NAN, 0}};
  for (const auto& [value, code] : kCases) EXPECT_EQ(codec.Encode(value), code) << value;
  EXPECT_EQ(codec.Decode(-5), -1.25);
  EXPECT_EQ(QCodec(63, 0).Encode(1e300), INT64_MAX);
}

}  // namespace
}  // namespace rezaz
