#include "platform/imaging_driver/pacer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "platform/imaging_driver/job_thread.h"

namespace imaging_driver {
namespace {

using namespace std::chrono_literals;

TEST(Pacer, SensorsStayInStepWhenAnotherStartsWhileTheyAreLate) {
  constexpr Pacer::Nanoseconds kFrame = 4ms, kApart = 1ms;
  JobThread timeline("timeline");
  Pacer pacer(timeline, Pacing::kPatient);
  const int lead = 0, follower = 0;
  const Pacer::Nanoseconds due = pacer.Now();
  std::this_thread::sleep_for(10ms);
  const Pacer::Nanoseconds began = pacer.BeginStream();
  std::this_thread::sleep_for(10ms);
  const Pacer::Nanoseconds start = pacer.HoldFrameStart(&lead, due, kFrame);
  EXPECT_LT(began - start, kFrame);
  EXPECT_EQ((start - due) % kFrame, 0ns);
  EXPECT_EQ(pacer.HoldFrameStart(&follower, due + kApart, kFrame), start + kApart);

  // One with short frames that is on time leaves out none, or the others' next frames would come too soon.
  const int fast = 0;
  const Pacer::Nanoseconds held = pacer.ToBootTime(0ns);
  pacer.HoldFrameStart(&fast, pacer.Now(), kFrame / 16);
  EXPECT_GE(pacer.ToBootTime(0ns), held);
}

TEST(WaitUntilIdle, WaitsForAnAnswerAlsoWhileEveryThreadSleeps) {
  std::atomic<bool> answered = false;
  JobThread hardware("hardware");
  hardware.RunAt(BootTime() + 50ms, [&, answer = AnnounceAnswer()] { answered = true; });
  EXPECT_TRUE(WaitUntilIdle());
  EXPECT_TRUE(answered);
}

}  // namespace
}  // namespace imaging_driver
