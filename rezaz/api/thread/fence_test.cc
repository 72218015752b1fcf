/*
 * Checks fences, which carry one Status from whoever signals them to waiting threads and
 * listeners, and the types built on them. Some tests let real threads race, kRaces times over,
 * because a wrong order of steps would show only in some runs. Others pin one state down first,
 * with a waiter known to be asleep or a fence that is done from the start. Most errors have a
 * message of their own, so a comparison also tells which signal got through.
 */
#include "rezaz/api/thread/fence.h"

#include <unistd.h>

#include <atomic>
#include <future>
#include <latch>
#include <thread>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/thread/fenced_optional.h"
#include "rezaz/api/thread/two_stage_software_fence.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::StartsWith;

constexpr int kRaces = 300;

// Returns once the kernel shows the thread that waits as asleep.
std::future<FenceState> StartWaiting(const Fence& fence) {
  // Stays 0 until the task has stored its id. The task writes this local by reference, and the
  // loop below cannot end before that write.
  std::atomic<pid_t> thread = 0;
  // Without std::launch::async the task could be deferred until get(), and the loop below would
  // spin forever.
  auto result = std::async(std::launch::async, [&thread, &fence] {
    thread = gettid();
    return fence.WaitForDone(InfiniteDuration());
  });
  const auto is_asleep = [&] {
    // The state letter follows the thread's name, as in "12 (name) S 1", and S is an interruptible
    // sleep.
    return ReadFile(StrCat("/proc/self/task/", thread.load(), "/stat"))->find(") S ") != std::string::npos;
  };
  while (thread == 0 || !is_asleep()) std::this_thread::yield();
  return result;
}

TEST(SoftwareFenceTest, TheFirstSignalCountsAndListenersRunOnceInOrder) {
  SoftwareFence fence;
  std::vector<std::string> heard;
  const auto listen = [&](std::string name) {
    ASSERT_OK(fence.AddListener([&, name](const Status& status) {
      EXPECT_TRUE(fence.IsSignaled());  // would hang under the fence's lock
      heard.push_back(name + " " + std::string(status.message()));
    }));
  };
  listen("dropped");
  // The reset also forgets listeners that are still uncalled, so "dropped" is missing from the
  // list at the end.
  fence.ResetFence();
  listen("first");
  listen("second");
  EXPECT_EQ(fence.WaitForDone(Milliseconds(1)), std::nullopt);
  fence.Signal(AbortedError("flush"));
  // Comes too late to change anything: the wait below still gives "flush".
  fence.Signal(OkStatus());
  // A listener added after the signal is still called, with the stored status.
  listen("late");
  EXPECT_EQ(fence.WaitForDone(-Seconds(1)), AbortedError("flush"));

  fence.ResetFence();
  EXPECT_THAT(Fence::GetStatus(fence), StatusIs(StatusCode::kUnavailable));
  // The listeners of the first round are not called again, so `heard` stays at three entries.
  fence.Signal(OkStatus());
  EXPECT_THAT(heard, ElementsAre("first flush", "second flush", "late flush"));
}

TEST(SoftwareFenceTest, RacingSignalsWaitsAndListenersAllSeeOneResultOnce) {
  for (int race = 0; race < kRaces; ++race) {
    SoftwareFence fence;
    std::latch start(4);
    std::atomic<int> calls = 0;
    Status heard;
    FenceState awaited;
    {
      // `step` is copied because the lambda passed in is a temporary; the latch is shared, and
      // lets nobody go before all four have arrived.
      const auto racer = [&](auto step) { return std::jthread([&start, step] { start.arrive_and_wait(), step(); }); };
      // The threads are joined at the end of this block, so the plain `heard` and `awaited` can be
      // read after it. Odd races wait without a limit, even ones with a deadline.
      const std::jthread racers[] = {
          racer([&] { fence.Signal(AbortedError("one")); }),
          racer([&] { fence.Signal(AbortedError("other")); }),
          racer([&] { awaited = fence.WaitForDone(race % 2 ? InfiniteDuration() : Hours(1)); }),
          racer([&] { EXPECT_OK(fence.AddListener([&](const Status& status) { heard = status, ++calls; })); }),
      };
    }
    ASSERT_EQ(calls, 1);
    // Either signal may win, so only agreement between waiter, listener and fence is asked for.
    ASSERT_EQ(awaited, heard);
    ASSERT_EQ(Fence::GetStatus(fence), heard);
  }
}

// A fault here shows under the sanitizers.
TEST(SoftwareFenceTest, MayBeDestroyedByItsWaiterOrItsListener) {
  for (int race = 0; race < kRaces; ++race) {
    auto fence = std::make_unique<SoftwareFence>();
    int calls = 0;
    ASSERT_OK(fence->AddListener([&](const Status&) { ++calls; }));
    std::thread producer([fence = fence.get()] { fence->Signal(OkStatus()); });
    EXPECT_EQ(fence->WaitForDone(InfiniteDuration()), OkStatus());
    // The producer may still be inside Signal() here, so Signal() must not depend on the fence
    // once a waiter can return.
    fence.reset();
    // `calls` is a plain int that the listener changes on the producer's thread, so it is read
    // only after the join.
    producer.join();
    ASSERT_EQ(calls, 1);
  }

  auto fence = std::make_unique<SoftwareFence>();
  Status heard;
  // Destroys the fence in the middle of its own Signal(); the listener after it must still get the
  // status.
  ASSERT_OK(fence->AddListener([&](const Status&) { fence.reset(); }));
  ASSERT_OK(fence->AddListener([&](const Status& status) { heard = status; }));
  fence->Signal(InternalError("gone"));
  EXPECT_EQ(heard, InternalError("gone"));
}

