/*
 * Drives page releasing through handles and compares the mallopt calls that the platform records
 * with the ones expected. The recorder is shared by the tests and emptied by taking from it, so a
 * check sees what happened since the previous one. The tests wait for completion where they look
 * at single steps; the ordering test instead blocks the pool and looks at the whole sequence
 * afterwards.
 */
#include "rezaz/controllers/page_release/page_release_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <latch>

#include "platform/android/malloc.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Handle = PageReleaseController::PauseHandle;

constexpr auto kDisabled = std::pair(M_DECAY_TIME, -1);
constexpr auto kEnabled = std::pair(M_DECAY_TIME, 1);
constexpr auto kPurged = std::pair(M_PURGE, 0);

std::vector<std::pair<int, int>> TakeCalls() {
  std::vector<std::pair<int, int>> calls;
  for (const auto& [option, value] : platform::TakeMalloptCalls()) calls.emplace_back(option, value);
  return calls;
}

TEST(PageRelease, IsOffWhileSomebodyHoldsAHandle) {
  // Drops whatever was recorded earlier, since the first check below demands an exact list.
  TakeCalls();
  for (const bool has_pool : {false, true}) {
    const auto tasks = has_pool ? std::make_shared<ExternalTaskControllerImpl>(3) : nullptr;
    const auto controller = std::make_shared<PageReleaseController>(tasks, true, /*wait_for_completion=*/true);
    auto first = std::make_unique<Handle>(controller);
    auto second = std::make_unique<Handle>(controller);
    EXPECT_THAT(TakeCalls(), ElementsAre(kDisabled));
    first.reset();
    EXPECT_THAT(TakeCalls(), ElementsAre(kPurged));
    controller->Pause(second.get());  // is refused, and changes nothing
    // The first handle is gone, so this passes null, which holds no pause here and must cause no
    // call.
    controller->Resume(first.get());
    EXPECT_THAT(TakeCalls(), IsEmpty());
    second.reset();
    EXPECT_THAT(TakeCalls(), ElementsAre(kEnabled));
  }
}

// A pool of several threads could otherwise run a resume before its pause, and leave page releasing off.
TEST(PageRelease, PausesAndResumesTakeEffectInTheirOrderAndWithoutTheController) {
  std::promise<void> gate;
  const std::shared_future<void> opened = gate.get_future().share();
  {
    constexpr int kThreads = 2;
    // Declared before the pool, so it outlives the threads that count it down.
    std::latch busy(kThreads);
    const auto tasks = std::make_shared<ExternalTaskControllerImpl>(kThreads);
    for (int thread = 0; thread < kThreads; ++thread) {
      tasks->GetThreadPool()->Schedule([&busy, opened] {
        busy.count_down();
        opened.wait();
      });
    }
    // From here on both threads sit at the gate, so that none of the controller's work can run
    // before it opens.
    busy.wait();
    auto controller = std::make_shared<PageReleaseController>(tasks);
    for (int round = 0; round < 100; ++round) Handle handle(controller);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    controller.reset();
    // The check after this block counts on the pool finishing its queue when it is destroyed.
    gate.set_value();
  }
  std::vector<std::pair<int, int>> expected;
  for (int round = 0; round < 100; ++round) expected.insert(expected.end(), {kDisabled, kEnabled});
  EXPECT_EQ(TakeCalls(), expected);
}

TEST(PageRelease, ComesBackWithAForgottenHandle) {
  auto controller = std::make_shared<PageReleaseController>(nullptr, true, /*wait_for_completion=*/true);
  controller->Pause(nullptr);
  controller.reset();
  EXPECT_THAT(TakeCalls(), ElementsAre(kDisabled, kEnabled, kPurged));

  controller = std::make_shared<PageReleaseController>(nullptr, /*pausing_enabled=*/false);
  {
    Handle handle(controller);
  }
  controller.reset();
  EXPECT_THAT(TakeCalls(), IsEmpty());
}

}  // namespace
}  // namespace rezaz
