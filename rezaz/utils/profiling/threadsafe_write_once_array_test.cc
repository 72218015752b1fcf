#include "rezaz/utils/profiling/threadsafe_write_once_array.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <thread>

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::Pair;

TEST(ThreadSafeWriteOnceArrayTest, RacingThreadsShareOneElementUntilItIsCleared) {
  constexpr int kThreads = 4;
  ThreadSafeWriteOnceArray<std::atomic<int>> counters(255);
  for (int round = 0; round < 50; ++round) {
    {
      std::latch start(kThreads);
      std::vector<std::jthread> threads;
      for (int i = 0; i < kThreads; ++i) {
        threads.emplace_back([&] {
          start.arrive_and_wait();
          ++*counters.Get(254, /*initial value*/ 10);
        });
      }
    }
    counters.Get(3, 0);

    std::vector<std::pair<int, int>> elements;
    counters.ForEach([&](uint8_t index, const std::atomic<int>& counter) { elements.emplace_back(index, counter); });
    ASSERT_THAT(elements, ElementsAre(Pair(3, 0), Pair(254, 10 + kThreads)));
    ASSERT_EQ(counters.created_count(), 2u);
    counters.Clear();
  }
}

}  // namespace
}  // namespace rezaz
