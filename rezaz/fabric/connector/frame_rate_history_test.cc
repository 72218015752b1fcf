/*
 * Runs lists of frame rate changes through one FrameRateHistory, reset between the cases, and
 * compares the offset of each frame from 0 on.
 */
#include "rezaz/fabric/connector/frame_rate_history.h"

#include <gtest/gtest.h>

#include <vector>

namespace rezaz {
namespace {

TEST(FrameRateHistoryTest, OffsetRisesAtOnceAndFallsFrameByFrame) {
  const struct {
    std::vector<FrameRateEntry> entries;
    std::vector<int32_t> offsets;  // from frame 0 on
  } cases[] = {
      {{}, {-5, -5}},
      {{{2, 1}}, {-5, -5, -3, -3}},
      {{{4, 0}, {1, 3}}, {-5, -2, -2, -2, -3, -4, -5, -5}},
      {{{4, 1}, {1, 2}}, {-5, -5, -5, -5}},  // taken back in time
      {{{4, 1}, {2, 1}}, {-5, -5, -3}},      // the later one holds
  };
  // Gives -5 at factor 1, -3 at factor 2 and -2 at factor 4, so the way back from -2 takes three
  // frames.
  FrameRateHistory history(VariableOffset(-1, 4));
  for (const auto& [entries, expected] : cases) {
    history.Reset();
    for (const FrameRateEntry& entry : entries) history.AddEntry(entry);
    std::vector<int32_t> offsets;
    while (offsets.size() < expected.size()) offsets.push_back(history.GetOffset(std::ssize(offsets)));
    EXPECT_EQ(offsets, expected);
  }
}

}  // namespace
}  // namespace rezaz
