/*
 * Tests the pool, its parking and its schedules through the thread ids that tasks report, and the
 * queue beneath it on its own. Results come back through futures, or are read after the pool has
 * joined its threads, so the tests need no locks.
 */
#include "rezaz/api/thread/thread_pool.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <latch>
#include <set>

namespace rezaz {
namespace {

// The threads that take part when that many tasks have to run at the same time.
std::set<pid_t> ThreadsOfMeeting(ThreadPool& pool, int count) {
  // No task gets past the latch before `count` have arrived, so each needs a thread of its own.
  // With fewer active threads this would never return.
  const auto meeting = std::make_shared<std::latch>(count);
  std::vector<std::future<pid_t>> arrivals;
  for (int i = 0; i < count; ++i) {
    arrivals.push_back(pool.Schedule([meeting] { return meeting->arrive_and_wait(), gettid(); }));
  }
  std::set<pid_t> threads;
  for (auto& arrival : arrivals) threads.insert(arrival.get());
  return threads;
}

TEST(ThreadPoolTest, RunsWhatIsQueuedBeforeItEndsEvenWhenAllThreadsAreParked) {
  std::vector<int> order;
  {
    ThreadPool pool(1);
    pool.Resize(0);
    // The unique_ptr makes the task movable only. With the one worker parked beforehand, these
    // tasks run when the pool's destructor drains the queue.
    for (int i = 0; i < 3; ++i) pool.Schedule([&, number = std::make_unique<int>(i)] { order.push_back(*number); });
  }
  EXPECT_EQ(order, (std::vector{0, 1, 2}));
}

TEST(ThreadPoolTest, ParkedThreadsTakeNoTasksAndAreUsedAgain) {
  ThreadPool pool(0);
  // Waits in the queue, as there is no thread until the resize.
  auto early = pool.Schedule([] {});
  pool.Resize(4);
  early.get();
  const std::set<pid_t> all = ThreadsOfMeeting(pool, 4);

  pool.Resize(1);
  std::set<pid_t> used;
  // Each task ends before the next is queued, so one thread is enough; the many rounds give a
  // surplus worker the chance to take one wrongly.
  for (int i = 0; i < 200; ++i) used.insert(pool.Schedule(gettid).get());
  EXPECT_EQ(used.size(), 1);

  pool.Resize(4);
  EXPECT_EQ(ThreadsOfMeeting(pool, 4), all);
}

TEST(ThreadPoolTest, AWorkerReturnsToItsOwnSchedule) {
  ThreadPool pool(1, "NodeStartThreadPool");
  const ThreadSchedule own = pool.Schedule(GetCurrentThreadSchedule).get();
  // The 19 characters of the pool's name are cut to 15.
  EXPECT_EQ(own.name, "NodeStartThread");

  // Asks only for what needs no privilege: the niceness stays, and the CPU is one the worker
  // already has.
  const ThreadSchedule lent = {.name = "Lent", .nice = own.nice, .cpus = {own.cpus.back()}};
  const ThreadSchedule during = pool.ScheduleWithThreadSchedule(GetCurrentThreadSchedule, lent).get();
  EXPECT_EQ(during.name, "Lent");
  EXPECT_EQ(during.cpus, lent.cpus);

  const ThreadSchedule after = pool.Schedule(GetCurrentThreadSchedule).get();
  EXPECT_EQ(after.name, own.name);
  EXPECT_EQ(after.cpus, own.cpus);
  // Two separate tasks, but the pool's only worker runs both.
  EXPECT_EQ(pool.GetTid(pool.Schedule(std::this_thread::get_id).get()), pool.Schedule(gettid).get());
  EXPECT_EQ(pool.GetTid(std::this_thread::get_id()), std::nullopt);
}

TEST(BlockingQueueTest, ASmallQueueLosesNothingAndStoppingDrainsIt) {
  BlockingQueue<int> queue(2);
  const std::jthread producer([&] {
    for (int i = 0; i < 1000; ++i) queue.Push(i);
    // Items still queued at this point must come out before WaitForItem() returns false.
    queue.Stop();
  });
  int next = 0;
  for (int item; queue.WaitForItem() && queue.TryPop(&item);) EXPECT_EQ(item, next++);
  EXPECT_EQ(next, 1000);
}

}  // namespace
}  // namespace rezaz
