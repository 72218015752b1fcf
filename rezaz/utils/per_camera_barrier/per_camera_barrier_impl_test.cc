/*
 * Exercises a PerCameraBarrierImpl through its two kinds of token: blockers from AcquireBlocker,
 * and the exclusive token that a successful Wait returns. Destroying a token gives it back, so the
 * tests steer the barrier by which tokens they keep in a local and which die at the end of their
 * statement. Where a wait has to be seen from outside, a second thread runs it and the test goes
 * on only once the barrier reports it as waiting.
 */
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

#include <atomic>
#include <future>
#include <thread>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

class PerCameraBarrierTest : public testing::Test {
 protected:
  auto Block(std::string_view name) { return *barrier_->AcquireBlocker(camera_, name, InfiniteDuration()); }
  auto TryWait() { return barrier_->Wait(camera_, ZeroDuration()); }

  auto WaitInBackground() {
    // The future of std::async joins its thread when destroyed, so the captured fixture outlives
    // the wait.
    auto result = std::async(std::launch::async, [this] { return barrier_->Wait(camera_, InfiniteDuration()); });
    while (!barrier_->IsWaiting(camera_)) std::this_thread::yield();
    return result;
  }

  const LogCapture quiet_{android::base::WARNING};
  const CameraId camera_{nullptr, 0, 0};
  const std::shared_ptr<PerCameraBarrierImpl> barrier_ = std::make_shared<PerCameraBarrierImpl>();
};

TEST_F(PerCameraBarrierTest, WaitsForEveryBlockerOfItsOwnCamera) {
  // The result is dropped, so this blocker is released at the semicolon, yet the message below
  // still lists it as signaled.
  Block("csi");
  auto held = Block("stats");
  EXPECT_OK(barrier_->Wait(CameraId(nullptr, 1, 1), ZeroDuration()));
  EXPECT_THAT(barrier_->Wait(camera_, Milliseconds(1)),
              StatusIs(StatusCode::kDeadlineExceeded, HasSubstr("csi Status: Signaled;stats Status: Not Signaled;]")));
  EXPECT_FALSE(barrier_->IsWaiting(camera_));

  auto waiter = WaitInBackground();
  EXPECT_THAT(barrier_->WaitUntilNotWaiting(camera_, Milliseconds(1)), StatusIs(StatusCode::kDeadlineExceeded));
  held.reset();
  EXPECT_OK(barrier_->WaitUntilNotWaiting(camera_, InfiniteDuration()));
  EXPECT_OK(waiter.get());
}

TEST_F(PerCameraBarrierTest, AnErrorCountsAsAReleaseAndNoMore) {
  auto held = Block("stats");
  Block("csi")->release_status = InternalError("broken");
  Block("pdp")->release_status = DeadlineExceededError("late");
  // The text tells this timeout, caused by the held blocker, from the "late" status that a
  // released one carried.
  EXPECT_THAT(TryWait(), StatusIs(StatusCode::kDeadlineExceeded, HasSubstr("stats Status: Not Signaled")));
  held.reset();
  EXPECT_OK(TryWait());
}

TEST_F(PerCameraBarrierTest, AnAbortEndsTheWaitAtOnceUnlessItWasRemoved) {
  const auto held = Block("stats");
  auto waiter = WaitInBackground();
  // `held` is still alive here, so only the abort can end the waiter.
  Block("csi")->release_status = AbortedError("flush");
  EXPECT_THAT(waiter.get(), StatusIs(StatusCode::kAborted, "flush"));

  Block("csi")->release_status = AbortedError("flush");
  ASSERT_OK(barrier_->RemoveSignaledBlockers(camera_));
  EXPECT_OK(TryWait());
}

TEST_F(PerCameraBarrierTest, HandsOverTheKernelFenceOfTheLastReleaseOnce) {
  const auto owner = std::make_shared<int>();
  const std::shared_ptr<QmisFence> fence(owner, reinterpret_cast<QmisFence*>(owner.get()));  // never looked into
  Block("csi")->kernel_fence = fence;
  EXPECT_EQ((*TryWait())->kernel_fence, fence);
  // The first token was a temporary and is already gone; otherwise this second Wait would fail
  // instead of returning a token without a fence.
  EXPECT_EQ((*TryWait())->kernel_fence, nullptr);

  Block("csi")->kernel_fence = fence;
  Block("stats");
  EXPECT_EQ((*TryWait())->kernel_fence, nullptr);
}

TEST_F(PerCameraBarrierTest, TheExclusiveTokenKeepsEveryoneOut) {
  ASSERT_OK_AND_ASSIGN(auto exclusive, TryWait());
  // The exclusive token is held by this same thread, so waiting for it without limit would never
  // end; the call has to fail at once.
  EXPECT_THAT(barrier_->Wait(camera_, InfiniteDuration()), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_FALSE(barrier_->IsWaiting(camera_));
  EXPECT_THAT(barrier_->AcquireBlocker(camera_, "csi", Milliseconds(1)), StatusIs(StatusCode::kDeadlineExceeded));
  auto blocker = std::async(std::launch::async, [&] { return Block("csi"); });
  exclusive.reset();
  EXPECT_NE(blocker.get(), nullptr);
}

TEST_F(PerCameraBarrierTest, AStepNeverOverlapsABlockerOrAnotherStep) {
  std::atomic<int> blockers = 0, steps = 0;
  const auto block = [&] {
    for (int i = 0; i < 1000; ++i) {
      const auto token = Block("csi");
      ++blockers;
      EXPECT_EQ(steps, 0);
      --blockers;
    }
  };
  const auto step = [&] {
    for (int i = 0; i < 1000; ++i) {
      const auto token = barrier_->Wait(camera_, InfiniteDuration());
      // The other step thread may hold the exclusive token, which makes Wait fail; that round is
      // skipped.
      if (!token.ok()) continue;
      EXPECT_EQ(++steps, 1);
      EXPECT_EQ(blockers, 0);
      --steps;
    }
  };
  // Declared last, so the threads are joined before the lambdas and counters they use are
  // destroyed.
  const std::jthread threads[] = {std::jthread(block), std::jthread(block), std::jthread(step), std::jthread(step)};
}

}  // namespace
}  // namespace rezaz
