#include "rezaz/utils/profiling/full/frame_history.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(FrameHistoryTest, RefusesFramesOutsideItsWindowAndReusesRecordsClean) {
  FrameHistory history(0, {.working_buffer_capacity = 300});
  EXPECT_EQ(history.LookupOrInsertFrame(-1), nullptr);
  EXPECT_EQ(history.LookupOrInsertFrame(300), nullptr);
  FrameRecord* first = history.LookupOrInsertFrame(0);
  first->dropped = true;
  first->port_sends.Add({});

  EXPECT_EQ(history.LookupOrInsertFrame(301), nullptr);
  ASSERT_EQ(history.LookupOrInsertFrame(300), first);
  EXPECT_EQ(first->frame_number, 300);
  EXPECT_FALSE(first->dropped);
  EXPECT_EQ(first->port_sends.size(), 0);
  EXPECT_EQ(history.LookupOrInsertFrame(0), nullptr);
  EXPECT_EQ(history.LookupOrInsertFrame(1)->frame_number, 1);
}

TEST(FrameHistoryTest, RetainedFramesOutliveTheWorkingRingUntilOthersPushThemOut) {
  FrameHistory history(0, {.working_buffer_capacity = 20, .final_buffer_capacity = 14});
  history.RetainFramesAround(history.last_frame_number());
  EXPECT_TRUE(history.final_ring().empty());

  const auto record_up_to = [&](int64_t last) {
    for (int64_t n = history.last_frame_number() + 1; n <= last; ++n) history.LookupOrInsertFrame(n)->shutter_time = n;
  };
  record_up_to(15);
  history.RetainFramesAround(15);
  history.RetainFramesAround(15);
  record_up_to(100);
  for (int64_t n = 5; n <= 18; ++n) EXPECT_EQ(history.LookupOrInsertFrame(n)->shutter_time, n);

  history.RetainFramesAround(100);
  EXPECT_EQ(history.LookupOrInsertFrame(18), nullptr);
  EXPECT_EQ(history.final_ring().At(0).shutter_time, 90);
}

TEST(FrameHistoryTest, GoesOnAfterMoreDropsInARowThanTheWorkingRingHolds) {
  FrameHistory history(0, {.working_buffer_capacity = 300, .final_buffer_capacity = 700});
  for (int64_t n = 0; n < 1000; ++n) {
    ASSERT_NE(history.LookupOrInsertFrame(n), nullptr) << n;
    history.RetainFramesAround(n);
  }
}

}  // namespace
}  // namespace rezaz
