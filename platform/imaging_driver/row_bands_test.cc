#include "platform/imaging_driver/row_bands.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace imaging_driver {
namespace {

TEST(ForEachRowBand, GivesEveryRowOnceAlsoToSeveralCallersAtATime) {
  std::vector<std::jthread> callers;
  for (const int height : {0, 1, 48, 49, 2464}) {
    callers.emplace_back([height] {
      std::vector<int> visits(height);
      for (int round = 0; round < 20; ++round) {
        ForEachRowBand(3280, height, [&](int first_row, int end_row) {
          EXPECT_EQ(first_row % kRowBandAlignment, 0);
          for (int row = first_row; row < end_row; ++row) ++visits[row];
        });
      }
      EXPECT_EQ(visits, std::vector(height, 20));
    });
  }
}

}  // namespace
}  // namespace imaging_driver
