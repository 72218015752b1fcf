/*
 * Runs CountDroppedSensorFrames over a table of frame numbers and counters and compares both of
 * the counts that it returns.
 */
#include "rezaz/utils/profiling/camera_performance_analyzer_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(CountDroppedSensorFramesTest, CountsWhatTheSensorSawAndTheGraphDidNot) {
  const struct {
    const char* name;
    // The rows give the current and previous frame number, then the current and previous event
    // counter.
    SensorDropFrameNumbers numbers;
    int32_t counted;
    int32_t raw;
  } cases[] = {
      {"one lost", {12, 10, 7, 4}, 1, 1},
      {"after stream-on, by counter", {2, 1, 3, 1}, 0, 1},
      {"after stream-on, by frame", {1, 0, 6, 3}, 1, 2},
      {"none lost after stream-on", {1, 0, 2, 1}, 0, 0},
      {"sensor restarted", {11, 10, 5, 8}, 0, 0},
      {"counter wrapped", {11, 10, 1, UINT32_MAX}, 1, 1},
  };
  for (const auto& [name, numbers, counted, raw] : cases) {
    // The name tells which row failed, as all rows share one test.
    EXPECT_THAT(CountDroppedSensorFrames(numbers), ::testing::FieldsAre(counted, raw)) << name;
  }
}

}  // namespace
}  // namespace rezaz
