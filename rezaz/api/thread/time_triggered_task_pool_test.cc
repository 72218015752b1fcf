/*
 * Runs small callbacks on a real pool and checks the order and number of their runs. RunUntil sets
 * a marker task for a chosen time and blocks on a latch until it has run. As the pool works
 * through its triggers in time order on one thread, whatever was due before the marker has
 * finished by then, and the test may read what its callbacks wrote.
 */
#include "rezaz/api/thread/time_triggered_task_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <latch>

#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

// Returns when every trigger up to that time has run.
void RunUntil(TimeTriggeredTaskPool& pool, int64_t boot_time_ns) {
  std::latch reached(1);
  const auto marker = pool.CreateTask([&] { reached.count_down(); });
  marker->TriggerAt(boot_time_ns);
  reached.wait();
  marker->ClearCallback();
}

TEST(TimeTriggeredTaskPoolTest, RunsEachTriggerInTimeOrderAndNeverEarly) {
  TimeTriggeredTaskPool pool;
  std::string order;
  const auto a = pool.CreateTask([&] { order += 'a'; });
  const auto b = pool.CreateTask([&] { order += 'b'; });
  auto released = pool.CreateTask([&] { order += 'x'; });
  const int64_t due_ns = GetCurrentBootTimeNanos() + 20'000'000;
  // On the pool's thread, so that nothing runs before all is set.
  const auto set_up = pool.CreateTask([&] {
    // Set out of order on purpose: a at 0 runs first, then b at due_ns - 2, then a at due_ns - 1,
    // which gives "aba".
    a->TriggerAt(due_ns - 1);
    b->TriggerAt(due_ns - 2);
    a->TriggerAt(0);
    EXPECT_EQ(a->GetNumberOfPendingTriggers(), 2);
    released->TriggerAt(0);
    // Drops the last reference while a trigger is pending, so no x may appear.
    released.reset();
  });
  set_up->TriggerAt(0);
  RunUntil(pool, due_ns);
  EXPECT_GE(GetCurrentBootTimeNanos(), due_ns);
  EXPECT_EQ(order, "aba");
}

TEST(TimeTriggeredTaskPoolTest, ClearingWaitsForTheRunningCallbackAndCancelsTheRest) {
  TimeTriggeredTaskPool pool;
  std::latch started(1), go_on(1);
  std::atomic<int> finished = 0;
  const auto task = pool.CreateTask([&] { started.count_down(), go_on.wait(), ++finished; });
  task->TriggerAt(0);
  task->TriggerAt(0);
  started.wait();
  // ClearCallback() blocks while the first run waits for go_on, so it needs its own thread. The
  // comma has finished read after it returns.
  auto seen = std::async(std::launch::async, [&] { return task->ClearCallback(), finished.load(); });
  while (task->GetNumberOfPendingTriggers() != 0) std::this_thread::yield();
  go_on.count_down();
  EXPECT_EQ(seen.get(), 1);
  task->TriggerAt(0);
  // Time 1 is long past but sorts after 0, so a trigger wrongly accepted above would run before
  // the marker.
  RunUntil(pool, 1);
  EXPECT_EQ(finished, 1);
}

TEST(TimeTriggeredTaskPoolTest, ATaskMayClearItselfAndOutliveItsPool) {
  std::shared_ptr<TimeTriggeredTaskPool::Task> task, never;
  {
    TimeTriggeredTaskPool pool;
    task = pool.CreateTask([&] { task->ClearCallback(); });
    never = pool.CreateTask([] { ADD_FAILURE(); });
    // Still pending when the pool goes, so the destructor must drop it rather than wait.
    never->TriggerAt(INT64_MAX);
    task->TriggerAt(0);
    RunUntil(pool, 1);
  }
  never->TriggerAt(0);
  EXPECT_EQ(never->GetNumberOfPendingTriggers(), 0);
}

}  // namespace
}  // namespace rezaz
