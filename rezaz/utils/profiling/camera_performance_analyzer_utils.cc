/*
 * Compares how far the sensor's counter and the graph's frame numbers moved between two starts of
 * frame, and gives the surplus as lost frames.
 */
#include "rezaz/utils/profiling/camera_performance_analyzer_utils.h"

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

// The sensor's counter has 32 bits and wraps.
uint32_t WrappingDifference(int64_t a, int64_t b) { return static_cast<uint32_t>(a) - static_cast<uint32_t>(b); }

}  // namespace

SensorDropCount CountDroppedSensorFrames(SensorDropFrameNumbers numbers) {
  // A counter that goes from 4 to 7 while frames go from 10 to 12 gives 3 - 2 = 1. From UINT32_MAX
  // to 1 the unsigned difference is still 2.
  const auto dropped =
      static_cast<int32_t>(WrappingDifference(numbers.current_event_counter, numbers.previous_event_counter) -
                           WrappingDifference(numbers.current_frame_number, numbers.previous_frame_number));
  if (dropped < 0) {
    LOG(ERROR) << "[CPA] ERROR: dropped_sensor_frames is negative: " << dropped
               << " current_event_counter=" << numbers.current_event_counter
               << " previous_event_counter=" << numbers.previous_event_counter
               << " current_frame_number=" << numbers.current_frame_number
               << " previous_frame_number=" << numbers.previous_frame_number;
    return {};
  }
  const bool is_second_frame_of_stream = numbers.current_frame_number == 1 || numbers.current_event_counter == 3;
  // One frame is taken off only if something was lost, so counted never falls below 0.
  return {.counted = dropped > 0 && is_second_frame_of_stream ? dropped - 1 : dropped, .raw = dropped};
}

}  // namespace rezaz