TEST(SoftwareFenceTest, DestructionWakesWhoeverASignalHasNotWokenYet) {
  // In the first pass nobody signals, and the destructor itself must deliver kCancelled. In the
  // second the signal comes just before it, and waiters that have not woken yet must still get
  // kAborted.
  for (const StatusCode code : {StatusCode::kCancelled, StatusCode::kAborted}) {
    std::vector<Status> heard;
    auto fence = std::make_unique<SoftwareFence>();
    ASSERT_OK(fence->AddListener([&](const Status& status) { heard.push_back(status); }));
    std::future<FenceState> waiters[] = {StartWaiting(*fence), StartWaiting(*fence)};
    if (code == StatusCode::kAborted) fence->Signal(AbortedError("flush"));
    fence.reset();
    // Exactly one entry: after a signal, the destructor does not call the listener again.
    ASSERT_THAT(heard, ElementsAre(StatusIs(code)));
    for (auto& waiter : waiters) EXPECT_EQ(waiter.get(), heard.front());
  }
}

TEST(FenceTest, WaitingForSeveralEndsAtTheFirstErrorOrTheDeadline) {
  const SoftwareFence pending;
  const DoneFence done, failed(DataLossError("torn"));
  // Null entries are skipped, and fences that are done need no time at all.
  EXPECT_OK(Fence::WaitWithTimeout({&done, nullptr, &done}, ZeroDuration()));
  EXPECT_EQ(Fence::WaitWithTimeout({&done, &failed, &pending}, InfiniteDuration()), DataLossError("torn"));
  // The list is taken in order: `pending` uses up the time before the error of `failed` is looked
  // at.
  EXPECT_THAT(Fence::WaitWithTimeout({&done, &pending, &failed}, Milliseconds(1)),
              StatusIs(StatusCode::kDeadlineExceeded, StartsWith("Timed out")));
  EXPECT_EQ(Fence::WaitWithTimeout(&pending, Milliseconds(5)),
            DeadlineExceededError("timed out waiting for fence with a timeout duration: 5ms"));
}

TEST(MergeFencesTest, IsDoneWhenAllAreWithTheFirstErrorOfTheList) {
  EXPECT_EQ(MergeFences({})->WaitForDone(ZeroDuration()), OkStatus());
  for (int race = 0; race < kRaces; ++race) {
    const auto first = std::make_shared<SoftwareFence>(), second = std::make_shared<SoftwareFence>();
    const auto merged = MergeFences({std::make_shared<DoneFence>(), first, second});
    second->Signal(AbortedError("second"));
    // An error does not end the merge early; `first` is still open.
    ASSERT_FALSE(merged->IsSignaled());

    std::vector<Status> heard;
    std::thread producer([&] { merged->Signal(AbortedError("first")); });
    EXPECT_OK(merged->AddListener([&](const Status& status) { heard.push_back(status); }));
    // "first" wins by its place in the list, although "second" was signaled earlier.
    EXPECT_EQ(merged->WaitForDone(InfiniteDuration()), AbortedError("first"));
    producer.join();
    ASSERT_THAT(heard, ElementsAre(AbortedError("first")));

    // The reset reaches the merged fences too: `second` was signaled above and no longer is.
    merged->ResetFence();
    ASSERT_FALSE(first->IsSignaled() || second->IsSignaled());
  }
}

TEST(TwoStageSoftwareFenceTest, StagesAreSignalledApartAndResetTogether) {
  const std::unique_ptr<Fence> fence = GetTwoStageFenceFactory()();
  // Belongs to `fence`, so it is borrowed here and not deleted.
  Fence& ready = *fence->GetReadyToStartFence();
  fence->Signal(OkStatus());
  EXPECT_FALSE(ready.IsSignaled());
  ready.Signal(AbortedError("no"));
  EXPECT_EQ(Fence::GetStatus(ready), AbortedError("no"));
  EXPECT_OK(Fence::GetStatus(*fence));
  fence->ResetFence();
  EXPECT_FALSE(ready.IsSignaled() || fence->IsSignaled());
}

TEST(FencedOptionalTest, CarriesAValueToAnotherThreadOrAnError) {
  FencedOptional<std::string> late;
  // Declared after `late`, so it is joined before `late` is destroyed, also when the assertion
  // below leaves the test early.
  const std::jthread producer([&] { late.Set("here"); });
  ASSERT_OK(Fence::WaitWithTimeout(&late, InfiniteDuration()));
  EXPECT_EQ(late.value(), "here");

  FencedOptional<int> failed;
  failed.SignalWithError(AbortedError(""));
  // An error makes it done but not set, and value() checks for the latter.
  EXPECT_TRUE(failed.IsDone());
  EXPECT_DEATH(failed.value(), "FencedOptional value is not set");
}

}  // namespace
}  // namespace rezaz
