#include "rezaz/api/memory/lockless_unordered_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {
namespace {

struct Record {
  static constexpr std::string_view kName = "Record";
  std::string text;
};

TEST(LocklessUnorderedQueueTest, AFullQueueIsFlushedAndLosesARecordOnlyWhenThatDoesNotHelp) {
  const LogCapture log;
  LocklessUnorderedQueue<Record> queue(1);
  queue.Push(0, {"first"}, [] { ADD_FAILURE(); });
  queue.Push(0, {"second"}, [&] { EXPECT_EQ(queue.Pop().text, "first"); });

  int flushes = 0;
  queue.Push(0, {"third"}, [&] { ++flushes; });
  EXPECT_EQ(flushes, 5);
  EXPECT_THAT(log.text(), ::testing::HasSubstr("Unable to free lockless queue Record"));
  EXPECT_EQ(queue.Pop().text, "second");
  EXPECT_TRUE(queue.Empty());
}

TEST(LocklessUnorderedQueueTest, RecordsOfManyThreadsArriveOnceWhileSlotsAreReused) {
  constexpr int kThreads = 4;
  constexpr int kRecordsPerThread = 10'000;
  constexpr int kRecordsBetweenDrains = 2;
  LocklessUnorderedQueue<Record> queue(kThreads * kRecordsBetweenDrains);
  Mutex consumer_mutex;
  std::vector<int> arrivals(kThreads * kRecordsPerThread);
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&, thread] {
        for (int i = 0; i < kRecordsPerThread; ++i) {
          // A slot that the consumer is just emptying is back when it has left.
          queue.Push(0, {std::to_string(thread * kRecordsPerThread + i)}, [&] { MutexLock wait(consumer_mutex); });
          if ((i + 1) % kRecordsBetweenDrains != 0) continue;
          MutexLock lock(consumer_mutex);
          while (!queue.Empty()) ++arrivals[std::stoi(queue.Pop().text)];
        }
      });
    }
  }
  EXPECT_THAT(arrivals, ::testing::Each(1));
  EXPECT_EQ(queue.size(), 0u);
}

}  // namespace
}  // namespace rezaz
