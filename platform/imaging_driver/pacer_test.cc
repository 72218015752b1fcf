#include "platform/imaging_driver/pacer.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/imaging_driver/job_thread.h"

namespace imaging_driver {
namespace {

using namespace std::chrono_literals;

TEST(Pacer, SensorsStayInStepWhenAnotherStartsWhileTheyAreLate) {
  JobThread timeline("timeline");
  Pacer pacer(timeline, Pacing::kPatient);
  const int lead = 0, follower = 0;
  const Pacer::Nanoseconds due = pacer.Now();
  std::this_thread::sleep_for(10ms);
  const Pacer::Nanoseconds began = pacer.BeginStream();
  std::this_thread::sleep_for(10ms);
  EXPECT_EQ(pacer.HoldFrameStart(&lead, due, 1s), began);
  EXPECT_EQ(pacer.HoldFrameStart(&follower, due, 1s), began);
}

}  // namespace
}  // namespace imaging_driver
