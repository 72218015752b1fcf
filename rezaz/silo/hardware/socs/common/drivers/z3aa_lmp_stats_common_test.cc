/*
 * Tests the range checks at their bounds and runs the grid corrections over a table of requests
 * for a 4000 x 3000 image. Each table row is also checked for its log: a warning must appear
 * exactly when the grid had to change.
 */
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_stats_common.h"

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

TEST(StatsGridTest, ChecksIncludeTheirBounds) {
  EXPECT_OK(CheckGridDimensions({.grid_width = 64, .grid_height = 1}, 8, 64, 1, 48));
  EXPECT_THAT(CheckGridDimensions({.grid_width = 65, .grid_height = 1}, 8, 64, 1, 48),
              StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(CheckStatsCellSize(7, 4, 256, 1), StatusIs(StatusCode::kOutOfRange, HasSubstr("divisible by 2")));
  EXPECT_THAT(CheckStatsCellSize(3, 4, 256, 1), StatusIs(StatusCode::kOutOfRange, HasSubstr("[4,256]")));
  EXPECT_THAT(CheckScalerOutputSize(640, 481, 32, 640), StatusIs(StatusCode::kInvalidArgument));
  // Both width and height are wrong here, and the width's range decides the code.
  EXPECT_THAT(CheckScalerOutputSize(641, 481, 32, 640), StatusIs(StatusCode::kOutOfRange));
}

TEST(StatsGridTest, IsCorrectedUntilItCanBeProgrammed) {
  // The AWB limits come from the chip's constants, so a chip is chosen before the first case.
  kChipRevision = ChipRevision::kRuzProA0;
  // Not a bit count; it selects the AWB function in the loop below.
  constexpr int kAwb = -1;
  const struct {
    int ae_fractional_bits;
    StatsGrid requested;
    StatsGrid expected;
  } kCases[] = {
      {kAwb, {64, 48, 62, 62, 16, 12}, {64, 48, 62, 62, 16, 12}},
      {kAwb, {8, 8, 3, 301, 5, -3}, {8, 8, 4, 256, 4, 0}},
      {kAwb, {64, 48, 64, 64, 0, 0}, {64, 48, 62, 62, 32, 24}},
      {kAwb, {64, 48, 62, 62, 5000, 0}, {64, 48, 4, 62, 3744, 0}},
      {kAwb, {0, 0, 62, 62, 0, 0}, {0, 0, 62, 62, 0, 0}},
      {0, {8, 8, 300, 5, 0, 0}, {8, 8, 256, 6, 0, 0}},
      {0, {8, 8, 65536 + 62, 62, 0, 0}, {8, 8, 256, 62, 0, 0}},
      {7, {64, 48, 8000, 8192, 0, 0}, {64, 48, 8000, 62 << 7, 0, 24}},
  };
  for (int index = 0; auto [bits, grid, expected] : kCases) {
    const LogCapture log;
    // Taken before the call, which overwrites grid. The binding copies each row, so the const
    // table stays as it is.
    const bool needs_correction = grid != expected;
    bits == kAwb ? AdjustAwbStatsGrid(grid, 4000, 3000) : AdjustAeStatsGrid(grid, bits, 4000, 3000);
    EXPECT_EQ(grid, expected) << index;
    EXPECT_EQ(!log.text().empty(), needs_correction) << index;
    ++index;
  }
}

}  // namespace
}  // namespace rezaz
